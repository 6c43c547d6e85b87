#pragma once

#include <string>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/core/config.h"

/// Links among the cards, and what others may see through them.
///
/// They come with a stranger's clone or with any commit, and a team may publish its dashboard site. Any
/// thread.
namespace tarnvel::links {

/// Of these files, which lie below the folder with the cards, those that a link leads to and that the team
/// does not share: git ignores them, they are private, or they lie outside the hub's repository. There, only
/// the cards of a linked section may lie, when the hub lists it. Where git does not answer, none is shared.
std::vector<fs::path> foreign_files(const config::Config& cfg, const fs::path& cards,
                                    const std::vector<fs::path>& files);

/// What people are told of them when they are left out; "" for none.
std::string told(const config::Config& cfg, const std::vector<fs::path>& foreign);

/// Whether the folder with the cards is itself a link to what the team does not share, or to a folder that
/// the hub lies in.
bool is_foreign(const config::Config& cfg, const fs::path& cards);

}  // namespace tarnvel::links
