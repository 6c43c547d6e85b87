/*
 * Opens a target in an IDE: it checks the id, asks for the launcher and starts it detached, with a
 * note that tells how that went.
 */
#include "tarnvel/base/errors.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/ides/discovery.h"

namespace tarnvel::ides {

Launch launch(std::string_view ide_id, const fs::path& target) {
  const IdeEntry* ide = ide_entry(ide_id);
  if (!ide) {
    return {false, "unknown IDE " + literal(ide_id) +
                       " — this engine offers: " + join({IDE_IDS.begin(), IDE_IDS.end()}, ", ")};
  }
  const std::string label(ide->label);
  const std::string launcher = launcher_for(ide_id);
  if (launcher.empty()) {
    return {false, label + " is not on this machine (not on PATH, not in its standard folder)"};
  }
  try {
    // The target is one argument, so blanks and shell signs in it reach the launcher unchanged.
    start_detached({launcher, target.string()});
  } catch (const OsError& error) {
    return {false, "could not launch " + label + " — " + error.message()};
  }
  return {true, "opened in " + label};
}

}  // namespace tarnvel::ides
