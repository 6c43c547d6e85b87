/*
 * Holds the fixed table of playbook roles and finds one by its id. An entry joins the id with an
 * argument hint, the name of its guidance, some flags and the text that says when to use it. These
 * texts are templates: marks such as {pid}, {name} or {story} stand in them unfilled, and nothing
 * here replaces them. The lookup hands out references into the table, so callers share the entries
 * and do not own them.
 */
#include "tarnvel/core/roles.h"

#include <algorithm>

#include "tarnvel/base/errors.h"

namespace tarnvel::playbooks {

// The size must follow the number of entries: with fewer, the rest would be filled with default
// roles, and more do not compile. Fields must be named in the order in which Role declares them,
// and those left out keep their defaults. The guidance name cannot be worked out from the id:
// "build-ai-card" has "build_card" and "implement-ai-card" has "implement". The raw strings keep
// their indentation and line ends, so reflowing one changes the text itself.
const std::array<Role, 10> ROLES = {{
    {.id = "progress",
     .argument_hint = "[section]",
     .guidance = "progress",
     .harmless = true,
     .trigger = R"(  Use when the user invokes /progress-{pid} [section], or asks "where are we on {name}",
  "resume {pid}", "what's next". Session-start briefing — run FIRST in every session: the
  state + the single next card, then it hands off to /implement-ai-card-{pid}.
)"},
    {.id = "checkpoint",
     .argument_hint = "<section>",
     .reads_code = true,
     .trigger = R"(  Use when the user invokes /checkpoint-{pid} <section>, says "checkpoint", or is closing a
  {name} session. End-of-session save of ONE section: reconcile cards vs tracker vs repos,
  rewrite the Immediate next step, rebuild, commit + push. Never flips a card status.
)"},
    {.id = "build-ai-card",
     .argument_hint = "[section] [task title]",
     .guidance = "build_card",
     .reads_code = true,
     .trigger = R"(  Use when the user invokes /build-ai-card-{pid}, or asks to create, build or draft a card,
  work item or ticket for {name}. Authors ONE self-contained implementation card ({epic} ›
  {story} › Task) a fresh session can execute from the card + its links; asks only what is missing.
)"},
    {.id = "implement-ai-card",
     .argument_hint = "<CARD-KEY>",
     .guidance = "implement",
     .reads_code = true,
     .trigger = R"(  Use when the user invokes /implement-ai-card-{pid} <CARD-KEY>, says "implement/execute/
  start card X", or names a card key or path under cards/. Executes ONE card end to end — DB
  gate first, implement, runtime-test, regression check — and {ends}, never {closed}.
)"},
    {.id = "build-functional-card",
     .argument_hint = "[section]",
     .trigger = R"(  Use when the user invokes /build-functional-card-{pid}, or asks to capture a request, a
  feature idea, a functional spec, a user story, a new {story}/{epic}, or a "card for the PM
  backlog". PM intake: the requester's words kept VERBATIM as a {story} node, no technical content.
)"},
    {.id = "ground-card",
     .argument_hint = "<CARD-KEY>",
     .guidance = "ground",
     .reads_code = true,
     .trigger =
         R"(  Use when the user invokes /ground-card-{pid} <CARD-KEY>, says "break down {plain_story} X" or
  "ground card X", or asks to make a {story} or functional card implementable. The tech lead's
  step: read the code repos, create the technical cards UNDER the {story} — never edit the {story}.
)"},
    {.id = "release-notes",
     .argument_hint = "[tag]",
     .guidance = "release_notes",
     .trigger = R"(  Use when the user invokes /release-notes-{pid} [tag], or asks for release notes, a
  user-facing changelog, a deployment announcement, or "what shipped this week/sprint". Writes
  the END-USER note from the RELEASE object into a draft card in 📣 Communications; flips no other card.
)"},
    {.id = "kb-curate",
     .trigger =
         R"(  Use when the user invokes /kb-curate-{pid}, when /progress-{pid} or /checkpoint-{pid} report
  a ❌ over the 40 KB cap, or on "curate the knowledge base", "the docs are too big", "split
  this doc", "the tracker is huge". Split by subject, summarize the restated, archive verbatim,
  prove zero loss.
)"},
    {.id = "user-guide",
     .argument_hint = "[tag]",
     .reads_code = true,
     .trigger = R"(  Use when the user invokes /user-guide-{pid} [tag], or asks for the user guide, the how-to
  pages, the manual, or "document the new screens". Upserts the living END-USER guide's chapters
  for one release into the guide draft card in 📣 Communications; flips no other card.
)"},
    {.id = "review-card",
     .argument_hint = "<CARD-KEY>",
     .guidance = "review",
     .reads_code = true,
     .fresh = true,
     .trigger = R"(  Use when the user invokes /review-card-{pid} <CARD-KEY>, says "review card X" or before a
  {handover}: a fresh-context review of an implemented card — spec (ACn/TCn vs the evidence)
  and quality (the rules) verdicts, ONE log line, never a flip.
)"},
}};

// The id must match exactly, in case as well, and without the "-{pid}" that the commands in the
// texts carry: "review-card" is found, "review-card-shop" is not. The reference stays valid as
// long as the table does.
const Role& known_role(std::string_view id) {
  const auto role = std::ranges::find(ROLES, id, &Role::id);
  // An unknown id throws instead of giving a default role, so callers need no check of the result.
  // The error gets the id twice, within the message and on its own.
  if (role == ROLES.end()) throw LookupError("unknown role " + std::string(id), std::string(id));
  return *role;
}

}  // namespace tarnvel::playbooks
