// What a hub calls things, and what it has: the procedures, the skills and `AGENTS.md` speak of that only.

#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sharing.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

std::string code_span(const std::string& text) { return "`" + text + "`"; }

/// The card types of the hub's pack that are no tiers.
std::vector<packs::PackCardType> work_types(const Config& cfg) {
  std::vector<packs::PackCardType> types;
  if (!cfg.pack) return types;
  std::ranges::copy_if(cfg.pack->card_types, std::back_inserter(types),
                       [&](const auto& type) { return !cfg.hierarchy_types.contains(type.id); });
  return types;
}

/// The types that new cards can have: the one that they get without being asked, or those to be chosen.
std::string type_choices(const Config& cfg, bool usual) {
  std::vector<std::string> choices;
  for (const packs::PackCardType& type : work_types(cfg)) {
    if ((type.id == cfg.hierarchy_leaf) == usual)
      choices.push_back(code_span(type.id) + " (" + type.name + ")");
  }
  return join(choices, ", ");
}

/// The evidence that types of cards need, since the cards themselves do not name it.
std::string evidence_line(const Config& cfg) {
  std::vector<std::string> parts;
  for (const packs::PackCardType& type : work_types(cfg)) {
    std::vector<std::string> ids;
    for (const packs::PackField& field : type.evidence) ids.push_back(code_span(field.id));
    if (!ids.empty()) parts.push_back(join(ids, ", ") + " on a card of type " + code_span(type.id));
  }
  return join(parts, "; ");
}

/// The first status of a stage as a card has it, and as it differs for the types of cards that have statuses
/// of their own; "" when the stage is nowhere.
std::string status_by_type(const Config& cfg, std::string_view stage) {
  const auto shown = [](const std::string& name) {
    return name.empty() ? "unchanged" : code_span(_yq(name));
  };
  const std::string usual = status_name(cfg, stage);
  std::string text = shown(usual);
  bool any = !usual.empty();
  for (const packs::PackCardType& type : work_types(cfg)) {
    const std::string name = status_name(cfg, stage, type.id);
    if (name != usual) text += "; " + shown(name) + " on a card of type " + code_span(type.id);
    any = any || !name.empty();
  }
  return any ? text : "";
}

/// All statuses of the stages, of any type of card.
std::string statuses_in(const Config& cfg, std::initializer_list<std::string_view> stages) {
  std::vector<std::string> names;
  for (const std::string_view stage : stages) {
    for (const config::StatusEntry& entry : cfg.stage_statuses(stage)) {
      if (const std::string name = code_span(entry.name); !contains(names, name)) names.push_back(name);
    }
  }
  return join(names, ", ");
}

/// Whether a code repository shares the hub's checkout.
bool has_code_around(const Config& cfg) {
  const auto checkout = find_repo_root(cfg.root);
  return checkout && std::ranges::any_of(cfg.code_repos, [&](const config::CodeRepo& repo) {
           return is_dir(repo.path) && find_repo_root(repo.path) == checkout;
         });
}

}  // namespace

std::string status_name(const Config& cfg, std::string_view stage, std::string_view type) {
  return config::first_status(cfg.status_table_for(type), stage);
}

Fields hub_words(const Config& cfg) {
  std::vector<std::string> own = sharing::own_paths(cfg), not_own = {"':!.'"};
  const bool has_own_folder = own.front() == ".";
  if (!has_own_folder) {
    not_own.clear();
    for (const std::string_view path : repository::HUB_PATHS)
      not_own.push_back("':!" + std::string(path) + "'");
  }
  for (const std::string& but : repository::but_private()) own.push_back("'" + but + "'");
  // Whatever else lies in the checkout, listed as code or not, has commits on the same branch.
  const bool guest = !has_own_folder || resolve(repository::top_folder(cfg.root)) != resolve(cfg.root);
  const bool tiers = !cfg.hierarchy.empty();
  const std::string review = status_name(cfg, "totest"), handover = status_by_type(cfg, "totest");
  return {{"pid", cfg.project_id},
          {"name", cfg.project_name},
          {"sections", _sections_line(cfg)},
          {"code", cfg.code_repos.empty() && cfg.remote_repos.empty() ? "" : "yes"},
          {"around", has_code_around(cfg) ? "yes" : ""},
          {"guest", guest ? "yes" : ""},
          {"own", join(own, " ")},
          {"paths", has_own_folder ? "" : "yes"},
          {"not_own", join(not_own, " ")},
          {"push", "{push}"},  // a word of git's
          {"hours", cfg.scheduling == "time" ? "yes" : ""},
          {"story", story_word(cfg)},
          {"story_type", tiers ? cfg.hierarchy.back().type : ""},
          {"leaf", type_choices(cfg, true)},
          {"types", type_choices(cfg, false)},
          {"technical", cfg.hierarchy_leaf.empty() ? "yes" : ""},
          {"evidence", evidence_line(cfg)},
          {"kinds", join(change_class::kinds_of(&cfg), ", ")},
          {"ready", status_by_type(cfg, "todo")},
          {"review", review},
          {"review_y", _yq(review)},
          {"handover", handover},
          {"quoted", contains(handover, '"') ? "yes" : ""},
          {"rework", statuses_in(cfg, {"revise"})},
          {"closed", statuses_in(cfg, {"done"})},
          {"finished", statuses_in(cfg, {"totest", "done"})},
          {"language", cfg.language}};
}

}  // namespace tarnvel::playbooks
