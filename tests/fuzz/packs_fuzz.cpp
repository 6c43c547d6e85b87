// Reads arbitrary bytes as a template pack. What is accepted must work: a hub can be made from it, and a card
// of each type can be read.

#include <cstdint>

#include "tarnvel/base/console.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/scaffold.h"
#include "tests/fuzz/expect.h"
#include "tests/fuzz/scratch_hub.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace tarnvel;
  static const ScratchHub scratch;
  const Capture quiet;
  // The folders `fuzzed/1` are the name and version that `fuzzed@1` asks for below; change them
  // together.
  const fs::path file = scratch.path() / "packs/fuzzed/1/pack.yml";
  // Clears the hub made by the run before, and must come before the pack is written, as the pack
  // lies in the same folder.
  remove_tree(scratch.path());
  scratch.write("packs/fuzzed/1/pack.yml", {reinterpret_cast<const char*>(data), size});
  setenv("TARNVEL_PACKS_DIR", (scratch.path() / "packs").c_str(), 1);
  // Only here is a `ValueError` a fair answer. Once the pack has passed, the same exception from
  // the steps below leaves the target and is reported.
  try {
    packs::validate_target(file.string());
  } catch (const ValueError&) {
    return 0;
  }

  const auto answers =
      hub_answers::check_answers(scratch.path(), Map{{"id", "shop"}, {"name", "Shop"}, {"pack", "fuzzed@1"}});
  const scaffold::NewHub made = scaffold::create_hub(scratch.path(), answers);
  const config::Config cfg = config::load_config(made.hub);
  expect(cfg.pack != nullptr, "the hub has its pack");
  // A pack may lead to a hub without sections; the card then goes to `web`.
  const std::string section = cfg.section_order.empty() ? "web" : cfg.section_order.front();
  for (const packs::PackCardType& type : cfg.pack->card_types) {
    // `type` points into `cfg.pack`, so `cfg` has to outlive the loop.
    const fs::path card = playbooks::card_new(cfg, "K-1", section, "", {.task = "Try", .card_type = &type});
    const auto record = cards::parse_card(cfg, card);
    expect(record && record->key == "K-1" && record->task == "Try", "a new card can be read");
    // Each type uses the key K-1 again, so the card must be gone before the next one is made.
    fs::remove(card);
  }
  return 0;
}
