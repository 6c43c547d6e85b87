#include <iostream>

#include "tarnvel/base/text.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/hub_commit.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/mutate.h"

namespace tarnvel::cli {

namespace {

int start(const Call& call) {
  const fs::path hub = call.hub();
  const std::string actor = identity::actor(hub);
  const auto start = mutate::start_card(config::load_config(hub), call.word(0), actor, call.has("--take"));
  if (start.refused) {
    std::cerr << "✘ " << start.key << " is held by " << start.holder << " since " << start.since
              << " — --take takes it over\n";
    return 1;
  }
  if (start.already) {
    std::cout << "· " << start.key << " → " << start.previous.status << " · " << start.holder << "\n";
    return 0;
  }
  std::cout << "✔ " << start.key << " → " << start.status << " · " << actor << "\n";
  const auto commit = hub_commit::commit_and_push(hub, {start.path}, start.key + ": " + start.reason,
                                                  {.author = identity::author(hub)});
  if (!commit.note.empty()) std::cout << commit.note << "\n";
  return 0;
}

int classify(const Call& call) {
  const auto cfg = config::load_config(call.hub());
  const std::string kind = change_class::valid_kind(*call.value("--kind"), &cfg);
  if (kind.empty()) throw UsageError("--kind is one of: " + join(change_class::kinds_of(&cfg), ", "));
  const std::string user_facing = change_class::valid_user_facing(*call.value("--user-facing"));
  if (user_facing.empty()) throw UsageError("--user-facing is yes or no");

  const auto card = nodes::find_card(cfg, call.word(0)).first;
  if (!card) throw ValueError("unknown card " + call.word(0));
  mutate::edit_card(
      card->path, {{"changeClass", kind}, {"userFacing", user_facing}},
      {.log = change_class::log_line(kind, user_facing), .valid_change_kinds = change_class::kinds_of(&cfg)});
  std::cout << "✔ " << card->key << " · " << kind << " · "
            << (user_facing == "yes" ? "user-facing" : "not user-facing") << "\n";
  return 0;
}

constexpr Command COMMANDS[] = {
    {"card start", "KEY [--take]", "claim a card for implementation", start},
    {"card classify", "KEY --kind K --user-facing yes|no", "store what kind of change a card makes",
     classify},
};

}  // namespace

Commands card_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
