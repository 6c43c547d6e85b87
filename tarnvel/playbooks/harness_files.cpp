// The harnesses' own JSON files, in which people have settings too.

#include <algorithm>
#include <iostream>
#include <set>

#include "tarnvel/base/json.h"
#include "tarnvel/core/mcp_stdio.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

constexpr std::string_view SETTINGS_BASH_RULE = "Bash(tarnvel:*)";
constexpr std::string_view MCP_SERVER = "dovrask";

// Null passes in both, so an unset value does not make a file unusable, while a string or a number
// in its place does.
bool null_or_map(const Value& value) { return value.is_null() || value.is_map(); }
bool null_or_list(const Value& value) { return value.is_null() || value.is_list(); }

/// A file of another shape is left to whoever gave it that shape.
bool usable_settings(const Map& root) {
  // With `{"permissions": {"allow": "x"}}` this is false, and the file is then reported as
  // "unreadable" and never merged into.
  const Value& permissions = root.get("permissions");
  return null_or_map(permissions) && null_or_list(permissions.get("allow"));
}

std::set<std::string> allow_of(const Map& settings) {
  std::set<std::string> rules;
  for (const Value& rule : settings.get("permissions").get("allow").list()) rules.insert(text_form(rule));
  return rules;
}

// Keeps the order of `settings_allow_rules`. Only the same text counts as present: a broader rule
// that someone wrote does not stand in for ours.
std::vector<std::string> missing_rules(const Map& settings, std::string_view pid) {
  const std::set<std::string> allowed = allow_of(settings);
  std::vector<std::string> rules = settings_allow_rules(pid);
  std::erase_if(rules, [&](const std::string& rule) { return allowed.contains(rule); });
  return rules;
}

// The state is judged before the content. Rules of other origin play no part: "ok" means only that
// none of ours is missing.
std::string settings_word(PeopleJson::State state, const Map& root, std::string_view pid) {
  if (state == PeopleJson::State::MISSING) return "missing";
  if (state == PeopleJson::State::UNREADABLE || !usable_settings(root)) return "unreadable";
  return missing_rules(root, pid).empty() ? "ok" : "behind";
}

// Compares the whole entry, so one changed argument or added key is enough for "behind". Other
// servers in the file are not looked at.
std::string mcp_json_word(const PeopleJson& file, std::string_view pid) {
  if (file.state() == PeopleJson::State::MISSING) return "missing";
  const Value& servers = file.root().get("mcpServers");
  if (file.state() == PeopleJson::State::UNREADABLE || !null_or_map(servers)) return "unreadable";
  return servers.get(MCP_SERVER) == mcp_stdio::mcp_server_entry(pid) ? "ok" : "behind";
}

/// The hub that a server's entry leads to; "" when it names none.
std::string project_in(const Value& entry) {
  const List& args = entry.get("args").list();
  // For the arguments `--project`, `shop` the result is "shop"; an option in last place has no
  // value and gives "".
  const auto option = std::ranges::find(args, Value("--project"));
  return option == args.end() || option + 1 == args.end() ? "" : (option + 1)->text();
}

}  // namespace

fs::path settings_path(const fs::path& hub) { return skills_root(hub).parent_path() / "settings.json"; }

// Covers each role under its installed name and its plugin name, with two rules for each.
// `is_own_settings` reads the project id back out of the form without `:*`, so a change of that
// form has to be made there too.
std::vector<std::string> skill_allow_tools(std::string_view pid) {
  std::vector<std::string> skills = expected_skill_names(pid);
  for (const std::string& role : role_ids()) skills.push_back(std::string(PLUGIN_NAME) + ":" + role);
  std::vector<std::string> rules;
  for (const std::string& skill : skills) {
    rules.push_back("Skill(" + skill + ")");
    rules.push_back("Skill(" + skill + ":*)");
  }
  return rules;
}

// What belongs in the settings file: the skill rules and the one for the command itself.
// `run_skill_grants` leaves that last one out.
std::vector<std::string> settings_allow_rules(std::string_view pid) {
  std::vector<std::string> rules = skill_allow_tools(pid);
  rules.emplace_back(SETTINGS_BASH_RULE);
  return rules;
}

// Gives no grants at all when the config file is absent, cannot be loaded or has an id that is
// refused.
std::vector<std::string> run_skill_grants(const fs::path& hub) {
  std::string pid;
  try {
    if (!is_file(hub / config::CONFIG_FILENAME)) return {};
    pid = config::load_config(hub).project_id;
    // The id becomes part of permission rules, so it has to pass before any rule is made from it.
    require_harmless_id(pid);
  } catch (const std::exception&) {
    return {};  // the agent then asks before it uses a skill
  }
  return skill_allow_tools(pid);
}

// For "shop" the first two are `implement-ai-card-shop` and `ground-card-shop`; the other two are
// the same skills under the plugin's prefix.
std::vector<std::string> implement_skill_names(std::string_view pid) {
  const std::string project = "-" + std::string(pid), plugin = std::string(PLUGIN_NAME) + ":";
  return {"implement-ai-card" + project, "ground-card" + project, plugin + "implement-ai-card",
          plugin + "ground-card"};
}

// The same words as `settings_state`, but for a text that the caller already has.
std::string settings_text_state(const std::optional<std::string>& text, std::string_view pid) {
  if (!text) return settings_word(PeopleJson::State::MISSING, {}, pid);
  try {
    const Value settings = json_parse(*text);
    const auto state = settings.is_map() ? PeopleJson::State::OK : PeopleJson::State::UNREADABLE;
    // For JSON that is no object the state alone decides, and the map is not examined.
    return settings_word(state, settings.map(), pid);
  } catch (const ParseError&) {
    return settings_word(PeopleJson::State::UNREADABLE, {}, pid);
  }
}

std::string settings_state(const fs::path& hub, std::string_view pid) {
  const PeopleJson file(settings_path(hub));
  return settings_word(file.state(), file.root(), pid);
}

// An empty list can mean that nothing is missing or that the file is unreadable; `settings_state`
// tells the two apart.
std::vector<std::string> settings_missing_rules(const fs::path& hub, std::string_view pid) {
  const PeopleJson file(settings_path(hub));
  if (settings_word(file.state(), file.root(), pid) == "unreadable") return {};
  return missing_rules(file.root(), pid);
}

// Only adds rules and takes none away. When nothing is missing the file is not saved again, but
// its path is still returned.
std::optional<fs::path> merge_settings(const Config& cfg) {
  const fs::path path = settings_path(cfg.root);
  if (!repository::may_change(cfg.root, path)) return std::nullopt;
  PeopleJson file(path);
  if (settings_word(file.state(), file.root(), cfg.project_id) == "unreadable") return std::nullopt;
  const std::vector<std::string> rules = missing_rules(file.root(), cfg.project_id);
  if (rules.empty()) return path;
  // The check for "unreadable" above has made sure that nothing of another shape is overwritten
  // here.
  List& allow = file.root()["permissions"]["allow"].make_list();
  allow.insert(allow.end(), rules.begin(), rules.end());
  file.save();
  return path;
}

fs::path mcp_json_path(const fs::path& hub) { return base_folder(hub) / ".mcp.json"; }

std::string mcp_json_state(const fs::path& hub, std::string_view pid) {
  return mcp_json_word(PeopleJson(mcp_json_path(hub)), pid);
}

// Replaces our server's entry as a whole and leaves the other servers alone. Nothing is returned
// when the file may not be changed or has an unusable shape.
std::optional<fs::path> merge_mcp_json(const Config& cfg) {
  const fs::path path = mcp_json_path(cfg.root);
  if (!repository::may_change(cfg.root, path)) return std::nullopt;
  PeopleJson file(path);
  const std::string state = mcp_json_word(file, cfg.project_id);
  if (state == "unreadable") return std::nullopt;
  if (state == "ok") return path;
  Value& entry = file.root()["mcpServers"][MCP_SERVER];
  // Has to be read before the assignment, since `entry` refers into the file's own tree.
  const std::string before = project_in(entry);
  entry = mcp_stdio::mcp_server_entry(cfg.project_id);
  file.save();
  // Silent for a new entry and for one that already named this hub. The message follows the
  // saving, so a save that throws announces no switch.
  if (!before.empty() && before != cfg.project_id) {
    std::cerr << "⚠ " + path_text(path) + " led agents to the hub " + before + ", and now to " +
                     cfg.project_id + "\n";
  }
  return path;
}

}  // namespace tarnvel::playbooks
