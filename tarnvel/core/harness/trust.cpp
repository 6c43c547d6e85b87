// Which folders a person trusts, as Claude Code remembers it.

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::harness {
namespace {

Value remembered_folders() {
  const std::string own_folder = env("CLAUDE_CONFIG_DIR");
  try {
    return json_parse(
               read_bytes((own_folder.empty() ? home_folder() : fs::path(own_folder)) / ".claude.json"))
        .get("projects");
  } catch (const Error&) {
    return {};
  }
}

}  // namespace

bool is_trusted(const fs::path& folder) {
  const Value folders = remembered_folders();
  for (fs::path above = resolve(folder);; above = above.parent_path()) {
    if (truthy(folders.get(above.generic_string()).get("hasTrustDialogAccepted"))) return true;
    // Trust in a folder does not hold for what is cloned into it.
    if (repository::is_top(above) || above == above.parent_path()) return false;
  }
}

}  // namespace tarnvel::harness
