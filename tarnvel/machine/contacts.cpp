#include "tarnvel/base/text.h"
#include "tarnvel/core/git_hosting.h"
#include "tarnvel/machine.h"
#include "tarnvel/machine/store.h"

namespace tarnvel::runner {

namespace {

constexpr std::string_view PEOPLE = "people.json", HOSTS = "hosts.json", HUB_NAMES = "hub-names.json";

bool forget(std::string_view file, std::string_view key) {
  bool known = false;
  store::edit(file, Map(), [&](Value& content) { known = content.make_map().erase(key); });
  return known;
}

}  // namespace

List people_rows() {
  List rows;
  for (const auto& [id, person] : store::read_map(PEOPLE)) {
    rows.push_back(Map{{"user_id", id},
                       {"handle", field_text(person.get("handle"))},
                       {"accepted", person.get("accepted").boolean()},
                       {"keys", person.get("keys").list().size()},
                       {"at", field_text(person.get("at"))}});
  }
  return rows;
}

bool accept_person(std::string_view id) {
  bool known = false;
  store::edit(PEOPLE, Map(), [&](Value& people) {
    known = people.map().has(id);
    if (known) people[id]["accepted"] = true;
  });
  return known;
}

bool forget_person(std::string_view id) { return forget(PEOPLE, id); }

bool meet_person(std::string_view id, std::string_view handle, std::string_view key) {
  bool accepted = false;
  store::edit(PEOPLE, Map(), [&](Value& people) {
    Value& person = people[id];
    if (!contains(person.get("keys").list(), Value(key))) {
      person["handle"] = handle;
      person["keys"].push_back(key);
      person["accepted"] = false;
      person["at"] = utc_seconds(wall_now());
    }
    accepted = person.get("accepted").boolean();
  });
  return accepted;
}

List hosts_rows() {
  List rows;
  for (const auto& [host, entry] : store::read_map(HOSTS)) {
    Value& row = rows.emplace_back(Map{{"host", host}});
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
  const HostSignIn sign_in = {std::string(trim(email)), std::string(trim(token))};
  if (sign_in.email.empty() || sign_in.token.empty())
    return {false, "an e-mail address and an API token are needed"};
  std::string user;
  try {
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
  if (!answer.get("hubs").is_list()) return;
  store::edit(HUB_NAMES, Map(), [&](Value& content) {
    Map names;
    for (const auto& [guid, entry] : content.map()) {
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
