/*
 * Turns a job's type word and loose parameters into a small record for display: a kind, a key or
 * mode where the kind has one, and a readable label. `job_subject` tries the known types in turn,
 * cleans each parameter through `_s`, and looks up the label in fixed word tables, falling back to
 * the raw word. `to_json` then writes only the fields that were set.
 */
#include "tarnvel/core/subject.h"

#include <algorithm>
#include <map>

#include "tarnvel/base/text.h"

namespace tarnvel::subject {
namespace {

using Words = std::map<std::string, std::string>;

const Words INTAKE_WORDS = {{"breakdown", "Functional-only breakdown"},
                            {"breakdown-ground", "Technical breakdown"},
                            {"intake", "intake"},
                            {"replan", "re-plan"}};
const Words OUTPUT_WORDS = {{"release-note", "release note"}, {"user-guide", "user guide"}};
const Words MACHINE_WORDS = {{"workspace", "open in the IDE"},
                             {"clonehub", "clone the project"},
                             {"clonerepo", "clone a repository"},
                             {"scanrepos", "scan the repositories"}};
// Holds job types as well as modes. "discovery" and "knowledge" must stay, because `job_subject`
// fetches them with `at`, which throws for a missing key.
const Words HUB_WORDS = {{"knowledge", "Build Knowledge"}, {"discovery", "plan discovery"},
                         {"ingest", "ingest sources"},     {"create", "Build Knowledge"},
                         {"full", "Build Knowledge"},      {"incremental", "Build Knowledge"}};

std::string _s(const Value& value, const std::string& fallback = "") {
  // Values other than text are taken by their text form, so the number 7 gives the key "7".
  return field_text(value.is_null() ? Value() : Value(trim(text_form(value))), fallback);
}

std::string word(const Words& words, const std::string& key, const std::string& fallback) {
  const auto found = words.find(key);
  return found == words.end() ? fallback : found->second;
}

/// "Story K-1 · intake"; the activity alone without a key.
std::string label_of(const std::string& noun, const std::string& key, const std::string& activity) {
  return key.empty() ? activity : noun + " " + key + " · " + activity;
}

std::int64_t count_of(const Value& turns) {
  try {
    return std::max<std::int64_t>(to_int(turns), 0);
  } catch (const ValueError&) {
    // Turns that are no number count as none, as negative ones do, so a bad value cannot make
    // `job_subject` throw.
    return 0;
  }
}

}  // namespace

Value JobSubject::to_json() const {
  Map json = {{"kind", kind}};
  // Tests whether a key was set, not whether it is empty: a story without a key still writes "key"
  // as "".
  if (key) json.set("key", *key);
  if (mode) json.set("mode", *mode);
  json.set("label", label);
  if (turns > 0) json.set("turns", turns);
  return json;
}

JobSubject job_subject(std::string_view jtype, const Value& params, std::string_view job_id,
                       const Value& turns) {
  const std::string type(trim(jtype));
  const auto either = [&](const char* preferred, const char* other) {
    // The second name is read when the first is missing or empty: with `card_key` "" and `key`
    // "K-2" the result is "K-2".
    return _s(params.get(truthy(params.get(preferred)) ? preferred : other));
  };

  if (type == "implement") {
    const std::string key = either("card_key", "key");
    return {.kind = "card", .key = key, .label = key.empty() ? "card" : "card " + key};
  }
  if (type == "intake") {
    const std::string key = either("card_key", "key");
    // A set `delta` overrides whatever `mode` says.
    const std::string mode = truthy(params.get("delta")) ? "replan" : _s(params.get("mode"), "intake");
    // Filled by position, in the order kind, key, mode, label. Key and mode have the same type, so
    // swapping them would still compile.
    return {"story", key, mode, label_of("Story", key, word(INTAKE_WORDS, mode, mode))};
  }
  if (type == "scopecheck") {
    // Here `key` comes before `card_key`, the reverse of the two types above.
    const std::string key = either("key", "card_key");
    return {"story", key, type, label_of("Story", key, "scope verdict")};
  }
  if (type == "communicate") {
    const std::string tag = _s(params.get("tag")), mode = _s(params.get("output"), "release-note");
    return {"release", tag, mode, label_of("release", tag, word(OUTPUT_WORDS, mode, mode))};
  }
  if (type == "chat") return {.kind = "chat", .key = _s(job_id), .label = "chat", .turns = count_of(turns)};
  if (type == "discovery" || type == "knowledge") {
    const std::string mode = _s(params.get("mode"), type);
    // For an unknown mode "odd", knowledge gives "Build Knowledge · odd" and discovery just "plan
    // discovery". Without a mode the type itself is looked up, which is always listed.
    const std::string unlisted = HUB_WORDS.at(type) + (type == "knowledge" ? " · " + mode : "");
    return {.kind = "hub", .mode = mode, .label = word(HUB_WORDS, mode, unlisted)};
  }
  if (MACHINE_WORDS.contains(type)) return {.kind = "machine", .mode = type, .label = MACHINE_WORDS.at(type)};
  return {.kind = "job", .label = type.empty() ? "job" : type};
}

}  // namespace tarnvel::subject
