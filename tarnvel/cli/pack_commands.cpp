/*
 * Two commands start a template pack and check one. The work and the refusals are left to the
 * packs module, whose exceptions pass through to the caller.
 */
#include <iostream>

#include "tarnvel/cli/families.h"
#include "tarnvel/core/packs.h"

namespace tarnvel::cli {
namespace {

int new_pack(const Call& call) {
  packs::NewPack options;
  // Options that were not given go on as empty strings, so pack_new cannot tell them from options
  // given empty.
  options.root = call.value("--dir").value_or("");
  options.domain = call.value("--domain").value_or("");
  options.task_type = call.value("--task-type").value_or("");
  options.name = call.value("--name").value_or("");
  std::cout << path_text(packs::pack_new(call.word(0), options)) << "\n";
  return 0;
}

int validate_pack(const Call& call) {
  // A bare name such as `software@1` has no parent path and gets no notice; `ops/1/pack.yaml` has
  // one and does if it does not exist. The notice does not end the command: validate_target still
  // decides and raises its own error.
  const std::string& target = call.word(0);
  // What is no file is taken for a reference, and a mistyped path would only be called a bad one.
  if (fs::path(target).has_parent_path() && !tarnvel::exists(target)) {
    std::cerr << "there is no file or folder " << target << "\n";
  }
  const packs::Pack pack = packs::validate_target(target);
  std::cout << "✔ " << pack.id << "@" << pack.version << " — " << pack.name << "\n";
  return 0;
}

constexpr Command COMMANDS[] = {
    {"pack new", "ID [--dir D] [--domain D] [--task-type T] [--name N]", "start a template pack", new_pack},
    {"pack validate", "TARGET", "check a template pack: its file, its folder or a reference", validate_pack},
};

}  // namespace

Commands pack_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
