/*
 * Holds the templates of the skill files, of AGENTS.md and of the answer given outside a project,
 * with places in braces to be filled before use. The three skill bodies carry no procedure
 * themselves: they tell the agent to fetch it from the engine by role, so a new procedure needs no
 * new skill file. Each text is a raw literal, in which line breaks, backticks and quotes count as
 * written and a closing parenthesis followed by a double quote would end it early. The header must
 * stay included, because its extern declarations give these constants external linkage.
 */
#include "tarnvel/playbooks/texts.h"

namespace tarnvel::playbooks {

// The body for Claude Code, which replaces $ARGUMENTS and runs the command on the line that starts
// with an exclamation mark, putting its output in that place. The same command stands in the prose
// as the fallback, so a change to one belongs in the other. The heading "── procedure ──" is also
// quoted in the prose, which tells the agent where to look, and the two must stay equal. Since pid
// and role occur more than once, filling has to replace every occurrence.
const std::string_view STUB_BODY = R"(# {name}

Applying these ARGUMENTS: `$ARGUMENTS`

Hub: project `{pid}`. The procedure of this skill is SERVED BY THE ENGINE — always the current
one on this machine. It is printed by `dovrask --project {pid} playbook {role}` and inlined
below at invocation; if no procedure appears under "── procedure ──" (an error, or nothing),
run that command yourself and follow its output exactly, applying the ARGUMENTS above.

── procedure ──

!`tarnvel --project {pid} playbook {role}`

If tarnvel answers that `playbook` is an unknown command, this machine's engine predates
{engine}: run `{upgrade}` (or install the Dovrask Runner, which keeps
the engine current by itself) and run the command again. A frozen full copy instead of this
pointer: `dovrask --project {pid} agent install --full` (it then stops receiving updates).
)";

// The twin for agents that don't inject command output. It has neither $ARGUMENTS nor an injected
// line, so it orders the agent to run the command first and describes the arguments through the
// hint. The name is used as a folder in the path of the other copy, so it has to be the skill's
// folder name, which skill_row likewise looks up under both roots.
const std::string_view AGENTS_BODY = R"(# {name}

Hub: project `{pid}`. The procedure of this skill is SERVED BY THE ENGINE — always the current
one on this machine. FIRST run `dovrask --project {pid} playbook {role}` and follow its output
exactly, applying the arguments you were given with this invocation ({hint}); never work from
a remembered copy. This file is the portable twin of `.claude/skills/{name}/SKILL.md` (the
Claude Code copy injects the same procedure at invocation) — both are re-emitted by
`dovrask agent install`.

If tarnvel answers that `playbook` is an unknown command, this machine's engine predates
{engine}: run `{upgrade}` (or install the Dovrask Runner, which keeps
the engine current by itself) and run the command again.
)";

// The one body without a pid: its commands leave out --project and depend on the working
// directory, so a single copy serves all projects. For the same reason it has to explain the
// answer outside a project. Its no_hub place should get the same sentence as the one that opens
// NO_HUB, or the agent would look for words that the command doesn't print.
const std::string_view PLUGIN_BODY = R"(# {role}

Applying these ARGUMENTS: `$ARGUMENTS`

The procedure of this skill is SERVED BY THE ENGINE for the Dovrask project of the working
directory — `tarnvel playbook {role}` resolves the hub from cwd (the folder or an ancestor
holding `tarnvel.yml`), so this plugin needs no per-project copy. The procedure is inlined
below at invocation; if nothing appears under "── procedure ──" (an error, or nothing), run
that command yourself and follow its output exactly, applying the ARGUMENTS above.

── procedure ──

!`tarnvel playbook {role}`

Outside a project folder the command answers `{no_hub}` with the projects of this
machine and exits 2 — Claude Code then shows that answer as the failed injection's output before
anything reaches the model (lived 2026-09-25: zero turns, zero cost): open a project folder (`cd`
into it, or start Claude Code from it), or clone one with `tarnvel clone <hub-git-url>` (the URL is
on the project's page of the Dovrask cloud). If `playbook` is an unknown command, this machine's
engine predates {engine}: run `{upgrade}` (or install the Dovrask
Runner, which keeps the engine current by itself) and run it again.
)";

// Some places touch the words next to them, so their fillings must bring their own spacing: starts
// and active need a space at the end, hours one at the start. Left empty, active gives "assign to
// you, commit + push". The skills place stands directly above a paragraph, so its rows should end
// with a line break; without the blank line this makes, Markdown would read the paragraph as one
// more table row. Words in angle brackets are for the agent to replace and stay as they are.
const std::string_view AGENTS_MD = R"({marker}
# AGENTS.md — {project}

This folder is a **Dovrask hub** ({ident}): `tarnvel.yml` holds the project's values,
`cards/<section>/<story>/<card>.md` the work — one markdown file per card, its YAML frontmatter the
single source of truth — `docs/` the hub's knowledge base (the bible) and `cards/<section>/_progress.md`
the section trackers. Sections: {sections}. Every command addresses the hub as
`dovrask --project {pid} …` (the `dovrask` CLI — `tarnvel` is its permanent alias — comes with `{install}` or the Dovrask Runner).

## Invariants — hold them whatever agent you are

1. **The 📝 Request section is the manager's verbatim words** — never edit a byte of it (the engine refuses the edit and restores the text); an agent's restatement goes under 🤖 Reading back.
2. **An agent never sets a card to {closed}** — an implementation {ends}; the manager accepts from the board.
3. **Card frontmatter is the truth** — every dashboard number is derived from it. Edit the existing `key: value` line in place (never re-dump the YAML) and append a dated Progress-log line; the engine's doors (`card start`, `card classify`) do both for you.
4. **Start a card through `dovrask --project {pid} card start <KEY>`** — it assigns the card to your Dovrask handle (`dovrask --project {pid} whoami`, the ONE identity door), {starts}commits and pushes; never by editing the assignee by hand.
5. **Run `dovrask --project {pid} build` after every card edit**; the checkpoint commits and pushes this hub repo. Never push a code repository's main branch outside a card's own start commit; never force-push.
6. **Evidence in this session** — a test case is PASS only with the command AND its output produced in the current session, recorded per TCn in the card; a result inferred from the diff or from an earlier session is FAIL until re-run.
7. **Read index-first, never `docs/` wholesale** — `dovrask --project {pid} resume <section>` opens a session, `dovrask --project {pid} card context <KEY>` is the implement reading set, `dovrask --project {pid} knowledge --find "<need>"` ranks the rest by section.
8. **The 40 KB law** — no governed markdown over 40 KB; `dovrask --project {pid} knowledge --budget` measures (exit 1 on a breach) and a breach is curated in the session that finds it: split by subject first, history moved verbatim to the archive, never a manager's words summarized.
9. **Never commit a secret, a token, a password or a `.env` file**, and never print one in a log, a card or a reply; `tarnvel.secrets.env` is gitignored on purpose.
10. **The procedure is served, the skill file is a pointer** — every skill below is the current engine text printed by `dovrask --project {pid} playbook <role>`; run it and follow it, never a copy from memory. A hand-written AGENTS.md (this marker line removed) is never overwritten.

## Skills — the procedures this hub serves

| Skill | Use when | The procedure (run it, follow it) |
|---|---|---|
{skills}
**How to invoke:** `/progress-{pid}` on Claude Code, GitHub Copilot and Cursor (they read
`.claude/skills/` and `.agents/skills/`); `$progress-{pid}` on Codex (it reads `.agents/skills/`);
on any other agent run the procedure command of the table and follow its output. The Claude Code
copy under `.claude/skills/` injects the procedure at invocation; the `.agents/skills/` copy is the
portable twin (spec frontmatter only) — both are re-emitted by `dovrask --project {pid} agent install`.
Any MCP-capable harness (Gemini CLI, Cursor, Cline …) drives the same doors over MCP: the hub's
`.mcp.json` (emitted by `agent install`) points at `dovrask mcp --project {pid}`, and
`dovrask --project {pid} mcp config` prints the snippet per harness.

## Command reference

```
dovrask --project {pid} resume [<section>]         # session-start context (the whole hub without a section)
dovrask --project {pid} summary [<section>]        # the plain-text state of the work
dovrask --project {pid} card context <KEY>         # the implement reading set, with a token ledger
dovrask --project {pid} card start <KEY>           # start a card: assign to you, {active}commit + push
dovrask --project {pid} card new <KEY> --section <s> --parent <STORY-KEY> --task "…"{hours}
dovrask --project {pid} card classify <KEY> --kind {kinds} --user-facing yes|no
dovrask --project {pid} build                      # regenerate the dashboards after an edit
dovrask --project {pid} knowledge --budget         # the 40 KB law — exit 1 on a breach
dovrask --project {pid} playbook --list            # every served procedure with its trigger
dovrask --project {pid} agent install [--check]    # re-emit the skills in both roots + this file
```
)";

// Ends without a line break, unlike the texts above. The indent before projects covers its first
// line only, so a list of several has to bring the two spaces for each later line.
const std::string_view NO_HUB = R"({no_hub} — {start} and its parents hold no tarnvel.yml.
projects on this machine:
  {projects}
open a project folder (cd into it, or start your agent from it), `dovrask clone <hub-git-url>` for an existing one, or start the trial at {trial} — the runner download is the first step)";

}  // namespace tarnvel::playbooks
