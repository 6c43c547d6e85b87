/*
 * Checks the kind, key, mode and label worked out for each type of job, and the turns of a chat.
 * Every case goes through `to_json` and is flattened by `shown` into one line, so a field that is
 * missing differs visibly from one that is empty, and the order of the fields counts too.
 */
#include "tarnvel/core/subject.h"

#include <gtest/gtest.h>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"

namespace tarnvel::subject {
namespace {

/// "kind=card|key=K-1|…"
std::string shown(const JobSubject& subject) {
  std::vector<std::string> parts;
  const Value json = subject.to_json();
  // An empty field appears as "key=", an unset one not at all.
  for (const auto& [key, value] : json.map()) parts.push_back(key + "=" + text_form(value));
  return join(parts, "|");
}

TEST(Subject, names_every_kind_of_job) {
  // Each row holds the type, the parameters as JSON and the expected line. Blanks around the type
  // and the key are dropped, but letter case counts: "Implement" is an unknown type and gets the
  // kind "job". Parameters that are a list or null act as if none were given.
  const std::vector<std::array<const char*, 3>> cases = {
      {" implement ", R"({"card_key": " K-1 ", "key": "K-2"})", "kind=card|key=K-1|label=card K-1"},
      {"implement", R"({"card_key": "", "key": "K-2"})", "kind=card|key=K-2|label=card K-2"},
      {"implement", "[1]", "kind=card|key=|label=card"},
      {"intake", "{}", "kind=story|key=|mode=intake|label=intake"},
      {"intake", R"({"key": "S", "mode": "breakdown-ground"})",
       "kind=story|key=S|mode=breakdown-ground|label=Story S · Technical breakdown"},
      {"intake", R"({"mode": "breakdown", "delta": true})", "kind=story|key=|mode=replan|label=re-plan"},
      {"intake", R"({"key": 7, "mode": "odd"})", "kind=story|key=7|mode=odd|label=Story 7 · odd"},
      {"scopecheck", R"({"card_key": "A", "key": "B"})",
       "kind=story|key=B|mode=scopecheck|label=Story B · scope verdict"},
      {"communicate", "null", "kind=release|key=|mode=release-note|label=release note"},
      {"communicate", R"({"tag": "v1", "output": "user-guide"})",
       "kind=release|key=v1|mode=user-guide|label=release v1 · user guide"},
      {"knowledge", R"({"mode": "full"})", "kind=hub|mode=full|label=Build Knowledge"},
      {"knowledge", R"({"mode": "odd"})", "kind=hub|mode=odd|label=Build Knowledge · odd"},
      {"discovery", R"({"mode": "odd"})", "kind=hub|mode=odd|label=plan discovery"},
      {"discovery", R"({"mode": "ingest"})", "kind=hub|mode=ingest|label=ingest sources"},
      {"clonerepo", "{}", "kind=machine|mode=clonerepo|label=clone a repository"},
      {"Implement", "{}", "kind=job|label=Implement"},
      {"", "{}", "kind=job|label=job"},
  };
  for (const auto& [type, params, expected] : cases) {
    EXPECT_EQ(shown(job_subject(type, json_parse(params))), expected);
  }
}

TEST(Subject, counts_the_turns_of_a_chat_only_when_there_are_some) {
  // Turns may arrive as text: "3" is counted as 3.
  EXPECT_EQ(shown(job_subject("chat", {}, "c1", "3")), "kind=chat|key=c1|label=chat|turns=3");
  // Zero, a negative number, null and a word all leave the field out.
  for (const Value& turns : List{0, -2, nullptr, "many"}) {
    EXPECT_EQ(shown(job_subject("chat", {}, "c1", turns)), "kind=chat|key=c1|label=chat");
  }
}

}  // namespace
}  // namespace tarnvel::subject
