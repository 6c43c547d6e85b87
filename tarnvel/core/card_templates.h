#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/packs.h"

/// Texts of new cards, nodes, release drafts. Keeps no state; any thread.
namespace tarnvel::playbooks {

using config::Config;

// ---- Where cards lie

/// Where cards without a story lie; no story gets it as its folder.
inline constexpr std::string_view NO_STORY_FOLDER = "misc";
/// The folder name of a story title, which others may share; "misc" when nothing is left of it.
std::string _slug(std::string_view title);
/// The same for a folder that is to be the story's own: "misc-1c2d3e" when nothing is left of the title.
std::string folder_name(std::string_view title);
/// The id of the section that people name by id or alias, in any letter case. `ValueError` for one that the
/// hub does not have, or, where it declares none, that cannot be a section folder.
std::string resolve_section(const Config& cfg, std::string_view section);
/// The same for what people type: the section's title will do, too, and a section folder that exists needs no
/// declaration, for cards made by hand may lie there.
std::string section_folder(const Config& cfg, std::string_view section);
/// The folder of a story's cards: the one in which cards of that story lie already, else one without cards of
/// another. It need not exist, and is free only as long as the hub's lock is held. Fails as
/// `resolve_section`.
fs::path card_dir(const Config& cfg, std::string_view section, std::string_view story);
/// What the hub calls a Story, the tier right above its cards.
std::string story_word(const Config& cfg);

// ---- New cards

/// The manager's words for the Request of a new card.
struct RequestInput {
  std::string by, on, text;
  List attachments = {}, references = {};  // as `request::render_request_block` takes them
};
/// For a card without Request: an agent proposes it.
struct NoRequest {};
/// Nothing given: a Request of placeholders, for the manager to write.
using CardRequest = std::variant<std::monostate, NoRequest, RequestInput>;

/// The card type of the hub's pack with that id, in any letter case; null when there is none.
const packs::PackCardType* card_type_of(const Config& cfg, std::string_view id);

struct CardOptions {
  std::string task = {};                     // the title; the key when blank
  std::optional<config::Number> hours = {};  // nothing: the hub's default
  std::string layer = "backend";
  bool functional = false;                         // the manager's intent, still without technical steps
  const packs::PackCardType* card_type = nullptr;  // then layer, kind, request and type do not count
  Map field_values = {};                           // of the card type's fields, by id
  CardRequest request = {};                        // of functional cards only
  std::string parent = {};                         // key of the node above
  std::string type_id = {};                        // for cards without `card_type`
  std::optional<fs::path> card_dir_override = {};  // instead of the story's folder
};
/// Writes a new card and returns its file, `<key in lower case>.md` in the story's folder. `ValueError`,
/// before anything is written, for a bad section or key; `FileExists` when the card is there already.
fs::path card_new(const Config& cfg, std::string_view key, std::string_view section, std::string_view story,
                  const CardOptions& options = {});

/// Gives a draft, which becomes a card of its type, the fields and sections of that type that it lacks.
/// The card's log tells of them; `signed_by` ends such an entry, as in " by Ana (live board)". Nothing for a
/// type that the hub's pack does not have.
void complete_draft(const Config& cfg, const fs::path& card, std::string_view type_id,
                    std::string_view signed_by);

/// The text of a new Epic or Story node; `section` is a resolved id.
std::string node_text(const Config& cfg, std::string_view key, const std::string& section,
                      std::string_view type_id, std::string_view title, std::string_view parent = {},
                      const CardRequest& request = {});
/// The label of nodes that an agent proposed.
inline constexpr std::string_view AGENT_AUTHORED_LABEL = "agent-authored";

/// A value on a front-matter line: bare where it reads back as the same text, else in quotes. Line ends
/// become blanks.
std::string _yq(const Value& value);

/// The same for a place between double quotes.
std::string within_quotes(std::string_view text);
/// A card made of a template: the places of its front matter take the `yaml` values, those below it the
/// `plain` ones. {own_status} and {own_type} stand in the place of "To Do" and "Task".
std::string fill_card(std::string_view card, const Fields& yaml, const Fields& plain);

/// Whether nobody has written a section yet: `text`, what stands below its heading on a card of the type, is
/// what a new card brings there, or nothing.
bool is_unwritten(const Config& cfg, std::string_view type, std::string_view text);

// ---- Releases

/// Whether a draft made of one of the templates below still holds a hint of what to write.
bool has_draft_hints(std::string_view text);

/// Drafts, to be completed with `fill_card`. In their front matter {title_raw} and {tag} stand inside double
/// quotes.
///
/// The note of a release: {key} {epic} {title} {title_raw} {tag} {language} {deploy} {date_line} {trace_rows}
/// {outline} {today} {actor}.
extern const std::string_view RELEASE_NOTE_TEMPLATE;
/// The user guide of a release: the same without {deploy}, with {pid}, the project id.
extern const std::string_view USER_GUIDE_TEMPLATE;
/// A chapter of the guide, which is no card: {title} {screen} {language}.
extern const std::string_view GUIDE_CHAPTER_TEMPLATE;

}  // namespace tarnvel::playbooks
