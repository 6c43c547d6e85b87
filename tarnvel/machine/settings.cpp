/*
 * Keeps the machine's settings in one JSON file and answers questions about them. The readers go
 * through machine_settings, which reads the file anew on each call and lays its content over the
 * defaults, so a change by another process shows at the next call. The setters check or tidy their
 * argument first, then replace one key through the store's locked edit. What is read back is
 * narrowed once more, since the file may hold other values than the setters write.
 */
#include "tarnvel/base/text.h"
#include "tarnvel/machine.h"
#include "tarnvel/machine/store.h"

namespace tarnvel::runner {

namespace {

constexpr std::string_view SETTINGS = "machine.json";
constexpr std::int64_t SMALLEST_CAP = 200;

// A damaged file makes the edit throw, so a setting never replaces content that could not be read.
void store_setting(std::string_view key, const Value& value) {
  store::edit(SETTINGS, Map(), [&](Value& settings) { settings[key] = value; });
}

// Keeps the order of first appearance: " a ", "a" and "" become just "a".
std::vector<std::string> tidy(const Value& items) {
  std::vector<std::string> texts;
  for (const Value& item : items.list()) {
    std::string text = trimmed_text(item);
    if (!text.empty() && !contains(texts, text)) texts.push_back(std::move(text));
  }
  return texts;
}

bool lists(const std::vector<std::string>& items, std::string_view item) {
  return contains(items, "*") || contains(items, item);
}

}  // namespace

Value machine_settings() {
  Value settings = Map{{"update_policy", "automatic"},
                       {"allow", Allow{{"*"}, {"*"}}.to_json()},
                       {"summary_chars", nullptr},
                       {"job_proof", "optional"},
                       {"ledger_max_mb", nullptr}};
  try {
    const Value stored = store::read(SETTINGS, Map());
    for (const auto& [key, value] : stored.map()) {
      if (key == "allow" && value.is_map()) {
        // Merged key by key: a stored allow with only hubs ["h1"] keeps the default types ["*"].
        settings[key].make_map().merge(value.map());
      } else if (!value.is_null()) {
        settings[key] = value;
      }
    }
  } catch (const Error&) {
    // The defaults could be wider than what its owner has written.
    settings["update_policy"] = "manual";
    settings["allow"] = Allow().to_json();
    settings["job_proof"] = "required";
  }
  return settings;
}

std::string update_policy() {
  // Any other word counts as manual, so a mistyped policy does not turn automatic updates on.
  return machine_settings().get("update_policy").text() == "automatic" ? "automatic" : "manual";
}

std::string set_update_policy(std::string_view policy) {
  if (!contains(UPDATE_POLICIES, policy)) {
    throw ValueError("unknown update policy " + literal(policy) + " — choose automatic or manual");
  }
  store_setting("update_policy", policy);
  return std::string(policy);
}

bool Allow::has_hub(std::string_view guid) const { return lists(hubs, guid); }
bool Allow::has_type(std::string_view type) const { return lists(types, type); }
Value Allow::to_json() const { return Map{{"hubs", hubs}, {"types", types}}; }

Allow machine_allow() {
  const Value allow = machine_settings().get("allow");
  return {tidy(allow.get("hubs")), tidy(allow.get("types"))};
}

Allow set_allow(const std::vector<std::string>& hubs, const std::vector<std::string>& types) {
  const Allow allow = {tidy(hubs), tidy(types)};
  store_setting("allow", allow.to_json());
  return allow;
}

std::optional<std::int64_t> machine_summary_cap() {
  const Value cap = machine_settings().get("summary_chars");
  if (cap.is_null()) return std::nullopt;
  try {
    // A stored 50 gives 200, a stored 500 stays.
    return std::max(SMALLEST_CAP, to_int(cap));
  } catch (const ValueError&) {
    // What is no number gives the tightest cap rather than none.
    return SMALLEST_CAP;
  }
}

std::optional<std::int64_t> set_summary_cap(std::optional<std::int64_t> cap) {
  if (cap && *cap < SMALLEST_CAP) throw ValueError("the cap must be at least 200 characters");
  store_setting("summary_chars", or_null(cap));
  return cap;
}

}  // namespace tarnvel::runner
