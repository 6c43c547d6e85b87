/*
 * Holds the table of tools and derives everything else from it: the listing for clients, the names
 * of required arguments and the words of a command. The command templates decide what is required
 * and where a value goes, while the properties only describe the arguments to the client. Both
 * must therefore use the same names.
 */
#include "tarnvel/core/mcp_stdio/tools.h"

#include <algorithm>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"

namespace tarnvel::mcp_stdio {

// The order here is the order in which clients see the tools. The header's declaration repeats the
// count, so the two change together. Placeholders are recognised by the first sign of a word, so
// each needs blanks around it.
constexpr std::array<Tool, 10> TOOLS = {{
    {"resume",
     "The session-start context — the whole hub's briefing, or ONE section's state with its next card "
     "(dovrask resume).",
     "resume [section]",
     {{{"section", "section name or alias; omit for the whole-project briefing"}}}},
    {"summary",
     "The plain-text state of the work, one section or the global overview (dovrask summary).",
     "summary [section]",
     {{{"section", "section name or alias; omit for the global overview"}}}},
    {"card_context",
     "The implement reading set of ONE card — the card, its Story's request, its dependencies and the docs "
     "it links, with a token ledger (dovrask card context).",
     "card context {key}",
     {{{"key", "the card's key"}}}},
    {"card_start",
     "START implementing a card: assign it to your Dovrask handle, flip it In Progress, commit and push at "
     "once (dovrask card start).",
     "card start {key}",
     {{{"key", "the technical card's key"}}}},
    {"card_classify",
     "Stamp the change kind and the user-facing flag on a technical card at the To Test flip (dovrask card "
     "classify).",
     "card classify {key} --kind {kind} --user-facing {user_facing}",
     {{{"key", "the technical card's key"},
       {"kind", "feature · fix · chore · analysis · docs (the hub's vocabulary)"},
       {"user_facing", "does a user of the product see this change?", "yes no"}}}},
    {"build", "Regenerate the dashboards after a card edit (dovrask build).", "build"},
    {"knowledge_find",
     "Rank the knowledge-base sections against a query and read the printed range, never a whole doc "
     "(dovrask knowledge --find).",
     "knowledge --find {query}",
     {{{"query", "what you need, in plain words"}}}},
    {"knowledge_budget",
     "The 40 KB law: every governed markdown with bytes, lines and a verdict — a breach is curated in the "
     "session that finds it (dovrask knowledge --budget).",
     "knowledge --budget"},
    {"playbook",
     "Print the CURRENT procedure of a role (progress · checkpoint · implement-ai-card …) — run it and "
     "follow it, never a copy from memory (dovrask playbook).",
     "playbook {role}",
     {{{"role", "the role, e.g. progress · implement-ai-card"}}}},
    {"whoami",
     "The ONE identity door: the Dovrask handle this hub's changes are attributed to (dovrask whoami).",
     "whoami"},
}};

constexpr std::string_view INSTRUCTIONS =
    "Dovrask's doors over MCP: read state (resume, summary, card_context, knowledge_find), start and finish "
    "work (card_start, card_classify, build) and follow the served procedures (playbook). This surface "
    "deliberately offers NO door that writes card text, sets a status or deletes a card: an implementation "
    "ends at To Test, the manager accepts Done from the board, and a 📝 Request section is never edited.";

namespace {

Map schema(const Property& property) {
  Map row = {{"type", "string"}};
  // "yes no" becomes the enum ["yes", "no"]. Without choices the key is left out altogether, as an
  // empty enum would allow no value.
  if (!property.choices.empty()) {
    List choices;
    for (const std::string_view choice : split_space(property.choices)) choices.emplace_back(choice);
    row.set("enum", std::move(choices));
  }
  row.set("description", property.description);
  return row;
}

// Takes off the first and last sign, so `{key}` and `[key]` both give `key`. The word must have at
// least two signs.
std::string_view inside(std::string_view placeholder) {
  return placeholder.substr(1, placeholder.size() - 2);
}

}  // namespace

// The name must match exactly. The result points into the table, so it stays valid and nobody has
// to free it.
const Tool* find_tool(std::string_view name) {
  const auto* found = std::ranges::find(TOOLS, name, &Tool::name);
  return found == TOOLS.end() ? nullptr : found;
}

// In the order of the command, not of the properties: `card classify {key} --kind {kind}
// --user-facing {user_facing}` gives key, kind, user_facing.
std::vector<std::string> required(const Tool& tool) {
  std::vector<std::string> names;
  for (const std::string_view word : split_space(tool.command)) {
    if (word.starts_with('{')) names.emplace_back(inside(word));
  }
  return names;
}

std::vector<std::string> argv_of(const Tool& tool, const Map& arguments) {
  std::vector<std::string> words;
  // The template is split before any value is put in, so blanks within a value cannot make further
  // words. With the query "how we ship", `knowledge --find {query}` gives three words, the last
  // being the whole query.
  for (const std::string_view word : split_space(tool.command)) {
    if (word.starts_with('{')) {
      const std::string name(inside(word));
      const Value* value = arguments.find(name);
      // Only an absent argument is refused here. One of nothing but blanks is trimmed and passes
      // as an empty word, so callers who don't want that must check before.
      if (!value) throw LookupError("the argument " + name + " is missing", name);
      words.emplace_back(trim(text_form(*value)));
    } else if (word.starts_with('[')) {
      // An optional argument without text leaves no word behind: `summary [section]` with a
      // section of blanks is just `summary`, not `summary` and an empty word.
      const std::string value = trimmed_text(arguments.get(inside(word)));
      if (!value.empty()) words.push_back(value);
    } else {
      words.emplace_back(word);
    }
  }
  return words;
}

List tool_rows() {
  List rows;
  for (const Tool& tool : TOOLS) {
    Map properties;
    for (const Property& property : tool.properties) {
      // Each tool has room for three properties, and the unused places have an empty name. Without
      // this check they would be listed as an argument called "".
      if (!property.name.empty()) properties.set(property.name, schema(property));
    }
    rows.push_back(Map{
        {"name", tool.name},
        {"description", tool.description},
        {"inputSchema",
         Map{{"type", "object"}, {"properties", std::move(properties)}, {"required", required(tool)}}},
    });
  }
  return rows;
}

}  // namespace tarnvel::mcp_stdio
