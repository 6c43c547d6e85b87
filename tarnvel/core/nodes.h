#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// Every change to the hierarchy: node cards (Epic, Story), the cards below them, their stored files, the
/// project's code and deadline.
///
/// What is refused is a `NodeError`; besides it only the `ValueError` and `FileExists` of new cards and the
/// `OsError` of files are to be expected. Any thread: every creating and changing call holds the hub's
/// `config::config_lock`; who picks a key and makes a card with it needs it around both. Keys are taken
/// trimmed, in any letter case.
namespace tarnvel::nodes {

using config::Config;

/// Payload {`ok` false, `error`, `field`}: the field of the request that is wrong.
class NodeError : public StatusError {
 public:
  NodeError(int status, Map payload) : StatusError(status, std::move(payload)) {}
  std::string_view type() const noexcept override { return "NodeError"; }
};
NodeError _refuse(int status, std::string_view error, std::string_view field);

/// Who makes a change, for its log entry, and when; nothing means today.
struct Author {
  std::string actor;
  std::optional<Date> today = {};
};

// ---- Keys and places

/// The keys of all cards, which takes long in a large hub. Read before the hub's lock is taken, they are good
/// enough as `taken` below: cards that are made meanwhile are known by the names of their files.
std::set<std::string> _taken(const Config& cfg);
/// The next free `<PREFIX>-<number>`, above all that `taken`, the names of card files and the folders of
/// stored files hold: the key of a deleted node is not given out again. The title does not matter.
std::string next_key(const Config& cfg, std::string_view title, const std::set<std::string>& taken);
/// The same for many cards: gives out free keys, one after the other.
class Keys {
 public:
  Keys(const Config& cfg, const std::set<std::string>& taken);
  std::string next();

 private:
  std::string prefix_;
  std::int64_t last_ = 0;
};
/// The key as a new card may have it; refused when it is no plain key, or a card or a card file has it.
std::string free_key(const Config& cfg, std::string_view given, const std::set<std::string>* taken = nullptr);
/// The card's folder relative to the hub, with "/".
std::string node_rel_dir(const Config& cfg, const fs::path& card);

struct Placement {
  std::string type, key;        // as they are to be stored
  std::string section, parent;  // the section's folder, the parent's key
  fs::path dir, file;
};
/// Where a new node would lie; refuses what `new_node` and, with the `folder` of a story, `promote` would.
/// Writes nothing.
Placement _placement(const Config& cfg, std::string_view type, std::string_view key, std::string_view section,
                     std::string_view title, std::string_view parent = {},
                     const std::optional<std::string>& folder = {},
                     const std::set<std::string>* taken = nullptr);

// ---- Creating

/// Nothing: placeholders; `playbooks::NoRequest`: proposed by an agent. Attachments that name a file of the
/// hub become links.
using NodeRequest = playbooks::CardRequest;

/// Writes a new node card into a folder of its own and returns its file. A blank section is the parent's.
fs::path new_node(const Config& cfg, std::string_view type, std::string_view key, std::string_view section,
                  std::string_view title, const Author& author, std::string_view parent = {},
                  const NodeRequest& request = {}, const std::set<std::string>* taken = nullptr);
/// Gives an existing folder, the `id` of a `hierarchy::StoryEntry`, its node card.
fs::path promote(const Config& cfg, std::string_view section, std::string_view folder, std::string_view type,
                 std::string_view key, std::string_view title, const Author& author,
                 const NodeRequest& request = {});
/// Writes technical cards below a node and returns their files in order; all or none. Entries are mappings
/// {`title` or `task`, `type`, `hours`, `layer`, `summary`, `depends`, `story`}: `type` is a card type of the
/// hub's pack, without one the usual cards are made; `depends` names titles of this list or keys; `story`,
/// needed below an outer node only, the title of a Story there, made when it is missing.
std::vector<fs::path> breakdown(const Config& cfg, std::string_view node, const List& cards,
                                const Author& author);
/// Stores uploaded files, mappings {`name`, `content_b64`} from anyone, for a card that need not exist yet;
/// never over another file. Their paths relative to the hub, in order; all or none.
std::vector<std::string> store_attachments(const Config& cfg, std::string_view key, const Value& files);
/// Completes a new card: `summary` takes the place of the hint, unless it is empty.
void fill_card(const fs::path& card, const std::string& summary, const std::vector<std::string>& depends);
/// Adds one log entry.
void _stamp_log(const fs::path& card, std::string_view text, std::optional<Date> today = {});

// ---- Changing. The mappings are what the web app answers, without `ok`.

/// Whether cards that are no nodes may have this one as their parent.
bool takes_cards(const Config& cfg, const cards::CardRecord& parent);
/// Puts a card below another node, or with an empty parent below none; with `move` also into its folder.
Map reparent(const Config& cfg, std::string_view key, std::string_view parent, const Author& author,
             bool move = true);
/// `store_attachments` for a card that exists.
Map add_files(const Config& cfg, std::string_view key, const Value& files, const Author& author);
/// Deletes a node card. Cards directly below it forbid that, unless `force` takes their parent away.
Map delete_(const Config& cfg, std::string_view key, const Author& author, bool force = false);
/// A person confirms the planned cards after a change of scope.
Map keep_scope(const Config& cfg, std::string_view key, const Author& author);
/// Sets one of `config::NODE_OVERRIDES` as the node's status; null or blank takes it away.
Map set_override(const Config& cfg, std::string_view key, const Value& status, const Author& author);

/// Change `tarnvel.yml` and return what it holds now; an empty language or deadline is removed.
std::string set_code(const fs::path& hub, std::string_view text);
std::string set_language(const fs::path& hub, std::string_view text);
std::string set_deadline(const fs::path& hub, std::string_view text);

}  // namespace tarnvel::nodes
