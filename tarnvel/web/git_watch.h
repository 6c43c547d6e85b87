#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tarnvel/core/merges.h"
#include "tarnvel/core/sharing.h"

/// What the board tells of a hub's place in git.
namespace tarnvel::git_watch {

struct Report {
  std::optional<sharing::Unshared> unshared;
  std::vector<merges::UnchosenFile> unchosen;
  std::vector<std::string> warnings;  // a branch of one's own, and folders that git ignores
};
/// As it was at the last look; empty before the first. Never waits: looks are taken in the background, once a
/// minute while somebody asks, and soon after a commit or a push. Any thread.
std::shared_ptr<const Report> latest(const fs::path& hub);

}  // namespace tarnvel::git_watch
