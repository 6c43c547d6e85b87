/*
 * Holds the list of known agent runtimes and answers what the rest asks about them: where the
 * program is, which runtime and model a word means, and which environment an agent gets. Such a
 * word is an id or an engine name, with a model after a colon if need be. `get` throws for an
 * unknown id, while the functions for pickers and engines fall back. The list is built once and
 * stays unchanged, so references and pointers into it remain valid.
 */
#include <algorithm>

#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/harness/dialect.h"
#include "tarnvel/core/identity.h"

namespace tarnvel::harness {
namespace {

/// Where installers put the programs. A process that starts at logon has few of these on its PATH.
std::vector<fs::path> usual_folders() {
  const fs::path home = home_folder();
  if (HOST_STYLE == Style::WINDOWS) return {fs::path(env("APPDATA")) / "npm", home / ".local" / "bin"};
  return {home / ".local/bin", home / ".claude/local", "/usr/local/bin", "/opt/homebrew/bin",
          home / ".npm-global/bin"};
}

// `field` selects what is compared, the id or the engine; the result is null when nothing matches.
const Runtime* find_runtime(std::string Runtime::*field, std::string_view word) {
  const auto found = std::ranges::find(runtimes(), word, field);
  return found == runtimes().end() ? nullptr : &*found;
}

std::string_view before_colon(std::string_view text) { return text.substr(0, text.find(':')); }

std::string after_colon(std::string_view text) {
  // "codex:mini" gives "mini". For "codex" the start would be 6 with a size of 5, where `substr`
  // throws; the minimum makes it 5 and the result "".
  return std::string(text.substr(std::min(before_colon(text).size() + 1, text.size())));
}

}  // namespace

std::string Runtime::resolve_exe() const {
  if (const std::string named = env(variable); !named.empty()) {
    // A variable that is set has the last word: if it names no file, the program counts as missing
    // and no other place is searched.
    return is_file(named) ? fs::absolute(named).string() : "";
  }
  if (const auto found = which(engine)) return found->string();
  for (const fs::path& folder : usual_folders()) {
    // Without APPDATA the first folder is just "npm", which would be searched for in the current
    // folder.
    if (!folder.is_absolute()) continue;
    if (const auto found = which((folder / engine).generic_string())) return found->string();
  }
  return "";
}

const std::vector<Runtime>& runtimes() {
  static const std::vector<Runtime> all = {
      {DEFAULT_ID, "claude", "Claude Code", "TARNVEL_CLAUDE", true, true},
      {"codex-cli", "codex", "Codex", "TARNVEL_CODEXCLI", false, false}};
  return all;
}

std::string usable_runtime(std::string_view runtime_id) {
  const Runtime& chosen = get(runtime_id);
  const auto is_here = [](const Runtime& runtime) { return !runtime.resolve_exe().empty(); };
  // Only the default gives way to another runtime, and its model is dropped then. Any other choice
  // is returned as it came, installed or not.
  if (chosen.id == DEFAULT_ID && !is_here(chosen)) {
    const auto other = std::ranges::find_if(runtimes(), is_here);
    if (other != runtimes().end()) return other->id;
  }
  return std::string(runtime_id);
}

const Runtime& get(std::string_view runtime_id) {
  const Runtime* runtime = find_runtime(&Runtime::id, before_colon(runtime_id));
  if (!runtime) throw ValueError("unknown agent runtime " + literal(runtime_id));
  return *runtime;
}

std::string model_of(std::string_view runtime_id) { return after_colon(runtime_id); }

bool is_picker(std::string_view picker) {
  const auto allowed = [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || contains(std::string_view(".-@:"), c);
  };
  return !picker.empty() && picker.size() <= 64 && std::ranges::all_of(picker, allowed);
}

Choice split_picker(std::string_view picker) {
  const Runtime* runtime = find_runtime(&Runtime::engine, before_colon(picker));
  // An unknown word is kept whole as the model: "foo:bar" gives {"", "foo:bar"}, but "codex:mini"
  // gives {"codex", "mini"}.
  if (!runtime) return {"", std::string(picker)};
  return {runtime->engine, after_colon(picker)};
}

std::string runtime_for_engine(std::string_view engine) {
  const Runtime* runtime = find_runtime(&Runtime::engine, before_colon(engine));
  // Ids are accepted as well as engines. "codex:mini" becomes "codex-cli:mini", a lone "mini"
  // becomes the default id with ":mini", and "" the default id alone.
  if (!runtime) runtime = find_runtime(&Runtime::id, before_colon(engine));
  const std::string model = runtime ? after_colon(engine) : std::string(engine);
  return (runtime ? runtime->id : DEFAULT_ID) + (model.empty() ? "" : ":" + model);
}

void hide_console_windows() {
  // Nothing is left to switch on: on Windows every child is started without a console window.
}

std::unique_ptr<Dialect> dialect_of(const Runtime& runtime) {
  return runtime.id == DEFAULT_ID ? claude_dialect() : codex_dialect();
}

Environment agent_environment(const Launch& launch) {
  Environment variables = environment();
  // We may run inside an agent's session ourselves. One that takes itself for its child is not saved, and
  // cannot be resumed.
  for (const char* name :
       {"CLAUDECODE", "CLAUDE_CODE_ENTRYPOINT", "CLAUDE_CODE_SESSION_ID", "CLAUDE_CODE_CHILD_SESSION"}) {
    variables.erase(name);
  }
  // Makes git fail where it would ask for a password at the terminal and wait.
  variables["GIT_TERMINAL_PROMPT"] = "0";
  // Who builds and tests needs such repositories: package managers keep what they fetch in them.
  if (!launch.write || std::ranges::any_of(launch.dirs, identity::may_hold_bare_repository) ||
      identity::may_hold_bare_repository(launch.cwd)) {
    identity::distrust_bare_repositories(variables);
  }

  // Agents call `dovrask`, and mean this one.
  if (HOST_STYLE == Style::WINDOWS) {
    // Names differ only in case there, as "Path" and "PATH" do, and two of them would leave it
    // open which one counts.
    std::erase_if(variables, [](const auto& entry) { return upper(entry.first) == "PATH"; });
  }
  const std::string path = env("PATH");
  // Our folder comes first to win over other installations. With an empty PATH no separator is
  // added, since an empty entry can mean the current folder.
  variables["PATH"] = own_program().parent_path().string() + (path.empty() ? "" : PATH_SEPARATOR + path);
  return variables;
}

Value record_of(std::string line) {
  if (!trim_left(line).starts_with('{')) return {};
  try {
    return json_parse(decode_lossy(std::move(line)));
  } catch (const ParseError&) {
    // Broken JSON is treated like a line of plain text: both give an empty value.
    return {};
  }
}

}  // namespace tarnvel::harness
