#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// A read-only view of a hub's `docs` folder that never leaves it. Any thread.
namespace tarnvel::docs_viewer {

/// The largest file that is shown, in bytes.
inline constexpr std::int64_t MAX_FILE = 1'048'576;
/// Sent along with every tree: from this size on a file is worth a remark.
inline constexpr std::int64_t OVERSIZE_HINT = 65'536;

/// A refused file.
class DocsError : public Error {
 public:
  DocsError(int status, std::string detail) : Error(std::move(detail)), status_(status) {}

  /// 404, 413, 415 or 422.
  int status() const noexcept { return status_; }
  const std::string& detail() const noexcept { return message(); }
  std::string_view type() const noexcept override { return "DocsError"; }

 private:
  int status_;
};

struct DocsNode {
  std::string path;  // relative to `docs`, with "/"
  bool dir = false;
  std::int64_t size = 0;  // of a folder: of all listed files below it
  std::int64_t files = 0;
  std::string title;  // of a markdown file, once `add_titles` has read it
  std::vector<DocsNode> children;

  Value to_json() const;
};

struct DocsTree {
  std::vector<DocsNode> tree;
  std::int64_t total = 0, files = 0;

  Value to_json() const;
};
/// Folders first, then by name; without links and files whose names begin with "_". Empty when there is no
/// such folder. Reads no file.
DocsTree docs_tree(const fs::path& root);
/// Gives each markdown file of the tree its first heading as title, else one made from its name.
void add_titles(const fs::path& root, std::vector<DocsNode>& tree);

struct DocsFileView {
  std::string path;
  std::int64_t size = 0;
  std::string mtime;  // UTC
  std::string content;

  Value to_json() const;
};
/// `DocsError` for a path that leads nowhere or out of the folder, a file too large, one that is no text;
/// `OsError` when it cannot be read.
DocsFileView docs_file(const fs::path& root, std::string_view path);

}  // namespace tarnvel::docs_viewer
