/*
 * Puts together what is needed to work on a card: its text, the request of its story, a line for
 * each dependency and the documents it links to. `card_context` reads all this and keeps a ledger
 * of estimated tokens; `format_card_context` only lays the result out and reads no file. Documents
 * over a size cap are replaced by a few sections found for the card's task. Going over the budget
 * leaves nothing out, it only adds a warning to the text.
 */
#include "tarnvel/core/card_reading.h"

#include <set>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/request.h"

namespace tarnvel::card_reading {
namespace {

using cards::CardRecord;
using config::Config;
using knowledge::est_tokens;

/// Of a document that is too large to stand here whole.
constexpr int TOP_SECTIONS = 5;

// The longest kind, "doc-sections", has 12 characters.
constexpr std::size_t COUNT_WIDTH = 7, KIND_WIDTH = 13;

bool in_link(char32_t c) { return is_word(c) || c == '.' || c == '/' || c == '-'; }

/// Adds every `docs/….md` and `specs/….md` of a text that holds nothing but link characters.
void add_links(std::string_view text, std::vector<std::string>& links) {
  for (std::size_t slash = text.find('/'); slash != text.npos; slash = text.find('/', slash + 1)) {
    const std::string_view before = text.substr(0, slash);
    const std::size_t word = before.ends_with("docs") ? 4 : before.ends_with("specs") ? 5 : 0;
    const std::size_t start = slash - word;
    // `mydocs/` and `other/docs/` are other folders.
    if (word == 0 || (start > 0 && text[start - 1] != '.' && text[start - 1] != '-')) continue;
    // Starting two behind the slash asks for a name of at least one character: "docs/a.md" is a
    // link, "docs/.md" is not.
    const std::size_t end = text.find(".md", slash + 2);
    // Without another ".md" ahead, no later slash can begin a link either.
    if (end == text.npos) return;
    links.emplace_back(text.substr(start, end + 3 - start));
    // Goes on behind the link, so "docs/x/docs/b.md" is one link and not two.
    slash = end + 2;
  }
}

std::vector<std::string> doc_links(std::string_view text) {
  std::vector<std::string> links;
  for (std::size_t pos = 0; pos < text.size();) {
    const std::size_t start = pos;
    // `end` stays in front of the character that ends the run while `pos` moves past it, so each
    // round makes headway even where no link character stands.
    std::size_t end = pos;
    while (pos < text.size() && in_link(next_char(text, pos))) end = pos;
    // A full stop that ends a sentence is a link character too: the run is then "docs/a.md.", and
    // `add_links` cuts it behind ".md".
    add_links(text.substr(start, end - start), links);
  }
  return links;
}

/// Cards are also written by others: a link must not lead out of the two folders.
bool holds_document(const fs::path& root, const fs::path& file) {
  // Expects a normalized path, in which "docs/../notes.md" has become "notes.md" and is outside.
  const auto inside = [&](const char* folder) { return below(file, normalized(root / folder)).has_value(); };
  return (inside("docs") || inside("specs")) && repository::is_page(file);
}

// Nothing when there is no story or the story has no request section; the context then does
// without.
std::optional<StoryRequest> story_request(const std::optional<CardRecord>& story) {
  if (!story) return std::nullopt;
  const auto section = request::request_section(read_text(story->path));
  if (!section) return std::nullopt;
  return StoryRequest{story->key, story->task, section->block};
}

// Used for the estimate and for the output, so what is counted is what gets printed.
std::vector<std::string> dependency_lines(const std::vector<Dependency>& deps) {
  std::vector<std::string> lines;
  for (const Dependency& dep : deps) lines.push_back("- " + dep.key + " · " + dep.status + " · " + dep.task);
  return lines;
}

/// Reads documents for one card.
class DocumentReader {
 public:
  // Keeps a reference to the configuration, which must outlive the reader.
  DocumentReader(const Config& cfg, std::string query) : cfg_(cfg), query_(std::move(query)) {}

  Document read(const fs::path& file) {
    Document doc;
    doc.ref = relative_path(file, cfg_.root);
    std::error_code unreadable;  // told by the reading below
    // On failure `file_size` returns the largest unsigned value, which the cast turns into -1. The
    // file then counts as small, and `read_text` meets the error.
    doc.bytes = static_cast<std::int64_t>(fs::file_size(file, unreadable));
    doc.whole = doc.bytes <= knowledge::KB_INDEX_CAP;
    if (doc.whole) {
      doc.text = read_text(file, {.lossy = true});
      doc.tokens = est_tokens(doc.text);
      return doc;
    }
    // Loaded for the first large document and kept for the next ones; a card with small documents
    // only does without an index.
    if (!index_) index_ = load_index();
    for (kb_search::KbHit& hit :
         kb_search::find_sections(cfg_.root, query_, TOP_SECTIONS, {doc.ref}, &*index_)) {
      // The text has to be fetched before the hit is moved away below.
      std::string text = kb_search::section_text(cfg_.root, hit);
      doc.tokens += est_tokens(text);
      doc.sections.push_back({std::move(hit), std::move(text)});
    }
    return doc;
  }

 private:
  /// Where the index cannot be stored, cards are read all the same.
  kb_search::KbIndex load_index() const {
    try {
      // Only an `OsError` leads to the other way of building; other errors go on to the caller.
      return kb_search::current_index(cfg_.root, kb_search::terms(query_));
    } catch (const OsError&) {
      return kb_search::build_index(cfg_.root, false, false);
    }
  }

  const Config& cfg_;
  std::string query_;
  std::optional<kb_search::KbIndex> index_;
};

// 999 stays "999", 1000 becomes "1.0k" and 12345 becomes "12.3k".
std::string short_count(int tokens) {
  return tokens >= 1000 ? fixed(tokens / 1000.0, 1) + "k" : std::to_string(tokens);
}

void add_document(const Document& doc, std::vector<std::string>& lines) {
  const std::string head = "== DOC " + doc.ref + " (" + grouped(doc.bytes) + " B — ";
  lines.push_back("");
  if (doc.whole) {
    lines.push_back(head + "inline)");
    lines.push_back(doc.text);
    return;
  }
  lines.push_back(head + "top " + std::to_string(doc.sections.size()) + " sections; open by range)");
  for (const auto& [hit, text] : doc.sections) {
    // The line range lets a reader open just this part of the file.
    lines.push_back("— §" + hit.heading + " (L" + std::to_string(hit.line_start) + "–L" +
                    std::to_string(hit.line_end) + ", ~" + std::to_string(hit.tokens) + " tok)");
    lines.push_back(text);
  }
}

}  // namespace

std::vector<std::pair<std::string, fs::path>> linked_docs(std::string_view card_text, const Config& cfg) {
  // The order decides: a link that exists under several roots is taken from the first one, the hub
  // itself before its parent folder and the code repositories.
  std::vector<fs::path> roots = {cfg.root, cfg.root.parent_path()};
  for (const config::CodeRepo& repo : cfg.code_repos) {
    if (!repo.path.empty()) roots.emplace_back(repo.path);
  }

  std::vector<std::pair<std::string, fs::path>> docs;
  std::set<std::string> seen;
  for (const std::string& link : doc_links(card_text)) {
    if (!seen.insert(link).second) continue;
    for (const fs::path& root : roots) {
      const fs::path file = normalized(root / link);
      // A link that no root holds is left out without an error.
      if (!holds_document(root, file)) continue;
      docs.emplace_back(link, resolve(file));
      break;
    }
  }
  return docs;
}

CardContext card_context(const Config& cfg, const std::string& key, int budget) {
  const auto [card, section] = nodes::find_card(cfg, key);
  if (!card) {
    // Throws with the reason when a file of that name cannot be read; otherwise the plain error
    // below follows.
    nodes::explain_missing(cfg, key);
    throw LookupError(key + ": no such card", key);
  }

  CardContext context;
  context.key = card->key;
  context.section = section;
  context.task = card->task;
  context.status = card->status;
  context.budget = budget;
  // Ledger and total change only here, so they cannot drift apart.
  const auto count = [&](std::string kind, std::string ref, int tokens) {
    context.items.push_back({std::move(kind), std::move(ref), tokens});
    context.total_tokens += tokens;
  };

  context.card_text = read_text(card->path);
  count("card", relative_path(card->path, cfg.root), est_tokens(context.card_text));

  // The story and the dependencies are looked up together: that is most of the work.
  std::vector<std::string> keys = card->deps;
  // The parent goes last, even when it is empty: `found.back()` is then the story or nothing, and
  // the entries before it match `deps` one by one.
  keys.push_back(card->parent);
  std::vector<nodes::FoundCard> found = nodes::find_cards(cfg, keys);
  // Without the request an agent would build something else.
  if (!card->parent.empty() && !found.back().first) nodes::explain_missing(cfg, card->parent);
  context.story = story_request(found.back().first);
  if (context.story) count("story", context.story->key, est_tokens(context.story->request));

  for (std::size_t i = 0; i < card->deps.size(); ++i) {
    // A dependency without a card does not stop the reading; it is listed with the status "?" and
    // an empty task.
    const CardRecord dep = found[i].first.value_or(CardRecord());
    context.deps.push_back({upper(keys[i]), dep.status.empty() ? "?" : dep.status, dep.task});
  }
  if (!context.deps.empty()) {
    count("deps", std::to_string(context.deps.size()) + " dependsOn",
          est_tokens(join(dependency_lines(context.deps), "\n")));
  }

  DocumentReader reader(cfg, card->task);
  for (const auto& [link, file] : linked_docs(context.card_text, cfg)) {
    // The reference is used up before the next document is added, which may move the earlier ones
    // in memory.
    const Document& doc = context.docs.emplace_back(reader.read(file));
    count(doc.whole ? "doc" : "doc-sections", doc.ref, doc.tokens);
  }
  // A total equal to the budget still fits.
  context.over = context.total_tokens > budget;
  return context;
}

std::string format_card_context(const CardContext& context) {
  std::vector<std::string> lines = {"== CARD CONTEXT " + context.key + " — " + context.task + " [" +
                                        (context.status.empty() ? "?" : context.status) + "]",
                                    "", "== LEDGER"};
  for (const LedgerItem& item : context.items) {
    lines.push_back(pad_left(short_count(item.tokens), COUNT_WIDTH) + "  " +
                    pad_right(item.kind, KIND_WIDTH) + " " + item.ref);
  }
  lines.push_back(pad_left(short_count(context.total_tokens), COUNT_WIDTH) + "  total  (task budget " +
                  short_count(context.budget) + ")");
  if (context.over) {
    lines.push_back(
        "⚠ over the task budget — read the ranges, not the files; open a full doc only when a section is "
        "not enough");
  }
  if (context.story) {
    lines.push_back("");
    lines.push_back("== STORY " + context.story->key + " — " + context.story->task +
                    " (📝 Request, verbatim)");
    lines.push_back(context.story->request);
  }
  if (!context.deps.empty()) {
    lines.push_back("");
    lines.push_back("== DEPENDS ON");
    std::ranges::move(dependency_lines(context.deps), std::back_inserter(lines));
  }
  for (const Document& doc : context.docs) add_document(doc, lines);
  // The card stands first in the ledger, but its text comes last, behind the documents.
  lines.insert(lines.end(), {"", "== CARD", context.card_text});
  return join(lines, "\n");
}

}  // namespace tarnvel::card_reading
