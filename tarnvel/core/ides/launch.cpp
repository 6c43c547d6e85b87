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
    const bool interpreted = HOST_STYLE == Style::WINDOWS && _is_script(launcher);
    start_detached({launcher, interpreted ? _script_argument(target.string()) : target.string()});
  } catch (const OsError& error) {
    return {false, "could not launch " + label + " — " + error.message()};
  }
  return {true, "opened in " + label};
}

std::string _script_argument(std::string_view text) {
  if (text.find_first_of("\"\r\n") != text.npos) {
    throw OsError("a script cannot be given a name with a quote or a line break: " + std::string(text));
  }
  // A "%" alone could begin the name of a variable; this one is always there, and no part of it is taken.
  std::string argument = "\"" + replace_all(text, "%", "%%cd:~,%");
  // The program behind the script would take a backslash before the closing quote for its escape.
  const std::size_t name_end = text.find_last_not_of('\\') + 1;
  return argument.append(text.size() - name_end, '\\') + "\"";
}

}  // namespace tarnvel::ides
