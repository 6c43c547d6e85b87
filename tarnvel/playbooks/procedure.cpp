// The procedures, and who serves them.

#include <algorithm>

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/content.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/playbooks/skills.h"

namespace tarnvel::playbooks {

namespace {

thread_local std::optional<bool> hosted_override;

/// The evidence that types of cards need, since the cards themselves do not name it; "none" without any.
std::string evidence_line(const Config& cfg) {
  std::vector<std::string> parts;
  if (cfg.pack) {
    for (const packs::PackCardType& type : cfg.pack->card_types) {
      std::vector<std::string> ids;
      for (const packs::PackField& field : type.evidence) ids.push_back("`" + field.id + "`");
      if (!ids.empty()) parts.push_back(join(ids, ", ") + " on a card of type `" + type.id + "`");
    }
  }
  return parts.empty() ? "none" : join(parts, "; ");
}

/// A status as `name_for` gives it, and as it differs for the types of cards that have statuses of their own.
std::string status_by_type(const Config& cfg, const auto& name_for) {
  const std::string usual = name_for("");
  std::string text = "`" + usual + "`";
  if (!cfg.pack) return text;
  for (const packs::PackCardType& type : cfg.pack->card_types) {
    const std::string name = name_for(type.id);
    if (name != usual && !contains(cfg.hierarchy_types, type.id))
      text += "; `" + name + "` on a card of type `" + type.id + "`";
  }
  return text;
}

/// All statuses of cards that are in review or closed.
std::string finished_statuses(const Config& cfg) {
  std::vector<std::string> names;
  for (const std::string_view stage : {"totest", "done"}) {
    for (const config::StatusEntry& entry : cfg.stage_statuses(stage)) {
      if (const std::string name = "`" + entry.name + "`"; !contains(names, name)) names.push_back(name);
    }
  }
  return join(names, ", ");
}

std::string procedure(const Config& cfg, const std::string& role, int port) {
  _require_harmless_id(cfg.project_id);
  const auto handover = [&](std::string_view type) { return handover_status(cfg, type); };
  const auto ready = [&](std::string_view type) { return cfg.status_entry("To Do", type).name; };
  return content::service().procedure(role, {{"pid", cfg.project_id},
                                             {"name", cfg.project_name},
                                             {"port", std::to_string(port)},
                                             {"sections", _sections_line(cfg)},
                                             {"evidence", evidence_line(cfg)},
                                             {"review", handover("")},
                                             {"review_by_type", status_by_type(cfg, handover)},
                                             {"ready_by_type", status_by_type(cfg, ready)},
                                             {"finished", finished_statuses(cfg)}});
}

}  // namespace

ContentMissing::ContentMissing(std::string role)
    : RuntimeError("the procedure of '" + role +
                   "' is not in this install — it is served by the Dovrask cloud (`tarnvel playbook " + role +
                   "` prints the current one)"),
      role_(std::move(role)) {}

std::string render_playbook(const Config& cfg, std::string_view name, std::optional<bool> no_code_quotes) {
  if (!content::service().companion()) {
    return procedure(cfg, _skill_role(cfg, name), cfg.port);
  }
  const std::string skill = render_skill(cfg, name, no_code_quotes);
  const auto front = front_matter(skill);
  std::string text;
  for (const std::string_view line : lines_lf(std::string_view(skill).substr(front ? front->end : 0))) {
    if (text.empty() && line.empty()) continue;
    if (!line.starts_with("<!-- tarnvel:generated")) text.append(line).append("\n");
  }
  if (!text.empty()) text.pop_back();
  return text;
}

std::string handover_status(const Config& cfg, std::string_view type) {
  const auto& table = cfg.status_table_for(type);
  for (const std::string_view stage : {"totest", "inprog"}) {
    const auto entry = std::ranges::find(table, stage, &config::StatusEntry::stage);
    if (entry != table.end()) return entry->name;
  }
  return table.front().name;
}

std::optional<Builders> builders() {
  if (!content::service().companion()) return std::nullopt;
  Builders table;
  for (const std::string& role : role_ids()) {
    if (!is_file(data_folder() / "procedures" / (role + ".md"))) continue;
    table[role + "-{pid}"] = [role](const Config& cfg, const fs::path&, int port) {
      return _trigger(cfg, role) + _marker(cfg.project_id) + "\n\n" + procedure(cfg, role, port);
    };
  }
  return table;
}

Builders module_attr(std::string_view name) {
  if (name == "_BUILDERS") {
    if (auto table = builders()) return *std::move(table);
  }
  throw LookupError("module 'tarnvel.playbooks' has no attribute '" + std::string(name) + "'",
                    std::string(name));
}

bool hosted(const fs::path& hub) {
  if (hosted_override) return *hosted_override;
  if (env_flag("TARNVEL_HOSTED")) return true;
  try {
    const std::string guid = registry::guid_of(hub);
    return !guid.empty() && truthy(registry::entry_of(guid).get("cloud"));
  } catch (const std::exception&) {
    return false;
  }
}

HostedScope::HostedScope(bool hosted) : outer_(hosted_override) { hosted_override = hosted; }

HostedScope::~HostedScope() { hosted_override = outer_; }

HostedScope rendering_as(bool hosted) { return HostedScope(hosted); }

}  // namespace tarnvel::playbooks
