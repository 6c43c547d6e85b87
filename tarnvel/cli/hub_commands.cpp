/*
 * Each handler turns the words and options of a Call into calls on the registry, scaffold and
 * sharing modules, prints what came of it and returns 0; refusals leave as exceptions that no
 * handler here swallows. Creating a hub runs from an answers file through checking to the making
 * of the hub, and then compares the answers with the result to print its warnings. Trashing and
 * restoring first turn a guid or a folder into a registry guid, change the registry, and read the
 * path back from it for their message. The table at the end ties the command words to the
 * handlers.
 */
#include <algorithm>
#include <iostream>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/hub_answers.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sharing.h"
#include "tarnvel/playbooks.h"
#include "tarnvel/scaffold.h"

namespace tarnvel::cli {

namespace {

// A suffix other than ".json" means YAML, so `new.yml` and a file without a suffix take the same
// way. Reading happens outside the try block, so an unreadable file keeps the error that read_text
// gives it.
Value read_answers(const fs::path& file) {
  const std::string text = read_text(file);
  try {
    return suffix(file.filename().string()) == ".json" ? json_parse_any(text) : yaml_load(text);
  } catch (const ParseError& error) {
    // The parsers see only text and cannot name the file, so its path is put in front here.
    throw ValueError(file.string() + ": " + error.message());
  }
}

/// The answers' sections that the new hub does not have.
std::vector<std::string> missing_sections(const scaffold::WizardAnswers& answers,
                                          const scaffold::NewHub& made) {
  // The configuration is loaded from the made hub, because a pack may have set the sections
  // instead of the answers. Names are compared exactly, and the result keeps the order of the
  // answers.
  const config::Config cfg = config::load_config(made.hub);
  std::vector<std::string> names;
  for (const config::Section& section : answers.sections) {
    if (std::ranges::find(cfg.sections, section.name, &config::Section::name) == cfg.sections.end()) {
      names.push_back(section.name);
    }
  }
  return names;
}

/// The folders of this machine's other hubs with the same id.
std::vector<std::string> namesakes(const scaffold::NewHub& made, const std::string& id) {
  std::vector<std::string> folders;
  // Only active hubs count, so one in the trash with the same id gives no warning. The new hub is
  // skipped by guid, or it could be named as its own namesake; a folder without a project id never
  // equals `id`.
  for (const auto& [guid, entry] : registry::list_hubs("active")) {
    const std::string& path = entry.get("path").text();
    if (guid != made.guid && hubs::project_id_of(path) == id) folders.push_back(path);
  }
  return folders;
}

/// What was written at the repository's root and is not shared with the hub by itself.
std::vector<std::string> names_beside(const std::vector<std::string>& own, const scaffold::NewHub& made,
                                      const fs::path& repository) {
  // The skills are looked at in every case. The files the hub was made of are added only when the
  // hub's folder is the repository's root and `own` does not start with ".", which stands for the
  // whole folder. `own` must not be empty, since its first element is read unchecked.
  std::vector<fs::path> files(made.skills.begin(), made.skills.end());
  if (own.front() != "." && repository == resolve(made.hub)) {
    for (const std::string& file : made.created) files.push_back(fs::path(made.hub) / file);
  }
  std::vector<std::string> names;
  for (const fs::path& file : files) {
    // Only the first part of the path counts: `.claude/skills/x` gives `.claude`, and `AGENTS.md`,
    // which has no slash, stays whole because substr then runs to the end. The check below lists a
    // folder once, however many files lie in it.
    const std::string path = shown_path(file, repository), name = path.substr(0, path.find('/'));
    if (!contains(names, name) && !contains(own, name)) names.push_back(name);
  }
  return names;
}

int create(const Call& call) {
  const fs::path file = resolve(call.word(0));
  const fs::path base_dir = resolve(call.value("--in").value_or("."));
  // This comes before the answers are read and the hub is made, so a refused folder is not even
  // created.
  require_visible_for_agents(base_dir);
  const Value given = read_answers(file);
  // Bad answers throw here, while nothing has been written yet.
  scaffold::WizardAnswers answers = hub_answers::check_answers(base_dir, given);
  std::vector<std::string> missing;
  // Relative paths count from the folder of the answers file, not from the working directory or
  // `--in`: `../code/api` in `answers/new.yml` means the `code/api` beside `answers`. An absolute
  // path replaces the parent folder when joined. A path that does not exist is only noted, and the
  // hub is made all the same.
  const auto as_seen_from_file = [&](std::string& path) {
    path = normalized(file.parent_path() / expand_home(path)).string();
    if (!tarnvel::exists(path)) missing.push_back(path);
  };
  // Both loops change the answers in place, so they must run before create_hub receives them.
  for (config::CodeRepo& repo : answers.repos) as_seen_from_file(repo.path);
  for (config::KnowledgeEntry& source : answers.knowledge) as_seen_from_file(source.path);

  const scaffold::NewHub made = scaffold::create_hub(base_dir, answers);
  std::cout << "✔ " << made.hub << "\n";
  if (!made.pack.empty()) std::cout << "pack " << made.pack << "\n";
  // This looks at the value as it was read, where a misspelled key is still present.
  if (const auto unknown = hub_answers::unknown_answers(given); !unknown.empty()) {
    std::cout << "⚠ nothing asks for these answers: " << join(unknown, ", ") << "\n";
  }
  if (const auto dropped = missing_sections(answers, made); !dropped.empty()) {
    std::cout << "⚠ the pack has sections of its own, so these were left out: " << join(dropped, ", ")
              << "\n";
  }
  for (const std::string& path : missing) std::cout << "⚠ there is no " << path << "\n";
  for (const std::string& path : namesakes(made, answers.id)) {
    std::cout << "⚠ " << path << " has the id " << answers.id << ", too: agents that ask for `--project "
              << answers.id << "` may find neither\n";
  }
  if (made.ingested > 0) std::cout << made.ingested << " knowledge source(s) taken in\n";
  if (!made.replaced.empty()) {
    std::cout << "⚠ files that were in the way are now in " << made.replaced << "\n";
  }
  const auto repository = playbooks::find_repo_root(made.hub);
  const std::vector<std::string> own = sharing::own_paths(config::load_config(made.hub));
  // The order of the cases matters: a failed `git init` is told by itself, and `repository` is
  // tested before it is dereferenced. A hub that is the root of its own repository and shares "."
  // matches no case and prints nothing.
  if (made.git_init.starts_with("failed")) {
    std::cout << "⚠ git: " << made.git_init << "\n";
  } else if (!repository || !repository::is_top(*repository)) {
    std::cout << "⚠ no git repository holds it: run `git init` there to keep and share its history\n";
  } else if (*repository != resolve(made.hub) || own.front() != ".") {
    std::cout << "it lies in the git repository " << path_text(*repository) << "\n";
    for (const std::string& note : sharing::never_shared(made.hub)) std::cout << "⚠ " << note << "\n";
    const std::vector<std::string> names = names_beside(own, made, *repository);
    if (!names.empty())
      std::cout << "written for agents at that repository's root, to be committed with the hub: "
                << join(names, ", ") << "\n";
  }
  if (!made.skills_error.empty()) std::cout << "⚠ agents' skills: " << made.skills_error << "\n";
  return 0;
}

// States are padded to seven characters, the length of "trashed", so that the ids line up. A
// folder that gives no project id is still listed, with "?" in its place.
int list(const Call&) {
  bool any = false;
  for (const std::string_view state : {"active", "trashed"}) {
    for (const auto& [guid, entry] : registry::list_hubs(state)) {
      const std::string& path = entry.get("path").text();
      const std::string id = hubs::project_id_of(path).value_or("");
      std::cout << guid << "  " << pad_right(state, 7) << "  " << (id.empty() ? "?" : id) << "  " << path
                << "\n";
      any = true;
    }
  }
  if (!any) std::cout << "no hubs are registered on this machine yet\n";
  return 0;
}

/// The guid that a person means by a guid or a folder.
std::string listed_hub(const std::string& guid_or_folder) {
  // A known guid wins over a folder. A word that matches neither is returned unchanged, so the
  // registry call that follows is given what the person typed.
  if (!registry::entry_of(guid_or_folder).empty()) return guid_or_folder;
  const std::string guid = registry::guid_of(guid_or_folder);
  return guid.empty() ? guid_or_folder : guid;
}

std::string path_of(const std::string& guid) { return registry::entry_of(guid).get("path").text(); }

int trash(const Call& call) {
  const std::string named = call.words().empty() ? call.hub().string() : call.word(0);
  // For a hub that is not listed, `guid` still holds the typed word and its entry is empty. Only a
  // folder with a configuration file is then registered, so a mistyped guid adds nothing to the
  // list.
  std::string guid = listed_hub(named);
  // The trash is a mark in the list, so a hub that is not listed yet is listed first.
  if (registry::entry_of(guid).empty() && is_file(fs::path(named) / config::CONFIG_FILENAME)) {
    guid = registry::register_hub(named);
  }
  registry::trash_hub(guid);
  std::cout << "✔ " << path_of(guid) << " is in the trash — nothing is deleted before a sweep\n";
  return 0;
}

int restore(const Call& call) {
  const std::string guid = listed_hub(call.word(0));
  registry::restore_hub(guid);
  std::cout << "✔ " << path_of(guid) << " is active\n";
  return 0;
}

int retention(const Call& call) {
  // "off" clears the policy, a number sets it, and an empty word changes nothing and goes on to
  // the report.
  if (const std::string& days = call.word(0); days == "off") {
    registry::set_retention(std::nullopt);
  } else if (!days.empty()) {
    const auto number = parse_finite(days);
    if (!number) throw UsageError("retention days must be a number from 0 to 36500");
    registry::set_retention(*number);
  }
  // The value is read back from the registry, so the report shows what is in force after a change
  // as well.
  if (const auto days = registry::get_retention()) {
    std::cout << "a sweep deletes hubs that have been in the trash for " << short_number(*days) << " days\n";
  } else {
    std::cout << "no retention policy: hubs stay in the trash for ever\n";
  }
  return 0;
}

constexpr Command COMMANDS[] = {
    {"hub create", "FILE [--in DIR]",
     "make a hub from a file with answers (YAML or JSON): at least `id` and `name`", create},
    {"hub list", "", "list the hubs of this machine", list},
    {"hub trash", "[GUID|DIR]", "put a hub into the trash; its files stay", trash},
    {"hub restore", "GUID|DIR", "take a hub out of the trash", restore},
    {"hub retention", "[DAYS|off]", "show or set how long the trash keeps hubs", retention},
};

}  // namespace

Commands hub_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
