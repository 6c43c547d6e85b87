/*
 * Checks the field lists and the search for missing evidence against a small pack on disk. The
 * fixture writes the pack and a hub that names it, and points TARNVEL_PACKS_DIR at the folder, so
 * that loading the settings finds this pack. `column` shortens a list to one cell per field, which
 * shows order and content at once.
 */
#include "tarnvel/core/card_fields.h"

#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tests/support/folder.h"

namespace tarnvel::state {
namespace {

using ::testing::ElementsAre;

// The two types overlap: both have `room`, under different labels, and both require `count`, while
// `photo` belongs to `step` alone.
constexpr std::string_view PACK = R"(pack: 1
id: audit
version: 1
domain: Business
task_type: Audit
name: Audit
scheduling: time
sections: []
statuses:
  - { name: Open, stage: backlog, progress: 0 }
  - { name: Back, stage: rework, progress: 50 }
  - { name: Filed, stage: closed, progress: 100 }
card_types:
  - id: step
    fields:
      - { id: room, label: Room, type: select, options: [A, B], required: true }
      - { id: serial, label: Serial, type: text, writable: false }
    evidence:
      fields:
        - { id: photo, label: Photo, type: file, required: true }
        - { id: count, label: Count, type: number, required: true }
  - id: probe
    fields:
      - { id: room, label: Other room, type: text }
      - { id: depth, label: Depth, type: number }
    evidence:
      fields:
        - { id: count, label: Count, type: number, required: true }
)";

class CardFields : public ::testing::Test {
 protected:
  CardFields() {
    hub.write("packs/audit/1/pack.yml", PACK);
    hub.write("tarnvel.yml", "pack: audit@1\n");
  }
  config::Config cfg() const { return config::load_config(hub.path()); }

  testing::Folder hub;
  // Must come after `hub`, whose path it uses.
  testing::Env packs{"TARNVEL_PACKS_DIR", (hub / "packs").string()};
};

/// "id:value of `key`" of each.
std::vector<std::string> column(const List& entries, std::string_view key) {
  std::vector<std::string> cells;
  for (const Value& entry : entries)
    cells.push_back(entry.get("id").text() + ":" + text_form(entry.get(key)));
  return cells;
}

TEST_F(CardFields, fields_are_those_of_the_type_or_else_of_all) {
  EXPECT_EQ(json_line(_pack_fields_manifest(cfg(), "step").at(0)),
            R"({"id": "room", "label": "Room", "type": "select", "options": ["A", "B"], "required": true, )"
            R"("writable": true})");
  EXPECT_THAT(column(_pack_fields_manifest(cfg(), "probe"), "label"),
              ElementsAre("room:Other room", "depth:Depth"));
  // `room` is in both types but is listed once, as `step` has it. Only `serial` says that it is
  // not writable.
  EXPECT_THAT(column(_pack_fields_manifest(cfg()), "writable"),
              ElementsAre("room:True", "serial:False", "depth:True"));
}

TEST_F(CardFields, the_evidence_of_one_type_holds_back_no_other) {
  const List step = _evidence_manifest(cfg(), "step");
  EXPECT_THAT(column(step, "required"), ElementsAre("photo:True", "count:True"));
  // `probe` has no `photo`, so without a type it is not required; `count` is required by both and
  // stays so.
  EXPECT_THAT(column(_evidence_manifest(cfg()), "required"), ElementsAre("photo:False", "count:True"));
  EXPECT_TRUE(_evidence_manifest(cfg(), "story").empty());
  // A blank text is no value, but the number 0 is one.
  EXPECT_THAT(_missing_evidence(step, {{"photo", " "}, {"count", 0}}), ElementsAre("photo"));
}

}  // namespace
}  // namespace tarnvel::state
