/*
 * Puts placeholders where code stands in texts, lines and nested values, and turns answers back
 * into the wording they had before. `deep` sends each string it meets through `text`, which adds
 * to the shared count, while `body` picks by the path which fields are cleaned at all. `questions`
 * stores what it changed under the question's id and `answers` looks there, so the same object
 * must have cleaned the questions first.
 */
#include "tarnvel/base/text.h"
#include "tarnvel/redact.h"

namespace tarnvel::redact {

std::string Outbound::text(std::string_view text) {
  Stripped stripped = strip_code(text);
  pieces_ += stripped.count;
  return std::move(stripped.text);
}

// The one filter lasts between calls: after a call with "```" and "x", a call with "y", "```" and
// "plain" still drops "y" and returns only "plain".
std::vector<std::string> Outbound::stream(const std::vector<std::string>& lines) {
  std::vector<std::string> kept;
  for (const std::string& line : lines) {
    if (auto cleaned = stream_.feed(line)) kept.push_back(std::move(*cleaned));
  }
  return kept;
}

std::vector<std::string> Outbound::lines(const std::vector<std::string>& lines) {
  std::vector<std::string> cleaned;
  for (const std::string& line : lines) {
    // A fresh filter per line, so that a fence in one line swallows none of the next and the
    // result keeps as many entries as the input.
    LineFilter filter;
    cleaned.push_back(filter.feed(line).value_or(""));
    pieces_ += filter.blocks();
  }
  return cleaned;
}

Value Outbound::clean(const Value& value) {
  Originals forgotten;
  return deep(value, forgotten, "");
}

Value Outbound::questions(const std::string& qid, const Value& questions) {
  Originals originals;
  Value cleaned = deep(questions, originals, "");
  // Stored only when something changed, so a repeat without code leaves the earlier originals in
  // place.
  if (!originals.empty()) back_[qid] = std::move(originals);
  return cleaned;
}

List Outbound::answers(const Value& rows) const {
  List restored = rows.list();
  for (Value& row : restored) {
    const auto known = back_.find(field_text(row.get("qid")));
    if (known == back_.end() || !row.get("answers").is_map()) continue;
    const auto original = [&](const Value& value) {
      const auto found = value.is_text() ? known->second.find(value.text()) : known->second.end();
      return found == known->second.end() ? value : Value(found->second);
    };
    Map answers;
    for (const auto& [question, answer] : row.get("answers").map()) {
      List choices;
      for (const Value& choice : answer.list()) choices.push_back(original(choice));
      answers.set(original(question).text(), answer.is_list() ? Value(std::move(choices)) : original(answer));
    }
    row["answers"] = std::move(answers);
  }
  return restored;
}

Value Outbound::body(std::string_view path, const Value& body) {
  Value cleaned = body;
  if (path.ends_with("/status") && body.get("summary").is_text()) {
    const std::string& before = body.get("summary").text();
    const std::string after = text(before);
    // With a limit of 60, a summary of 48 characters that grows to 89 is cut to 60, but one of 100
    // that shrinks to 89 stays whole.
    cleaned["summary"] =
        limit_ != 0 && length(after) > length(before) ? first(after, limit_) : std::string_view(after);
  } else if (path.ends_with("/trail") && body.get("lines").is_list()) {
    std::vector<std::string> texts;
    for (const Value& line : body.get("lines").list()) texts.push_back(text_form(line));
    cleaned["lines"] = lines(texts);
  } else if (path.ends_with("/question")) {
    if (body.get("preface").is_text()) cleaned["preface"] = text(body.get("preface").text());
    if (body.get("questions").is_list()) {
      cleaned["questions"] = questions(field_text(body.get("qid")), body.get("questions"));
    }
  }
  return cleaned;
}

Value Outbound::deep(const Value& value, Originals& originals, std::string_view key) {
  if (value.is_text()) {
    std::string cleaned = text(value.text());
    // Two originals must not share one cleaned text, or `answers` could not tell them apart. "a
    // ```1```" and "a ```2```" clean to the same words, so the second gets " ·"; a repeat of the
    // first finds its own original and gets no mark.
    if (cleaned != value.text() && (key == "question" || key == "label")) {
      while (originals.try_emplace(cleaned, value.text()).first->second != value.text()) cleaned += " ·";
    }
    return cleaned;
  }
  if (value.is_list()) {
    List items;
    for (const Value& item : value.list()) items.push_back(deep(item, originals, key));
    return items;
  }
  if (value.is_map()) {
    Map entries;
    for (const auto& [name, item] : value.map()) entries.set(name, deep(item, originals, name));
    return entries;
  }
  return value;
}

}  // namespace tarnvel::redact
