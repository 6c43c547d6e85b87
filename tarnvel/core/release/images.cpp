/*
 * Keeps the flags by which a person declares a card's images clean, and checks that a text to be
 * published uses flagged images alone. The flags lie in a JSON file in the card's files folder,
 * with the digest of the content that was seen, so a changed image loses its flag although nobody
 * edits the flags. card_files lists the folder together with the flags that still hold, and both
 * set_clean and publishable decide by that list. copy_into serves the publication, placing files
 * in a folder without overwriting different content.
 */
#include <algorithm>
#include <mutex>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/release/shared.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::release {
namespace {

// The leading dot keeps the flags themselves out of card_files.
constexpr std::string_view FLAGS_FILE = ".clean.json";
constexpr std::size_t SHOWN_HINT = 60;  // characters

/// {name: {`by`, `on`, `sha`}}; none when the file is missing or broken.
Map load_flags(const fs::path& folder) {
  try {
    return is_own_file(folder / FLAGS_FILE) ? json_parse(read_bytes(folder / FLAGS_FILE)).map() : Map();
  } catch (const Error&) {
    return {};
  }
}

/// The same for who will change them: broken ones are refused, so that nobody's are lost.
Map flags_to_change(const fs::path& folder) {
  const fs::path file = folder / FLAGS_FILE;
  return is_own_file(file) ? merges::object_to_change(file, "which images are clean") : Map();
}

void save_flags(const fs::path& folder, const Map& flags) {
  write_own(folder / FLAGS_FILE, json_pretty(flags) + "\n");
}

/// A flag holds for the content that the person saw, not for the name.
Value holding_flag(const Value& flag, const fs::path& file) {
  try {
    // A name without a flag gives a null value, which is no map, so the file is not even read for
    // it.
    if (!flag.is_map() || flag.get("sha").text() != sha256_hex(read_bytes(file))) return {};
  } catch (const OsError&) {
    return {};
  }
  return Map{{"by", flag.get("by")}, {"on", flag.get("on")}};
}

// The pointer leads into the list and holds as long as the list lives unchanged.
const Value* find_file(const List& files, std::string_view name) {
  const auto found =
      std::ranges::find(files, name, [](const Value& file) { return file.get("name").text(); });
  return found != files.end() ? &*found : nullptr;
}

/// "png, jpg, …": what is published as an image.
std::string join_extensions() {
  std::vector<std::string> kinds;
  for (const std::string_view extension : guide::INLINE_IMAGE_EXT) kinds.emplace_back(extension.substr(1));
  return join(kinds, ", ");
}

/// How the hints of the templates begin.
std::vector<std::string_view> hint_beginnings() {
  // Takes the "<" and the 20 characters after it. A line that ends or has a "{" within them gives
  // no beginning, because a placeholder is filled in and the text would no longer be found.
  const Pattern hint(R"(^(?:## )?(<[^\n{]{20}))", Pattern::MULTILINE);
  std::vector<std::string_view> beginnings;
  for (const std::string_view text : {playbooks::RELEASE_NOTE_TEMPLATE, playbooks::USER_GUIDE_TEMPLATE,
                                      playbooks::GUIDE_CHAPTER_TEMPLATE}) {
    for (const Pattern::Match& match : hint.all(text)) beginnings.push_back(group_text(text, match, 1));
  }
  return beginnings;
}

void refuse_hints(std::string_view markdown) {
  static const std::vector<std::string_view> BEGINNINGS = hint_beginnings();
  std::size_t start = std::string_view::npos;
  // npos is the largest value, so the minimum is the earliest hint in the text, or npos when there
  // is none.
  for (const std::string_view beginning : BEGINNINGS) start = std::min(start, markdown.find(beginning));
  if (start == std::string_view::npos) return;
  throw ReleaseError("a hint is still in the text: " + collapse(first(markdown.substr(start), SHOWN_HINT)));
}

}  // namespace

// If shot.png is taken by other content, shot-2.png is tried, then shot-3.png. A file with the
// same bytes gives its name back, so that repeating a publication adds no copies.
std::string name_in(const fs::path& folder, const fs::path& file) {
  const std::string bytes = read_bytes(file);
  std::string name = file.filename().string();
  for (int number = 2;; ++number) {
    // A link counts as taken even when exists finds nothing behind it, so that no file is written
    // through it.
    if (!tarnvel::exists(folder / name) && !is_link(folder / name)) return name;
    if (is_own_file(folder / name) && read_bytes(folder / name) == bytes) return name;
    name = file.stem().string() + "-" + std::to_string(number) + file.extension().string();
  }
}

fs::path copy_into(const fs::path& folder, const fs::path& file) {
  const fs::path copy = folder / name_in(folder, file);
  make_folders(folder);
  // An existing file under this name already has the same bytes, as name_in has compared them.
  if (!is_file(copy)) write_own(copy, read_bytes(file));
  return copy;
}

std::string card_file_name(const Config& cfg, std::string_view key, const fs::path& folder,
                           const std::string& path) {
  // Normalizing resolves the dots before folders are compared. From cards/communications,
  // "../_files/guide-v1/shot.png" gives "shot.png" for the card GUIDE-V1, while a file in a folder
  // below guide-v1 gives "".
  const fs::path file = normalized(folder / path);
  return file.parent_path() == files_folder(cfg, key) ? file.filename().string() : "";
}

// The whole flags file is read, changed and written back, so the caller has to hold the config
// lock, as set_clean does; else a flag set at the same moment could be lost.
void flag_clean(const Config& cfg, std::string_view key, const std::string& name, const Stamp& stamp) {
  const fs::path folder = files_folder(cfg, key);
  Map flags = flags_to_change(folder);
  flags.set(name, Map{{"by", stamp.by}, {"on", stamp.on}, {"sha", sha256_hex(read_bytes(folder / name))}});
  save_flags(folder, flags);
}

}  // namespace tarnvel::release

namespace tarnvel::guide {

using namespace release;

List card_files(const Config& cfg, std::string_view key) {
  // An unusable key or folder gives an empty list and no error; set_clean and publishable then
  // report the wanted name as missing.
  if (!is_plain_name(trim(key)) || !cfg.files_of(key)) return {};
  const fs::path folder = files_folder(cfg, key);
  if (!is_dir(folder) || !repository::stays_inside(cfg.root, folder)) return {};
  std::vector<std::string> names = list_names(folder);
  std::ranges::sort(names, std::less(), cards::natural_key);

  const Map flags = load_flags(folder);
  List files;
  for (const std::string& name : names) {
    const fs::path file = folder / name;
    std::error_code gone;
    // The form with an error code does not throw, so a file that vanished after the listing is
    // merely skipped.
    const std::uintmax_t size = fs::file_size(file, gone);
    if (gone || name.starts_with('.') || !is_own_file(file)) continue;
    const bool image = contains(INLINE_IMAGE_EXT, suffix(name));
    files.push_back(Map{{"name", name},
                        {"rel", shown_path(file, cfg.root)},
                        {"size", size},
                        {"image", image},
                        {"clean", image ? holding_flag(flags.get(name), file) : Value()}});
  }
  return files;
}

Map set_clean(const Config& cfg, std::string_view key, std::string_view name, bool on, const std::string& by,
              std::optional<Date> today) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  const List files = card_files(cfg, key);
  const Value* file = find_file(files, name);
  // The card is looked up when the file was found, so a missing file and a missing card end in the
  // same message.
  const std::optional<CardRecord> card = file ? nodes::find_card(cfg, key).first : std::nullopt;
  if (!card) throw ReleaseError("no such file on " + upper(trim(key)) + ": " + std::string(name));
  if (!file->get("image").boolean()) throw ReleaseError("only an image can be flagged clean");
  merges::require_chosen(card->path);

  // A null "clean" means that no flag holds, so there is work when on is true without a flag or
  // false with one. A flag for older content counts as none: switching on replaces it, switching
  // off leaves it in the file.
  const bool changed = on == file->get("clean").is_null();
  if (changed) {
    if (on) {
      flag_clean(cfg, key, std::string(name), {by, date_text(today.value_or(cfg.today()))});
    } else {
      Map flags = flags_to_change(files_folder(cfg, key));
      flags.erase(name);
      save_flags(files_folder(cfg, key), flags);
    }
    const std::string deed = on ? " flagged clean by " : " flag removed by ";
    mutate::append_log(card->path, "🖼 " + std::string(name) + deed + by, today);
  }
  return {{"key", card->key}, {"name", name}, {"clean", on}, {"changed", changed}};
}

// Uses relink_images just to visit the image paths: the function passed in returns them as they
// are, and the new text is dropped. The names come back once each, in order of appearance, and the
// first image that fails a check throws.
std::vector<std::string> publishable(const Config& cfg, std::string_view key, std::string_view markdown,
                                     const fs::path& folder) {
  refuse_hints(markdown);
  const List files = card_files(cfg, key);
  std::vector<std::string> images;
  relink_images(markdown, [&](const std::string& path) {
    // A path outside the card's files folder gives "", which no listed file is called, so it is
    // refused below. Images on the web do not get here.
    const std::string name = card_file_name(cfg, key, folder, path);
    const Value* file = find_file(files, name);
    if (!file) throw ReleaseError("no such file on " + upper(trim(key)) + ": " + path);
    if (!file->get("image").boolean()) {
      throw ReleaseError(name + " cannot be published as an image — use " + join_extensions());
    }
    if (file->get("clean").is_null()) {
      throw ReleaseError(name + " is not flagged clean — look at it and flag it first");
    }
    if (!contains(images, name)) images.push_back(name);
    return path;
  });
  return images;
}

}  // namespace tarnvel::guide
