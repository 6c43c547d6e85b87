// Roles, skill names, triggers.

#include "tarnvel/core/roles.h"
#include "tarnvel/base/text.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

// A hub may have no status for the hand-over. With "To Test" the text says "ends it at To Test"
// and "To Test flip", without one "leaves its status" and "hand-over".
std::string trigger_lines(const Config& cfg, const Role& role) {
  const std::string review = status_name(cfg, "totest");
  const std::string story = collapse(story_word(cfg));
  return fill(role.trigger, {{"pid", cfg.project_id},
                             {"name", cfg.project_name},
                             {"epic", cfg.hierarchy.empty() ? "Epic" : collapse(cfg.hierarchy.front().label)},
                             {"story", story},
                             {"plain_story", lower(story)},
                             {"closed", status_name(cfg, "done")},
                             {"ends", review.empty() ? "leaves its status" : "ends it at " + review},
                             {"handover", review.empty() ? "hand-over" : review + " flip"}});
}

}  // namespace

std::vector<std::string> role_ids() {
  std::vector<std::string> ids;
  for (const Role& role : ROLES) ids.emplace_back(role.id);
  return ids;
}

std::vector<std::string> expected_skill_names(std::string_view pid) {
  std::vector<std::string> names = role_ids();
  for (std::string& name : names) name += "-" + std::string(pid);
  return names;
}

// Takes off one ending at most: "review-card-card" in project "card" gives "review-card". A name
// with another ending comes back whole, so the result need not be a role.
std::string role_of(std::string_view name, std::string_view pid) {
  const std::string ending = "-" + std::string(pid);
  if (name.ends_with(ending)) name.remove_suffix(ending.size());
  return std::string(name);
}

std::optional<std::string> skill_name(std::string_view role, std::string_view pid) {
  const auto names = expected_skill_names(pid);
  const std::string full_name = std::string(role) + "-" + std::string(pid);
  // The name as given is tried first, so a full name does not get the id twice. "review-card" in
  // project "card" is no full name, though it ends like one, and becomes "review-card-card".
  for (const std::string_view name : {role, std::string_view(full_name)}) {
    if (contains(names, name)) return std::string(name);
  }
  return std::nullopt;
}

std::string skill_role(const Config& cfg, std::string_view name) {
  // skill_name also accepts a bare role, but then returns a longer name, so "progress" is refused
  // here and only "progress-acme" passes.
  if (skill_name(name, cfg.project_id) != name) {
    throw LookupError("project " + cfg.project_id + " has no skill " + std::string(name), std::string(name));
  }
  return role_of(name, cfg.project_id);
}

// The closing fence must stay the very end, since with_lines cuts it off by length.
std::string _trigger(const Config& cfg, std::string_view role) {
  return "---\nname: " + std::string(role) + "-" + cfg.project_id + "\ndescription: >-\n" +
         trigger_lines(cfg, known_role(role)) + "---\n";
}

std::string skill_description(const Config& cfg, std::string_view name) {
  const Role& role = known_role(role_of(name, cfg.project_id));
  return collapse(trigger_lines(cfg, role));
}

}  // namespace tarnvel::playbooks
