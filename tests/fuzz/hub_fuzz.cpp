// Puts arbitrary bytes into one file of a hub and runs commands on it: they may complain, but not fail in
// ways that nobody foresaw.

#include <fuzzer/FuzzedDataProvider.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/cli/cli.h"
#include "tests/fuzz/expect.h"
#include "tests/fuzz/scratch_hub.h"

namespace {

using namespace tarnvel;

// One file of the hub: its path below the hub's folder, and the text it holds in a run that does
// not replace it.
struct File {
  const char* name;
  const char* usual;
};
// The texts refer to one another: card A-1 waits for A-2, and links to `docs/api.md`, which the
// README lists too. Rename a key or a path in all of them, or the commands find less to work on.
// An input picks its file by position, so a new or moved entry changes what stored inputs do.
constexpr File FILES[] = {
    {"tarnvel.yml",
     "project: {id: shop, name: Shop}\nsections:\n  - name: web\n    title: Web\n    aliases: []\n"
     "knowledge:\n  - path: notes\n"},
    {"cards/web/a.md",
     "---\ncard:\n  key: A-1\n  task: Form\n  status: In Progress\n  dependsOn: [A-2]\n  parent: E-1\n---\n# "
     "Form\n\n"
     "See [api](../../docs/api.md).\n\n## Progress log\n- _2025-03-05 — To Do → In Progress_\n"},
    {"cards/web/b.md", "---\ncard: {key: A-2, task: Page, status: Done, estimateHours: 3}\n---\n"},
    {"cards/web/_progress.md",
     "# Web\n\n## Immediate next step\n\nThe form.\n\n## Blockers / open questions\n\nNone.\n"},
    {"cards/_inbox.md", "# Inbox\n\n## Open\n\n- [ ] _2025-03-05 — ana_: hello\n"},
    {"docs/README.md", "# Shop\n\n| a | b |\n|---|---|\n\n## Pages\n- [api](api.md)\n"},
    {"docs/api.md", "# API\n\n## Form\nThe form posts.\n"},
    {"cards/_files/.sources.json", "{\"sources\": [], \"roots\": []}\n"},
    {"docs/_kb_index.json", "{}"},
    {"docs/_kb_state.json", "{}"},
    {".claude/settings.json", "{}"},
    {".mcp.json", "{}"},
    {"AGENTS.md", "# Rules\n"},
};

// Picked by position as well. `A-1`, `web` and `form` must stay in the texts of `FILES` for the
// commands that name them to get past their first lookup.
const std::vector<std::vector<std::string>> COMMANDS = {
    {"resume"},
    {"resume", "web"},
    {"summary"},
    {"doctor"},
    {"shipped"},
    {"knowledge"},
    {"knowledge", "--find", "form"},
    {"knowledge", "--budget"},
    {"card", "context", "A-1"},
    {"card", "classify", "A-1", "--kind", "fix", "--user-facing", "yes"},
    {"card", "new", "--section", "web", "--task", "New"},
    {"playbook", "progress"},
    {"task-types", "add", "Spike"},
    {"agent", "install"},
    {"agent", "install", "--check"},
    {"build"},
};

void run(const ScratchHub& hub, const std::vector<std::string>& command) {
  std::vector<std::string> words = {"--hub", hub.path().string()};
  words.insert(words.end(), command.begin(), command.end());
  const Capture output;
  // An `ExitRequest` is how a command complains, and counts as a proper end. No other exception is
  // caught, so it leaves the target and the fuzzer reports the input.
  try {
    cli::main(words);
  } catch (const ExitRequest&) {
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const ScratchHub hub;
  FuzzedDataProvider input(data, size);
  // The provider takes numbers from the end of the data, so the choices stand behind the bytes for
  // the file. With 13 files and 16 commands, a last byte of 14 picks file 1 (14 % 13),
  // `cards/web/a.md`, and 18 before it picks command 2 (18 % 16), `summary`.
  const File& changed = input.PickValueInArray(FILES);
  const auto& command = COMMANDS[input.ConsumeIntegralInRange<std::size_t>(0, COMMANDS.size() - 1)];
  // The folder outlives a run, and commands such as `card new` write to it. Without a fresh start
  // an input would depend on those before it and could not be replayed alone.
  remove_tree(hub.path());
  for (const File& file : FILES) hub.write(file.name, file.usual);
  // Must follow the loop, which would otherwise put the usual text back over the input's bytes.
  hub.write(changed.name, input.ConsumeRemainingBytesAsString());
  run(hub, command);
  return 0;
}
