/*
 * Keeps the record of which documents were worked into the knowledge base and which pages people
 * reviewed, in one JSON file under docs/. An input waits as long as the mark of its content
 * differs from the one stored for its path; settling it stores the mark it was listed with.
 * Readers load the state without a lock and take a broken file for an empty one. Writers go
 * through change_state, which holds the hub's lock from reading to saving and saves only a state
 * that differs.
 */
#include "tarnvel/core/knowledge/shared.h"

#include <fstream>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sources.h"

namespace tarnvel::knowledge {
namespace {

constexpr std::uintmax_t WHOLE_MARK = 1024 * 1024;  // larger files are marked by their size and both ends
constexpr std::size_t MARK_END = 64 * 1024;
constexpr std::size_t ID_DIGITS = 12;

fs::path state_file(const fs::path& hub) { return hub / "docs/_kb_state.json"; }

/// Changes when the file does; "" when it cannot be read.
std::string mark_of(const fs::path& file) {
  std::error_code error;
  const std::uintmax_t size = fs::file_size(file, error);
  if (error) return "";
  std::ifstream in(file, std::ios::binary);
  if (size <= WHOLE_MARK) {
    std::string bytes(static_cast<std::size_t>(size), '\0');
    in.read(bytes.data(), static_cast<std::streamsize>(size));
    return in ? sha256_hex(bytes) : "";
  }
  std::string start(MARK_END, '\0'), end(MARK_END, '\0');
  in.read(start.data(), MARK_END);
  in.seekg(-static_cast<std::streamoff>(MARK_END), std::ios::end);
  in.read(end.data(), MARK_END);
  return in ? sha256_hex(std::to_string(size) + "\n" + start + end) : "";
}

Value page_row(const std::string& path, const Value& page) {
  return Map{{"path", path}, {"status", page.get("status")}, {"by", page.get("by")}, {"at", page.get("at")}};
}

// A refusal handed back as a value, not thrown. The callers return it before they touch the state,
// so change_state saves nothing.
Value failure(const std::string& error) { return Map{{"ok", false}, {"error", error}}; }

}  // namespace

Value load_state(const fs::path& hub) {
  try {
    const Value state = json_parse(read_bytes(state_file(hub)));
    return state.is_map() ? state : Map();
  } catch (const Error&) {
    return Map();
  }
}

Value state_to_change(const fs::path& hub) {
  return merges::object_to_change(state_file(hub), "what is known of the knowledge base");
}

void save_state(const fs::path& hub, const Value& state) {
  repository::require_inside(hub, hub / "docs");
  make_folders(hub / "docs");
  write_own(state_file(hub), json_pretty(state) + "\n");
}

std::vector<Input> all_inputs(const config::Config& cfg, const Value& state) {
  std::vector<Input> inputs;
  const auto add = [&](const std::string& path, const std::string& note) {
    // The id is the first 12 hex digits of the hash of the path, not of the content, so it stays
    // the same while the document changes. The mark is filled in below.
    inputs.push_back({{sha256_hex(path).substr(0, ID_DIGITS), path, sources::_kind_of(path), note, ""}, ""});
  };
  // The inbox lies in docs/, which the loop below passes over, so it is added by itself.
  if (is_file(cfg.root / REQUIREMENTS_INBOX)) add(std::string(REQUIREMENTS_INBOX), "");
  for (const sources::SourceFile& source : sources::list_sources(cfg)) {
    // What lies in docs/ is a page already.
    if (source.exists && !source.rel.starts_with("docs/") && sources::is_document(source.rel)) {
      add(source.rel, source.note);
    }
  }
  // Files are read and hashed side by side. This works without a lock because each call writes
  // only to its own element, the vector no longer grows and the state is only read.
  parallel_for(inputs.size(), [&](std::size_t i) {
    Input& input = inputs[i];
    input.mark = mark_of(cfg.root / input.shown.path);
    const Value& known = state.get("inputs").get(input.shown.path);
    // Equal marks leave `why` empty, which is how waiting_inputs tells what is dealt with. A
    // stored mark a1 against a present b2 gives "changed"; a readable document without an entry
    // gives "new".
    if (input.mark != known.get("mark").text()) input.shown.why = known.is_map() ? "changed" : "new";
  });
  return inputs;
}

std::vector<Input> waiting_inputs(const config::Config& cfg, const Value& state) {
  std::vector<Input> inputs = all_inputs(cfg, state);
  std::erase_if(inputs, [](const Input& input) { return input.shown.why.empty(); });
  return inputs;
}

Map settle(Value& state, const Input& input, std::string_view how, const std::string& by,
           const std::string& note) {
  const Map entry = {
      {"mark", input.mark}, {"state", how}, {"by", by}, {"at", utc_seconds(wall_now())}, {"note", note}};
  // Replaces an earlier entry for the path. The mark is the one taken when the input was listed,
  // so an edit after that makes the document wait again. Saving is left to the caller, through
  // change_state.
  state["inputs"][input.shown.path] = entry;
  return entry;
}

Value PendingInput::to_json() const {
  return Map{{"id", id}, {"path", path}, {"kind", kind}, {"note", note}, {"why", why}};
}

std::vector<PendingInput> pending_analysis(const fs::path& hub) {
  std::vector<PendingInput> pending;
  for (Input& input : waiting_inputs(config::load_config(hub), load_state(hub))) {
    pending.push_back(std::move(input.shown));
  }
  return pending;
}

std::vector<std::string> pending_sources(const fs::path& hub) {
  std::vector<std::string> paths;
  for (PendingInput& input : pending_analysis(hub)) paths.push_back(std::move(input.path));
  return paths;
}

Value init_state(const fs::path& hub) {
  const config::Config cfg = config::load_config(hub);
  const Value state = load_state(hub);
  const std::size_t pending = waiting_inputs(cfg, state).size();
  const bool reindex = truthy(state.get("full_reindex"));

  List pages, conventions;
  for (const auto& [path, page] : state.get("pages").map()) pages.push_back(page_row(path, page));
  for (const HouseRule& rule : house_rules(cfg)) {
    conventions.push_back(Map{{"id", rule.id}, {"path", rule.path}, {"used", rule.used}});
  }
  // Without an execution plan the status is "none" even if 3 inputs wait. With one, a waiting
  // input or a requested reindex gives "pending".
  const char* status = !is_file(hub / EXECUTION_PLAN) ? "none" : pending > 0 || reindex ? "pending" : "ready";
  return Map{{"status", status},        {"built", state.get("built")},
             {"full_reindex", reindex}, {"pending", pending},
             {"pages", pages},          {"conventions", conventions}};
}

// `change` runs with the hub's lock held and after the state was read, so a broken state file is
// refused before anything is changed. When it returns false or throws, this call does not set the
// flag.
bool mark_full_reindex(const fs::path& hub, const std::function<bool()>& change) {
  return change_state(hub, [&](Value& state) {
    const bool changed = change();
    if (changed) state["full_reindex"] = true;
    return changed;
  });
}

void ignore_pending(const fs::path& hub) {
  const std::string by = identity::actor(hub);
  change_state(hub, [&](Value& state) {
    const std::vector<Input> inputs = waiting_inputs(config::load_config(hub), state);
    for (const Input& input : inputs) settle(state, input, "ignored", by, "");
    // change_state keeps the result in a variable, so the lambda has to return something; the
    // count goes unused.
    return inputs.size();
  });
}

Value ack_pending(const fs::path& hub, const std::string& id, const std::string& by,
                  const std::string& note) {
  return change_state(hub, [&](Value& state) {
    // Only waiting inputs are searched: the id of one already settled, with its content unchanged,
    // gets the refusal below.
    for (const Input& input : waiting_inputs(config::load_config(hub), state)) {
      if (input.shown.id != id) continue;
      Map entry = {{"path", input.shown.path}};
      entry.merge(settle(state, input, "seen", by, note));
      return Value(Map{{"ok", true}, {"entry", entry}});
    }
    return failure("nothing waits under " + literal(id));
  });
}

Value review_action(const fs::path& hub, const std::string& path, const std::string& action,
                    const std::string& by) {
  return change_state(hub, [&](Value& state) {
    if (!state.get("pages").map().has(path) || !is_file(hub / path)) return failure("unknown page: " + path);
    // Outer blanks do not count, so " accept " passes, while the message below shows the action as
    // it came.
    const std::string_view wanted = trim(action);
    if (wanted != "accept" && wanted != "rework") {
      return failure("unknown action " + literal(action) + " — accept or rework");
    }
    Value& page = state["pages"][path];
    page["status"] = wanted == "accept" ? "accepted" : "rework";
    page["by"] = by;
    page["at"] = utc_seconds(wall_now());
    return Value(Map{{"ok", true}, {"page", page_row(path, page)}});
  });
}

}  // namespace tarnvel::knowledge
