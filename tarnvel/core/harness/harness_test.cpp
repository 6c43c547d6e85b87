/*
 * Tests the harness with fake programs in the place of the real agents: shell scripts written for
 * one test, or a scripted `FakeAgent`. Many tests start a script in a folder of their own, follow
 * its events with `wait_for` or `all_events`, and compare them as the short lines that `shown`
 * makes. What an agent was given, be it arguments, input or variables, is seen by letting the
 * script write it to a file there. Such a file is complete only when the script has ended, so
 * `all_events` has to come before the reading.
 */
#include "tarnvel/core/harness.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/core/harness/dialect.h"
#include "tests/support/agent.h"

namespace tarnvel::harness {
namespace {

using ::testing::ElementsAre;
using testing::Env;
using testing::eventually;
using testing::FakeAgent;
using ::testing::HasSubstr;
using ::testing::Not;
using Kind = AgentEvent::Kind;

/// The kind and every member that is set.
std::string shown(const AgentEvent& event) {
  // Indexed by the number of the enumerator, so the names must stand in the order of `Kind`, and a
  // new kind needs its name at the same place. The same holds for the phases below, where the
  // first one has no name.
  static const char* const KINDS[] = {"session",  "partial",    "thinking", "text",   "tool_use", "tool_done",
                                      "question", "permission", "fault",    "result", "waiting"};
  static const char* const PHASES[] = {"", "start", "delta", "stop"};
  // Members that are empty leave no gap, so a failed end of tool "1" is just "tool_done 1 !". The
  // order of the members is fixed: in "result Done s1" the text comes before the session.
  return collapse(join({KINDS[static_cast<int>(event.kind)], PHASES[static_cast<int>(event.phase)],
                        event.block, event.request_id, event.tool_use_id, event.tool,
                        event.input.empty() ? "" : json_line(event.input), event.text, event.session_id,
                        event.parent.empty() ? "" : "of " + event.parent, event.is_error ? "!" : ""},
                       " "));
}

// Events of other kinds are dropped on the way, so waits must follow the order in which the events
// come. If the agent ends first, the test fails with its error output and goes on with an empty
// event.
AgentEvent wait_for(Proc& proc, Kind kind) {
  while (!ended(proc)) {
    if (auto event = next(proc, 1); event && event->kind == kind) return *event;
  }
  ADD_FAILURE() << "the agent ended: " << outcome(proc).errors;
  return {};
}

// Returns only when the agent has ended, and so also serves to wait for a script. One that reads
// its input to the end needs that input closed before.
std::vector<std::string> all_events(Proc& proc) {
  std::vector<std::string> events;
  while (!ended(proc)) {
    if (const auto event = next(proc, 1)) events.push_back(shown(*event));
  }
  return events;
}

class Harness : public ::testing::Test {
 protected:
  // The launch is a copy, because its program and its working folder are set here; a `cwd` from
  // the caller is replaced.
  std::shared_ptr<Proc> start_script(const std::string& script, const char* runtime = DEFAULT_ID,
                                     Launch launch = {}) const {
    launch.exe = testing::write_program(folder / "agent", "#!/bin/sh\n" + script + "\n");
    launch.cwd = folder.path();
    return start(runtime, launch);
  }
  // The records go through a file, so that no shell has to quote them. The script runs in the
  // folder and finds it by its bare name.
  std::vector<std::string> events_of(const std::string& output, const char* runtime = DEFAULT_ID) const {
    folder.write("output", output);
    return all_events(*start_script("cat output", runtime));
  }
  std::string arguments_of(const char* runtime, const Launch& launch) const {
    // The shell's `printf` repeats its format for each argument, so `-s` and `a b` give `-s|a b|`.
    // That shows where one argument ends, and lets a test look for `|-s|` as a whole word.
    all_events(*start_script(R"(printf '%s|' "$@" > arguments)", runtime, launch));
    return folder.read("arguments");
  }

  testing::Folder folder;
};

TEST(Picker, is_split_into_runtime_and_model) {
  // The picker, then the engine, model and runtime expected of it. A colon alone does not make an
  // engine: `us.model:0` begins with no known one and is a model as a whole.
  const std::vector<std::array<const char*, 4>> cases = {
      {"", "", "", "claude-cli"},
      {"claude", "claude", "", "claude-cli"},
      {"codex:gpt-9", "codex", "gpt-9", "codex-cli:gpt-9"},
      {"opus", "", "opus", "claude-cli:opus"},
      {"us.model:0", "", "us.model:0", "claude-cli:us.model:0"},
  };
  for (const auto& [picker, engine, model, runtime] : cases) {
    EXPECT_EQ(split_picker(picker).engine, engine);
    EXPECT_EQ(split_picker(picker).model, model);
    EXPECT_EQ(runtime_for_engine(picker), runtime);
    // A full runtime id goes through unchanged, so it does no harm to convert twice.
    EXPECT_EQ(runtime_for_engine(runtime), runtime);
    EXPECT_EQ(model_of(runtime), model);
  }
  EXPECT_EQ(get("codex-cli:gpt-9").label, "Codex");
  // `get` wants the id of a runtime; "codex" is only the engine's name.
  EXPECT_THROW(get("codex"), ValueError);
  EXPECT_TRUE(is_picker(std::string(64, 'a')));
  // 64 characters are the most; one more, a space, a line break at the end, or nothing at all is
  // refused.
  for (const std::string& bad :
       {std::string(65, 'a'), std::string("a b"), std::string("a\n"), std::string()}) {
    EXPECT_FALSE(is_picker(bad)) << bad;
  }
}

TEST_F(Harness, a_variable_that_is_set_decides_alone_where_the_program_is) {
  const fs::path on_path = testing::write_program(folder / "bin/codex", "#!/bin/sh\n");
  const Env path("PATH", testing::path_with(folder / "bin")), unset("TARNVEL_CODEXCLI", std::nullopt);
  EXPECT_EQ(get("codex-cli").resolve_exe(), on_path.string());
  // Now the variable names a folder, which is no program. The result is empty although `codex` is
  // still on the PATH: there is no falling back.
  const Env named("TARNVEL_CODEXCLI", folder.path().string());
  EXPECT_EQ(get("codex-cli").resolve_exe(), "");
}

TEST_F(Harness, only_a_write_run_gets_the_shell) {
  // Without `questions` the list of refused tools ends with AskUserQuestion. The write run below
  // sets it, and there the list ends with ExitPlanMode.
  const std::string read = arguments_of(DEFAULT_ID, {.allow = {"Skill(x)"}});
  EXPECT_THAT(read, HasSubstr("|--permission-mode|default|--allowedTools|Read,"));
  EXPECT_THAT(read, HasSubstr("Bash(git status:*),mcp__dovrask,Skill(x)|--disallowedTools|"));
  EXPECT_TRUE(read.ends_with(",AskUserQuestion|")) << read;

  // The model `--x` and the session are joined to their options by `=`, so a value that begins
  // with dashes cannot pass for an option.
  const std::string write = arguments_of(
      DEFAULT_ID, {.model = "--x", .resume = "s-1", .write = true, .questions = true, .dirs = {"a b"}});
  EXPECT_THAT(write, HasSubstr("|acceptEdits|"));
  EXPECT_THAT(write, HasSubstr(",Edit,Write,NotebookEdit,Bash|"));
  EXPECT_TRUE(write.ends_with(",EnterPlanMode,ExitPlanMode|--add-dir|a b|--model=--x|--resume=s-1|"))
      << write;
  // For Codex the session id is a word of its own behind `resume`, where `--last` would be read as
  // an option. Such ids are refused before anything starts.
  for (const char* bad : {"a b", "--last"}) EXPECT_THROW(start("codex-cli", {.resume = bad}), ValueError);
}

TEST_F(Harness, a_session_goes_on_with_the_persons_usual_model) {
  const Env own_folder("CLAUDE_CONFIG_DIR", folder.path().string()), variable("ANTHROPIC_MODEL", {});
  // The launch names no model. As long as the settings have none either, `default` is passed
  // outright; afterwards it is the one from `settings.json`.
  const Launch launch = {.resume = "s-1"};
  EXPECT_THAT(arguments_of(DEFAULT_ID, launch), HasSubstr("|--model=default|")) << "the last one would stay";
  folder.write("settings.json", R"({"model": "haiku"})");
  EXPECT_THAT(arguments_of(DEFAULT_ID, launch), HasSubstr("|--model=haiku|"));
}

TEST_F(Harness, a_folder_cannot_widen_the_rules) {
  // Cuts out the word behind `--settings`, up to the next `|`, and gives the allow rules in it.
  // This holds as long as the settings have no `|` of their own.
  const auto rules_of = [&](const Launch& launch) {
    const std::string arguments = arguments_of(DEFAULT_ID, launch), option = "|--settings|";
    const std::size_t start = arguments.find(option) + option.size();
    std::vector<std::string> rules;
    const Value settings = json_parse(arguments.substr(start, arguments.find('|', start) - start));
    for (const Value& rule : settings.get("permissions").get("allow").list()) rules.push_back(rule.text());
    return rules;
  };
  // A drive, where there is one, stands before the folders.
  const auto edits = [](const char* path) {
    return ::testing::AllOf(::testing::StartsWith("Edit(//"),
                            ::testing::EndsWith("/no/" + std::string(path) + "/cards/**)"));
  };
  // Names with characters that mean something in a rule. Unescaped, `a),Bash,Write(b` would close
  // the Edit rule and add one for Bash. `ElementsAre` wants exactly one rule for each folder, so a
  // second one would fail the test.
  const std::pair<const char*, const char*> CASES[] = {{"such", "such"},
                                                       {"a),Bash,Write(b", R"(a\),Bash,Write\(b)"},
                                                       {"**", R"(\\*\\*)"},
                                                       {"a[b]", R"(a\\[b\\])"}};
  for (const auto& [name, escaped] : CASES) {
    EXPECT_THAT(rules_of({.write = true, .editable = {"/no/" + std::string(name) + "/cards"}}),
                ElementsAre(edits(escaped)));
  }
  // A plain path is allowed in the three ways an agent may write it: bare, in single and in double
  // quotes.
  EXPECT_THAT(rules_of({.dirs = {"/hub"}}),
              ::testing::IsSupersetOf({"Bash(git -C /hub log:*)", "Bash(git -C '/hub' diff:*)",
                                       R"(Bash(git -C "/hub" status:*))"}));
  // Here only single quotes will do. Bare, the shell would split the path and hand git a `-c`
  // option; in double quotes it would run `$(c)`.
  EXPECT_THAT(rules_of({.dirs = {"/a -c b=$(c)"}}),
              ::testing::AllOf(::testing::Contains(R"(Bash(git -C '/a -c b=$\(c\)' log:*))"),
                               Not(::testing::Contains(HasSubstr("-C /a"))),
                               Not(::testing::Contains(HasSubstr("\"/a")))));
  // A folder that is itself a bare repository gets no rule at all, since git would take its
  // configuration from there.
  testing::git(folder.path(), {"init", "-q", "--bare", "deceit"});
  EXPECT_THAT(rules_of({.dirs = {folder / "deceit"}}), Not(::testing::Contains(HasSubstr("deceit"))));
  EXPECT_THAT(arguments_of(DEFAULT_ID, {}), HasSubstr(",Bash(git *--output*),Bash(git difftool:*),"));
}

TEST_F(Harness, codex_gets_its_options_before_resume_and_one_message) {
  // The end of the list is compared as a whole, because the order matters: whatever stands behind
  // `resume` has to be something it accepts.
  EXPECT_THAT(
      arguments_of("codex-cli",
                   {.effort = "max", .resume = "s", .write = true, .dirs = {"d"}, .git_dirs = {"d/.git"}}),
      ::testing::EndsWith(
          "|-s|workspace-write|-c|model_reasoning_effort=\"xhigh\"|-c|"
          "sandbox_workspace_write.network_access=true|--add-dir|d|--add-dir|d/.git|resume|s|-|"));
  const auto proc = start_script("cat > input", "codex-cli");
  // The first text is the prompt and closes the input, so the second is refused. `cat` could not
  // end otherwise, and `all_events` would not return.
  EXPECT_TRUE(send_text(*proc, "two\nlines"));
  EXPECT_FALSE(send_text(*proc, "a remark"));
  all_events(*proc);
  EXPECT_EQ(folder.read("input"), "two\nlines\n");
}

TEST_F(Harness, an_agent_finds_our_program_and_not_the_session_around_us) {
  SKIP_ON_WINDOWS("the shell rewrites the PATH");
  const Env outer("CLAUDE_CODE_CHILD_SESSION", "1");
  all_events(*start_script("env > variables", DEFAULT_ID, {.effort = "low"}));
  // The line break in front lets the first variable be found like the others, by `\nNAME=`.
  const std::string variables = "\n" + folder.read("variables");
  EXPECT_THAT(variables, Not(HasSubstr("CLAUDE_CODE_CHILD_SESSION")));
  EXPECT_THAT(variables, HasSubstr("\nCLAUDE_CODE_EFFORT_LEVEL=low\n"));
  EXPECT_THAT(variables, HasSubstr("\nPATH=" + own_program().parent_path().string() + ":"));
  // Only the value is compared: git takes such a setting from a numbered variable, and the number
  // does not matter here.
  EXPECT_THAT(variables, HasSubstr("=safe.bareRepository\n"));
}

TEST_F(Harness, only_who_builds_may_use_bare_repositories_unless_a_clone_can_bring_one) {
  const fs::path code = folder / "code";
  folder.write("code/tests/HEAD.md", "");
  testing::make_repository(code);
  // Tells whether the agent's git is given the `safe.bareRepository` setting, whatever the name of
  // the variable.
  const auto is_distrustful = [&](const Launch& launch) {
    const Environment variables = agent_environment(launch);
    return std::ranges::any_of(variables,
                               [](const auto& each) { return each.second == "safe.bareRepository"; });
  };
  EXPECT_TRUE(is_distrustful({.cwd = code}));
  // `HEAD.md` is not `HEAD`, so there is nothing here that looks like a bare repository.
  EXPECT_FALSE(is_distrustful({.cwd = folder.path(), .write = true, .dirs = {code / "tests"}}));

  folder.write("code/tests/shop.git/HEAD", "");
  EXPECT_FALSE(is_distrustful({.cwd = code, .write = true})) << "a test has made it";
  // Once it is in the index, a clone could bring it as well. The launch names only a folder inside
  // the repository, and that is enough to find it.
  testing::git(code, {"add", "--all"});
  EXPECT_TRUE(is_distrustful({.cwd = folder.path(), .write = true, .dirs = {code / "tests"}}));
  // Taken out of the index but still on the disk, it counts as made here again.
  testing::git(code, {"rm", "-qr", "--cached", "tests"});
  EXPECT_FALSE(is_distrustful({.cwd = code, .write = true}));
  // With an index that cannot be read there is no telling what is tracked, and the strict setting
  // comes back.
  folder.write("code/.git/index", "damaged");
  EXPECT_TRUE(is_distrustful({.cwd = code, .write = true}));
}

TEST_F(Harness, reads_the_records_of_claude_code_and_passes_over_all_else) {
  // The first four lines are plain text, bytes that are no UTF-8, a list and broken JSON, and none
  // gives an event. Neither do the 7 among the contents, the use of AskUserQuestion, the echoed
  // user message, and the message with an error, whose failure arrives as a result two lines on.
  EXPECT_THAT(
      events_of("warming up\n\xFF\xFE\n[1]\n{broken\n"
                R"({"type":"result","is_error":true,"session_id":"new","errors":["lost","really"]}
{"type":"system","subtype":"init","session_id":"s1"}
{"type":"stream_event","event":{"type":"content_block_start","content_block":{"type":"redacted_thinking"}}}
{"type":"stream_event","event":{"type":"content_block_delta","delta":{"partial_json":"{"}},"parent_tool_use_id":"p"}
{"type":"stream_event","event":{"type":"message_stop"}}
{"type":"assistant","message":{"content":[{"type":"text","text":"Hi"},7,{"type":"tool_use","name":"AskUserQuestion"},{"type":"tool_use","id":"t","name":"Read","input":{"a":1}}]}}
{"type":"user","message":{"content":[{"type":"tool_result","tool_use_id":"t","is_error":true}]}}
{"type":"user","message":{"content":"echo"}}
{"type":"control_request","request_id":"r","request":{"subtype":"can_use_tool","tool_name":"WebFetch"}}
{"type":"system","subtype":"api_retry","error_status":529,"error":"overloaded_error"}
{"type":"assistant","error":"authentication_failed","message":{"content":[{"type":"text","text":"It comes again"}]}}
{"type":"result","is_error":true,"api_error_status":401,"result":"Key expired · Please run /login"}
{"type":"result","result":"Done","session_id":"s1"})"),
      ElementsAre("result lost really !", "session s1", "partial start thinking", "partial delta { of p",
                  "text Hi", R"(tool_use t Read {"a": 1})", "tool_done t !", "permission r WebFetch",
                  "fault Claude Code's service answers 529, overloaded error — trying again",
                  "result Key expired: run `claude` once in a terminal, and sign in there !",
                  "result Done s1"));
}

TEST_F(Harness, reads_the_records_of_codex) {
  // One `file_change` record gives both the use and the end of an Edit. "Done" appears twice, as
  // the message and as the text of the result, for `turn.completed` brings none.
  EXPECT_THAT(
      events_of(R"({"type":"thread.started","thread_id":"s"}
{"type":"error","message":"Reconnecting"}
{"type":"item.started","item":{"id":"1","type":"command_execution","command":"/bin/bash -c \"echo 'a b' \\$HOME\""}}
{"type":"item.completed","item":{"id":"1","type":"command_execution","status":"failed"}}
{"type":"item.started","item":{"id":"4","type":"mcp_tool_call","server":"dovrask","tool":"build","arguments":{}}}
{"type":"item.completed","item":{"id":"2","type":"file_change","changes":[{"path":"a"}]}}
{"type":"item.completed","item":{"id":"3","type":"agent_message","text":"Done"}}
{"type":"turn.completed"})",
                "codex-cli"),
      ElementsAre("session s", "fault Reconnecting", R"(tool_use 1 Bash {"command": "echo 'a b' $HOME"})",
                  "tool_done 1 !", "tool_use 4 mcp__dovrask__build", R"(tool_use 2 Edit {"file_path": "a"})",
                  "tool_done 2", "text Done", "result Done s"));
  const std::string sign_in = "Codex is not signed in: run `codex login` in a terminal";
  // The error alone gives no event. The output ends without a result, so `finish` makes one from
  // it, and with no thread started it has no session.
  EXPECT_THAT(events_of(R"({"type":"error","message":"status 401 Unauthorized: no"})", "codex-cli"),
              ElementsAre("result " + sign_in + " !"));
}

TEST_F(Harness, cancels_a_form_and_answers_no_withdrawn_request) {
  // The form is answered by the harness itself, without an event for the caller. The request
  // "gone" is only withdrawn, which is enough to have an answer to it refused.
  folder.write("output", R"({"type":"control_request","request_id":"e","request":{"subtype":"elicitation"}}
{"type":"control_cancel_request","request_id":"gone"}
{"type":"result"}
)");
  const auto proc = start_script("cat output; cat > input");
  wait_for(*proc, Kind::RESULT);
  EXPECT_FALSE(write_stdin(*proc, deny_message("gone", "no")));
  close_input(*proc);
  all_events(*proc);
  EXPECT_EQ(json_parse(folder.read("input")).get("response"),
            json_parse(R"({"subtype": "success", "request_id": "e", "response": {"action": "cancel"}})"));
}

TEST_F(Harness, ends_an_agent_that_floods_either_output) {
  // Zeros without a line break on the output, the same on the error output, and endless lines of
  // 60000 digits each. So the limit cannot hang on a line being complete, nor on one of the two
  // outputs.
  for (const char* script : {"cat /dev/zero", "cat /dev/zero >&2", "yes $(printf %060000d 0)"}) {
    const auto proc = start_script(script);
    EXPECT_THAT(all_events(*proc), ElementsAre());
    EXPECT_TRUE(outcome(*proc).flooded) << script;
  }
}

TEST_F(Harness, an_agent_ends_with_the_last_pointer_to_it) {
  SKIP_ON_WINDOWS("the shell has process ids of its own");
  // `exec` lets `sleep` take over the shell's process id, so the file names the very process that
  // must be gone. It is written before the result, and waiting for that makes it readable.
  auto proc = start_script(R"(echo $$ > pid; echo '{"type":"result"}'; exec sleep 600)");
  wait_for(*proc, Kind::RESULT);
  // The process id is looked at right after this, so the process has to be gone when the pointer
  // is.
  proc.reset();
  EXPECT_FALSE(pid_alive(std::stol(folder.read("pid"))));
}

TEST_F(Harness, a_remark_gets_its_turn_and_the_tap_sees_all) {
  SKIP_ON_WINDOWS("the fake agent needs Python");
  const FakeAgent agent({FakeAgent::ask(), {{"say", "Fine"}}});
  std::vector<std::string> seen;
  // Of the events only results are noted, of the input lines only their type, and of the arguments
  // the first behind the program, `-p`.
  set_tap(
      {.started = [&](const Proc&, const auto& argv) { seen.push_back(argv[1]); },
       .input = [&](const Proc&, const auto& line) { seen.push_back(json_parse(line).get("type").text()); },
       .event =
           [&](const Proc&, const AgentEvent& event) {
             if (event.kind == Kind::RESULT) seen.push_back(event.text);
           }});
  const auto proc = start(DEFAULT_ID, {.exe = agent.exe(), .questions = true});
  send_text(*proc, "Go");
  const AgentEvent question = wait_for(*proc, Kind::QUESTION);
  // Sent while the question is still open, hence two "user" lines before the "control_response".
  // The remark is answered in a turn of its own, and so two results have to be awaited.
  send_text(*proc, "Mind the tests");
  write_stdin(*proc, answer_message(question.request_id, {}, {}));
  wait_for(*proc, Kind::RESULT);
  wait_for(*proc, Kind::RESULT);
  close_input(*proc);
  all_events(*proc);
  // The tap refers to `seen`, a local of this test, and must be gone before it is.
  set_tap({});
  EXPECT_THAT(seen, ElementsAre("-p", "user", "user", "control_response", "Fine", "heard: Mind the tests"));
  EXPECT_EQ(outcome(*proc).code, 0);
}

TEST_F(Harness, the_input_stays_open_while_turns_are_waiting) {
  // The result announces one more turn, so `close_input` must leave the input open, and a text
  // still gets through.
  const auto proc = start_script(R"(echo '{"type":"result","queued_turn_count":1}'; cat)");
  wait_for(*proc, Kind::RESULT);
  close_input(*proc);
  EXPECT_TRUE(send_text(*proc, "still there?"));
}

TEST_F(Harness, the_input_stays_open_while_helpers_work) {
  // Stops in the middle of a quoted record; what is added to it brings the state and the closing
  // quote.
  const std::string state = R"(echo '{"type":"system","subtype":"session_state_changed","state":)";
  const auto proc = start_script(state + R"("running"}'; echo '{"type":"result"}'; read remark; )" + state +
                                 R"("idle"}'; cat > rest; echo '{"type":"result","result":"Over"}')");
  wait_for(*proc, Kind::RESULT);
  // The agent is still "running", so the closing is put off. The remark lets the script go on to
  // "idle"; only then is the input closed, `cat > rest` ends, and "Over" can come.
  close_input(*proc);
  EXPECT_TRUE(send_text(*proc, "still there?"));
  EXPECT_EQ(wait_for(*proc, Kind::RESULT).text, "Over");
}

TEST_F(Harness, the_input_stays_open_while_a_command_runs_on) {
  // The agent is idle, yet two tasks are left, and these alone must keep the input open. The
  // second file empties the list and reports "idle" again.
  folder.write("at_rest", R"({"type":"system","subtype":"session_state_changed","state":"running"}
{"type":"system","subtype":"background_tasks_changed","tasks":[{"description":"build"},{"description":"tests"}]}
{"type":"result"}
{"type":"system","subtype":"session_state_changed","state":"idle"}
)");
  folder.write("finished", R"({"type":"system","subtype":"background_tasks_changed","tasks":[]}
{"type":"system","subtype":"session_state_changed","state":"idle"}
)");
  const auto proc = start_script(
      R"(cat at_rest; read remark; cat finished; cat > rest; echo '{"type":"result","result":"Over"}')");
  wait_for(*proc, Kind::RESULT);
  close_input(*proc);
  // Names the tasks that are being waited for, by their descriptions in the order of the record.
  EXPECT_EQ(wait_for(*proc, Kind::WAITING).text, "build, tests");
  EXPECT_TRUE(send_text(*proc, "still there?"));
  EXPECT_EQ(wait_for(*proc, Kind::RESULT).text, "Over");
}

TEST_F(Harness, trust_in_a_folder_does_not_hold_for_what_is_cloned_into_it) {
  const Env own_folder("CLAUDE_CONFIG_DIR", folder.path().string());
  // An empty `.git` folder makes no repository, so `notes` shares the trust in `work`. The clone
  // has a `HEAD` in its own and counts as a repository for itself.
  make_folders(folder / "work/notes/.git");  // left by an agent's sandbox
  folder.write("work/clone/.git/HEAD", "");
  EXPECT_FALSE(is_trusted(folder / "work"));
  const Map trusted{{resolve(folder / "work").generic_string(), Map{{"hasTrustDialogAccepted", true}}}};
  folder.write(".claude.json", json_line(Map{{"projects", trusted}}));
  EXPECT_TRUE(is_trusted(folder / "work/notes"));
  EXPECT_FALSE(is_trusted(folder / "work/clone"));
  // Trust goes down to the folders inside, not up to the one around.
  EXPECT_FALSE(is_trusted(folder.path()));
}

TEST_F(Harness, trust_in_a_repository_holds_for_its_linked_work_trees) {
  const Env own_folder("CLAUDE_CONFIG_DIR", folder.path().string());
  const fs::path main = folder / "main";
  make_folders(main);
  testing::make_repository(main);
  testing::git(main, {"worktree", "add", "-q", "../tree"});
  // Points to the repository just as a linked work tree does, but the repository knows nothing of
  // it. The file alone must not bring trust.
  folder.write("stranger/.git", "gitdir: " + (main / ".git").generic_string());
  EXPECT_FALSE(is_trusted(folder / "tree"));
  const Map trusted{{resolve(main).generic_string(), Map{{"hasTrustDialogAccepted", true}}}};
  folder.write(".claude.json", json_line(Map{{"projects", trusted}}));
  EXPECT_TRUE(is_trusted(folder / "tree/hub"));
  EXPECT_FALSE(is_trusted(folder / "stranger"));
}

TEST_F(Harness, another_program_takes_the_place_of_a_default_one_that_is_missing) {
  const Env none("TARNVEL_CLAUDE", "no-such-program"),
      codex("TARNVEL_CODEXCLI", testing::write_program(folder / "codex", "#!/bin/sh\n").string());
  // The model is dropped together with the program, as `opus` is no model of Codex.
  EXPECT_EQ(usable_runtime("claude-cli:opus"), "codex-cli");
  EXPECT_EQ(usable_runtime("codex-cli:gpt-9"), "codex-cli:gpt-9");
  // With no program left to change to, the runtime stays as it was asked for, model included.
  const testing::NoAgent nothing;
  EXPECT_EQ(usable_runtime("claude-cli:opus"), "claude-cli:opus");
}

TEST_F(Harness, stop_interrupts_the_turn) {
  SKIP_ON_WINDOWS("the fake agent needs Python");
  const FakeAgent agent({{{"sleep", 600}}});
  const auto proc = start(DEFAULT_ID, {.exe = agent.exe()});
  send_text(*proc, "Go");
  // The turn has to be under way before it is stopped. It would sleep far longer than the test
  // runs, so the result comes from the interruption and counts as an error.
  wait_for(*proc, Kind::SESSION);
  stop(*proc);
  EXPECT_TRUE(wait_for(*proc, Kind::RESULT).is_error);
  close_input(*proc);
  EXPECT_TRUE(eventually([&] { return !_alive(*proc); }));
}

TEST_F(Harness, the_inventory_is_asked_for_once_a_day) {
  SKIP_ON_WINDOWS("the fake agent needs Python");
  const FakeAgent agent;
  const fs::path cache = folder / "runner/agents.json";
  const List found = probe_inventory(cache);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].get("models"), Value(List{"fake-1"}));
  EXPECT_EQ(found[0].get("version"), Value("9.9.9"));
  EXPECT_EQ(program_status(DEFAULT_ID, true).get("version"), Value("9.9.9"));

  // Changes what a new probe would find. The next call still gives the old list, which shows that
  // it comes from the cache.
  const Env models("TARNVEL_HARNESS_MODELS", R"({"claude-cli": ["m"]})");
  EXPECT_EQ(probe_inventory(cache), found);
  // 25 hours are more than a day, so the program is asked again and the model "m" appears.
  write_text(cache,
             json_line(Map{{"at", utc_seconds(wall_now() - std::chrono::hours(25))}, {"inventory", found}}));
  EXPECT_EQ(probe_inventory(cache).at(0).get("models"), Value(List{"m"}));
  // The cache now names a program that is not there, and its age no longer matters.
  write_text(cache, replace_all(read_text(cache), "fake_agent.py", "moved.py"));
  EXPECT_FALSE(fresh_inventory(cache));
  // An empty inventory is not kept for the day either, however new: an agent may have been
  // installed since.
  write_text(cache, json_line(Map{{"at", utc_seconds(wall_now())}, {"inventory", List()}}));
  EXPECT_EQ(probe_inventory(cache).size(), 1u);
}

}  // namespace
}  // namespace tarnvel::harness
