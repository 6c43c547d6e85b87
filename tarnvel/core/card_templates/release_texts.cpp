/*
 * Holds the drafts written for a release: the note, the user guide and a single guide chapter.
 * Each is a raw text with places in braces and, between angle brackets, hints that the writer has
 * to replace. The wording is also data for unwritten.cpp: has_draft_hints collects the hints from
 * all three drafts, and is_unwritten compares sections with the first two. A reworded hint is
 * therefore no longer recognised in drafts that already exist.
 */
#include "tarnvel/core/card_templates.h"

namespace tarnvel::playbooks {

// In the front matter {tag} stands both bare and inside double quotes, so its value has to be
// valid in both positions. Run through fill_card, "status: To Do" turns into the place
// {own_status}. A hint must begin its line with the angle bracket to be found by has_draft_hints.
const std::string_view RELEASE_NOTE_TEMPLATE = R"(---
card:
  key: {key}
  type: release-note
  epic: {epic}
  story: {title}
  task: "Release note {tag} — {title_raw}"
  summary: "What shipped in release {tag} — written for the people who use the product"
  releaseTag: {tag}
  language: {language}
  deployDate: {deploy}
  layer: communication
  dependsOn: []
  status: To Do
  assignee: ""
  labels: []
jira:
  project: ""
---

# {title_raw}

_{date_line}_

## ✨ What's new

<one bullet per delivered Story — **bold the screen path the user knows**, then ONE plain sentence
in the hub language ({language}); its cards are the evidence, never the outline. Delete this hint.>

## 🐛 Fixes

<one line per fix — the symptom that is gone, never a before/after account. Delete the section if empty.>

## 🔧 Under the hood

<one line per internal change — no detail, no rationale. Delete the section if empty.>

## ⏳ Pending acceptance

<only when the scope includes To Test cards — one line each, saying they await validation. Else delete.>

## 📋 Traceability

| Card | Status | Story |
|---|---|---|
{trace_rows}

{outline}

## Progress log
- _{today} — draft created from release `{tag}` by {actor} (`tarnvel release draft`)_
)";

// Chapters and Images carry notes in italics instead of hints at the start of a line, so
// has_draft_hints looks only for the hint on what changed.
const std::string_view USER_GUIDE_TEMPLATE = R"(---
card:
  key: {key}
  type: user-guide
  epic: {epic}
  story: {title}
  task: "User guide {tag} — {title_raw}"
  summary: "The living user guide, updated for release {tag} — how the features work, for the people who use them"
  releaseTag: {tag}
  language: {language}
  layer: communication
  dependsOn: []
  status: To Do
  assignee: ""
  labels: []
jira:
  project: ""
---

# User guide — {title_raw}

_{date_line}_

## 📘 What changed in this guide

<one bullet per chapter added or updated — **bold the screen**, then ONE sentence in the hub language
({language}) saying what a returning reader should re-read; the chapters describe the screen AS IT IS
NOW, never "new in this release". Delete this hint.>

## 📚 Chapters

_engine-filled — stage a chapter first: `dovrask --project {pid} guide stage {tag} <slug>` copies a live one, `--new <slug> --title "…"` starts one; `dovrask --project {pid} guide diff {tag}` fills this table._

## 🖼 Images

_engine-filled — every image a staged chapter references, with its publishable flag (only a flagged image may be published)._

## 📋 Traceability

| Card | Story | Chapter |
|---|---|---|
{trace_rows}

{outline}

## Progress log
- _{today} — guide draft created from release `{tag}` by {actor} (`tarnvel guide draft`)_
)";

// Has no front matter, which fill_card requires, so its places need another way of filling. The
// hint within the heading is found as well.
const std::string_view GUIDE_CHAPTER_TEMPLATE = R"(# {title}

_Screen: {screen}_

<one sentence in the hub language ({language}): what this screen is for, in the user's words. Delete this hint.>

## <the first task a user does here — a `##` heading is a public anchor: add headings, never rename one>

<numbered steps, one action each; a screenshot only from the images flagged publishable. Delete this hint.>
)";

}  // namespace tarnvel::playbooks
