/*
 * Keeps a hub's list of source files and folders, stored as JSON, and gathers from it the files to
 * show. Registering, ingesting and the last step of removing go through `change_list`, which reads
 * the list, lets a function alter it and writes it back under the hub's lock. Ingesting turns a
 * folder into a root and a file into an entry, which either names it where it lies or points to a
 * copy in the hub. `Listing` joins the entries, the documents below the roots and the configured
 * knowledge; the first mention of a path wins.
 */
#include "tarnvel/core/sources.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <unordered_set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/tree.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::sources {
namespace {

constexpr std::size_t MOST_FILES_PER_ROOT = 2000;
constexpr double MEGABYTE = 1024 * 1024;
constexpr std::string_view ROOT_PREFIX = "dir:";

struct KindRow {
  std::string_view kind;
  // Rows with fewer extensions end in empty texts; the image row fills all seven places.
  std::array<std::string_view, 7> extensions;
  bool document;
};
constexpr KindRow KINDS[] = {
    {"markdown", {".md", ".markdown"}, true},
    {"text", {".txt", ".rst", ".adoc"}, true},
    {"pdf", {".pdf"}, true},
    {"word", {".doc", ".docx", ".odt", ".rtf"}, true},
    {"sheet", {".xls", ".xlsx", ".ods", ".csv", ".tsv"}, true},
    {"slides", {".ppt", ".pptx", ".odp"}, true},
    {"image", {".png", ".jpg", ".jpeg", ".gif", ".webp", ".svg", ".bmp"}, false},
    {"data", {".json", ".yml", ".yaml", ".xml", ".sql"}, false},
};

const KindRow* kind_row(std::string_view file_name) {
  const std::string extension = suffix(file_name);
  // An empty extension would equal the unused places of the first row, so `Makefile` would become
  // markdown.
  if (extension.empty()) return nullptr;
  for (const KindRow& row : KINDS) {
    if (contains(row.extensions, extension)) return &row;
  }
  return nullptr;
}

fs::path list_file(const fs::path& hub) { return hub / config::FILES_REL / ".sources.json"; }

Value read_list(const fs::path& hub) {
  const fs::path file = list_file(hub);
  try {
    Value list = json_parse(read_bytes(file));
    if (!list.is_map()) throw ParseError("it holds no JSON object");
    return list;
  } catch (const FileMissing&) {
    return Map();
  } catch (const ParseError& e) {
    // Not taken as an empty list: `change_list` would then write one with the new entry alone over
    // the damaged file.
    throw OsError("the list of sources cannot be read (" + e.message() + "): " + file.string());
  }
}

/// Hands the list to `change` and stores it when it changed; one thread at a time for each hub.
template <typename Change>
auto change_list(const fs::path& hub, const Change& change) {
  // Held from reading to writing, or two threads could start from the same list and the later one
  // would drop the other's entry. `remove_source` calls this with the lock held, so the same
  // thread must be able to take it again.
  const std::scoped_lock lock(config::config_lock(hub));
  const Value old = read_list(hub);
  Value list = old;
  auto result = change(list);
  // Registering the same thing twice leaves the list's file untouched; so does a `change` that
  // throws.
  if (list != old) {
    repository::require_inside(hub, list_file(hub));
    make_folders(list_file(hub).parent_path());
    write_text(list_file(hub), json_pretty(list) + "\n");
  }
  return result;
}

Value* find_entry(Value& entries, std::string_view key, std::string_view value) {
  List& list = entries.make_list();
  const auto found =
      std::ranges::find_if(list, [&](const Value& entry) { return entry.get(key).text() == value; });
  return found == list.end() ? nullptr : &*found;
}

SourceRecord source_record(const Value& entry) {
  return {entry.get("rel").text(), entry.get("kind").text(), entry.get("note").text(),
          entry.get("origin").text(), entry.get("added").text()};
}

RootRecord root_record(const Value& entry) {
  return {entry.get("id").text(), entry.get("path").text(), entry.get("kind").text(),
          entry.get("note").text(), entry.get("added").text()};
}

std::vector<DirRoot> dir_roots(const config::Config& cfg, const Value& list) {
  std::vector<DirRoot> roots;
  for (const Value& entry : list.get("roots").list()) {
    const RootRecord record = root_record(entry);
    roots.push_back({record.id, resolve(cfg.root / record.path), record.kind, record.note});
  }
  return roots;
}

// An empty text means not given: registering again without a note keeps the old one, and no note
// can be cleared this way.
void update(Value& entry, std::string_view key, std::string_view text) {
  if (!text.empty()) entry[key] = text;
}

/// The path as it stands in the list.
std::string listed_path(const fs::path& path, const fs::path& hub) {
  // Both sides are resolved so that one file reached by a link or another spelling gets the same
  // text, by which `put_source` finds its entry.
  return relative_path(resolve(path), resolve(hub));
}

// One entry for each `rel`: an old one keeps its origin and date and takes only the kind and note
// that are given.
SourceRecord put_source(Value& list, const std::string& rel, std::string_view kind, std::string_view note,
                        const std::string& origin = "") {
  if (Value* old = find_entry(list["sources"], "rel", rel)) {
    update(*old, "kind", kind);
    update(*old, "note", note);
    return source_record(*old);
  }
  const SourceRecord record = {rel, kind.empty() ? _kind_of(rel) : std::string(kind), std::string(note),
                               origin, date_text(today())};
  list["sources"].push_back(record.to_json());
  return record;
}

/// The stored copy of the same bytes from the same place; null without one.
const Value* find_copy(const fs::path& hub, const Value& list, const std::string& origin,
                       const std::string& bytes) {
  // An origin can have several copies, one for each content it had. If a file changes from A to B
  // and back to A, the first copy is found again.
  for (const Value& entry : list.get("sources").list()) {
    const fs::path copy = hub / entry.get("rel").text();
    if (entry.get("origin").text() == origin && is_file(copy) && read_bytes(copy) == bytes) return &entry;
  }
  return nullptr;
}

/// Whether colleagues and runners have the file anyway.
bool is_shared(const config::Config& cfg, const fs::path& file) {
  const auto holds_file = [&](const fs::path& folder) { return !folder.empty() && is_inside(file, folder); };
  const std::vector<DirRoot> roots = list_dir_roots(cfg);
  return holds_file(cfg.root) ||
         std::ranges::any_of(cfg.code_repos, holds_file, [](const auto& repo) { return repo.path; }) ||
         std::ranges::any_of(roots, holds_file, &DirRoot::root);
}

SourceRecord ingest_file(const config::Config& cfg, const fs::path& file, std::string_view note,
                         std::string_view replaces) {
  const std::string rel = listed_path(file, cfg.root);
  std::error_code error;
  const auto size = static_cast<double>(fs::file_size(file, error));
  if (error) throw_os_error(error.value(), file.string());
  // Such a file is listed where it lies. With `files_max_mb` at 5 the limit is 5 * 1048576 =
  // 5242880 bytes: an unshared file of just that size is copied, one byte more and it is not.
  const bool in_place = is_shared(cfg, file) || size > cfg.files_max_mb * MEGABYTE;
  return change_list(cfg.root, [&](Value& list) {
    if (in_place) return put_source(list, rel, "", note);
    const std::string bytes = read_bytes(file);
    if (const Value* copy = find_copy(cfg.root, list, rel, bytes)) return source_record(*copy);
    const fs::path folder = cfg.cards / SOURCES_REL;
    repository::require_inside(cfg.root, folder);
    Value* const older = find_entry(list["sources"], "rel", replaces);
    // Overwrites only a copy in the sources folder, under its old name so that its `rel` stays
    // valid; for an entry that names a file elsewhere, a new copy is made instead.
    if (older && is_inside(cfg.root / replaces, folder)) {
      write_own(cfg.root / replaces, bytes);
      (*older)["origin"] = rel;
      update(*older, "note", note);
      return source_record(*older);
    }
    make_folders(folder);
    // The entry takes the path that comes back, not one built from the original's name, and the
    // original's path as origin, by which `find_copy` knows it next time.
    const fs::path copy = create_free(folder, file.filename(), bytes);
    return put_source(list, listed_path(copy, cfg.root), "", note, rel);
  });
}

/// Collects files, each once.
class Listing {
 public:
  // `roots_` is built from `list_`, which therefore has to stay declared before it: members are
  // initialised in the order of their declaration.
  explicit Listing(const config::Config& cfg)
      : cfg_(cfg), list_(read_list(cfg.root)), roots_(dir_roots(cfg, list_)) {
    for (const config::CodeRepo& repo : cfg.code_repos) {
      if (!repo.path.empty()) repos_.emplace_back(repo.id, resolve(repo.path));
    }
  }

  // The order gives precedence: an entry's own kind and note win over those of a root, and a
  // root's over configured knowledge for the same file. The result is moved out, so a listing
  // serves one call.
  std::vector<SourceFile> all() {
    for (const Value& entry : list_.get("sources").list()) add_record(source_record(entry));
    for (const DirRoot& root : roots_) add_root(root);
    for (const config::KnowledgeSource& source : config::resolve_knowledge(cfg_)) {
      for (const fs::path& file : source.files) {
        add(resolve(file), _kind_of(file.filename().string()), source.note);
      }
    }
    return std::move(files_);
  }

 private:
  void add_record(const SourceRecord& record) {
    const fs::path file = resolve(cfg_.root / record.rel);
    add(file, record.kind, record.note, record.rel);
    // Keeps the original from appearing beside its copy when it also lies below a root or in the
    // knowledge.
    if (!record.origin.empty()) seen_.insert(resolve(cfg_.root / record.origin).string());
  }

  void add_root(const DirRoot& root) {
    std::vector<std::string> names = files_below(root.root, is_shown, is_document);
    // Cut before duplicates are dropped: of 2500 documents the first 2000 are looked at, even if
    // some are listed already.
    names.resize(std::min(names.size(), MOST_FILES_PER_ROOT));
    for (const std::string& name : names) add(root.root / name, _kind_of(name), root.note);
  }

  /// `path` has its links followed.
  void add(const fs::path& path, const std::string& kind, const std::string& note, std::string rel = "") {
    if (!seen_.insert(path.string()).second) return;
    if (rel.empty()) rel = relative_path(path, cfg_.root);
    SourceFile file = {std::move(rel), kind, note, "", "", is_file(path)};
    for (const auto& [id, folder] : repos_) {
      if (file.in_repo.empty() && below(path, folder)) file.in_repo = id;
    }
    for (const DirRoot& root : roots_) {
      if (file.dir_root.empty() && below(path, root.root)) file.dir_root = root.id;
    }
    files_.push_back(std::move(file));
  }

  const config::Config& cfg_;
  const Value list_;
  const std::vector<DirRoot> roots_;
  std::vector<std::pair<std::string, fs::path>> repos_;
  std::unordered_set<std::string> seen_;
  std::vector<SourceFile> files_;
};

}  // namespace

Value SourceRecord::to_json() const {
  return Map{{"rel", rel}, {"kind", kind}, {"note", note}, {"origin", origin}, {"added", added}};
}

Value RootRecord::to_json() const {
  return Map{{"id", id}, {"path", path}, {"kind", kind}, {"note", note}, {"added", added}};
}

SourceRecord register_source(const fs::path& hub, const fs::path& file, std::string_view note,
                             std::string_view kind) {
  if (!is_inside(file, hub)) throw ValueError("the file lies outside the hub: " + file.string());
  const std::string rel = listed_path(file, hub);
  return change_list(hub, [&](Value& list) { return put_source(list, rel, kind, note); });
}

List ingest(const fs::path& hub, const std::vector<std::string>& paths, std::string_view note,
            std::string_view replaces) {
  const config::Config cfg = config::load_config(hub);
  List records;
  // Each path is stored before the next is looked at: if one fails, those before it stay. A folder
  // given first also counts as shared for the files after it, so `docs` and then `docs/a.pdf`
  // makes no copy.
  for (const std::string& text : paths) {
    const fs::path path = resolve_strict(text);
    records.push_back(is_dir(path) ? register_dir_root(hub, path, "docs", note).to_json()
                                   : ingest_file(cfg, path, note, replaces).to_json());
  }
  return records;
}

RootRecord register_dir_root(const fs::path& hub, const fs::path& dir, std::string_view kind,
                             std::string_view note) {
  return change_list(hub, [&](Value& list) {
    Value& roots = list["roots"];
    const std::string path = listed_path(dir, hub);
    if (Value* old = find_entry(roots, "path", path)) {
      update(*old, "kind", kind);
      update(*old, "note", note);
      return root_record(*old);
    }
    const std::string name = slug(resolve(dir).filename().string(), "folder");
    std::string id = name;
    // Ids must differ, as `remove_source` erases by them: a second folder with the name `docs`
    // becomes `docs-2`, a third `docs-3`.
    for (int n = 2; find_entry(roots, "id", id); ++n) id = name + "-" + std::to_string(n);
    const RootRecord record = {id, path, std::string(kind), std::string(note), date_text(today())};
    roots.push_back(record.to_json());
    return record;
  });
}

bool remove_source(const fs::path& hub, std::string_view rel) {
  const bool is_root = rel.starts_with(ROOT_PREFIX);
  const std::string_view list_key = is_root ? "roots" : "sources";
  const std::string_view key = is_root ? "id" : "rel";
  const std::string_view name = is_root ? rel.substr(ROOT_PREFIX.size()) : rel;

  // Covers the lookup, the configuration and the file too. The list entry goes last, so after a
  // failed deletion it is still there and the call can be repeated.
  const std::scoped_lock lock(config::config_lock(hub));
  Value list = read_list(hub);
  const Value* entry = find_entry(list[list_key], key, name);
  if (!entry) return false;

  repository::require_inside(hub, hub / config::FILES_REL);
  const std::string origin = entry->get("origin").text();
  const fs::path file = hub / entry->get(is_root ? "path" : "rel").text();
  const fs::path named = resolve(origin.empty() ? file : hub / origin);
  const auto names_it = [&](const Value& knowledge) {
    const std::string& path = knowledge.get("path").text();
    // An empty path would resolve to the hub and match a root that is the hub itself.
    return !path.empty() && resolve(hub / path) == named;
  };
  config::edit_config(
      hub, [&](const std::string& text) { return config::remove_items(text, "knowledge", names_it); });
  // Only a file inside the hub's files folder is deleted; one registered elsewhere and the folder
  // of a root merely leave the list. A file already gone is no failure.
  if (!is_root && is_file(file) && is_inside(file, hub / config::FILES_REL) && !remove_tree(file)) {
    throw OsError("cannot be deleted: " + file.string());
  }
  return change_list(hub, [&](Value& changed) {
    std::erase_if(changed[list_key].make_list(), [&](const Value& e) { return e.get(key).text() == name; });
    return true;
  });
}

Value SourceFile::to_json() const {
  return Map{{"rel", rel},         {"kind", kind},         {"note", note},
             {"in_repo", in_repo}, {"dir_root", dir_root}, {"exists", exists}};
}

std::vector<SourceFile> list_sources(const fs::path& hub) { return list_sources(config::load_config(hub)); }

std::vector<SourceFile> list_sources(const config::Config& cfg) { return Listing(cfg).all(); }

Value DirRoot::to_json() const {
  return Map{{"id", id}, {"root", root.string()}, {"kind", kind}, {"note", note}};
}

std::vector<DirRoot> list_dir_roots(const config::Config& cfg) { return dir_roots(cfg, read_list(cfg.root)); }

// The prefixes keep a repository and a folder with the same id apart. Of equal names the first
// stays, as `emplace` does not overwrite.
std::map<std::string, fs::path> roots(const config::Config& cfg) {
  std::map<std::string, fs::path> folders;
  for (const config::CodeRepo& repo : cfg.code_repos) folders.emplace("repo:" + repo.id, repo.path);
  for (const DirRoot& dir : list_dir_roots(cfg)) folders.emplace(std::string(ROOT_PREFIX) + dir.id, dir.root);
  return folders;
}

std::string _kind_of(std::string_view file_name) {
  const KindRow* row = kind_row(file_name);
  return row ? std::string(row->kind) : "other";
}

bool is_document(std::string_view file_name) {
  const KindRow* row = kind_row(file_name);
  return row && row->document;
}

// Names are compared whole: `bin` is hidden, `bins` is not. `Listing` applies this below roots, so
// a hidden file with its own entry is still listed.
bool is_shown(std::string_view name) {
  constexpr std::string_view HIDDEN[] = {"_extracted", "__pycache__", "obj", "bin", "node_modules"};
  return !name.starts_with('.') && !contains(HIDDEN, name);
}

}  // namespace tarnvel::sources
