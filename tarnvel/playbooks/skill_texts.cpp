// A skill's file in its three shapes.

#include "tarnvel/base/about.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/roles.h"
#include "tarnvel/core/rules.h"
#include "tarnvel/playbooks/shared.h"
#include "tarnvel/playbooks/texts.h"

namespace tarnvel::playbooks {

namespace {

constexpr std::string_view STUB_ALLOWED_TOOLS =
    "allowed-tools: Bash(tarnvel:*) Bash(dovrask:*) Bash(git:*)\n";
/// The first engine with the `playbook` command.
constexpr std::string_view PLAYBOOK_SINCE = "0.2.72";

Fields body_values(const Config& cfg, const Role& role, std::string_view name) {
  // The backticks belong to the hint, so the body reads well both with "`[section]`" and with "it
  // takes no argument".
  const std::string hint =
      role.argument_hint.empty() ? "it takes no argument" : "`" + std::string(role.argument_hint) + "`";
  return {{"name", std::string(name)},
          {"pid", cfg.project_id},
          {"role", std::string(role.id)},
          {"hint", hint},
          {"engine", std::string(PLAYBOOK_SINCE)},
          {"upgrade", UPGRADE_COMMAND}};
}

/// What the hub's configuration adds to a role.
std::string house_rules(const Config& cfg, std::string_view role) {
  const auto guidance = cfg.hub_guidance.find(std::string(role));
  if (guidance == cfg.hub_guidance.end()) return "";
  const std::string_view text = trim(guidance->second);
  // Guidance of nothing but blanks adds no heading either. The leading newline makes the blank
  // line after the procedure.
  return text.empty() ? "" : "\n## House rules (from tarnvel.yml)\n\n" + std::string(text) + "\n";
}

}  // namespace

// The front matter must end with the fence: its last four characters are cut off unchecked, and a
// shorter text would make the size wrap around. The added lines need their own final newline, or
// the fence would not stand on a line by itself.
std::string with_lines(std::string front_matter, std::string_view lines) {
  constexpr std::string_view FENCE = "---\n";
  front_matter.resize(front_matter.size() - FENCE.size());
  return front_matter.append(lines).append(FENCE);
}

std::string _stub_extra(std::string_view role) {
  const Role& known = known_role(role);
  std::string lines(STUB_ALLOWED_TOOLS);
  // In Claude Code a forked skill runs in a subagent, without the conversation so far.
  if (known.fresh) lines += "context: fork\nagent: general-purpose\neffort: low\n";
  if (!known.argument_hint.empty()) lines += "argument-hint: \"" + std::string(known.argument_hint) + "\"\n";
  return lines;
}

// Gives "api (backend, be) · web" for a section with two aliases and one with none.
std::string _sections_line(const Config& cfg) {
  if (cfg.sections.empty()) return "(sections not defined yet — run the L1 split first)";
  std::vector<std::string> parts;
  for (const config::Section& section : cfg.sections) {
    const std::string aliases = join(section.aliases, ", ");
    parts.push_back(aliases.empty() ? section.name : section.name + " (" + aliases + ")");
  }
  return join(parts, " · ");
}

// Holds no procedure, only the way to fetch it, so it renders without the companion package. A
// name of another project keeps its ending in role_of and fails as an unknown role.
std::string stub_skill(const Config& cfg, std::string_view name) {
  const Role& role = known_role(role_of(name, cfg.project_id));
  return with_lines(_trigger(cfg, role.id), _stub_extra(role.id)) + _marker(cfg.project_id, "stub") + "\n\n" +
         fill(STUB_BODY, body_values(cfg, role, name));
}

std::string agents_skill(const Config& cfg, std::string_view name) {
  const Role& role = known_role(role_of(name, cfg.project_id));
  std::string lines(STUB_ALLOWED_TOOLS);
  // A role that is not harmless is left for the user to start. The fork and argument-hint lines of
  // the stub are not written here.
  if (!role.harmless) lines += "disable-model-invocation: true\n";
  return with_lines(_trigger(cfg, role.id), lines) + _marker(cfg.project_id, "agents") + "\n\n" +
         fill(AGENTS_BODY, body_values(cfg, role, name));
}

std::string render_skill(const Config& cfg, std::string_view name, std::optional<bool> no_code_quotes) {
  const std::string role = skill_role(cfg, name);
  // No companion package gives an empty table, so that case and a role without a procedure file
  // both end in ContentMissing.
  const Builders table = builders().value_or(Builders{});
  const auto builder = table.find(role + "-{pid}");
  if (builder == table.end()) throw ContentMissing(role);

  std::string text = builder->second(cfg, cfg.root, cfg.port);
  // Ends the procedure with exactly one newline, however many its file has, so the blocks after it
  // keep their distance. For a text of newlines alone, npos + 1 is 0 and leaves it empty.
  text.resize(text.find_last_not_of('\n') + 1);
  return text + "\n" + house_rules(cfg, role) + rules::rules_block(cfg.root, no_code_quotes) +
         knowledge::house_rules_block(cfg.root);
}

}  // namespace tarnvel::playbooks
