/*
 * Lists a folder of documents as a tree and serves single text files from it. The tree comes from
 * a recursive walk that skips links and adds sizes and counts up from the leaves; titles are a
 * separate step, because they need each markdown file opened. Serving goes from the form of the
 * path, over the place it resolves to, to size and content, and each refusal on the way is a
 * `DocsError` with its own status.
 */
#include "tarnvel/core/docs_viewer.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fstream>
#include <tuple>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"

namespace tarnvel::docs_viewer {
namespace {

/// A binary file shows itself by a zero byte among so many first ones.
constexpr std::size_t TEXT_PROBE = 8192;
/// A page's title stands near its beginning.
constexpr std::size_t TITLE_PROBE = 4096;

struct Entry {
  fs::directory_entry file;
  std::string name;
  bool regular;
  std::string sort_name;
};

/// Without links. Folders first, then by name without regard to letter case; empty when the folder cannot be
/// read.
std::vector<Entry> sorted_entries(const fs::path& folder) {
  std::vector<Entry> entries;
  try {
    for (const fs::directory_entry& file : fs::directory_iterator(folder)) {
      if (is_link(file.path())) continue;
      const std::string name = file.path().filename().string();
      entries.push_back({file, name, file.is_regular_file(), lower(name)});
    }
  } catch (const fs::filesystem_error&) {
    return {};
  }
  std::ranges::stable_sort(entries, [](const Entry& a, const Entry& b) {
    // False sorts before true, so whatever is no regular file comes first. The names are compared
    // in lower case, and the stable sort leaves those that differ only in case in the order the
    // folder gave them.
    return std::tie(a.regular, a.sort_name) < std::tie(b.regular, b.sort_name);
  });
  return entries;
}

std::string title_of(const fs::path& file) {
  std::string text(TITLE_PROBE, '\0');
  std::ifstream in(file, std::ios::binary);
  in.read(text.data(), static_cast<std::streamsize>(text.size()));
  // Cut to what was really read. A file that cannot be opened leaves an empty text, and the title
  // then comes from its name.
  text.resize(static_cast<std::size_t>(in.gcount()));
  const auto front = front_matter(text);
  // The search begins behind the front matter, where a line with "# " is a comment and no heading.
  if (const std::size_t start = find_line(text, "# ", front ? front->end : 0); start != std::string::npos) {
    const std::string_view heading = std::string_view(text).substr(start + 2);
    if (const std::string title = collapse(heading.substr(0, heading.find('\n'))); !title.empty())
      return decode_lossy(title);
  }
  return display_name(decode_lossy(file.stem().string()));
}

/// Adds what the folder shows to `node`, whose path is that of the folder.
void walk(const fs::path& folder, DocsNode& node) {
  for (const Entry& entry : sorted_entries(folder)) {
    DocsNode child;
    child.path = (node.path.empty() ? "" : node.path + "/") + decode_lossy(entry.name);
    std::error_code error;
    if (entry.regular) {
      // This holds for files only: a folder whose name begins with "_" is listed.
      if (entry.name.starts_with('_')) continue;
      child.size = static_cast<std::int64_t>(entry.file.file_size(error));
      // A failed call gives -1 once converted, which would spoil the sums, so the file is dropped
      // before it is counted.
      if (error) continue;
      node.files += 1;
    } else if (entry.file.is_directory(error)) {
      child.dir = true;
      // The child must be complete before its sums are added to the parent and it is moved into
      // the list.
      walk(entry.file.path(), child);
      node.files += child.files;
    } else {
      continue;
    }
    node.size += child.size;
    node.children.push_back(std::move(child));
  }
}

Value nodes_to_json(const std::vector<DocsNode>& nodes) {
  List list;
  for (const DocsNode& node : nodes) list.push_back(node.to_json());
  return list;
}

/// The file that `path` names inside `root`, links followed.
fs::path contained_file(const fs::path& root, const std::string& path) {
  // `path` must be relative, since joining an absolute one would replace `root`; `docs_file` sees
  // to that. Links are resolved before the comparison, so a link is judged by its target: one that
  // stays inside is served.
  fs::path target;
  try {
    target = resolve_strict(root / path);
  } catch (const OsError& e) {
    // ENOTDIR arises when a path goes on behind a file, as in "a.md/x". To the caller that is a
    // missing document like any other; further errors, such as a lack of rights, pass through.
    if (e.code() != ENOENT && e.code() != ENOTDIR) throw;
    throw DocsError(404, "no such doc: " + path);
  }
  if (!is_inside(target, root)) {
    throw DocsError(422, "path resolves outside docs/ — refused (symlink escape)");
  }
  // This comes after the check of the place, so a folder outside is refused with 422 and not with
  // 404.
  if (!is_file(target)) throw DocsError(404, "not a file: " + path);
  return target;
}

std::string time_text(fs::file_time_type time) {
  // The file clock may count from another epoch than the system clock, hence the conversion.
  return utc_micros(std::chrono::floor<std::chrono::microseconds>(std::chrono::file_clock::to_sys(time)));
}

}  // namespace

Value DocsNode::to_json() const {
  Map node = {{"path", path}, {"dir", dir}, {"size", size}};
  if (dir) {
    node.set("files", files);
    node.set("children", nodes_to_json(children));
  }
  if (!title.empty()) node.set("title", title);
  return node;
}

Value DocsTree::to_json() const {
  return Map{
      {"tree", nodes_to_json(tree)}, {"total", total}, {"files", files}, {"oversize_hint", OVERSIZE_HINT}};
}

DocsTree docs_tree(const fs::path& root) {
  DocsNode top;
  if (is_dir(root)) walk(root, top);
  return {std::move(top.children), top.size, top.files};
}

void add_titles(const fs::path& root, std::vector<DocsNode>& tree) {
  for (DocsNode& node : tree) {
    add_titles(root, node.children);
    // A name that was not valid UTF-8 has replacement characters in `path`, which no longer leads
    // to the file; the title then comes from the name.
    if (!node.dir && lower(node.path).ends_with(".md")) node.title = title_of(root / node.path);
  }
}

Value DocsFileView::to_json() const {
  return Map{{"path", path}, {"size", size}, {"mtime", mtime}, {"content", content}};
}

DocsFileView docs_file(const fs::path& root, std::string_view path) {
  DocsFileView view;
  view.path = replace_all(path, "\\", "/");
  // For a path of slashes only, nothing is found and `erase` removes everything, so "//" is
  // refused as empty.
  view.path.erase(0, view.path.find_first_not_of('/'));
  while (view.path.ends_with('/')) view.path.pop_back();

  const std::vector<std::string_view> parts = split(view.path, "/");
  // Whole parts are compared, so "..notes.md" passes while "a/../b.md" does not. The colon rules
  // out drive letters such as "C:/x.md".
  if (view.path.empty() || contains(parts, "..") || view.path.find(':') != std::string::npos) {
    throw DocsError(422, "path must be relative and inside docs/ — traversal refused");
  }

  const fs::path file = contained_file(root, view.path);
  std::error_code error;
  view.size = static_cast<std::int64_t>(fs::file_size(file, error));
  if (!error) view.mtime = time_text(fs::last_write_time(file, error));
  // Stands for both calls: the time is asked for only when the size was found, so `error` holds
  // the first failure.
  if (error) throw_os_error(error.value(), file.string());
  // Checked before reading, so that a huge file is never loaded. Exactly `MAX_FILE` bytes still
  // pass.
  if (view.size > MAX_FILE) {
    throw DocsError(413, view.path + " is " + grouped(view.size) + " bytes — the viewer caps at " +
                             grouped(MAX_FILE) + "; read it from the repository");
  }
  view.content = read_bytes(file);
  // The raw bytes are probed, before decoding: a zero byte at index 8191 refuses the file, one at
  // index 8192 goes unnoticed.
  if (view.content.substr(0, TEXT_PROBE).find('\0') != std::string::npos) {
    throw DocsError(415, view.path + " is not a text file");
  }
  view.content = decode_lossy(std::move(view.content));
  return view;
}

}  // namespace tarnvel::docs_viewer
