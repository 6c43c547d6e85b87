#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "tarnvel/base/text.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/release.h"

/// What the sources of `release` and `guide` share.
namespace tarnvel::release {

using cards::CardRecord;

inline constexpr std::string_view PUBLISHED = "published";
inline constexpr std::string_view NOTE_TYPE = OUTPUTS[0];
/// The published note of a release, and the guide's list of chapters.
inline constexpr std::string_view INDEX_PAGE = "index.md";

// ---- Places

/// The folder itself; refused when a link leads it out of the hub, for links come in with any commit.
fs::path own_folder(const Config& cfg, const fs::path& folder);
fs::path release_folder(const Config& cfg, std::string_view tag);
/// Where the files of a card lie.
fs::path files_folder(const Config& cfg, std::string_view key);
/// A regular file, and no link to one.
bool is_own_file(const fs::path& path);
/// The slugs of the chapters that lie in a folder, in the order of their bytes.
std::vector<std::string> chapters_in(const fs::path& folder);

// ---- The cards of a release

/// A card that a release can hold.
struct Member {
  CardRecord card;
  std::string section;
};
/// One reading of the hub's cards.
class HubCards {
 public:
  explicit HubCards(const Config& cfg);

  /// By upper-cased key; null for a card that is missing or is itself the draft of a note or a guide.
  const Member* member(const std::string& key) const;
  const std::vector<Member>& members() const { return members_; }
  /// The draft card with that key; null when there is none.
  const CardRecord* draft(const std::string& key) const;

 private:
  std::vector<Member> members_;
  std::unordered_map<std::string, std::size_t> places_;
  std::unordered_map<std::string, CardRecord> drafts_;
};

/// Tells why a release's publication leaves cards out. Any thread.
class LeftOut {
 public:
  /// Both must outlive this object.
  LeftOut(const Config& cfg, const Release& release);

  /// "" for a card that stays in.
  std::string reason(const CardRecord& card) const;

 private:
  const Config& cfg_;
  const Release& release_;
  std::vector<std::string> rivals_;  // the tags of those published since this release was made
};
/// The card's change kind and user-facing flag, as decided for the release where they are.
change_class::ChangeClassification classify_card(const Config& cfg, const Release& release, CardRecord card);

// ---- Draft cards

/// Nothing when the key belongs to no card of that type.
std::optional<CardRecord> draft_card(const Config& cfg, const std::string& key, std::string_view type);
/// Refuses a draft that a person has not accepted; `what` is "note" or "guide".
void require_accepted(const CardRecord& card, std::string_view what);
/// The text of a card below its front matter.
std::string body_of(const fs::path& card);
/// Its log's newest entry while the card is in rework; else null.
Value rework_wish(const std::optional<CardRecord>& card);
/// How the hints of a draft name the hub's language.
std::string language_name(const Config& cfg);
/// How a draft names its release, below its title.
std::string date_line(const std::string& tag, const std::optional<Date>& deploy_date);

// ---- Markdown. What stands in code is left alone.

/// On one line, and without the power to begin or end a comment.
std::string inline_text(std::string_view text);
/// One line of a table, without its end.
std::string table_row(const std::vector<std::string>& cells);
std::string without_comments(std::string_view markdown);
/// The first "# " heading; the fallback without one.
std::string title_of(std::string_view markdown, std::string_view fallback);
/// Gives `place` the path of every image that is no address on the web, and links the path it returns.
std::string relink_images(std::string_view markdown,
                          const std::function<std::string(const std::string& path)>& place);

// ---- Images

/// The name that the file has in `folder`, or would get there: its own, unless a file with other content has
/// it.
std::string name_in(const fs::path& folder, const fs::path& file);
/// Copies the file under that name, when it is not there yet, and returns the copy.
fs::path copy_into(const fs::path& folder, const fs::path& file);
/// The name of the card's file that a text in `folder` means by `path`; "" when it points elsewhere.
std::string card_file_name(const Config& cfg, std::string_view key, const fs::path& folder,
                           const std::string& path);
/// Flags one of the card's images clean, without an entry in its log.
void flag_clean(const Config& cfg, std::string_view key, const std::string& name, const Stamp& stamp);

/// The draft's card, all that lies in its files folder, and what tells of its section, which may be new.
std::vector<fs::path> draft_files(const Config& cfg, const CardRecord& card);
/// Refuses to begin a publication whose files git could not take as they are.
void require_settled(const Config& cfg, const std::vector<fs::path>& cards, const PublishOptions& options);
/// The `push` of a publication: null when none is asked for, else as `hub_commit::share` says.
Value share_changes(const Config& cfg, const std::vector<fs::path>& files, const std::string& message,
                    const PublishOptions& options);

}  // namespace tarnvel::release
