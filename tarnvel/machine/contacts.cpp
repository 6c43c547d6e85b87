/*
 * Remembers people and their keys, sign-ins to git hosts, hub names and signed requests, each in a
 * JSON map of its own. Changes run inside store::edit, so a decision and the write that follows
 * see the same content, and the answer leaves the callback through a captured local. A key enters
 * through meet_person as not accepted and counts only after accept_person. A request is bound to a
 * job by take_request and closed by spend_request.
 */
#include <algorithm>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/git_hosting.h"
#include "tarnvel/machine.h"
#include "tarnvel/machine/store.h"

namespace tarnvel::runner {

namespace {

constexpr std::string_view PEOPLE = "people.json", HOSTS = "hosts.json", HUB_NAMES = "hub-names.json",
                           REQUESTS = "requests.json";

/// Enough for two people to compare, and too much for anybody to find a key with the same.
std::string fingerprint_of(std::string_view key) {
  // A key that is not strict base64 is hashed as plain text, so every key gets a fingerprint. The
  // 16 hex digits used are 64 bits of the digest.
  const std::string digest = sha256_hex(base64_strict(key).value_or(std::string(key)));
  return digest.substr(0, 4) + " " + digest.substr(4, 4) + " " + digest.substr(8, 4) + " " +
         digest.substr(12, 4);
}

/// {`key`, `handle`, `accepted`, `at`} of each key. Where the person was accepted as a whole, so are the keys
/// that were known then.
List keys_of(const Value& person) {
  List keys;
  for (const Value& key : person.get("keys").list()) {
    // A person stored with "accepted": true and "keys": ["a", "b"] yields two accepted keys with
    // that person's handle. The functions that change a person write this list back, which
    // replaces the older form.
    keys.push_back(key.is_map() ? key
                                : Map{{"key", key},
                                      {"handle", person.get("handle")},
                                      {"accepted", person.get("accepted").boolean()},
                                      {"at", person.get("at")}});
  }
  return keys;
}

auto has_fingerprint(std::string_view fingerprint) {
  return [=](const Value& key) { return fingerprint_of(key.get("key").text()) == fingerprint; };
}

bool is_accepted(const Value& key) { return key.get("accepted").boolean(); }

bool forget(std::string_view file, std::string_view key) {
  bool known = false;
  store::edit(file, Map(), [&](Value& content) { known = content.make_map().erase(key); });
  return known;
}

}  // namespace

List people_rows() {
  List rows;
  for (const auto& [id, person] : store::read_map(PEOPLE)) {
    const List keys = keys_of(person);
    List waiting;
    for (const Value& key : keys) {
      if (is_accepted(key)) continue;
      waiting.push_back(Map{{"key", fingerprint_of(key.get("key").text())},
                            {"handle", field_text(key.get("handle"))},
                            {"at", field_text(key.get("at"))}});
    }
    // Who was accepted keeps that name, whoever signs as the same person later.
    const auto known = std::ranges::find_if(keys, is_accepted);
    // Falls back to the first key if none is accepted, and to the person's own fields if there are
    // no keys.
    const Value& named = known != keys.end() ? *known : keys.empty() ? person : keys.front();
    // One waiting key makes the whole row not accepted, though meet_person still answers for the
    // accepted ones. New keys are appended, so the last one tells when something new was met.
    rows.push_back(Map{{"user_id", id},
                       {"handle", field_text(named.get("handle"))},
                       {"accepted", !keys.empty() && waiting.empty()},
                       {"keys", keys.size()},
                       {"at", keys.empty() ? "" : field_text(keys.back().get("at"))},
                       {"waiting", std::move(waiting)}});
  }
  return rows;
}

// Without a fingerprint it looks among the waiting keys only. With one it also finds an accepted
// key, so accepting that again changes nothing and returns true.
bool accept_person(std::string_view id, std::string_view fingerprint) {
  bool known = false;
  store::edit(PEOPLE, Map(), [&](Value& people) {
    List keys = keys_of(people.get(id));
    // These point into keys, which must not grow, shrink or be moved from until the mark is set
    // below.
    std::vector<Value*> meant;
    for (Value& key : keys) {
      if (fingerprint.empty() ? !is_accepted(key) : has_fingerprint(fingerprint)(key)) meant.push_back(&key);
    }
    // Of several, somebody else's may be the one that its owner has not looked at.
    known = meant.size() == 1;
    if (!known) return;
    (*meant.front())["accepted"] = true;
    // Only the list of keys is written. Fields that once applied to the whole person are dropped
    // here, since keys_of has copied them into each key.
    people[id] = Map{{"keys", std::move(keys)}};
  });
  return known;
}

bool forget_person(std::string_view id, std::string_view fingerprint) {
  if (fingerprint.empty()) return forget(PEOPLE, id);
  bool known = false;
  store::edit(PEOPLE, Map(), [&](Value& people) {
    List keys = keys_of(people.get(id));
    known = std::erase_if(keys, has_fingerprint(fingerprint)) > 0;
    if (!known) return;
    // Without its last key the person goes too, so no row without keys is left behind.
    if (keys.empty()) {
      people.make_map().erase(id);
    } else {
      people[id] = Map{{"keys", std::move(keys)}};
    }
  });
  return known;
}

// Gives the handle under which this very key was accepted, or nothing if the key is new or still
// waiting. The handle passed in is stored only when the key is first met; a later, different one
// is ignored.
std::optional<std::string> meet_person(std::string_view id, std::string_view handle, std::string_view key) {
  constexpr std::size_t LONGEST_HANDLE = 80;
  std::optional<std::string> accepted_as;
  store::edit(PEOPLE, Map(), [&](Value& people) {
    List keys = keys_of(people.get(id));
    const auto known =
        std::ranges::find(keys, key, [](const Value& entry) { return entry.get("key").text(); });
    if (known != keys.end()) {
      if (is_accepted(*known)) accepted_as = field_text(known->get("handle"));
      // A known key is neither added twice nor given a new time.
      return;
    }
    keys.push_back(Map{{"key", key},
                       {"handle", first(collapse(handle), LONGEST_HANDLE)},
                       {"accepted", false},
                       {"at", utc_seconds(wall_now())}});
    people[id] = Map{{"keys", std::move(keys)}};
  });
  return accepted_as;
}

// The first job to show a nonce owns it. The same job may ask again and still gets true until
// spend_request; another job gets false.
bool take_request(std::string_view nonce, std::string_view job) {
  // Longer than a request is good for, also when the clock is set back a little.
  constexpr std::int64_t KEPT_FOR = std::int64_t{2} * 86400;
  const std::int64_t now = wall_now().time_since_epoch() / std::chrono::seconds(1);
  bool is_its = false;
  store::edit(REQUESTS, Map(), [&](Value& content) {
    Map requests;
    for (const auto& [other, entry] : content.map()) {
      // Old entries go before the lookup, so a nonce first seen 172800 seconds ago or more counts
      // as new. If the clock was set back the difference is smaller or negative, and the entry
      // stays.
      if (now - entry.get("at").integer() < KEPT_FOR) requests.set(other, entry);
    }
    if (!requests.has(nonce)) requests.set(nonce, Map{{"job", job}, {"at", now}, {"spent", false}});
    const Value& entry = requests.get(nonce);
    // Must be worked out before requests is moved away, as entry refers into it.
    is_its = entry.get("job").text() == job && !entry.get("spent").boolean();
    content = std::move(requests);
  });
  return is_its;
}

void spend_request(std::string_view job) {
  store::edit(REQUESTS, Map(), [&](Value& requests) {
    // Goes through a copy because the loop writes to the map itself. Spent entries are marked and
    // not erased, since take_request would treat an erased nonce as new.
    for (const auto& [nonce, entry] : Map(requests.map())) {
      if (entry.get("job").text() == job) requests[nonce]["spent"] = true;
    }
  });
}

List hosts_rows() {
  List rows;
  for (const auto& [host, entry] : store::read_map(HOSTS)) {
    Value& row = rows.emplace_back(Map{{"host", host}});
    // The token is not among the fields, so these rows can be shown.
    for (const char* field : {"email", "user", "at"}) row[field] = field_text(entry.get(field));
  }
  return rows;
}

std::optional<HostSignIn> host_sign_in(std::string_view host) {
  const Value entry = store::read_map(HOSTS).get(host);
  if (!entry.is_map()) return std::nullopt;
  return HostSignIn{entry.get("email").text(), entry.get("token").text()};
}

HostOutcome set_host(std::string_view host, std::string_view email, std::string_view token) {
  using Service = git_hosting::BitbucketRunnerHost;
  if (host != Service::name) return {false, "unknown git host " + literal(host) + " — choose bitbucket"};
  // Trimming comes first, so a token pasted with a line break works and one of blanks only is
  // refused.
  const HostSignIn sign_in = {std::string(trim(email)), std::string(trim(token))};
  if (sign_in.email.empty() || sign_in.token.empty())
    return {false, "an e-mail address and an API token are needed"};
  std::string user;
  try {
    // Asks the service before anything is stored, so a refused sign-in leaves an earlier one in
    // place. It also keeps the network call outside the edit of the file.
    user = Service().whoami(sign_in.email, sign_in.token);
  } catch (const Error& error) {
    return {false, error.message()};
  }
  store::edit(HOSTS, Map(), [&](Value& hosts) {
    hosts[host] = Map{
        {"email", sign_in.email}, {"token", sign_in.token}, {"user", user}, {"at", utc_seconds(wall_now())}};
  });
  return {true, "this machine is signed in to " + std::string(Service::label) + " as " + user};
}

bool forget_host(std::string_view host) { return forget(HOSTS, host); }

Map hub_names() { return store::read_map(HUB_NAMES); }

void remember_hub_names(const Value& answer, std::string_view account) {
  // An answer without a list changes nothing, while an empty list clears the names of this
  // account.
  if (!answer.get("hubs").is_list()) return;
  store::edit(HUB_NAMES, Map(), [&](Value& content) {
    Map names;
    for (const auto& [guid, entry] : content.map()) {
      // Carries over other accounts' names only, so hubs that are gone from this account's answer
      // disappear. A guid that another account also listed passes to this one.
      if (entry.get("account").text() != account) names.set(guid, entry);
    }
    for (const Value& hub : answer.get("hubs").list()) {
      const std::string guid = field_text(hub.get("guid"));
      if (!guid.empty()) names.set(guid, Map{{"name", field_text(hub.get("name"))}, {"account", account}});
    }
    content = std::move(names);
  });
}

}  // namespace tarnvel::runner
