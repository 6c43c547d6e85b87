#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/web/handler_host.h"

/// Shows and changes single cards for the board; the board chat.
namespace tarnvel::web_cards {

using cards::CardRecord;
using config::Config;
using config::StatusEntry;
using StatusTable = std::vector<StatusEntry>;

class CardsAPI : public virtual server::HandlerHost {
 public:
  /// How to start the local agent on this hub by hand.
  void _integration(const fs::path& hub);

  /// Starts a turn, queues it in the inbox when there is no agent, or with `reset` forgets the hub's chats.
  void _chat_turn(const fs::path& hub, const Map& req, const std::string& guid = "");
  void _chat_stop(const fs::path& hub, const std::string& chat_id);
  void _chat_steer(const fs::path& hub, const std::string& chat_id, const Map& req);
  /// The answer to a question that has expired becomes a new turn.
  void _chat_answer(const fs::path& hub, const std::string& chat_id, const Map& req,
                    const std::string& guid = "");

  // These mean the first card that has exactly this key. The writers hold the hub's lock from the look-up to
  // the write.
  void _card_detail(const fs::path& hub, const std::string& key);
  void _mutate_card(const fs::path& hub, const std::string& key, const Map& req);
  void _edit_sections(const fs::path& hub, const std::string& key, const Map& req);
  void _card_panel(const fs::path& hub, const std::string& key);
};

/// When a writer's reply tells of a material scope change, starts its verdict and adds `verdict_job` and
/// `verdict_mode`. A failure is one line on standard error. Not under the hub's lock.
void _scope_trigger(const fs::path& hub, const std::string& key, Map& out);

/// A change was refused, and nothing written.
class CardMutationError : public StatusError {
 public:
  CardMutationError(int status, Map payload)
      : StatusError(status, std::move(payload), "card mutation refused") {}
  std::string_view type() const noexcept override { return "CardMutationError"; }
};

using config::_names_of;
using config::_stage_of;
/// The entry that a status means, in any letter case; null without one. No table: the hub's default one.
const StatusEntry* _entry_of(const Config& cfg, const Value& raw, const StatusTable* table = nullptr);
/// "accept" or "revise" for a move out of review into a closed or a rework status, else "plain".
std::string_view classify_move(const Config& cfg, const Value& current_raw, const Value& target_raw,
                               const StatusTable* table = nullptr);

/// The card's board record with its body, sections, files, pack fields, evidence and own statuses.
Map card_detail_payload(const Config& cfg, const CardRecord& card);
/// The same for the card's panel on the board: with the `request` that it answers to, its `log`, why it is
/// `unchosen` between two versions, and the `role` of each section, which may still be its `template`.
Map card_panel_payload(const Config& cfg, const CardRecord& card);

/// Saves `sections`, a list of {`heading`, `base_sha`, `text`}, as a person's edit; the reply for the board.
/// `saved` is that of `mutate::BodyOptions`.
Map edit_card_sections(const Config& cfg, const CardRecord& card, const Map& req, const std::string& actor,
                       std::string_view surface = server::SURFACE, const std::function<void()>& saved = {});
/// Confirms a draft, replaces the body, accepts, sends back, or sets fields and evidence, as the request's
/// `action`, `body`, `set` and `evidence` say; the reply for the board.
Map mutate_card(const Config& cfg, const CardRecord& card, const Map& req, const std::string& actor,
                std::string_view surface = server::SURFACE, const std::function<void()>& saved = {});

}  // namespace tarnvel::web_cards
