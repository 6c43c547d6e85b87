#include "tarnvel/machine.h"

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/core/registry.h"

namespace tarnvel::runner {

namespace {

/// On Windows an installed runner has a folder of its own.
fs::path runner_dir() {
  const std::string local_data = env("LOCALAPPDATA");
  const fs::path installed = fs::path(local_data) / "tarnvel-runner";
  const bool is_installed = !local_data.empty() && is_inside(own_program(), installed);
  return is_installed ? installed : registry::registry_folder();
}

}  // namespace

std::vector<Pairing> read_pairings() {
  std::string bytes;
  try {
    bytes = read_bytes(runner_dir() / "pairings.json");
  } catch (const FileMissing&) {
    return {};
  }
  const Value content = json_parse(bytes);
  if (!content.is_list()) throw ParseError("pairings.json holds no list");

  std::vector<Pairing> pairings;
  for (const Value& entry : content.list()) {
    const auto text = [&](std::string_view field) { return field_text(entry.get(field)); };
    pairings.push_back({.key = text("key"),
                        .org = text("org"),
                        .cloud = text("cloud"),
                        .company = text("company"),
                        .workspace_name = text("workspace_name"),
                        .token = text("token"),
                        .name = text("name")});
  }
  return pairings;
}

}  // namespace tarnvel::runner
