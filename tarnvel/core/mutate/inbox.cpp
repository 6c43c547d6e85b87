/*
 * Adds a message from a person as one dated entry to the hub's inbox file, creating the file from
 * a template when it is missing. The read, the insertion and the write of the whole file happen
 * under the hub's config lock, so concurrent callers that take it cannot overwrite each other's
 * entries.
 */
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::mutate {
namespace {

constexpr std::string_view NEW_INBOX = R"(# 📥 Inbox — manager → agent

> Messages dropped from the live board. The progress playbook reads this file
> at every session start; the agent answers/act then moves handled entries to
> the Archive section below (never deletes them).

## Open

## Archive
)";
// The leading newline ties the match to the start of a line; it is also the character that the
// insertion replaces.
constexpr std::string_view ARCHIVE = "\n## Archive";

}  // namespace

fs::path append_inbox(const fs::path& hub, std::string_view message, std::string_view author,
                      std::optional<Date> today) {
  // People write from several windows at once; no message may get lost.
  const std::lock_guard lock(config::config_lock(hub));

  // The resolved path is checked before any folder is made, while the caller gets the unresolved
  // one back.
  const fs::path inbox = hub / "cards" / "_inbox.md", file = resolve(inbox);
  repository::require_inside(hub, file);
  make_folders(file.parent_path());
  std::string text = is_file(file) ? read_text(file) : std::string(NEW_INBOX);

  const std::string who = one_line(trim(author));
  // A pasted heading would end the open part.
  const std::string words =
      merges::as_words(sections::indent_headings(trim(fold_newlines(std::string(message)))));
  const std::string entry = "- _" + date_text(today.value_or(tarnvel::today())) + " — **" +
                            (who.empty() ? "manager" : who) + "**: " + words + "_\n";
  if (const std::size_t archive = text.find(ARCHIVE); archive != std::string::npos) {
    // After "## Open\n\n" the matched newline is the empty line itself, so the entry takes its
    // place; after "- a" a newline must first end that line.
    const bool after_empty_line = archive == 0 || text[archive - 1] == '\n';
    text.replace(archive, 1, (after_empty_line ? "" : "\n") + entry + "\n");
  } else {
    // In a file of nothing but newlines the search gives npos, and npos + 1 is 0, so all of it is
    // erased.
    text.erase(text.find_last_not_of('\n') + 1);
    text += "\n" + entry;
  }
  write_own(file, well_formed(std::move(text)));
  return inbox;
}

}  // namespace tarnvel::mutate
