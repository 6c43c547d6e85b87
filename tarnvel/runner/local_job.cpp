/*
 * Starts a cloud's job through the hub's own doors and follows it to its end. `request_of` turns
 * the type and parameters into a door, a body and a route, the constructor posts them, and
 * `outcome` is then called repeatedly until it returns something. An empty `route_` links the two:
 * it means that the door left nothing running to ask about. `machine_job` goes another way and
 * talks to the git host directly.
 */
#include "tarnvel/runner/local_job.h"

#include "tarnvel/base/digest.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/git_hosting.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/web/server.h"

namespace tarnvel::runner {

namespace {

std::string needed(const Job& job, const std::string& parameter) {
  std::string text = trimmed_text(job.params().get(parameter));
  if (text.empty()) throw ValueError("the job names no " + parameter);
  return text;
}

/// "1 card", "4 cards"
std::string counted(std::size_t count, const std::string& thing) {
  return std::to_string(count) + " " + thing + (count == 1 ? "" : "s");
}

/// Without the "RuntimeError: " in front, behind which a code block would no longer begin its line.
std::string without_kind(const std::string& error) {
  const std::size_t colon = error.find(": ");
  const std::string_view kind = std::string_view(error).substr(0, colon);
  // "RuntimeError: no disk" becomes "no disk", while "fatal: no disk" stays whole. The colon is
  // checked as well, since without one `kind` is the entire text.
  const bool is_kind =
      colon != std::string::npos && kind.ends_with("Error") && std::ranges::all_of(kind, is_ascii_letter);
  return is_kind ? error.substr(colon + 2) : error;
}

/// The error of a chat's last turn, as a job's record would hold it.
Value record_of_chat(const Value& view) {
  Value record = Map{{"status", view.get("status").text() == "idle" ? "done" : "running"}};
  for (const Value& event : view.get("events").list()) {
    // A new message clears the error of an earlier turn: user, error, user ends without one, and
    // user, error keeps it.
    if (event.get("kind").text() == "user") record["error"] = Value();
    if (event.get("kind").text() == "error") record["error"] = event.get("text");
  }
  return record;
}

/// Nobody else goes on with the chat of somebody whom the cloud does not name.
std::string person_of(const Job& job) {
  return field_text(job.requester().get("id"), field_text(job.requester().get("handle"), random_token()));
}

}  // namespace

LocalRequest request_of(const Job& job) {
  LocalRequest request = {"", job.params().map(), ""};
  Map& body = request.body;
  for (const std::string_view stamp : door_rules::CLOUD_STAMPS) body.erase(stamp);
  const auto at = [&](std::string door, std::string route, const Map& fields = {},
                      std::string_view said_by_door = "") {
    // Drops the parameter that the door receives in another form: a scopecheck's key is in the
    // path by now, and a chat's text goes on as its message.
    body.erase(said_by_door);
    body.merge(fields);
    return LocalRequest{std::move(door), std::move(body), std::move(route)};
  };

  // The "&" belongs to `type` alone. `mode` is a copy and survives the changes to the body.
  const std::string &type = job.type(), mode = body.get("mode").text();
  if (type == "implement") {
    const std::string key = needed(job, "card_key");
    // Asks the job's own parameters, as the body has already lost the cloud's stamps.
    if (door_rules::mandate_of(job.params()) == "ground")
      return at("breakdown", "breakdown/", {{"action", "ground"}, {"key", key}});
    return at("jobs", "jobs/", {{"message", "Run the implement-ai-card playbook for " + key}});
  }
  if (type == "intake") {
    // A truthy delta outweighs the mode: "breakdown" with it grounds, "breakdown" without it
    // proposes. Any other mode without a delta is a plain intake.
    const bool grounds = mode == "breakdown-ground" || truthy(body.get("delta"));
    if (!grounds && mode != "breakdown") return at("intake", "intake/");
    return at("breakdown", "breakdown/", {{"action", grounds ? "ground" : "propose"}}, "mode");
  }
  if (type == "scopecheck") {
    // Encoded, so that a "/" in the key cannot split the path.
    const std::string card = "scope/" + percent_encode(needed(job, "key"));
    return at(card + "/check", card, {}, "key");
  }
  if (type == "communicate")
    return at("release/" + percent_encode(needed(job, "tag")) + "/write", "release/job/", {}, "tag");
  if (type == "chat") {
    // The cloud knows none of this machine's chats.
    body.erase("chat");
    return at("chat", "chat/", {{"message", trimmed_text(body.get("text"))}}, "text");
  }
  // Takes every type not named above, too. These routes end without "/", so no id is added to
  // them.
  return type == "discovery" ? at("discover", "discover") : at("knowledge", "knowledge");
}

LocalJob::LocalJob(const Job& job, const std::string& guid, const std::string& cloud)
    : type_(job.type()), hub_("/api/hub/" + guid + "/"), is_chat_(type_ == "chat") {
  LocalRequest request = request_of(job);
  // A plain intake has no action and therefore counts as JSON, like one that proposes. An
  // implement job that grounds does not.
  in_json_ = type_ == "discovery" || type_ == "scopecheck" ||
             (type_ == "intake" && request.body.get("action").text() != "ground");
  request.body.set("actor", job.requester().get("handle"));
  // The cloud is part of the name, so that equal ids at two clouds do not share a chat.
  if (is_chat_) request.body.set("conversation", cloud + "\n" + person_of(job));

  const server::Reply reply = server::dispatch("POST", hub_ + request.door, {}, request.body);
  if (reply.status != 200) throw StatusError(reply.status, reply.payload.map());
  started_ = reply.payload;
  // Leaves `route_` empty, from which `outcome` sees that there is nothing to wait for.
  if (started_.get("mode").text() != "live") return;
  owner_ = started_.get(is_chat_ ? "chat" : "job").text();
  // "jobs/" with owner "7" gives "jobs/7" behind the hub's prefix, while "discover" stays as it
  // is.
  route_ = hub_ + request.route + (request.route.ends_with('/') ? percent_encode(owner_) : "");
}

std::optional<Outcome> LocalJob::outcome() {
  // Routes read the hub, which an agent may be changing just then.
  constexpr int MOST_UNANSWERED = 30;
  const std::string note = started_.get("note").text();
  if (route_.empty()) {
    const std::string& mode = started_.get("mode").text();
    // Nothing was started, so the door's mode decides at once: "inbox" and "none" mean that no
    // agent took the job, anything else is done.
    if (mode != "inbox" && mode != "none") return Outcome{"done", note};
    return Outcome{"failed", field_text(note, "no agent for this job was found on this machine")};
  }

  const server::Reply reply = server::dispatch("GET", route_, {}, {});
  // Counts failures in a row, as one good reply sets it back to 0. The first 30 pass for a job
  // still running, the 31st throws.
  unanswered_ = reply.status == 200 ? 0 : unanswered_ + 1;
  if (unanswered_ > MOST_UNANSWERED) throw StatusError(reply.status, reply.payload.map());
  if (unanswered_ > 0) return std::nullopt;

  const Value& view = reply.payload;
  // The doors answer in three shapes: a chat's events, a record under "job", or the record itself.
  const Value record = is_chat_ ? record_of_chat(view) : view.get("job").is_map() ? view.get("job") : view;
  const std::string &status = record.get("status").text(), &error = record.get("error").text();
  if (status == "running") return std::nullopt;
  if (status == "done" && error.empty()) return Outcome{"done", in_json_ ? summary_of(view) : note};
  // Also reached by a "done" that carries an error, so an error outweighs the status.
  return Outcome{"failed", field_text(without_kind(error), "the job ended without an outcome")};
}

std::string LocalJob::summary_of(const Value& view) const {
  if (type_ == "scopecheck") {
    const Value& verdict = view.get("job");
    // With 2 outdated of a total of 5 this reads "2 of 5 planned cards outdated".
    return std::to_string(verdict.get("outdated").list().size()) + " of " +
           counted(static_cast<std::size_t>(verdict.get("total").integer()), "planned card") + " outdated";
  }
  if (type_ == "discovery") {
    const List& sections = view.get("proposal").get("plan").get("sections").list();
    std::size_t cards = 0;
    for (const Value& section : sections) cards += section.get("cards").list().size();
    return counted(cards, "card") + " in " + counted(sections.size(), "section") + " proposed";
  }
  if (view.get("kind").text() == "breakdown") {
    // The cards are counted in the proposal, which takes a second request with the key from the
    // view.
    const Value proposal =
        server::dispatch("GET", hub_ + "breakdown", {{"key", {view.get("key").text()}}}, {})
            .payload.get("proposal");
    return counted(proposal.get("cards").list().size(), "card") + " proposed";
  }
  const std::size_t created = view.get("created").list().size();
  return "the request was read" + (created == 0 ? "" : ", " + counted(created, "card") + " created");
}

Outcome machine_job(const Job& job) {
  using Service = git_hosting::BitbucketRunnerHost;
  const std::optional<HostSignIn> sign_in = host_sign_in(Service::name);
  if (!sign_in)
    throw RuntimeError("this machine is not signed in to Bitbucket — see `dovrask help runner host`");

  // Any type but "hostlist" is treated as a deploy key below.
  if (job.type() == "hostlist") {
    const auto [repos, more] = Service().list_repos(sign_in->email, sign_in->token);
    List rows;
    for (const git_hosting::HostedRepo& repo : repos) rows.push_back(repo.to_json());
    return {"done", "repositories listed: " + std::to_string(rows.size()),
            Map{{"repos", rows}, {"truncated", more}}};
  }
  const std::string repo = Service::full_name_of(needed(job, "url"));
  if (repo.empty()) throw ValueError("the job's url is not that of a Bitbucket repository");
  // The arguments are evaluated before the call, so a missing title or pubkey throws before the
  // host is asked for anything.
  const std::string id = Service().add_deploy_key(sign_in->email, sign_in->token, repo, needed(job, "title"),
                                                  needed(job, "pubkey"));
  return {"done", "deploy key added to " + repo, Map{{"full_name", repo}, {"id", id}}};
}

}  // namespace tarnvel::runner
