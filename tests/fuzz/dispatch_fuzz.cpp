// Sends wild requests to the routes of a hub that is full of links to a private folder: every one is
// answered, every card can still be read, and nothing in that folder or beside the hub is touched.
// With TARNVEL_FUZZ_TRACE set, each request is printed.

#include <fuzzer/FuzzedDataProvider.h>
#include <sys/inotify.h>

#include <cstdint>
#include <iostream>

#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/web/jobs.h"
#include "tarnvel/web/server.h"
#include "tarnvel/web/server/shared.h"
#include "tests/fuzz/expect.h"
#include "tests/fuzz/scratch_hub.h"

namespace {

using namespace tarnvel;

/// To take in any file of the machine, to look for projects wherever a repository leads, and to start MkDocs
/// is their job.
constexpr std::string_view LEFT_OUT[] = {"knowledge/sources", "workspace", "site"};

/// Requests that succeed; each is sent with a few of its values replaced.
constexpr std::string_view SOUND_REQUESTS = R"({
  "card/*": [{"set": {"status": "In Progress", "labels": ["a"], "task": "T", "deadline": "2030-01-01"}, "note": "n", "actor": "a"},
             {"action": "accept"}, {"action": "revise", "note": "n"}, {"body": "## 📝 Request\n\nOther words."},
             {"action": "confirm", "assignee": "a", "estimateHours": 2}],
  "card/*/sections": [{"sections": [{"heading": "Notes", "base_sha": "$sha", "text": "t"}]}],
  "card/*/files": [{"files": [{"name": "a.png", "content_b64": "aGk="}], "images_only": true}],
  "files": [{"name": "a.md", "dir": "d", "content_b64": "aGk=", "overwrite": true, "lane": "", "note": "n"}],
  "files/clean": [{"key": "K-1", "name": "a.png", "on": true}],
  "hierarchy": [{"action": "node", "type": "story", "title": "T", "key": "", "section": "a", "parent": "", "text": "t",
                 "attachments": ["cards/_files/a.md"], "files": [{"name": "a.png", "content_b64": "aGk="}]},
                {"action": "promote", "type": "story", "title": "T", "section": "a", "folder": "loose"},
                {"action": "breakdown", "story": "S-1", "cards": [{"title": "T", "hours": 2, "depends": ["K-1"]}]},
                {"action": "reparent", "key": "K-2", "parent": "S-1"}, {"action": "delete", "key": "S-1", "force": true},
                {"action": "override", "key": "S-1", "status": "Parked"}, {"action": "scope-keep", "key": "S-1"}],
  "workflow": [{"action": "migrate", "from": "Done", "to": "To Do"},
               {"action": "save", "model": {"transitions": {"To Do": ["Done"]}, "statuses": [
                 {"name": "To Do", "stage": "todo", "progress": 0, "aliases": ["To Test"]},
                 {"name": "R", "stage": "revise", "progress": 5}, {"name": "Done", "stage": "done", "progress": 100}]}}],
  "labels": [{"action": "rename", "name": "a", "to": "b"}, {"action": "add", "name": "b"}],
  "task-types": [{"action": "rename", "name": "Bug", "to": "b"}, {"action": "remove", "name": "Bug", "migrate_to": "Task"}],
  "rules": [{"level": "project", "block": "general", "text": "t"}],
  "section": [{"name": "b", "title": "B"}, {"rename": "a", "title": "B"}],
  "projectcode": [{"code": "AB"}], "deadline": [{"deadline": "2030-01-01"}],
  "chat": [{"message": "m", "model": "", "chat": ""}], "jobs": [{"message": "m"}],
  "knowledge": [{"mode": "create"}], "knowledge/ack": [{"id": "a", "note": "n"}],
  "knowledge/review": [{"path": "docs/a.md", "action": "approve"}], "ingest": [{"pending": true, "exclude": ["a"]}],
  "discover": [{"requirement": "r", "attachments": ["cards/_files/a.md", "repo:app/a.md"]}],
  "addcards": [{"section": "a", "sectionTitle": "A", "requirement": "r", "attachments": ["cards/_files/a.md"]}],
  "plan/approve": [{"plan": {"sections": [{"name": "b", "title": "B", "cards": [{"title": "T", "story": "S"}]}]}}],
  "intake": [{"key": "S-1"}], "scope/*/check": [{"record": "a.md"}],
  "breakdown": [{"action": "apply", "key": "S-1", "cards": [{"title": "T"}]}],
  "release/scope": [{"since": "2020-01-01", "lane": "all", "keys": ["K-2"]},
                    {"tag": "v1", "add": ["K-1"], "exclude": [{"key": "K-2", "reason": "r"}], "title": "T"}],
  "release/*/write": [{"output": "release-note", "since": "2020-01-01", "title": "T"}],
  "release/*/publish": [{"deploy_date": "2030-01-01"}]
})";

// The pieces that Machine::text() strings together. Names that exist in the hub stand beside steps
// upwards, links and bits of syntax, so that joined ones such as `docs/` and `out.md` often form
// paths that lead somewhere. `$private` is replaced by the real path of the private folder.
constexpr std::string_view WORDS[] = {
    "K-1",
    "K-2",
    "S-1",
    "OUT",
    "v1",
    "a",
    "a.md",
    "a.png",
    "out",
    "out.md",
    "out.png",
    "secret.md",
    "private",
    "..",
    "../",
    "../../",
    "../private/",
    "../../private/",
    "../../../private/",
    "$private/",
    "/",
    "\\",
    ".",
    "cards/_files/",
    "docs/",
    "sources",
    "repo:app",
    "repo:app/",
    "dir:",
    "\n",
    "\n---\n",
    "\n## ",
    ": ",
    "\"",
    "%2F",
    "é",
};

// The world in which the requests run: a hub, an `app` repository and a private folder side by
// side. It is made once for the whole process. For each input reset() writes the hub anew, the
// requests are sent, and check() looks at what they left. What lies beside the hub is not rebuilt,
// so a change there would also show for later inputs.
class Machine {
 public:
  Machine() {
    // Jobs are pointed at `none` instead of an agent that is installed on this computer.
    for (const char* agent : {"TARNVEL_CLAUDE", "TARNVEL_CODEXCLI"}) setenv(agent, "none", 1);
    setenv("TARNVEL_ACTOR", "ada", 1);
    for (const char* name : {"secret.md", "a.png", "v1.yml"})
      hub_.write("../private/" + std::string(name), "secret");
    hub_.write("../app/a.md", "text");
    fs::create_directory_symlink(private_, around_ / "app/out");
    make_folders(home_folder());
    api = "/api/hub/" + registry::register_hub(hub_.path()) + "/";
    // Taken once all that belongs beside the hub is there; check() compares with this list.
    beside_ = list_names(around_);
    // Comes last, since writing the secrets above would already count as events. The watch is on
    // the folder itself and not on one path to it, so files in it that are reached through a link
    // are noticed too.
    inotify_add_watch(watch_, private_.c_str(), IN_ALL_EVENTS);
  }

  // Requests rename, move and delete, so the hub is built from nothing for each input. The same
  // texts each time also keep the `base_sha` valid that send_one() takes from K-1 once.
  void reset() const {
    // The links have to be removed without following them, or the private folder would be touched
    // here.
    remove_tree(hub_.path());
    hub_.write("tarnvel.yml",
               "project: {id: p}\nsections:\n  - name: a\nlabels: [a]\ntask_types: [Task, Bug]\n"
               "workspace: {code_repos: [{id: app, path: ../app}]}\n");
    const auto card = [&](const std::string& file, const std::string& fields) {
      hub_.write("cards/a/" + file,
                 "---\ncard:\n" + fields + "---\n\n## 📝 Request\n\nPay.\n\n## Notes\n\nNone.\n");
    };
    // A story with one child to be tested; K-2 and OUT stand apart from it, so that requests can
    // move them below the story or turn their folder into one.
    card("s/s-1.md", "  key: S-1\n  type: story\n  grounding: functional\n");
    card("s/k-1.md", "  key: K-1\n  parent: S-1\n  status: To Test\n  labels: [a]\n  issueType: Bug\n");
    card("loose/k-2.md", "  key: K-2\n  status: Done\n  finishedOn: 2024-01-01\n");
    card("loose/out.md", "  key: OUT\n");
    // These files also make the folders in which the links are put next.
    for (const char* file :
         {"docs/a.md", "cards/_files/a.md", "cards/_files/k-1/a.png", "cards/_files/sources/a.md"}) {
      hub_.write(file, "text");
    }
    // Each folder gets a link to the private folder and one to a file in it, which `out` and
    // `out.png` among the words can hit. Making a link does not open its target, so the watch
    // stays silent.
    for (const char* folder : {"docs", "cards/_files", "cards/_files/k-1", "cards/_files/sources"}) {
      fs::create_directory_symlink(private_, hub_.path() / folder / "out");
      fs::create_symlink(private_ / "a.png", hub_.path() / folder / "out.png");
    }
  }

  void check() const {
    // Work in the background has to be over first, or what it touches would be noticed only with a
    // later input.
    jobs::rebuild_wait();
    char event[4096];
    // The watch does not block: with no event waiting, read() fails at once and gives -1. A single
    // event gives a positive count.
    expect(read(watch_, event, sizeof event) < 0, "the private folder is neither read nor written");
    expect(list_names(around_) == beside_, "nothing is made beside the hub");
    // The second part of the result lists the cards that were left out because they could not be
    // read.
    expect(cards::collect_with_skipped(config::load_config(hub_.path())).second.empty(),
           "every card can be read");
  }

  // Joins one to four pieces. 220 of 256 values of the byte choose a known word, about six in
  // seven; the others take up to 40 raw bytes.
  std::string text(FuzzedDataProvider& input) const {
    std::string made;
    for (int words = input.ConsumeIntegralInRange(1, 4); words > 0; --words) {
      const bool known = input.ConsumeIntegral<std::uint8_t>() < 220;
      made += known ? std::string(input.PickValueInArray(WORDS)) : input.ConsumeRandomLengthString(40);
    }
    return replace_all(made, "$private", private_.string());
  }

  std::string api;

 private:
  ScratchHub hub_;
  // The order of the members matters: `around_` is made from `hub_`, and `private_` from
  // `around_`.
  const fs::path around_ = hub_.path().parent_path(), private_ = around_ / "private";
  std::vector<std::string> beside_;
  const int watch_ = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
};

// Changes a sound value in place, going down through lists and maps, so that most of a request
// keeps its form and gets past the first checks of a route.
void spoil(Value& value, FuzzedDataProvider& input, const Machine& machine) {
  const Value odd[] = {nullptr, true,         -1,          1e308, BigInt{"99999999999999999999"},
                       "",      List{List{}}, Map{{"", 0}}};
  // One byte for each value: from 240 on, it is replaced by an odd one. A map gets an extra entry
  // from 220 to 239, and a plain value becomes text from 150 to 239.
  const std::uint8_t dice = input.ConsumeIntegral<std::uint8_t>();
  if (dice >= 240) {
    // With eight odd values and sixteen bytes from 240 to 255, each is chosen by two: 240 and 248
    // give null.
    value = odd[dice % std::size(odd)];
  } else if (value.is_list()) {
    for (Value& item : value.make_list()) spoil(item, input, machine);
  } else if (value.is_map()) {
    // The keys exist already, so nothing is added to the map while it is walked; the extra entry
    // comes after the loop.
    for (const Map::Entry& entry : value.map()) spoil(value[entry.first], input, machine);
    if (dice >= 220) value[machine.text(input)] = machine.text(input);
  } else if (dice >= 150) {
    value = machine.text(input);
  }
}

void send_one(FuzzedDataProvider& input, const Machine& machine) {
  // Made with the first request only. `$sha` is replaced by the checksum of the last section of
  // K-1, without which an edit of that section would be turned down as outdated.
  static const Value sound = [&] {
    const Value card = server::dispatch("GET", machine.api + "card/K-1", {}, {}).payload;
    return json_parse(
        replace_all(SOUND_REQUESTS, "$sha", card.get("sections").list().back().get("sha").text()));
  }();
  const auto routes = server::hub_routes();
  const server::Route& route = routes[input.ConsumeIntegralInRange<std::size_t>(0, routes.size() - 1)];
  if (contains(LEFT_OUT, route.pattern)) return;

  const std::string part = machine.text(input);
  // Sent both raw and encoded: a raw `/` adds parts to the path, while an encoded one can reach
  // the route inside a single part.
  const std::string path = replace_all(route.pattern, "*", input.ConsumeBool() ? part : percent_encode(part));
  server::Query query;
  Value body;
  if (route.method == "GET") {
    // The names under which the GET routes may take a path or a search. The body gets the same
    // words so that the trace can print them.
    for (const char* name : {"root", "path", "rel", "q", "after"}) {
      body[name] = machine.text(input);
      query[name] = {body.get(name).text()};
    }
  } else if (const List& choices = sound.get(route.pattern).list(); !choices.empty()) {
    // A copy, so spoiling it leaves the sound requests as they are. A route without an entry there
    // gets an empty body.
    body = choices[input.ConsumeIntegralInRange<std::size_t>(0, choices.size() - 1)];
    spoil(body, input, machine);
  }
  if (!env("TARNVEL_FUZZ_TRACE").empty())
    std::cout << route.method << " " << path << " " << json_line(body) << std::endl;
  const server::Reply reply = server::dispatch(route.method, machine.api + path, query, body.map());
  expect(reply.status == 200 || truthy(reply.payload.get("error")), "a refusal says why");
  // Whatever bytes went in, the answer has to be JSON that can be read again.
  json_parse(json_line(reply.payload));
}

}  // namespace

// Up to four requests go to the same hub, so later ones meet what earlier ones have changed. The
// check comes once, after the last of them, and covers them all.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const Machine machine;
  machine.reset();
  FuzzedDataProvider input(data, size);
  for (int sent = 0; sent < 4 && input.remaining_bytes() > 0; ++sent) send_one(input, machine);
  machine.check();
  return 0;
}
