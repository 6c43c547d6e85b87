/*
 * Runs a build of the knowledge base and gathers the house rules of the code repositories. A build
 * first settles its mode and stores the excluded rules, then either hands over to the agent or,
 * without one, writes a summary page from the configuration, the page titles and the list of
 * sources. That page is replaced only while it still begins with the engine's marker. The house
 * rules are read from the repositories each time, while the state holds just the ids of the
 * excluded ones.
 */
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/knowledge/shared.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sources.h"

namespace tarnvel::knowledge {
namespace {

// The slash at the end matters: page_lines cuts off this length to get links that work from within
// docs, so docs/api/auth.md becomes api/auth.md.
constexpr std::string_view DOCS = "docs/";
constexpr std::string_view SUMMARY = "docs/summary.md";
/// Begins every file that the engine writes, and that it may therefore replace.
constexpr std::string_view GENERATED = "<!-- tarnvel:generated";

// Must go on beginning with GENERATED, or the next build would take the page for a person's own
// and leave it alone.
constexpr std::string_view SUMMARY_TEXT = R"(<!-- tarnvel:generated project={id} kb-summary v1 -->
# {name}

What the hub knows without having read its documents. Build Knowledge with an agent writes the rest.

## Project

{project}
## Code repositories

{repositories}
## Sections

{sections}
## Pages

{pages}
## Sources

{sources}
)";

// Their order here is the order of the rules within a repository.
constexpr std::string_view RULE_FILES[] = {"AGENTS.md", "CLAUDE.md", "CONTRIBUTING.md",
                                           ".github/copilot-instructions.md", ".cursorrules"};

// Bytes that are not valid text do not stop the reading, and a file that cannot be read counts as
// empty.
std::string read_or_empty(const fs::path& file) {
  try {
    return read_text(file, {.lossy = true});
  } catch (const OsError&) {
    return "";
  }
}

/// The page's title: its first heading, else its name.
std::string title_of(const fs::path& page) {
  const std::string text = read_or_empty(page);
  for (const std::string_view line : lines_lf(text)) {
    // The heading may stand below other text, but only the first level counts: "## Setup" does not
    // begin with "# ".
    if (line.starts_with("# ")) return std::string(trim(line.substr(2)));
  }
  return page.stem().string();
}

std::string fact(std::string_view name, const std::string& value) {
  return value.empty() ? "" : "- " + std::string(name) + ": " + one_line(value) + "\n";
}

std::string page_lines(const config::Config& cfg) {
  std::vector<KnowledgeFile> files = list_files(cfg);
  // The summary would otherwise list itself.
  std::erase_if(files, [](const auto& file) { return file.file_class != "bible" || file.path == SUMMARY; });
  std::vector<std::string> lines(files.size());
  // Each task writes only the slot of its own index, so no lock is needed and the order of
  // list_files is kept.
  parallel_for(files.size(), [&](std::size_t i) {
    lines[i] = "- [" + title_of(cfg.root / files[i].path) + "](" + files[i].path.substr(DOCS.size()) + ")\n";
  });
  return join(lines, "");
}

std::string source_lines(const config::Config& cfg) {
  std::string lines;
  for (const sources::SourceFile& source : sources::list_sources(cfg)) {
    if (!source.exists) continue;
    lines += "- `" + source.rel + "`" + (source.note.empty() ? "" : " — " + one_line(source.note)) + "\n";
  }
  return lines;
}

std::string summary_text(const config::Config& cfg) {
  std::string repositories, section_lines;
  for (const config::CodeRepo& repo : cfg.code_repos) {
    const std::string path = repo.path.empty() ? "" : ": `" + relative_path(repo.path, cfg.root) + "`";
    repositories += "- " + repo.id + path + "\n";
  }
  for (const config::Section& section : cfg.sections) {
    section_lines += fact(section.name, section.title.empty() ? section.name : section.title);
  }
  // Keeps a heading from standing over nothing.
  const auto or_none = [](std::string lines) { return lines.empty() ? "None yet.\n" : lines; };
  return fill(SUMMARY_TEXT,
              {{"id", cfg.project_id},
               {"name", cfg.project_name},
               {"project", or_none(fact("Id", cfg.project_id) + fact("Code", cfg.project_code) +
                                   fact("Profile", cfg.profile) + fact("Language", cfg.language))},
               {"repositories", or_none(repositories)},
               {"sections", or_none(section_lines)},
               {"pages", or_none(page_lines(cfg))},
               {"sources", or_none(source_lines(cfg))}});
}

// The order of the tests decides. Named sources win over everything, even as an empty list;
// without a plan page the build is a "create", even if "full" was asked for.
std::string mode_of(const fs::path& hub, const BuildArgs& args) {
  if (args.source_rels) return "ingest";
  if (!is_file(hub / EXECUTION_PLAN)) return "create";
  return args.mode == "full" || truthy(load_state(hub).get("full_reindex")) ? "full" : "incremental";
}

}  // namespace

std::vector<HouseRule> house_rules(const config::Config& cfg) {
  const Value state = load_state(cfg.root);
  const List& excluded = state.get("conventions_exclude").list();
  std::vector<HouseRule> rules;
  for (const config::CodeRepo& repo : cfg.code_repos) {
    if (repo.path.empty()) continue;
    for (const std::string_view name : RULE_FILES) {
      const fs::path file = fs::path(repo.path) / name;
      // The marker counts anywhere in the file, not only at its start: a rule file with text of
      // the engine in it is no house rule.
      if (!is_file(file) || read_or_empty(file).find(GENERATED) != std::string::npos) continue;
      const std::string id = repo.id + "/" + std::string(name);
      // Excluded rules are returned too, with used = false, so a caller that wants only the valid
      // ones must filter.
      const bool used = !contains(excluded, Value(id));
      rules.push_back({repo.id, id, relative_path(file, cfg.root), used});
    }
  }
  return rules;
}

std::string house_rules_block(const fs::path& hub) {
  std::string lines, last_repo;
  for (const HouseRule& rule : house_rules(config::load_config(hub))) {
    if (!rule.used) continue;
    // Relies on house_rules returning the rules of one repository together. Two rules of app and
    // one of lib give one line for app, its paths parted by a dot, and one for lib.
    const bool more = !lines.empty() && rule.repo == last_repo;
    if (!more && !lines.empty()) lines += "\n";
    lines += (more ? " · " : "- " + rule.repo + ": ") + "`" + rule.path + "`";
    last_repo = rule.repo;
  }
  if (lines.empty()) return "";
  return "\n## House rules of the code repositories\n\n"
         "Read them before you change code there; where they are stricter than these steps, they win:\n" +
         lines + "\n";
}

Value build_knowledge(const fs::path& hub, const BuildArgs& args) {
  const config::Config cfg = config::load_config(hub);
  const std::string mode = mode_of(hub, args);
  // Stored before the build starts, because house_rules reads the exclusions back from the state
  // and this build must already follow them.
  if (args.conventions_exclude) {
    change_state(
        hub, [&](Value& state) { return state["conventions_exclude"] = Value(*args.conventions_exclude); });
  }
  // With an agent the summary page is not touched here.
  if (args.call) return Map{{"mode", mode}, {"analyzed", build_with_agent(cfg, mode, args)}};

  const fs::path summary = hub / SUMMARY;
  // A link that leads nowhere is something too: written to, it would make a file wherever it points.
  const bool missing = !tarnvel::exists(summary) && !is_link(summary);
  // An existing page that cannot be read comes back empty, lacks the marker and is therefore kept.
  if (repository::may_change(hub, summary) && (missing || read_or_empty(summary).starts_with(GENERATED))) {
    write_if_changed(summary, summary_text(cfg));
  }
  // Nobody has read the inputs in such a build, so none is settled and they go on waiting.
  return Map{{"mode", mode}, {"analyzed", 0}};
}

}  // namespace tarnvel::knowledge
