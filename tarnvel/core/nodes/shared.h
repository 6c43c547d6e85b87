#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/nodes.h"

/// What the sources of this library share.
namespace tarnvel::nodes {

/// The card type of the outer and the inner tier; "" in a hub without nodes.
std::string outer_type(const Config& cfg);
std::string inner_type(const Config& cfg);

struct Located {
  cards::CardRecord card;
  std::string section;
};
/// A card that is to be changed. Refuses an unknown one with 404, in the name of the request's `field`, and
/// one in an unfinished merge with 409.
Located card_to_change(const Config& cfg, std::string_view key, std::string_view field = "key");
/// The same, and with 409 one that is no node.
Located node_to_change(const Config& cfg, std::string_view key, std::string_view field = "key");

/// The key of the nearest node of that type around a folder, itself included; "" without one.
std::string enclosing_node(const Config& cfg, const std::string& section, fs::path folder,
                           std::string_view type);

/// The files and folders that a call makes: they vanish with this object unless the call ends well.
class NewFiles {
 public:
  NewFiles() = default;
  ~NewFiles();
  NewFiles(const NewFiles&) = delete;
  NewFiles& operator=(const NewFiles&) = delete;

  /// Makes the folder and all missing parents.
  void make_folders(const fs::path& folder);
  /// `FileExists` when anything has that name already.
  void create(const fs::path& file, std::string_view bytes);
  /// Takes in a file that was made elsewhere.
  void add(const fs::path& file) { made_.push_back(file); }
  void keep() { made_.clear(); }

 private:
  std::vector<fs::path> made_;
};

/// Leaves a file among those of a card that is to be deleted, unless it has others, so that `Keys` passes its
/// key over.
void keep_taken(const Config& cfg, std::string_view key, std::string_view why, NewFiles& made);
/// A folder for a node of that title, in no use yet.
fs::path free_folder(const fs::path& parent, std::string_view title);
/// `store_attachments`, undone with `made`.
std::vector<std::string> store_files(const Config& cfg, std::string_view key, const Value& files,
                                     NewFiles& made);

}  // namespace tarnvel::nodes
