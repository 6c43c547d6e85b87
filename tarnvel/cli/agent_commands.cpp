/*
 * Carries out what agents and their harness ask for: printing a role's procedure, installing or
 * checking the skill files, and judging a tool call read from standard input. The handlers return
 * the exit code or throw, and the table at the end ties them to their names and usage texts.
 * Printing and installing load the hub's configuration first and leave the main work to playbooks;
 * the hook asks for no hub here.
 */
#include <iostream>
#include <iterator>

#include "tarnvel/base/console.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/cli/tool_guard.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/prompt_parts.h"
#include "tarnvel/playbooks.h"
#include "tarnvel/scaffold.h"

namespace tarnvel::cli {

namespace {

/// Hubs made by older engines still name these.
std::string current_role(const std::string& role) {
  if (role == "brief") return "progress";
  return role == "implement-card" ? "implement-ai-card" : role;
}

void list_playbooks(const config::Config& cfg) {
  for (const std::string& role : playbooks::role_ids()) {
    std::cout << role << "\n    " << playbooks::skill_description(cfg, role) << "\n";
  }
}

/// The plugin's skills ask from wherever the agent was started, which may be the repository around the hub.
fs::path hub_of_agent(const Call& call) {
  // A hub that the call itself finds wins. Hubs below the repository count only if there is
  // exactly one; with none or several, call.hub() has to settle it.
  if (const auto hub = call.hub_if_any()) return *hub;
  const auto repository = playbooks::find_repo_root(".");
  const std::vector<fs::path> below = repository ? hubs::hubs_below(*repository) : std::vector<fs::path>();
  return below.size() == 1 ? below[0] : call.hub();
}

/// Claude Code can give a session a work tree of its own, on a branch that nobody else sees. The agent may
/// write nowhere else, so that its cards would stay there.
void refuse_work_tree(const fs::path& hub) {
  const fs::path here = resolve(".");
  // The appended "" ends the path with a slash, so the worktrees folder itself matches too.
  if ((here / "").generic_string().find("/.claude/worktrees/") == std::string::npos) return;
  const auto repository = hubs::main_checkout(hub);
  // A hub with another main checkout has no copy here, so work on it may go on.
  if (!repository || repository != hubs::main_checkout(here)) return;
  throw ExitRequest(
      "This session works in a copy of the repository (`claude --worktree`), and cards written here would "
      "reach nobody: no procedure can be followed. Start the agent without --worktree, in " +
      path_text(*repository) + ".");
}

int playbook(const Call& call) {
  // Exactly one of the two must be given: neither makes true != false, both make false != true.
  if (call.words().empty() != call.has("--list")) throw UsageError("name one role, or use --list");
  const auto cfg = config::load_config(hub_of_agent(call));
  if (call.has("--list")) {
    list_playbooks(cfg);
    return 0;
  }
  const auto skill = playbooks::skill_name(current_role(call.word(0)), cfg.project_id);
  if (!skill) {
    throw UsageError("unknown role '" + call.word(0) + "' — there are " + join(playbooks::role_ids(), ", "));
  }
  // Stands after the --list branch, so that listing works in a work tree too, and before the first
  // output, so that no part of a procedure is printed.
  refuse_work_tree(cfg.root);
  std::cout << playbooks::with_hub_folder(cfg, playbooks::render_playbook(cfg, *skill))
            << prompt_parts::business(cfg) << playbooks::on_this_machine(cfg, *skill);
  return 0;
}

int install(const Call& call) {
  // The check returns before a hub to change is asked for or anything is installed.
  if (call.has("--check")) {
    const auto status = playbooks::skills_status(call.hub());
    std::cout << playbooks::format_skills_status(status) << "\n";
    return status.ok ? 0 : 1;
  }
  const fs::path hub = call.hub_to_change();
  const auto cfg = config::load_config(hub);
  std::cout << playbooks::describe_install(
                   playbooks::install_skills(cfg, call.has("--full") ? "full" : "stub"), cfg.root)
            << "\n";
  scaffold::retell_lifecycle(cfg, cfg);
  // Has to follow the install, which may have rewritten committed files with nothing new in them
  // but an engine version.
  for (const fs::path& file : playbooks::heal_version_only_diffs(hub, cfg.project_id).restored) {
    std::cout << "· as committed again, only an engine version had changed: " << path_text(file) << "\n";
  }
  return 0;
}

/// A harness must never be stopped by what went wrong here.
int hook(const Call&) {
  try {
    const std::string input(std::istreambuf_iterator<char>(std::cin), {});
    if (const auto refusal = tool_refusal(json_parse(input))) {
      // Only a refusal gives 2, with its reason on the error stream. Input that is no JSON is
      // reported below and ends with 0.
      std::cerr << *refusal << "\n";
      return 2;
    }
  } catch (const std::exception& error) {
    swallowed("agent hook", error);
  }
  return 0;
}

constexpr Command COMMANDS[] = {
    {"playbook", "[ROLE] [--list]", "print the procedure of a role, or list them all", playbook},
    {"agent install", "[--full] [--check] [--hub DIR]",
     "write the skills and files that agents need, or check them", install},
    {"agent hook", "", "", hook},
};

}  // namespace

Commands agent_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
