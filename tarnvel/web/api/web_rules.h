#pragma once

#include <string_view>

#include "tarnvel/web/handler_host.h"

/// The board's editor of the project's rules for agents.
namespace tarnvel::web_rules {

inline constexpr std::string_view ACCOUNT_REFUSED =
    "the account's rules are written on the Account page of the Dovrask cloud — this board writes the "
    "project's rules";

class RulesAPI : public virtual server::HandlerHost {
 public:
  void _rules_get(const fs::path& hub);
  /// Saves the `text` of one `block`; answers with the change and the `model` as it is now.
  void _rules_post(const fs::path& hub, const Map& req);
};

}  // namespace tarnvel::web_rules
