/*
 * Lists a hub's task types and adds, renames or removes them. The handlers take the words of the
 * call apart and leave the changes to type_vocab; the three that change something share report for
 * their output. A rename and a removal also pass on who acts and from where, since they can touch
 * cards.
 */
#include <algorithm>
#include <iostream>

#include "tarnvel/base/text.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/type_vocab.h"

namespace tarnvel::cli {

namespace {

constexpr std::string_view SURFACE = "command line";

int list(const Call& call) {
  const type_vocab::TaskTypeModel model = type_vocab::task_types_model(call.hub());
  // The width comes from listed and unlisted names together, so the counts line up across both
  // loops. With Task and bug it is 4, and a count of 0 prints as "Task", two blanks and "0" padded
  // to 5.
  std::size_t width = 0;
  for (const auto* names : {&model.types, &model.unlisted}) {
    for (const std::string& name : *names) width = std::max(width, length(name));
  }
  const auto print = [&](const std::string& name, std::int64_t cards, std::string_view note) {
    std::cout << pad_right(name, width) << "  " << pad_left(std::to_string(cards), 5) << note << "\n";
  };
  for (const std::string& type : model.types) {
    print(type, type_vocab::cards_of_type(model.usage, type), type == model.default_type ? "  default" : "");
  }
  for (const std::string& type : model.unlisted) {
    print(type, model.usage.get(type).integer(), "  not listed");
  }
  // The width is still 0 only if no name was seen in either list.
  if (width == 0) std::cout << "the hub has no task types yet\n";
  return 0;
}

int report(const type_vocab::TaskTypeChange& change) {
  std::cout << (change.changed ? "✔ " : "· nothing to change: ") << join(change.types, ", ") << "\n";
  // The cards are optional and may also be an empty list; the line is left out in both cases.
  if (change.cards && !change.cards->empty()) {
    std::cout << "changed cards: " << join(*change.cards, ", ") << "\n";
  }
  return 0;
}

int add(const Call& call) { return report(type_vocab::add_type(call.hub_to_change(), call.word(0))); }

int rename(const Call& call) {
  const fs::path hub = call.hub_to_change();
  return report(type_vocab::rename_type(hub, call.word(0), call.word(1), identity::actor(hub), SURFACE));
}

int remove(const Call& call) {
  const fs::path hub = call.hub_to_change();
  // A missing --to is passed on as "": a type that is still on cards is then refused with a
  // request to pick another one.
  return report(type_vocab::remove_type(hub, call.word(0), call.value("--to").value_or(""),
                                        identity::actor(hub), SURFACE));
}

constexpr Command COMMANDS[] = {
    {"task-types", "", "list the task types with their number of cards", list},
    {"task-types add", "NAME", "add a task type", add},
    {"task-types rename", "OLD NEW", "rename a task type, on its cards too", rename},
    {"task-types remove", "NAME [--to NAME]", "remove a task type; its cards move to another one", remove},
};

}  // namespace

Commands task_type_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
