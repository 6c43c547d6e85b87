#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// The manager's own material of a hub: single files, and whole folders ("material roots").
///
/// Listed in `cards/_files/.sources.json`. Changes are safe between threads; a list that cannot be read is
/// an `OsError` or a `ParseError`, so that it is never overwritten.
namespace tarnvel::sources {

/// Where copies are kept, below the cards folder.
inline constexpr std::string_view SOURCES_REL = "_files/sources";

struct SourceRecord {
  std::string rel;  // joined to the hub folder it names the file
  std::string kind, note;
  std::string origin;  // where a copy came from, written like `rel`; else ""
  std::string added;   // YYYY-MM-DD

  Value to_json() const;
};

struct RootRecord {
  std::string id;
  std::string path;  // relative to the hub folder
  std::string kind, note, added;

  Value to_json() const;
};

/// Lists a file that lies in the hub and stays where it is; a listed one is brought up to date, an empty
/// note leaves the old one. An empty kind is worked out from the name. `ValueError` for a file outside the
/// hub.
SourceRecord register_source(const fs::path& hub, const fs::path& file, std::string_view note = "",
                             std::string_view kind = "");
/// Takes in files and folders of this machine; relative paths count from the working folder. Files from
/// outside the hub, its code repositories and its material roots are copied into the hub unless they are
/// too large for it. A record per path; a path that cannot be read ends the call with its `OsError`, what
/// came before it stays. A copy takes the place of the older one whose `rel` is `replaces`.
List ingest(const fs::path& hub, const std::vector<std::string>& paths, std::string_view note = "",
            std::string_view replaces = "");
/// Lists a folder; a listed one gets the new kind and note, where they are not empty.
RootRecord register_dir_root(const fs::path& hub, const fs::path& dir, std::string_view kind,
                             std::string_view note);
/// By a file's `rel` or "dir:<id>" for a folder, also out of the `knowledge` block of `tarnvel.yml`; false
/// when nothing of the kind is listed. Deletes the file only when it lies in the hub's `cards/_files`.
bool remove_source(const fs::path& hub, std::string_view rel);

struct SourceFile {
  std::string rel, kind, note;
  std::string in_repo;   // id of the code repository it lies in, or ""
  std::string dir_root;  // id of the material root it lies in, or ""
  bool exists = false;

  Value to_json() const;
};
/// Every file of the hub's material once: listed files, those of the material roots, those that
/// `tarnvel.yml` names.
std::vector<SourceFile> list_sources(const fs::path& hub);
std::vector<SourceFile> list_sources(const config::Config& cfg);

struct DirRoot {
  std::string id;
  fs::path root;  // absolute; may be missing
  std::string kind, note;

  Value to_json() const;
};
std::vector<DirRoot> list_dir_roots(const config::Config& cfg);
/// The folders outside the hub that may be read: `repo:<id>` and `dir:<id>`. One that is not on this machine
/// may be empty.
std::map<std::string, fs::path> roots(const config::Config& cfg);

/// markdown, text, pdf, word, sheet, slides, image, data or other, by the name's extension.
std::string _kind_of(std::string_view file_name);
/// Whether people read it as a document: a file of the kinds markdown to slides.
bool is_document(std::string_view file_name);
/// Whether people are shown what has that name: no hidden file, no folder of tools.
bool is_shown(std::string_view name);

}  // namespace tarnvel::sources
