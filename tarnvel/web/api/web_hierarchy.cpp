/*
 * Changes the hub's tree of nodes and cards on request and describes its tiers to the client.
 * Changes run through answer, which holds the config lock while a work function runs, turns what
 * it throws into a refusal, and asks for a rebuild on success. The work functions therefore return
 * a Map or throw, and do not reply themselves. Only scope-replan goes round answer: it checks the
 * card and passes the request on to the host's breakdown handler.
 */
#include "tarnvel/web/api/web_hierarchy.h"

#include <algorithm>
#include <functional>
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/request.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_hierarchy {
namespace {

using config::Config;
using Paths = std::vector<std::string>;

// Gives keys one form, so " k-1 " and "K-1" name the same node.
std::string key_of(const Value& raw) { return upper(trimmed_text(raw)); }

/// The person's words for a new node, with the files stored for it; nothing when there are neither.
nodes::NodeRequest _request_of(const Map& req, const std::string& actor, const Date& today,
                               const Paths& rels) {
  const Value& named = req.get("attachments");
  // Null and other empty values pass as no attachments; anything else must be a list. The
  // ValueError becomes a 400 in answer.
  if (truthy(named) && !named.is_list()) throw ValueError("attachments must be a list");
  List attachments = named.list();
  // Files stored for this request follow the attachments it names, so the node gets one list of
  // both.
  attachments.insert(attachments.end(), rels.begin(), rels.end());
  const std::string text = field_text(req.get("text"));
  // Text of blanks alone counts as none, but text that is kept goes on untrimmed.
  if (trim(text).empty() && attachments.empty()) return {};
  return playbooks::RequestInput{trimmed_text(req.get("by"), actor), date_text(today), text, attachments};
}

// Null or a missing field passes and means no files. A list with one entry that is not a map is
// refused as a whole.
const Value& _files_of(const Map& req) {
  const Value& files = req.get("files");
  if (!files.is_null() && !(files.is_list() && std::ranges::all_of(files.list(), &Value::is_map))) {
    throw nodes::_refuse(400, "files must be a list of {name, content_b64}", "files");
  }
  return files;
}

/// Takes back stored files, and their folder when that leaves it empty.
void _unstore(const Config& cfg, const Paths& rels) {
  for (const std::string& rel : rels) {
    const fs::path file = cfg.root / rel, folder = file.parent_path();
    std::error_code ignored;
    // Errors are ignored because this runs while another exception is being handled, and that one
    // has to reach the caller.
    fs::remove(file, ignored);
    // The shared files folder stays even when empty. Once the folder is gone, is_empty fails and
    // gives false, so further files from it do no harm.
    if (folder != cfg.files && fs::is_empty(folder, ignored)) fs::remove(folder, ignored);
  }
}

std::string _rel(const Config& cfg, const fs::path& path) { return shown_path(path, cfg.root); }

/// The key may be that of a node deleted a moment ago, whose words a running job's guard would put back. So a
/// card that cannot be noted is taken back.
void note_request(const Config& cfg, const fs::path& card) {
  try {
    const auto section = request::request_section(read_text(card));
    // A card without a request section is noted as well, with no block.
    request::note_human_edit(card, section ? std::optional(section->block) : std::nullopt);
  } catch (...) {
    _unstore(cfg, {_rel(cfg, card)});
    throw;
  }
}

/// A new node, or with `promoted` the node of a folder that has none yet.
Map make_node(const Config& cfg, const Map& req, const nodes::Author& author, bool promoted) {
  const std::string type = folded(field_text(req.get("type"))),
                    title = collapse(field_text(req.get("title")));
  const std::string section = field_text(req.get("section")), parent = field_text(req.get("parent"));
  std::string key = key_of(req.get("key"));
  std::optional<std::set<std::string>> keys;
  // A key is picked from the title only when none was given. With neither, the key stays empty and
  // is left to the calls below to judge.
  if (key.empty() && !title.empty()) key = nodes::next_key(cfg, title, keys.emplace(nodes::_taken(cfg)));
  const std::set<std::string>* taken = keys ? &*keys : nullptr;  // spares a second reading of all cards

  Paths stored;
  if (const Value& files = _files_of(req); truthy(files)) {
    // Checks the place before files are written, so a refusal here has nothing to take back.
    if (!promoted) nodes::_placement(cfg, type, key, section, title, parent, std::nullopt, taken);
    // Comes before the card is made, since the request written into the card lists these paths.
    stored = nodes::store_attachments(cfg, key, files);
  }
  try {
    // Stands inside the try because it can throw too, when the files are already stored.
    const nodes::NodeRequest request = _request_of(req, author.actor, *author.today, stored);
    const fs::path card =
        promoted
            ? nodes::promote(cfg, section, field_text(req.get("folder")), type, key, title, author, request)
            : nodes::new_node(cfg, type, key, section, title, author, parent, request, taken);
    note_request(cfg, card);
    return {{"key", key}, {"path", _rel(cfg, card)}, {"attachments", stored}};
  } catch (...) {
    // Whatever went wrong, files without a node must not stay behind. The exception goes on to
    // answer, which words the refusal.
    _unstore(cfg, stored);
    throw;
  }
}

/// A card that a person makes by hand and that belongs to no story.
struct LooseCard {
  // Does all checks on one entry before any card exists; add_to_section depends on that.
  LooseCard(const Config& cfg, const Value& entry) {
    options.task = trimmed_text(entry.get("title"));
    if (options.task.empty()) throw nodes::_refuse(400, "a title is required", "cards");
    // With no type given, the hub's leaf type is used.
    const std::string type = trimmed_text(entry.get("type"), cfg.hierarchy_leaf);
    options.card_type = playbooks::card_type_of(cfg, type);
    // An unknown type is refused only if the request named it; the default may turn out to have no
    // card type.
    if (truthy(entry.get("type")) && !options.card_type)
      throw nodes::_refuse(400, "this hub has no cards of type " + literal(type), "cards");
    if (!truthy(entry.get("hours"))) return;
    // Text that is no finite number becomes 0 and meets the same refusal as a negative one. Empty
    // hours have returned above and leave the estimate unset.
    const double hours = parse_finite(text_form(entry.get("hours"))).value_or(0);
    if (hours <= 0) throw nodes::_refuse(400, "hours must be a number above 0", "cards");
    // Hours outside the hub's range are drawn to its nearer end, not refused.
    options.hours = clamp(hours, cfg.est_min, cfg.est_max);
  }

  playbooks::CardOptions options;
};

// Returns a reference, so the request has to outlive its use.
const List& cards_of(const Map& req) {
  const Value& cards = req.get("cards");
  if (truthy(cards) && !cards.is_list()) throw nodes::_refuse(400, "cards must be a list", "cards");
  return cards.list();
}

Map add_to_section(const Config& cfg, const Map& req, const nodes::Author& author) {
  std::string section;
  try {
    section = playbooks::section_folder(cfg, trimmed_text(req.get("section")));
  } catch (const ValueError& error) {
    // Thrown anew to name the field; as a plain ValueError it would be answered with a null field.
    throw nodes::_refuse(400, error.message(), "section");
  }
  // Reads every entry before making a card. If the third of three is wrong, the first two are not
  // created either.
  std::vector<LooseCard> cards;
  for (const Value& entry : cards_of(req)) cards.emplace_back(cfg, entry);
  // One source of keys serves the whole batch, so each card asks it for the next without all cards
  // being read again.
  nodes::Keys keys(cfg, nodes::_taken(cfg));
  List created;
  for (LooseCard& card : cards) {
    card.options.card_dir_override = cfg.cards / section;
    const fs::path file = playbooks::card_new(cfg, keys.next(), section, "", card.options);
    nodes::_stamp_log(file, "created by " + author.actor, author.today);
    // The answer takes the key from the file's name: a file k-7.md is reported as K-7.
    created.push_back(upper(file.stem().string()));
  }
  return {{"created", created}, {"section", section}};
}

Map break_down(const Config& cfg, const Map& req, const nodes::Author& author) {
  const std::string story = key_of(req.get("story"));
  List created;
  for (const fs::path& card : nodes::breakdown(cfg, story, cards_of(req), author)) {
    created.push_back(upper(card.stem().string()));
  }
  return {{"created", created}, {"story", story}};
}

Map carry_out(const Config& cfg, const std::string& action, const Map& req, const nodes::Author& author) {
  const std::string key = field_text(req.get("key"));
  if (action == "node" || action == "promote") return make_node(cfg, req, author, action == "promote");
  if (action == "breakdown") return break_down(cfg, req, author);
  if (action == "reparent") {
    // A missing or null `move` means yes; it takes an explicit false value to leave the card where
    // it is.
    const bool move = req.get("move").is_null() || truthy(req.get("move"));
    return nodes::reparent(cfg, key, field_text(req.get("parent")), author, move);
  }
  if (action == "files") return nodes::add_files(cfg, key, _files_of(req), author);
  if (action == "delete") return nodes::delete_(cfg, key, author, truthy(req.get("force")));
  if (action == "scope-keep") return nodes::keep_scope(cfg, key, author);
  // Takes any action not matched above, so it depends on _hierarchy_post having refused unknown
  // ones and sent scope-replan elsewhere.
  return nodes::set_override(cfg, key, req.get("status"), author);
}

/// Answers with what `work` has done for the request's author.
void answer(server::HandlerHost& host, const fs::path& hub, const Map& req,
            const std::function<Map(const Config&, const nodes::Author&)>& work) {
  const Config cfg = config::load_config(hub);
  Map out;
  try {
    // A key that was picked must still be free when its card is made.
    const std::lock_guard lock(config::config_lock(cfg.root));
    out = work(cfg, {server::actor_of(req), cfg.today()});
  } catch (const nodes::NodeError& error) {
    // A NodeError brings its own status and payload. The two below are answered with 400 and a
    // null field, as no single input is known to be at fault.
    return host._json(error.payload(), error.status());
  } catch (const ValueError& error) {
    return host._refuse(400, error.message(), {{"field", nullptr}});
  } catch (const FileExists& error) {
    return host._refuse(400, error.message(), {{"field", nullptr}});
  }
  // Reached on success alone, and after the lock has ended with the try block.
  jobs::_rebuild_async(hub);
  host._json(merge_ok(out));
}

/// Has the agent ground the node again, whose request has changed.
void replan(server::HandlerHost& host, const fs::path& hub, Map req) {
  const std::string key = key_of(req.get("key"));
  const Map field{{"field", "key"}};
  const std::optional<cards::CardRecord> card = nodes::find_card(config::load_config(hub), key).first;
  // A card that is no node is refused like a missing one, and an empty key is shown as "?".
  if (!card || !card->node)
    return host._refuse(404, (key.empty() ? "?" : key) + " is not a Story/Epic node", field);
  if (!hierarchy::scope_changed(*card))
    return host._refuse(409, card->key + " is not flagged — nothing to re-plan", field);
  // Overwrites the action with "ground" and the key with the card's own spelling. The request is
  // taken by value for this, so the caller's stays as it was.
  req.merge({{"action", "ground"}, {"key", card->key}, {"delta", true}, {"actor", server::actor_of(req)}});
  host._breakdown_post(hub, req);
}

}  // namespace

void HierarchyAPI::_hierarchy_get(const fs::path& hub, const std::string&) {
  _json(hierarchy_model(config::load_config(hub)));
}

void HierarchyAPI::_hierarchy_post(const fs::path& hub, const std::string&, const Map& req) {
  const std::string action = server::action_of(req);
  // Checked first, because carry_out treats whatever it does not recognise as a status override.
  if (!contains(ACTIONS, action))
    return _refuse(400, "unknown action " + literal(action), {{"field", "action"}});
  // Goes past answer, so neither its lock nor its rebuild applies here.
  if (action == "scope-replan") return replan(*this, hub, req);

  answer(*this, hub, req,
         [&](const Config& cfg, const nodes::Author& author) { return carry_out(cfg, action, req, author); });
}

// Shares lock, refusals and rebuild with the other changes but takes no action field, as it does
// one thing.
void HierarchyAPI::_new_cards(const fs::path& hub, const Map& req) {
  answer(*this, hub, req,
         [&](const Config& cfg, const nodes::Author& author) { return add_to_section(cfg, req, author); });
}

// Built from the config alone, without reading a card. The actions it lists are the same ones that
// _hierarchy_post accepts.
Map hierarchy_model(const Config& cfg) {
  List tiers;
  for (const config::Tier& tier : cfg.hierarchy)
    tiers.push_back(Map{{"type", tier.type}, {"label", tier.label}});
  return {{"ok", true},
          {"tiers", tiers},
          {"leaf", cfg.hierarchy_leaf},
          {"declared", cfg.hierarchy_declared},
          {"overrides", List(config::NODE_OVERRIDES.begin(), config::NODE_OVERRIDES.end())},
          {"actions", List(ACTIONS.begin(), ACTIONS.end())}};
}

}  // namespace tarnvel::web_hierarchy
