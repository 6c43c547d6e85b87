/*
 * Release notes and user guides are drafted, staged and compared here, each by a handler that
 * loads the hub's configuration, calls the release or guide module and prints the file to work on.
 * A note's draft makes the release if there is none yet, whereas the guide's draft loads an
 * existing one. Contradictory options are refused before anything is written.
 */
#include <iostream>
#include <mutex>

#include "tarnvel/cli/families.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/release.h"
#include "tarnvel/core/shipped.h"

namespace tarnvel::cli {

namespace {

using release::Release;

// These are the options that scope_of reads. An option added there belongs here too, or it would
// be ignored without a word for an existing release.
constexpr std::string_view SCOPE_OPTIONS[] = {"--since", "--until", "--lane", "--title", "--deploy"};

release::Scope scope_of(const Call& call, const std::string& actor) {
  const std::string lane = call.value("--lane").value_or("all");
  if (lane != "all" && lane != "done" && lane != "totest") {
    throw UsageError("--lane is all, done or totest, got " + lane);
  }
  const std::optional<Date> since = call.date("--since"), until = call.date("--until");
  // Equal dates pass, which makes a scope of a single day; either end may also stay open.
  if (since && until && *until < *since) throw UsageError("--until lies before --since");
  return {.since = since,
          .until = until,
          .lanes = shipped::lanes_of(lane),
          .title = call.value("--title").value_or(""),
          .deploy_date = call.date("--deploy"),
          .actor = actor};
}

int draft_note(const Call& call) {
  const auto cfg = config::load_config(call.hub_to_change());
  const std::string tag = release::valid_tag(call.word(0)), actor = identity::actor(cfg.root);
  // The scope is built even when the release exists and will not use it, so a wrong lane or date
  // is refused in both cases.
  const release::Scope scope = scope_of(call, actor);

  // Held from the look at the file until the return. Otherwise two drafts of the same tag could
  // both find no release and both make one.
  const std::lock_guard lock(config::config_lock(cfg.root));
  const bool is_new = !is_file(release::release_path(cfg, tag));
  Release release = is_new ? release::new_release(cfg, tag, scope) : Release::load(cfg, tag);
  const fs::path file = release::draft(cfg, release, actor, call.has("--reset"));
  // A new release is saved only after its draft was made, so a draft that throws does not leave a
  // saved release behind from here.
  if (is_new) release.save(cfg);

  std::cout << "✔ " << release::note_key(tag) << " drafted from " << release.included_keys().size()
            << " card(s): " << path_text(file) << "\n";
  // An existing release keeps its stored scope, so each scope option given in vain is named, on
  // standard error and apart from the result.
  for (const std::string_view option : SCOPE_OPTIONS) {
    if (!is_new && call.has(option)) {
      std::cerr << option << " was not used: release " << tag << " has its scope — change it on the board\n";
    }
  }
  return 0;
}

int draft_guide(const Call& call) {
  const auto cfg = config::load_config(call.hub_to_change());
  const Release release = Release::load(cfg, call.word(0));
  const fs::path file = guide::draft(cfg, release, identity::actor(cfg.root), call.has("--reset"));
  std::cout << "✔ " << guide::guide_key(release.tag) << " drafted: " << path_text(file) << "\n";
  return 0;
}

int stage_chapter(const Call& call) {
  const auto fresh = call.value("--new"), title = call.value("--title");
  // The two sides are equal when both a SLUG and `--new` are given or when neither is, and both
  // cases are refused. With `--new intro` and no SLUG they are true and false, and the command
  // goes on.
  if (fresh.has_value() == !call.word(1).empty()) throw UsageError("name one chapter: SLUG, or --new SLUG");
  if (fresh && !title) throw UsageError("--new needs --title");
  if (!fresh && (title || call.has("--screen"))) throw UsageError("--title and --screen go with --new");

  // The chapter stays empty for a copy of the live one; a value tells guide::stage to start a new
  // one. The title can be dereferenced because the check above demands it with `--new`.
  std::optional<guide::NewChapter> chapter;
  if (fresh) chapter = {*title, call.value("--screen").value_or("")};
  const auto cfg = config::load_config(call.hub_to_change());
  // Exactly one of the two slugs is set by now, so value_or picks the one that was given.
  const fs::path file = guide::stage(cfg, call.word(0), fresh.value_or(call.word(1)), chapter);
  std::cout << "✔ write the chapter in " << path_text(file) << "\n";
  return 0;
}

int compare_guide(const Call& call) {
  // The text is printed as guide::diff returns it, with no newline added, and differences do not
  // change the status.
  std::cout << guide::diff(config::load_config(call.hub_to_change()), call.word(0));
  return 0;
}

constexpr Command COMMANDS[] = {
    {"release draft",
     "TAG [--since YYYY-MM-DD] [--until YYYY-MM-DD] [--lane all|done|totest] [--title T] [--deploy "
     "YYYY-MM-DD] [--reset]",
     "gather the cards of a release and make the draft of its note", draft_note},
    {"guide draft", "TAG [--reset]", "make the draft of the user guide for a release", draft_guide},
    {"guide stage", "TAG [SLUG] [--new SLUG] [--title T] [--screen S]",
     "get a chapter of the guide to write: a copy of the live one, or a new one", stage_chapter},
    {"guide diff", "TAG", "compare the staged chapters with the live guide and list their images",
     compare_guide},
};

}  // namespace

Commands release_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
