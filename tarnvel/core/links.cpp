/*
 * Finds card files, or a whole cards folder, that a link takes to a place the team does not share,
 * and words the message for such files. Links are resolved first; what then lies in the hub's
 * repository is asked of git in one call, and the rest is judged by its place. Without an answer
 * from git, the places asked about count as not shared.
 */
#include "tarnvel/core/links.h"

#include <functional>
#include <set>

#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::links {
namespace {

constexpr double TIMEOUT = 20;  // seconds

/// Whether the place, which is no link, is one of the hub's repository. Those of a clone inside it are not.
bool lies_in_repository(const fs::path& hub, const fs::path& place) {
  const fs::path folder = is_dir(place) ? place : place.parent_path();
  return repository::stays_inside(hub, place) &&
         repository::nearest_top(folder) == repository::nearest_top(hub);
}

/// Of the names, each with a NUL at its end, those that git ignores; nothing without an answer.
std::optional<std::set<std::string, std::less<>>> ignored(const fs::path& top, const std::string& names) {
  constexpr int NONE_IS_IGNORED = 1;
  const auto answer = identity::_git({"check-ignore", "--stdin", "-z"}, top, TIMEOUT, names);
  // git check-ignore ends with 0 when some name is ignored and 1 when none is; anything higher is
  // an error, not an answer.
  if (!answer || answer->returncode > NONE_IS_IGNORED) return {};
  // The length is given because a plain "\0" literal would make an empty view.
  const std::vector<std::string_view> found = split(answer->out, std::string_view("\0", 1));
  return std::set<std::string, std::less<>>(found.begin(), found.end());
}

/// `may_lie_outside` tells of a place that does whether the team shares it all the same.
std::vector<fs::path> not_shared(const fs::path& hub, const std::vector<fs::path>& places,
                                 const std::function<bool(const fs::path&)>& may_lie_outside) {
  const auto top = repository::nearest_top(hub);
  std::vector<fs::path> found;
  std::vector<std::pair<fs::path, std::string>> in_question;  // with their names in git
  std::string names;
  for (const fs::path& place : places) {
    const fs::path real = resolve(place);
    if (!tarnvel::exists(real) || repository::is_private(path_text(real))) {
      found.push_back(place);
    } else if (!lies_in_repository(hub, real)) {
      if (!may_lie_outside(place)) found.push_back(place);
    } else if (top) {
      // Without a repository above the hub git is not asked, and an existing place inside the hub
      // that is not private counts as shared.
      in_question.emplace_back(place, shown_path(real, *top));
      names += in_question.back().second + '\0';
    }
  }
  if (in_question.empty()) return found;
  const auto ignored_names = ignored(*top, names);
  for (const auto& [place, name] : in_question) {
    if (!ignored_names || ignored_names->contains(name)) found.push_back(place);
  }
  return found;
}

bool is_card_of_listed_section(const config::Config& cfg, const fs::path& cards, const fs::path& file) {
  // The first part below `cards` is the section: cards/a/K-1.md gives a.
  const fs::path section = *file.lexically_relative(cards).begin();
  return suffix(file.filename().string()) == ".md" && is_inside(file, cards / section) &&
         contains(cfg.section_order, section.string());
}

}  // namespace

std::vector<fs::path> foreign_files(const config::Config& cfg, const fs::path& cards,
                                    const std::vector<fs::path>& files) {
  const fs::path folder = resolve(cards);
  std::vector<fs::path> linked;
  for (const fs::path& file : files) {
    // Compared with the resolved folder, so that a link at `cards` itself does not make every file
    // below it count as linked; is_foreign deals with that one.
    if (resolve(file) != folder / file.lexically_relative(cards)) linked.push_back(file);
  }
  return not_shared(cfg.root, linked,
                    [&](const fs::path& file) { return is_card_of_listed_section(cfg, cards, file); });
}

std::string told(const config::Config& cfg, const std::vector<fs::path>& foreign) {
  if (foreign.empty()) return "";
  // Three files give the path of the first and " and 2 more".
  const std::string more = foreign.size() > 1 ? " and " + std::to_string(foreign.size() - 1) + " more" : "";
  return shown_path(foreign[0], cfg.root) + more +
         ": left out of the site, for a link leads to what is not shared";
}

bool is_foreign(const config::Config& cfg, const fs::path& cards) {
  const auto never = [](const fs::path&) { return false; };
  // A folder that is no link is never foreign. A link is when the hub itself lies inside it, and
  // unlike single card files the folder gets no exception for lying outside the repository.
  return is_link(cards) && (is_inside(cfg.root, cards) || !not_shared(cfg.root, {cards}, never).empty());
}

}  // namespace tarnvel::links
