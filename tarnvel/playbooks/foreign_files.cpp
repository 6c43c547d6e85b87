// What a folder holds for Claude Code besides what `install_skills` writes there.

#include <algorithm>
#include <set>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/mcp_stdio.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

/// Whether the front matter has no line but the name, the description and those that a stub adds.
bool has_own_head(std::string_view text, std::string_view role) {
  static const Pattern HEAD(R"(---\nname: [^\r\n]*\ndescription: >-\n(?:  [^\r\n]*\n)+)");
  const auto head = HEAD.match_at(text);
  if (!head) return false;
  text.remove_prefix(group_text(text, *head, 0).size());
  const std::string extra = _stub_extra(role);
  if (text.starts_with(extra)) text.remove_prefix(extra.size());
  return text.starts_with("---\n");
}

/// Whether the skill starts no command but that for its procedure.
bool is_own_skill(const fs::path& folder) {
  const std::string name = folder.filename().string();
  const std::vector<std::string> roles = role_ids();
  const auto role = std::ranges::find_if(roles, [&](const auto& id) { return name.starts_with(id + "-"); });
  static const Pattern PROJECT(R"([\w.-]+\z)");
  if (role == roles.end() || !PROJECT.match_at(name, role->size() + 1)) return false;
  if (list_names(folder) != std::vector<std::string>{std::string(SKILL_FILE)}) return false;

  const std::string text = read_text(folder / SKILL_FILE, {.lossy = true});
  const std::string command =
      "!`tarnvel --project " + name.substr(role->size() + 1) + " playbook " + *role + "`";
  const std::string others = replace_all(text, command, "");
  return has_own_head(text, *role) && others.find("!`") == others.npos && others.find("```!") == others.npos;
}

/// Whether they hold no more than the rules for our skills, perhaps of several projects.
bool is_own_settings(const Map& settings) {
  const Value& allow = settings.get("permissions").get("allow");
  const std::string first_rule = "Skill(" + role_ids().front() + "-";
  std::set<std::string> own;
  for (const Value& rule : allow.list()) {
    const std::string& text = rule.text();
    if (!text.starts_with(first_rule) || text.ends_with(":*)")) continue;
    const std::string project = text.substr(first_rule.size(), text.size() - first_rule.size() - 1);
    for (std::string& each : settings_allow_rules(project)) own.insert(std::move(each));
  }
  return settings == Map{{"permissions", Map{{"allow", allow}}}} &&
         std::ranges::all_of(allow.list(), [&](const Value& rule) { return own.contains(rule.text()); });
}

bool is_own_mcp_json(const Map& root) {
  const Value& servers = root.get("mcpServers");
  const auto is_ours = [](const auto& server) {
    const List& args = server.second.get("args").list();
    return !args.empty() && server.second == mcp_stdio::mcp_server_entry(args.back().text());
  };
  return root == Map{{"mcpServers", servers}} && std::ranges::all_of(servers.map(), is_ours);
}

/// What an agent's sandbox leaves where a file or a folder was missing. It starts nothing.
bool is_blank(const fs::path& path) {
  std::error_code unreadable;
  return !fs::is_symlink(path, unreadable) && fs::is_empty(path, unreadable);
}

bool is_own(const fs::path& file) {
  const std::string name = file.filename().string();
  // No program looks into the archive.
  if (name == "skills-archive" || is_blank(file)) return true;
  return name == "settings.json" && is_own_settings(PeopleJson(file).root());
}

}  // namespace

std::optional<fs::path> foreign_file(const fs::path& folder) {
  const fs::path mcp_json = folder / ".mcp.json", claude = folder / ".claude";
  if (is_file(mcp_json) && !is_blank(mcp_json) && !is_own_mcp_json(PeopleJson(mcp_json).root()))
    return mcp_json;
  for (const std::string& name : list_names(claude)) {
    if (name != "skills" && !is_own(claude / name)) return claude / name;
  }
  for (const std::string& name : list_names(claude / "skills")) {
    if (!is_own_skill(claude / "skills" / name)) return claude / "skills" / name;
  }
  return std::nullopt;
}

}  // namespace tarnvel::playbooks
