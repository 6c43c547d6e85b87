#pragma once

#include <map>
#include <string>
#include <string_view>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/web/jobs.h"
#include "tests/support/folder.h"

namespace tarnvel::testing {

/// A hub for handlers, which have its pages rebuilt in the background.
class BoardHub {
 public:
  explicit BoardHub(std::string_view config = "") {
    write("tarnvel.yml", config);
    write("cards/shop/_progress.md", "");
  }
  ~BoardHub() { jobs::rebuild_wait(path()); }

  fs::path path() const { return around / "hub"; }
  fs::path write(const std::string& name, std::string_view bytes) const {
    return around.write("hub/" + name, bytes);
  }
  std::string read(const std::string& name) const { return around.read("hub/" + name); }
  /// Writes `cards/shop/<key>.md`; `fields` are further lines of its `card` block, set apart by "; ".
  void add_card(const std::string& key, std::string_view fields = "", std::string_view body = "") const {
    const std::string lines = fields.empty() ? "" : "  " + replace_all(fields, "; ", "\n  ") + "\n";
    write(card_file(key), "---\ncard:\n  key: " + key + "\n" + lines + "---\n" + std::string(body));
  }
  std::string card(const std::string& key) const { return read(card_file(key)); }

  /// Every file in and around the hub with its bytes, and every folder, once the pages are built.
  std::map<std::string, std::string> files() const {
    jobs::rebuild_wait(path());
    std::map<std::string, std::string> found;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(around.path())) {
      found[shown_path(entry.path(), path())] = is_file(entry.path()) ? read_bytes(entry.path()) : "";
    }
    return found;
  }
  /// Whether the pages were built since this was last asked.
  bool rebuilt() const {
    jobs::rebuild_wait(path());
    return fs::remove(path() / "cards/index.md");
  }

  Folder around;

 private:
  static std::string card_file(const std::string& key) { return "cards/shop/" + key + ".md"; }
};

}  // namespace tarnvel::testing
