/*
 * Holds the wording of new cards as templates with places in braces. fill_card splits a template
 * at the end of its front matter and fills the halves from different maps, so a place may appear
 * in both with different values. is_unwritten takes the same templates as its measure of untouched
 * sections; changing a hint here makes old cards with the former wording look written. All are
 * plain constants except the functional card, which is put together at program start.
 */
#include "tarnvel/core/card_templates/texts.h"

#include "tarnvel/base/text.h"

namespace tarnvel::playbooks {

// fill_card searches for "status: To Do" and "issueType: Task" literally to put in the hub's own
// names. Written any other way here, they would stay as they are.
const std::string_view CARD_TEMPLATE = R"(---
card:
  key: {key}
  epic: {epic}
  story: {story_y}
{hier}  task: {task_y}
  summary: {task_y}
  issueType: Task
  layer: {layer}
  dependsOn: []
  status: To Do
  assignee: ""
  labels: []
  components: []
  entities: []
  estimate: M
  estimateHours: {hours}
jira:
  project: ""
  epicName: {epic}
  parentStory: "{parent}"
---

# [{key}] {task}

> **{epic}** › **{story}**
> Read first: the hub's `docs/execution-plan.md` + the pattern doc(s) for the layer(s) this card touches.

## Summary

<3–6 sentences. SELF-CONTAINED: an implementer in a fresh session must succeed
reading only this card and the files it links. State what exists today, what
this card delivers, and where it fits in the queue.>

## 🗄 Database — STOP gate

_Delete this section if the card changes no schema._

**STOP: schema scripts are run by the USER, never automatically.** Scripts are
idempotent + guarded, saved in the code repo, and numbered.

```sql
-- guarded, idempotent script here
```

## 🔧 Technical steps

1. <exact files/projects to touch, mirroring the reference the pack's guidance names, if any>

## ✅ Test cases

1. **TC1** — <numbered; the regression suite mirrors these labels 1:1>

## Progress log
)";

// The template supplies the line break after it.
const std::string_view FUNCTIONAL_INTENT_HINT =
    R"(<What the user needs and why, in business language. Who uses it, in which flow,
what changes for them when this ships. No technical vocabulary needed.>)";

const std::string_view FUNCTIONAL_MOCKUPS_HINT =
    R"(- <links to mockups, spec sections, screenshots — or "none">)";

namespace {

// The status Draft is not what fill_card replaces, so it stays on every hub. The request places
// share a line with the text that follows them; left empty, they leave no gap in the banner and
// none before the heading.
constexpr std::string_view FUNCTIONAL_CARD = R"(---
card:
  key: {key}
  epic: {epic}
  story: {story_y}
{hier}  task: {task_y}
  summary: {task_y}
  layer: functional
  grounding: functional
  dependsOn: []
  status: Draft
  assignee: ""
  labels: []
  components: []
  entities: []
jira:
  project: ""
  epicName: {epic}
  parentStory: "{parent}"
---

# [{key}] {task}

> **{epic}** › **{story}** — 📝 **FUNCTIONAL CARD**: PM-owned intent, awaiting technical grounding.
{request_rule}> The functional sections below are the CONTRACT — only the PM edits them. The tech
> lead grounds this card later (fills the Technical grounding section, sets
> `grounding: technical` + `status: To Do`) without touching the intent.

{request_block}{readback_block}## 🎯 Functional intent (PM-OWNED)

{intent_hint}

## ✅ Acceptance criteria (PM-OWNED)

1. **AC1** — <observable behavior, verifiable by the PM without reading code>

## 🖼 Mockups / references

{mockups_hint}

## 💠 Priority & value

- <must / should / could — and the business value in one sentence>

## 🔧 Technical grounding (TECH LEAD — filled by the grounding step)

_Empty until grounded: exact repo paths, numbered technical steps, estimateHours,
dependsOn keys, DB STOP-gate if schema changes. Added by the grounding playbook;
the functional sections above stay untouched._

## Progress log
)";

// The hints are put in here rather than by fill_card, so that is_unwritten sees them as fixed
// text. It skips sections with a line that begins with a place and would otherwise not know these
// two.
const std::string WITH_HINTS =
    replace_all(replace_all(FUNCTIONAL_CARD, "{intent_hint}", FUNCTIONAL_INTENT_HINT), "{mockups_hint}",
                FUNCTIONAL_MOCKUPS_HINT);

}  // namespace

// Only a view of the string above, which must therefore be initialised first. It is filled during
// start-up, so initialisers of globals in other files must not rely on it.
const std::string_view FUNCTIONAL_CARD_TEMPLATE = WITH_HINTS;

// The banner takes either the request rule or the agent's note; each ends its own line, and the
// break that follows in the template becomes the blank line closing the quote.
const std::string_view NODE_TEMPLATE = R"(---
card:
  key: {key}
  type: {type}
  parent: "{parent}"
  epic: {epic}
  story: {story_y}
  task: {task_y}
  summary: {task_y}
  layer: functional
  grounding: functional
  dependsOn: []
  status: Draft
  assignee: ""
  labels: []
jira:
  project: ""
  epicName: {epic}
  parentStory: "{parent}"
---

# [{key}] {task}

> **{epic}** › {icon} **{tier_label_upper}** — a business-level node: no hours, no developer status;
> its state and progress are derived from its children ({children_word}).
{request_rule}{agent_note}
{request_block}{readback_block}## ✅ Acceptance (business)

- <drafted by the agent, approved by the manager — business language, observable outcomes>

## Progress log
)";

// Every line begins with > to continue the quote around it, and the last line break keeps the next
// text off this one.
const std::string_view REQUEST_BANNER_RULE =
    R"(> The 📝 Request section is the manager's VERBATIM words — no agent may edit it, ever
> (the engine refuses and restores an agent edit); 🤖 Reading back is the team's
> restatement; 🎯 / ✅ / 🖼 / 💠 are PM-owned.
)";

// Points to the reading back below, which node_text therefore fills in even without a request.
const std::string_view AGENT_AUTHORED_NOTE =
    R"(> 🤖 **agent-authored** — no verbatim request: this node was proposed by the
> planning agent; 🤖 Reading back below is its summary of the plan.
)";

}  // namespace tarnvel::playbooks
