/*
 * Checks the pack validator from both sides: what it complains about in a spoiled pack and what
 * record it makes of a good one. GOOD is the shared starting text; the table changes one passage
 * of it per row, and complaint_about takes the result through a file on disk to the bare message.
 * The tests of records skip the file and hand parsed YAML to _validate, together with the path and
 * PackRef that the file's place would have given. The remaining tests use small texts of their own
 * for cases that GOOD cannot reach by one replacement.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/yaml.h"
#include "tarnvel/core/packs/shared.h"
#include "tests/support/folder.h"

namespace tarnvel::packs {
namespace {

using testing::Folder;

// The rows of SPOILED_PACKS search this text literally, blanks and line ends included, and take
// the first match. An edit here, or a new line that repeats an older one further up, can move a
// row to another place or leave it without a match. The details are chosen for
// GoodPackBecomesItsRecord too: the blanks around "Papers are there", the quoted "60", the number
// 7 among the aliases and the lower-case target `doing` each have an expectation there.
const std::string GOOD = R"(pack: 1
id: ops
version: 1
domain: Finance
task_type: Closing
name: Month end
description: Closes a month
category: Money
keywords: [books, month]
materials_examples: Invoices
intake:
  title: Business
  hint: Facts
  fields:
    - { id: status, label: Legal status, type: text }
guidance:
  implement: Work from the sources.
  review: Compare with the sources.
scheduling: time
statuses:
  - { name: To Do, stage: backlog, progress: 0, aliases: [todo] }
  - { name: Doing, stage: active, progress: 50 }
  - { name: Revise, stage: rework, progress: 60 }
  - { name: Done, stage: closed, progress: 100 }
transitions:
  To Do: [doing]
workflow_presets:
  - id: two-step-review
    statuses:
      - { name: Open, stage: backlog, progress: 0, wip: 3 }
      - { name: Back, stage: rework, progress: 60 }
      - { name: Shut, stage: closed, progress: 100 }
    transitions: { Open: Shut }
card_types:
  - id: epic
  - id: story
    name: Job
  - id: step
    unscheduled: true
    fields:
      - { id: due, label: Due, type: date, default: 2024-01-31 }
      - { id: risk, label: Risk, type: select, options: [low, high], required: true }
    evidence:
      fields:
        - { id: proof, label: Proof, type: file }
    ready: [" Papers are there "]
    done: [Proof is there]
    body_sections:
      - { id: what, title: What to do, hint: One action, required: true }
      - { id: notes, title: Notes }
    statuses:
      - { name: Waiting, stage: backlog, progress: 0 }
      - { name: Back, stage: rework, progress: "60" }
      - { name: Filed, stage: closed, progress: 100 }
    transitions: { Waiting: Filed }
hierarchy:
  tiers:
    - { type: epic, label: Area }
    - { type: story }
  leaf: step
sections:
  - name: closing
    title: Closing
    aliases: [close, 7]
    cards:
      - { story: Reports, task: Send the report, type: step, key: OPS-1 }
  - { name: archive, title: Archive }
)";

/// What `pack validate` says about the text, without the file's path; "" when it is content.
std::string complaint_about(const std::string& text) {
  // A fresh folder for each call keeps one spoiled text from meeting another.
  const Folder folder;
  // The directories are part of the input: id and version are compared with them, so a text that
  // is to get past that check must say `id: ops` and `version: 1`.
  const std::string file = folder.write("ops/1/pack.yml", text).string();
  try {
    validate_target(file);
    // Acceptance comes back as an empty string, so a spoiled pack that slips through fails the
    // comparison with its expected complaint instead of passing unnoticed.
    return "";
  } catch (const PackError& e) {
    const std::string message = e.what();
    // The path has to lead the message, as the person reads it. EXPECT is needed here because
    // ASSERT returns without a value, which a function that returns a string cannot do.
    EXPECT_THAT(message, ::testing::StartsWith(file + ": "));
    // The 2 stands for the colon and the blank behind the path.
    return message.substr(file.size() + 2);
  }
}

// One row of the table: a single replacement and the exact message it must lead to. The views
// point at string literals, which live as long as the program, so nothing is copied.
struct Spoiled {
  // `before` must occur in GOOD, and its first occurrence is the one replaced; it is made longer
  // where a short text would hit an earlier place, as `required: true }` with the following
  // `evidence` line shows. An empty `after` deletes the passage.
  std::string_view before, after;  // what is changed in GOOD
  // The whole message without the path, compared for equality, so a changed word in the validator
  // needs the same change here.
  std::string_view complaint;
};

// Many rows also pin which complaint wins when several would fit. `titel: Business` leaves the
// intake without its title, yet the unknown key is reported; in the section blueprint `titel:
// Archive` is reported as the missing title. A pack-level set without a rework stage is blamed on
// card type 'epic', the first one that has no statuses of its own and falls back on that set.
// Values are quoted as True, None or ['Money'] whatever their YAML spelling, so `yes` shows up as
// True.
const Spoiled SPOILED_PACKS[] = {
    // The top of the file.
    {"pack: 1\n", "pack: 2\n", "pack format version must be 1, got 2"},
    {"pack: 1\n", "pack: true\n", "pack format version must be 1, got True"},
    {"pack: 1\n", "", "missing required key 'pack'"},
    {"id: ops", "id: Ops", "id 'Ops' does not match its directory 'ops'"},
    {"id: ops", "id:", "id None does not match its directory 'ops'"},
    {"version: 1", "version: 2", "version 2 does not match its directory 1"},
    {"version: 1", "version: '1'", "version '1' does not match its directory 1"},
    {"version: 1", "version: 1.0", "version 1.0 does not match its directory 1"},
    {"version: 1", "version: yes", "version True does not match its directory 1"},
    {"domain: Finance", "domian: Finance", "unknown top-level key 'domian'"},
    {"name: Month end\n", "", "missing required key 'name'"},
    {"category: Money", "category: [Money]", "category must be a string, got ['Money']"},
    {"[books, month]", "books, month", "keywords must be a list of strings, got 'books, month'"},
    {"[books, month]", "[books, 12]", "keywords must be a list of strings, got ['books', 12]"},
    {"materials_examples: Invoices", "materials_examples: 5", "materials_examples must be a string, got 5"},
    {"scheduling: time", "scheduling: Time", "scheduling must be time|none, got 'Time'"},
    {"scheduling: time", "scheduling:", "scheduling must be time|none, got None"},
    {"name: Month end", "name: Month: end",
     "not valid YAML — mapping values are not allowed in this context (line 6, column 12). Look there and "
     "above for a text that needs quotes (it holds \": \" or begins with a sign), an open quote or bracket, "
     "a colon without a blank behind it, uneven indents, or a [] left before a list"},

    // Intake.
    {"  title: Business\n", "", "intake: title is required and must be a non-empty string (None)"},
    {"title: Business", "title: '  '", "intake: title is required and must be a non-empty string ('  ')"},
    {"title: Business", "titel: Business", "intake: unknown key 'titel'"},
    {"hint: Facts", "hint: 5", "intake: hint must be a string (5)"},
    {"type: text }", "type: string }",
     "intake.status: unknown field type 'string' (allowed: ['date', 'file', 'number', 'person', 'select', "
     "'tags', 'text', 'url'])"},
    {"    - { id: status, label: Legal status, type: text }\n", "", "intake: needs at least one field"},
    {"    - { id: status, label: Legal status, type: text }\n", "      legal: text\n",
     "intake: fields must be a list, got {'legal': 'text'}"},

    // Guidance.
    {"implement: Work", "implementing: Work", "guidance has unknown key(s): implementing"},
    {"  implement: Work from the sources.\n  review:", "  reviewer: Work\n  Plan:",
     "guidance has unknown key(s): Plan, reviewer"},
    {"implement: Work from the sources.", "implement:", "guidance.implement must be a string, got None"},
    {"  implement: Work from the sources.\n  review: Compare with the sources.\n", "  - implement\n",
     "guidance must be a mapping, got ['implement']"},

    // Statuses.
    {"{ name: To Do, stage: backlog", "{ stage: backlog", "statuses: status entry without a name"},
    {"{ name: To Do, stage: backlog, progress: 0, aliases: [todo] }", "",
     "statuses: status entry without a name"},
    {"{ name: Doing, stage: active, progress: 50 }", "Doing", "statuses[1] must be a mapping, got 'Doing'"},
    {"stage: active", "stage: later",
     "statuses: status 'Doing' has unknown stage 'later' (use backlog/active/review/rework/closed)"},
    {"stage: active, ", "",
     "statuses: status 'Doing' has unknown stage None (use backlog/active/review/rework/closed)"},
    {"progress: 50", "progress: 101", "statuses: status 'Doing' needs progress 0-100, got 101"},
    {"progress: 50", "progress: half", "statuses: status 'Doing' needs progress 0-100, got 'half'"},
    {"progress: 50", "progress: on", "statuses: status 'Doing' needs progress 0-100, got True"},
    {", progress: 50", "", "statuses: status 'Doing' needs progress 0-100, got None"},
    {"[todo]", "[TO DO]", "statuses: duplicate status name/alias 'to do'"},
    {"[todo]", "[DONE]", "statuses: duplicate status name/alias 'done'"},
    {"[todo]", "todo", "statuses: status 'To Do' aliases must be a list, got 'todo'"},
    {"progress: 50", "progress: 50, wip: 3", "statuses: status 'Doing' has unknown key 'wip'"},
    {"{ name: Revise, stage: rework", "{ name: Revise, stage: review",
     "card type 'epic': needs at least one rework-stage status (the Revise target)"},
    {"{ name: To Do, stage: backlog", "{ name: To Do, stage: active",
     "card type 'epic': needs at least one backlog-stage status (it hosts the unknown-status fallback)"},
    {"{ name: Done, stage: closed", "{ name: Done, stage: review",
     "card type 'epic': needs at least one closed-stage status (the Accept target)"},

    // Transitions.
    {"To Do: [doing]", "To Do: [Testing]", "transitions: unknown status 'Testing'"},
    {"To Do: [doing]", "Todoo: [Doing]", "transitions: unknown status 'Todoo'"},
    {"To Do: [doing]", "- To Do", "transitions must be a mapping of status to statuses, got ['To Do']"},
    {"To Do: [doing]", "To Do: [doing]\n  todo: [Done]", "transitions: duplicate status 'todo'"},

    // Workflow presets.
    {"  - id: two-step-review\n", "  - id: Two steps\n",
     "workflow_presets: preset needs a kebab-case id ('Two steps')"},
    {"  - id: two-step-review\n", "  - name: Review\n",
     "workflow_presets: preset needs a kebab-case id (None)"},
    {"  - id: two-step-review\n", "  -\n  - id: two-step-review\n",
     "workflow_presets: entry is not a mapping (None)"},
    {"  - id: two-step-review\n", "  - { id: a, statuses: [] }\n  - id: b\n",
     "workflow preset 'a': needs a statuses list"},
    {"id: two-step-review\n", "id: kanban\n    title: Kanban\n",
     "workflow preset 'kanban': unknown key 'title'"},
    {"id: two-step-review\n", "id: kanban\n    name: 5\n",
     "workflow preset 'kanban': name must be a string (5)"},
    {"wip: 3", "wip: 0",
     "workflow preset 'two-step-review' statuses: status 'Open' wip must be an integer >= 1, got 0"},
    {"wip: 3", "wip: few",
     "workflow preset 'two-step-review' statuses: status 'Open' wip must be an integer >= 1, got 'few'"},
    {"wip: 3", "limit: 3",
     "workflow preset 'two-step-review' statuses: status 'Open' has unknown key 'limit'"},
    {"      - { name: Back, stage: rework, progress: 60 }\n", "",
     "workflow preset 'two-step-review': needs at least one rework-stage status (the Revise target)"},
    {"{ Open: Shut }", "{ Open: Closed }",
     "workflow preset 'two-step-review' transitions: unknown status 'Closed'"},

    // Card types.
    {"  - id: epic\n", "  - name: Epic\n", "card type without an id"},
    {"  - id: epic\n", "  -\n", "card type without an id"},
    {"  - id: epic\n", "  - epic\n", "card_types[0] must be a mapping, got 'epic'"},
    {"  - id: epic\n", "  - id: step\n", "duplicate card type id 'step'"},
    {"name: Job", "title: Job", "card type 'story' has unknown key 'title'"},
    {"unscheduled: true", "unscheduled: 'yes'",
     "card type 'step': unscheduled must be true or false, got 'yes'"},
    {"unscheduled: true", "unscheduled:", "card type 'step': unscheduled must be true or false, got None"},
    {"{ name: Waiting, stage: backlog", "{ name: Waiting, stage: active",
     "card type 'step': needs at least one backlog-stage status (it hosts the unknown-status fallback)"},
    {"name: Waiting, stage: backlog, progress: 0", "name: Waiting, stage: backlog, progress: -1",
     "card type 'step' statuses: status 'Waiting' needs progress 0-100, got -1"},
    {"{ Waiting: Filed }", "{ Waiting: Done }", "card type 'step' transitions: unknown status 'Done'"},

    // Fields, evidence, checklists.
    {"id: due, ", "",
     "step: field needs id + label ({'label': 'Due', 'type': 'date', 'default': 2024-01-31})"},
    {"{ id: due, label: Due, type: date, default: 2024-01-31 }", "due",
     "step: fields[0] must be a mapping, got 'due'"},
    {"id: risk", "id: due", "step: duplicate field id 'due'"},
    {"id: due", "id: deadline", "step: field id 'deadline' collides with a core field (spec §3.1)"},
    {"id: due", "id: 'due: when'",
     "step: field id 'due: when' cannot be written as a key (use letters, digits, - and _)"},
    {"type: date", "type: datetime",
     "step.due: unknown field type 'datetime' (allowed: ['date', 'file', 'number', 'person', 'select', "
     "'tags', 'text', 'url'])"},
    {", options: [low, high]", "", "step.risk: select requires options[]"},
    {"options: [low, high]", "options: 'low, high'", "step.risk: options must be a list, got 'low, high'"},
    {"type: date", "type: date, options: [today]", "step.due: options are only for select fields"},
    {"required: true }\n    evidence", "require: true }\n    evidence",
     "step.risk: unknown field key 'require'"},
    {"      fields:\n        - { id: proof, label: Proof, type: file }", "      - proof",
     "card type 'step': evidence must be a mapping (['proof'])"},
    {"      fields:\n        - { id: proof", "      field:\n        - { id: proof",
     "card type 'step': evidence has unknown key 'field'"},
    {"        - { id: proof, label: Proof, type: file }\n", "",
     "card type 'step': evidence needs at least one field"},
    {"type: file }", "type: select }", "card type 'step'.evidence.proof: select requires options[]"},
    {"[\" Papers are there \"]", "Papers are there",
     "card type 'step'.ready must be a list of non-empty strings"},
    {"[\" Papers are there \"]", "[Papers, '']", "card type 'step'.ready[1] must be a non-empty string ('')"},
    {"[Proof is there]", "[5]", "card type 'step'.done[0] must be a non-empty string (5)"},

    // Body sections.
    {"id: notes, ", "", "step: body section needs id + title ({'title': 'Notes'})"},
    {"id: notes", "id: what", "step: duplicate body section id 'what'"},
    {"title: Notes", "title: ' progress LOG '",
     "step.notes: 'Progress log' is core — packs must not declare it (spec §3.2)"},
    {"title: Notes", "title: Notes, text: Hello", "step.notes: unknown body-section key 'text'"},

    // Hierarchy.
    {"    - { type: story }\n", "",
     "hierarchy.tiers must list exactly 2 tiers (outer → inner), got [{'type': 'epic', 'label': 'Area'}]"},
    {"{ type: story }", "story", "hierarchy.tiers[1] needs a `type` (a card_types id)"},
    {"{ type: story }", "{ type: story, name: Job }", "hierarchy.tiers[1]: unknown key 'name'"},
    {"{ type: story }", "{ type: job }", "hierarchy.tiers[1].type 'job' is not a card_types id"},
    {"{ type: story }", "{ type: epic }", "hierarchy.tiers: duplicate tier type 'epic'"},
    {"  leaf: step\n", "", "hierarchy.leaf is required (the card type a breakdown stamps)"},
    {"leaf: step", "leaf: steps", "hierarchy.leaf 'steps' is not a card_types id"},
    {"leaf: step", "leaf: epic", "hierarchy.leaf 'epic' must not be a tier"},
    {"leaf: step", "leafs: step", "hierarchy: unknown key 'leafs'"},

    // Section blueprint.
    {"title: Archive", "titel: Archive",
     "section blueprint needs name + title ({'name': 'archive', 'titel': 'Archive'})"},
    {"name: archive", "name: closing", "duplicate section blueprint 'closing'"},
    {"name: archive", "name: ../../archive", "section '../../archive' is not a folder name"},
    {"name: archive", "name: .archive", "section '.archive' is not a folder name"},
    {"name: archive", "name: a\\b", "section 'a\\\\b' is not a folder name"},
    {"name: archive", "name: _archive",
     "section '_archive' needs a plainer name (letters, digits and dashes)"},
    {"name: archive", "name: 'archive: old'",
     HOST_STYLE == Style::WINDOWS
         ? "section 'archive: old' is not a folder name"
         : "section 'archive: old' needs a plainer name (letters, digits and dashes)"},
    {"title: Archive", "title: Archive, alias: old", "section 'archive' has unknown key 'alias'"},
    {"[close, 7]", "close", "section 'closing' aliases must be a list, got 'close'"},
    {"task: Send the report, ", "",
     "section 'closing': card stub needs story + task ({'story': 'Reports', 'type': 'step', 'key': "
     "'OPS-1'})"},
    {"type: step, key: OPS-1", "type: steps", "section 'closing': stub type 'steps' is not a card_types id"},
    {"type: step, key: OPS-1", "key: OPS-1", "section 'closing': stub type None is not a card_types id"},
    {"key: OPS-1", "id: OPS-1", "section 'closing': unknown stub key 'id'"},
};

// Applies each row to a fresh copy of GOOD, so the rows do not build on each other and their order
// has no effect.
TEST(Validation, HundredSpoiledPacksAreToldWhatToMend) {
  // Holds the table to the number in the test's name: removing rows below a hundred stops the
  // build, while adding more is free.
  static_assert(std::size(SPOILED_PACKS) >= 100);
  for (const auto& [before, after, complaint] : SPOILED_PACKS) {
    const std::size_t at = GOOD.find(before);
    // A row whose text has gone from GOOD ends the test here, before replace() would throw for the
    // position npos. The rows behind it are not tried until it is mended.
    ASSERT_NE(at, std::string::npos) << before;
    // The copy is taken per row because replace() works in place.
    std::string text = GOOD;
    // Only the length of `before` is cut out, so `after` may be longer or shorter: for `wip: 3`
    // and `wip: few` three more words of the line stay as they were.
    text.replace(at, before.size(), after);
    // EXPECT lets the loop go on, so one run shows all rows whose message differs; the streamed
    // texts tell which row it was.
    EXPECT_EQ(complaint_about(text), complaint) << "after changing: " << before << "\nto: " << after;
  }
}

// Follows the unspoiled text into the record, mainly where the validator changes or fills in
// something: stages, names, defaults and spellings.
TEST(Validation, GoodPackBecomesItsRecord) {
  // No file is read here. The path is only a label, and the PackRef carries the id and version
  // that the directories would have given.
  const Pack pack = _validate(yaml_load(GOOD), "ops/1/pack.yml", PackRef{"ops", 1});
  EXPECT_EQ(pack.id, "ops");
  EXPECT_EQ(pack.version, 1);
  // Keywords must be strings already; the table has `[books, 12]` refused, unlike the aliases of a
  // section, where a number is turned into text.
  EXPECT_EQ(pack.keywords, (std::vector<std::string>{"books", "month"}));
  EXPECT_EQ(pack.intake->fields[0].id, "status");  // a core field's id is free here
  // Guidance keeps the order of the file as pairs, so the second entry is `review`.
  EXPECT_EQ(pack.guidance.at(1).first, "review");
  EXPECT_EQ(pack.statuses[0], (PackStatus{"To Do", "todo", 0, {"todo"}, {}}));
  // The pack says `doing`, and the record holds "Doing": a target is found without regard to case
  // and stored under the name of its status.
  EXPECT_EQ(pack.transitions, (Transitions{{"To Do", {"Doing"}}}));
  EXPECT_EQ(pack.path, "ops/1/pack.yml");

  const WorkflowPreset& preset = pack.workflow_presets.at(0);
  // The preset gives no name, so one is made from its id: dashes turn into blanks and each word
  // gets a capital.
  EXPECT_EQ(preset.name, "Two Step Review");
  // Presets are where `wip` is allowed; the same key in a pack-level status is an unknown key in
  // the table above.
  EXPECT_EQ(preset.statuses[0].wip, 3);
  // The text has `{ Open: Shut }` without brackets. A single target is taken as a list of one, and
  // the JSON shows it as a list.
  EXPECT_EQ(to_json(preset).get("transitions"), Value(Map{{"Open", List{"Shut"}}}));

  const PackCardType& epic = pack.card_types.at(0);
  // Made from the id `epic`, as with the preset's name.
  EXPECT_EQ(epic.name, "Epic");
  // A card type without statuses keeps an empty list; the pack-level set is not copied into it.
  // Code that reads the record has to fall back on pack.statuses itself.
  EXPECT_TRUE(epic.statuses.empty() && epic.transitions.empty() && !epic.unscheduled);
  const PackCardType& step = pack.card_types.at(2);
  EXPECT_TRUE(step.unscheduled);
  // The default of a date field is kept as a date value, not as the text "2024-01-31".
  EXPECT_EQ(step.fields.at(0).default_value, Value(*parse_date("2024-01-31")));
  EXPECT_EQ(step.fields.at(1).options, (List{"low", "high"}));
  EXPECT_EQ(step.evidence.at(0).id, "proof");
  // The blanks around the entry in GOOD are trimmed away.
  EXPECT_EQ(step.ready, std::vector<std::string>{"Papers are there"});
  EXPECT_EQ(step.body_sections.at(0), (BodySection{"what", "What to do", "One action", true}));
  // The text holds the quoted "60", and a string that reads as a number is accepted and stored as
  // 60, whereas `half` is refused.
  EXPECT_EQ(step.statuses[1].progress, 60);
  EXPECT_EQ(step.transitions, (Transitions{{"Waiting", {"Filed"}}}));

  // The second tier has no label and gets "Story", which comes from the type's id: the card type's
  // own name is "Job".
  EXPECT_EQ(pack.hierarchy->tiers, (std::vector<PackTier>{{"epic", "Area"}, {"story", "Story"}}));
  // The bare 7 in the list is a number in YAML and arrives as the text "7".
  EXPECT_EQ(pack.sections.at(0).aliases, (std::vector<std::string>{"close", "7"}));
  EXPECT_EQ(pack.sections.at(0).cards[0].get("key"), Value("OPS-1"));
}

// Shows how much may be left empty and how loosely numbers and stages may be written. Keys with
// nothing behind the colon are null in YAML, and here they count as not given.
TEST(Validation, SmallestPack) {
  // `pack: 1.0` passes as format version 1, although `version: 1.0` is refused in the table.
  // Pack-level statuses may be left out because the only card type brings its own set with a
  // backlog, a rework and a closed stage.
  const std::string text = R"(
pack: 1.0
id: 7
version: 3
domain:
task_type: 42
name: Small
category:
keywords:
intake:
guidance: {}
transitions:
workflow_presets:
hierarchy:
scheduling: none
card_types:
  - id: 9
    statuses:
      - { name: " Open ", stage: Backlog, progress: 0.9, aliases: [1] }
      - { name: Back, stage: revise, progress: " 60 " }
      - { name: Shut, stage: closed, progress: 100.9 }
sections:
)";
  // The id is the number 7 in the text and matches the "7" of the PackRef, so it is compared as
  // text.
  const Pack pack = _validate(yaml_load(text), "7/3/pack.yml", PackRef{"7", 3});
  // The null domain is turned into text like any other value and becomes the word "None"; the 42
  // below becomes "42" in the same way.
  EXPECT_EQ(pack.domain, "None");
  EXPECT_EQ(pack.task_type, "42");
  // Null sections of the file leave these two unset, rather than set to an empty record.
  EXPECT_FALSE(pack.intake || pack.hierarchy);
  EXPECT_TRUE(pack.statuses.empty() && pack.sections.empty() && pack.workflow_presets.empty());
  EXPECT_EQ(pack.card_types.at(0).id, "9");
  // Progress loses its fraction before the range is checked: 0.9 becomes 0, and 100.9 becomes 100
  // and passes, while 101 is refused. Names are trimmed, `Backlog` is read without regard to case,
  // `revise` is taken as well as `rework`, and " 60 " is read as 60.
  EXPECT_EQ(pack.card_types[0].statuses, (std::vector<PackStatus>{{"Open", "todo", 0, {"1"}, {}},
                                                                  {"Back", "revise", 60, {}, {}},
                                                                  {"Shut", "done", 100, {}, {}}}));
}

// A card type gets its statuses from itself or from the pack; these packs offer neither, or have
// no card type at all.
TEST(Validation, StatusesNeedAPlaceToComeFrom) {
  // The mapping is left open on purpose: each case adds its card types and the closing brace. Id
  // and version fit the directories of complaint_about, so the check gets as far as the card
  // types.
  const std::string head =
      "{ pack: 1, id: ops, version: 1, domain: a, task_type: b, name: c, scheduling: time, sections: [], ";
  EXPECT_EQ(complaint_about(head + "card_types: [{ id: task }] }"),
            "card type 'task' has no statuses (neither per-type nor pack-level)");
  // The card type lacks statuses here too, but the transitions are complained about first. Even an
  // empty mapping counts as given, whereas the null `transitions:` of SmallestPack does not.
  EXPECT_EQ(complaint_about(head + "card_types: [{ id: task }], transitions: {} }"),
            "transitions requires a pack-level statuses set");
  EXPECT_EQ(complaint_about(head + "card_types: [] }"), "card_types must have at least one entry");
  EXPECT_EQ(complaint_about(head + "card_types: task }"), "card_types must be a list, got 'task'");
}

// _statuses_of also serves callers other than the pack check, which pass their own words for the
// place; the message then begins with those words and no path.
TEST(Validation, OtherFilesNameThePlaceThemselves) {
  // The entry is right but for the missing progress, so exactly one complaint can come.
  const Value raw = yaml_load("[{ name: Open, stage: backlog }]");
  try {
    _statuses_of(raw, "lifecycle statuses", "");
    // Reached only when nothing was thrown. FAIL records the failure and returns, so it does not
    // end up in the handler below.
    FAIL();
  } catch (const PackError& e) {
    EXPECT_STREQ(e.what(), "lifecycle statuses: status 'Open' needs progress 0-100, got None");
  }
}

// The top level must be a mapping. An empty document, a list, a plain text and an explicit null
// all get the same sentence, ahead of any complaint about missing keys.
TEST(Validation, DocumentsThatAreNoPack) {
  for (const std::string text : {"", "- pack\n", "just words\n", "~\n"}) {
    EXPECT_EQ(complaint_about(text), "pack.yml must be a YAML mapping") << text;
  }
}

}  // namespace
}  // namespace tarnvel::packs
