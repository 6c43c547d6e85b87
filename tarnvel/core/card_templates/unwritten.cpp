/*
 * Tells whether anybody has worked on a section or a draft yet, by comparing it with the templates
 * that new cards come from. is_unwritten judges the text of one section, has_draft_hints a whole
 * draft. Each builds its table once, on the first call, by which time the functional template has
 * been put together.
 */
#include <algorithm>
#include <vector>

#include "tarnvel/base/text.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/card_templates/texts.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::playbooks {
namespace {

/// Whether `text` is `wanted` with anything in the place of each `{name}`.
bool is_filled(std::string_view text, std::string_view wanted) {
  static const Pattern PLACE(R"(\{\w+\})");
  std::size_t start = 0;
  // The fixed pieces must appear in order, the first at the very start and the last at the very
  // end. For "by {actor}." and "by Al." the piece "by " is cut off, and the remaining "Al." ends
  // with ".".
  for (const Pattern::Match& place : PLACE.all(wanted)) {
    const std::string_view piece = wanted.substr(start, place[0].start - start);
    const std::size_t found = start == 0 ? (text.starts_with(piece) ? 0 : text.npos) : text.find(piece);
    if (found == text.npos) return false;
    text.remove_prefix(found + piece.size());
    start = place[0].end;
  }
  return start == 0 ? text == wanted : text.ends_with(wanted.substr(start));
}

}  // namespace

bool is_unwritten(const Config& cfg, std::string_view type, std::string_view text) {
  static const std::vector<std::string> TEXTS = [] {
    std::vector<std::string> texts = {"", request::READBACK_PLACEHOLDER};
    for (const std::string_view card : {CARD_TEMPLATE, FUNCTIONAL_CARD_TEMPLATE, NODE_TEMPLATE,
                                        RELEASE_NOTE_TEMPLATE, USER_GUIDE_TEMPLATE}) {
      // The place for the reading back precedes a heading on the same line; the line break put
      // there lets the heading start a line and be recognised.
      for (const sections::CardSection& section :
           sections::split_sections(replace_all(card, "{readback_block}", "\n"))) {
        std::string words = sections::inner_text(section.block);
        // Such lines are written with the card.
        const bool has_own_lines = words.starts_with('{') || words.find("\n{") != std::string::npos;
        // Kept out also because a text that is only a place would match everything.
        if (!has_own_lines) texts.push_back(std::move(words));
      }
    }
    return texts;
  }();
  const std::string found = sections::canonical_text(text);
  const auto fits = [&](std::string_view wanted) { return is_filled(found, wanted); };
  if (std::ranges::any_of(TEXTS, fits)) return true;
  // The checklists of the type are not compared, so they count as written from the start.
  const packs::PackCardType* own = card_type_of(cfg, type);
  return own && std::ranges::any_of(own->body_sections, [&](const packs::BodySection& section) {
           return found == sections::canonical_text(section_hint(section));
         });
}

bool has_draft_hints(std::string_view text) {
  static const std::vector<std::string> HINTS = [] {
    // As far as they are the same in every draft.
    const Pattern hint(R"(^(?:## )?(<[^<>{]+))", Pattern::MULTILINE);
    std::vector<std::string> hints;
    for (const std::string_view draft :
         {RELEASE_NOTE_TEMPLATE, USER_GUIDE_TEMPLATE, GUIDE_CHAPTER_TEMPLATE}) {
      for (const Pattern::Match& match : hint.all(draft))
        hints.push_back(collapse(group_text(draft, match, 1)));
    }
    return hints;
  }();
  // Runs of white space are collapsed on both sides, so a hint wrapped differently is still found.
  const std::string words = collapse(text);
  return std::ranges::any_of(HINTS, [&](const std::string& hint) { return words.find(hint) != words.npos; });
}

}  // namespace tarnvel::playbooks
