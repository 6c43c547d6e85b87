/*
 * Reads and writes the rule texts under `rules` in the hub's configuration, and turns them into a
 * section of a procedure or a model for display. Both readers walk the same table of blocks, so
 * its order is the order of the output. Writing checks the input, cleans it, picks a YAML form for
 * it and merges it as a single entry. Nothing is cached between calls.
 */
#include "tarnvel/core/rules.h"

#include <algorithm>
#include <array>
#include <map>
#include <vector>

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/config.h"

namespace tarnvel::rules {

namespace {

struct Block {
  std::string_view id, title;
};
// The ids are the keys under `rules` in the file. A key that is not listed here is passed over
// when reading and refused when writing.
constexpr std::array<Block, 3> BLOCKS = {{
    {"general", "How agents work here"},
    {"code", "Code and review"},
    {"texts", "Cards, release notes and guides"},
}};
/// The account's rules are written in the cloud; nothing brings them to this machine.
constexpr std::string_view ACCOUNT = "account", PROJECT = "project";

constexpr std::string_view NO_CODE_QUOTES =
    "- Never quote code outside this machine: no code blocks, no diffs, no copied lines in questions, status "
    "lines, summaries or answers. Name the file and the function instead.";

/// Written by hand, a text may end with blank lines or hold nothing else.
std::string project_text(const std::map<std::string, std::string>& texts, std::string_view block) {
  const auto found = texts.find(std::string(block));
  return found == texts.end() ? "" : std::string(trim_blank_lines(found->second));
}

/// LF line ends, no other controls but tabs, nothing blank at line ends and around.
std::string cleaned(std::string_view text) {
  std::string plain;
  for (std::size_t pos = 0; pos < text.size();) {
    char32_t c = next_char(text, pos);
    // The CR of a CR LF pair is dropped and its LF kept, so the pair gives one line end and not
    // two.
    if (c == '\r' && pos < text.size() && text[pos] == '\n') continue;
    // This must come before the filter for controls: a lone CR and U+0085 are controls themselves
    // and would vanish, running two lines together.
    if (c == '\r' || c == 0x85 || c == 0x2028 || c == 0x2029) c = '\n';
    if (!is_control(c) || c == '\t' || c == '\n') append_char(plain, c);
  }
  std::vector<std::string> lines;
  for (const std::string_view line : lines_lf(plain)) lines.emplace_back(trim_right(line));
  return std::string(trim_blank_lines(join(lines, "\n")));
}

/// As people would write it by hand, where YAML gives exactly the same text back.
std::string yaml_text(const std::string& text) {
  // The 2 fixes the indentation, so a first line that starts with blanks keeps them, and the dash
  // adds no line end after the text. The trial goes through `set_entry`, so the text is read back
  // as it would stand in the file; if it differs, `yaml_item` chooses the form.
  const std::string literal_text = "|2-\n" + text;
  const Value read = yaml_load(config::set_entry("", "rules", "text", literal_text));
  return read.get("rules").get("text").text() == text ? literal_text : config::yaml_item(text);
}

}  // namespace

RulesError::RulesError(std::string_view text, std::string_view field)
    : StatusError(400, refusal_payload(text, {{"field", field}})) {}

std::string rules_block(const fs::path& hub, std::optional<bool> no_code_quotes) {
  std::vector<std::string> parts;
  if (no_code_quotes.value_or(env_flag("TARNVEL_NO_CODE_QUOTES"))) parts.emplace_back(NO_CODE_QUOTES);
  if (is_file(hub / config::CONFIG_FILENAME)) {
    const auto texts = config::load_config(hub).rules;
    for (const Block& block : BLOCKS) {
      const std::string text = project_text(texts, block.id);
      if (!text.empty()) parts.push_back("### " + std::string(block.title) + "\n\n" + text);
    }
  }
  return parts.empty() ? "" : "\n## Agent rules\n\n" + join(parts, "\n\n") + "\n";
}

Value rules_model(const fs::path& hub, bool can_edit, bool account_writable) {
  const auto texts = config::load_config(hub).rules;
  List account, project;
  for (const Block& block : BLOCKS) {
    account.push_back(Map{{"id", block.id}, {"title", block.title}, {"text", ""}});
    project.push_back(Map{{"id", block.id}, {"title", block.title}, {"text", project_text(texts, block.id)}});
  }
  return Map{{"ok", true},
             {"can_edit", can_edit},
             {"levels", List{Map{{"id", ACCOUNT}, {"writable", account_writable}, {"blocks", account}},
                             Map{{"id", PROJECT}, {"writable", can_edit}, {"blocks", project}}}}};
}

Value set_block(const fs::path& hub, std::string_view level, std::string_view block, const Value& text,
                std::string_view /*actor*/) {
  // The level must match exactly, while blanks around the block's id are forgiven.
  if (level != PROJECT) throw RulesError("unknown rule level " + literal(level), "level");
  block = trim(block);
  if (std::ranges::find(BLOCKS, block, &Block::id) == BLOCKS.end()) {
    throw RulesError("unknown rule block " + literal(block), "block");
  }
  if (!text.is_text() && !text.is_null()) {
    throw RulesError("a rule text must be text, got " + literal(text), "text");
  }

  // Without a value `set_entry` takes the entry out, which is how null and blank texts clear a
  // block.
  std::optional<std::string> item;
  if (const std::string rule = cleaned(text.text()); !rule.empty()) item = yaml_text(rule);
  // A file that cannot be edited in place, such as one with `rules: {code: x}` on one line, is
  // reported like a refused text. Other errors pass unchanged.
  try {
    const bool changed = config::edit_config(
        hub, [&](const std::string& file) { return config::set_entry(file, "rules", block, item); });
    return Map{{"ok", true}, {"changed", changed}, {"level", level}, {"block", block}};
  } catch (const config::ConfigError& error) {
    throw RulesError(error.message(), "text");
  }
}

}  // namespace tarnvel::rules
