/*
 * Takes the chapters of the user guide from a draft to the published pages. `stage` puts a chapter
 * into a folder below the files of the guide's card, `diff` compares the staged chapters with the
 * live ones and writes the result into the card, and `publish_rows` copies them over, rebuilds the
 * index and marks the cards. All of them work on a `Guide`, which finds the card and the folders;
 * those three hold the hub's lock while they use it. Image paths are rewritten on the way: a
 * staged chapter says "../name", a live one "img/name".
 */
#include <algorithm>
#include <map>
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/release/shared.h"
#include "tarnvel/core/sections.h"
#include "tarnvel/core/upload_name.h"

namespace tarnvel::guide {

using namespace release;

namespace {

constexpr std::string_view IMAGES_DIR = "img";
// `diff` looks these up in the card; a section under another heading is passed over without an
// error.
constexpr std::string_view CHAPTERS_HEADING = "📚 Chapters", IMAGES_HEADING = "🖼 Images";
/// Who flagged an image that was copied from the live guide.
constexpr std::string_view ALREADY_PUBLIC = "the published guide";

// Marks an index that may be written over. `INDEX_TEXT` must begin with it, or the next
// publication would take its own page for a person's.
constexpr std::string_view GENERATED = "<!-- tarnvel:generated";
constexpr std::string_view INDEX_TEXT = R"(<!-- tarnvel:generated project={id} guide-index v1 -->
# {name} — user guide

{chapters})";

// Allows up to 64 characters, the first one a letter or digit: "export-2" passes, "-export" and
// "Export" do not. "index" is reserved because `write_index` owns that page.
void check_slug(std::string_view slug) {
  static const Pattern SLUG(R"(\A[a-z0-9][a-z0-9-]{0,63}\z)");
  if (SLUG.contains(slug) && slug != "index" && files::_safe_upload_name(slug)) return;
  throw ReleaseError("bad chapter name " + literal(slug) +
                     " — use lower-case letters, digits and hyphens, and not 'index'");
}

std::string live_path(const std::string& image) { return std::string(IMAGES_DIR) + "/" + image; }

// The chapters lie one level below the card's files, which is why "../name" in a staged chapter
// means a file of the card.
fs::path staging_folder(const Config& cfg, const std::string& key) {
  return own_folder(cfg, own_folder(cfg, files_folder(cfg, key)) / "chapters");
}

/// The guide of one release: its card, and where its chapters and the live ones lie.
struct Guide {
  // A reference, so the configuration must outlive the guide.
  const Config& cfg;
  CardRecord card;
  fs::path staged, live, live_images;

  // Throws when the release has no guide draft. The card has to be found first, since its key
  // leads to the staging folder.
  Guide(const Config& config, std::string_view given) : cfg(config) {
    const std::string tag = valid_tag(given);
    std::optional<CardRecord> found = guide_card(cfg, tag);
    if (!found) throw ReleaseError("no guide draft for " + tag + " — run `tarnvel guide draft " + tag + "`");
    card = std::move(*found);
    staged = staging_folder(cfg, card.key);
    live = own_folder(cfg, cfg.root / GUIDE_DIR);
    live_images = own_folder(cfg, live / IMAGES_DIR);
  }

  /// A staged chapter as readers would get it, but for the paths of its images.
  std::string staged_text(const std::string& slug) const {
    return without_comments(read_text(staged / (slug + ".md"), {.lossy = true}));
  }

  // Nothing when there is no such page, which callers tell apart from an empty one.
  std::optional<std::string> live_text(const std::string& slug) const {
    const fs::path file = live / (slug + ".md");
    return is_own_file(file) ? std::optional(read_text(file, {.lossy = true})) : std::nullopt;
  }

  /// The card's file that a staged chapter means by `path`; nothing when there is none.
  std::optional<fs::path> image(const std::string& path) const {
    const std::string name = card_file_name(cfg, card.key, staged, path);
    const fs::path file = staged.parent_path() / name;
    return !name.empty() && is_own_file(file) ? std::optional(file) : std::nullopt;
  }

  /// A staged chapter as its publication would write it.
  std::string future_text(const std::string& slug) const {
    // Nothing is copied here: `name_in` yields the name for the image among the live ones. A path
    // without a file of the card stays as it is.
    return relink_images(staged_text(slug), [&](const std::string& path) {
      const auto file = image(path);
      return file ? live_path(name_in(live_images, *file)) : path;
    });
  }
};

/// A live chapter for the staging folder; its images are copied to the card.
std::string with_own_images(const Guide& guide, const std::string& text) {
  // Takes images that lie directly in the live image folder: "img/menu.png" is copied and becomes
  // "../menu.png", or whatever name the copy got. Any other path is left alone.
  return relink_images(text, [&](const std::string& path) {
    const fs::path image = normalized(guide.live / path);
    if (image.parent_path() != guide.live_images || !is_own_file(image)) return path;
    const std::string name = copy_into(guide.staged.parent_path(), image).filename().string();
    // The image is public already, so it gets its flag here; without one, `image_table` would
    // report it as not publishable.
    flag_clean(guide.cfg, guide.card.key, name, {std::string(ALREADY_PUBLIC), date_text(guide.cfg.today())});
    return "../" + name;
  });
}

/// The "## " headings of `text` that `other` does not have.
std::vector<std::string> headings_only_in(const std::string& text, const std::string& other) {
  // Compares headings and not their text, so a section that moved is no difference, while a
  // renamed one is missing on one side and added on the other.
  const std::vector<sections::CardSection> others = sections::split_sections(other);
  std::vector<std::string> headings;
  for (const sections::CardSection& section : sections::split_sections(text)) {
    if (std::ranges::find(others, section.heading, &sections::CardSection::heading) == others.end()) {
      headings.push_back(section.heading);
    }
  }
  return headings;
}

std::string chapter_table(const Guide& guide) {
  std::string table = "| Chapter | State | Headings added |\n|---|---|---|\n", warnings;
  for (const std::string& slug : chapters_in(guide.staged)) {
    // The comparison needs the text with live image paths. With the staged "../menu.png" against
    // the live "img/menu.png", a chapter with images would look changed even when nobody had
    // touched it.
    const std::string text = guide.future_text(slug);
    const std::optional<std::string> live = guide.live_text(slug);
    const char* state = !live ? "new" : *live == text ? "unchanged" : "changed";
    table += table_row({slug, state, join(headings_only_in(text, live.value_or("")), " · ")}) + "\n";
    // For a new chapter the live text is empty, so there is nothing to warn about. Warnings are
    // gathered apart because a line between the rows would end the table.
    for (const std::string& heading : headings_only_in(live.value_or(""), text)) {
      warnings += "\n⚠ " + slug + ": the heading " + literal(inline_text(heading)) +
                  " is gone — people have linked to it; put it back\n";
    }
  }
  return table + warnings;
}

/// Also lists the card's images that no chapter shows yet, so that the writer knows which may be used.
std::string image_table(const Guide& guide) {
  std::map<std::string, std::vector<std::string>> shown_in;  // by file name; by path when there is no file
  for (const std::string& slug : chapters_in(guide.staged)) {
    // Used to visit the image paths; the callback returns them unchanged and the resulting text is
    // dropped.
    relink_images(guide.staged_text(slug), [&](const std::string& path) {
      const auto image = guide.image(path);
      // Different spellings of a path to one file fall together under "../" and its name, the form
      // in which the loop over the card's files looks them up.
      std::vector<std::string>& slugs = shown_in[image ? "../" + image->filename().string() : path];
      if (!contains(slugs, slug)) slugs.push_back(slug);
      return path;
    });
  }
  std::string table = "| Image | Chapter | Publishable |\n|---|---|---|\n";
  for (const Value& file : card_files(guide.cfg, guide.card.key)) {
    if (!file.get("image").boolean()) continue;
    const std::string path = "../" + file.get("name").text();
    const char* verdict = file.get("clean").is_null() ? "no — not flagged clean" : "yes";
    table += table_row({path, join(shown_in[path], ", "), verdict}) + "\n";
    // What is still in the map after this loop is shown by a chapter but is no image of the card,
    // and gets the rows below.
    shown_in.erase(path);
  }
  for (const auto& [path, slugs] : shown_in) {
    table += table_row({path, join(slugs, ", "), "no — not an image of this card"}) + "\n";
  }
  return table;
}

/// Replaces those of the sections that the card still has.
void fill_sections(const Guide& guide, const Fields& texts) {
  // Read afresh, so that `base_sha` belongs to the section as it stands now.
  const std::vector<sections::CardSection> current = sections::split_sections(body_of(guide.card.path));
  List edits;
  for (const auto& [heading, text] : texts) {
    if (const sections::CardSection* section = sections::find_section(current, heading)) {
      edits.push_back(Map{{"heading", heading}, {"base_sha", section->sha}, {"text", text}});
    }
  }
  // A card that has lost both sections is left untouched.
  if (edits.empty()) return;
  mutate::edit_sections(guide.card.path, edits,
                        {.actor_kind = "agent",
                         .log = "chapters and images compared (`tarnvel guide diff`)",
                         .today = guide.cfg.today()});
}

/// True when the page was not there, or had another text.
bool write_page(const fs::path& page, const std::string& text) {
  // An equal page is not written again, and the false tells the publication that nothing differs.
  if (is_own_file(page) && read_text(page, {.lossy = true}) == text) return false;
  make_folders(page.parent_path());
  write_own(page, text);
  return true;
}

/// Lists the live chapters by title, unless a person keeps that page.
bool write_index(const Guide& guide) {
  // An index without the generated mark belongs to a person and stays; a missing one is written.
  const std::optional<std::string> old = guide.live_text("index");
  if (old && !old->starts_with(GENERATED)) return false;
  // A multimap, because two chapters may have the same title and both need their link. Sorting by
  // the folded title keeps upper and lower case from splitting the list.
  std::multimap<std::string, std::string> links;  // by folded title
  for (const std::string& slug : chapters_in(guide.live)) {
    const std::string title = title_of(guide.live_text(slug).value_or(""), slug);
    links.emplace(folded(title), "- [" + title + "](" + percent_encode(slug) + ".md)\n");
  }
  std::string chapters;
  for (const auto& [title, link] : links) chapters += link;
  const Fields values = {
      {"id", guide.cfg.project_id}, {"name", guide.cfg.project_name}, {"chapters", chapters}};
  return write_page(guide.live / INDEX_PAGE, fill(INDEX_TEXT, values));
}

/// The files of a publication, and whether any of them is different for it.
struct Publication {
  std::vector<fs::path> files;
  bool differs = false;

  // One changed file is enough for `differs`. Unchanged files are listed too, as all of them are
  // handed on for the commit.
  void add(const fs::path& file, bool changed) {
    files.push_back(file);
    differs |= changed;
  }
};

/// Publishing a guide once more must not take back what the guide of a later release has made of a chapter.
void refuse_superseded(const Guide& guide, const std::string& tag, const std::vector<std::string>& slugs,
                       const HubCards& cards) {
  // The card carries its own tag once its guide has been published, so a first publication passes
  // here.
  if (!contains(guide.card.documentedIn, tag)) return;
  for (const Release& later : list_releases(guide.cfg)) {
    // The list is newest first, so the loop has seen the later releases when it reaches this one.
    if (later.tag == tag) return;
    const CardRecord* card = cards.draft(guide_key(later.tag));
    if (!card || !contains(card->documentedIn, later.tag)) continue;
    for (const std::string& slug : chapters_in(staging_folder(guide.cfg, card->key))) {
      // A chapter is refused if publishing it would alter the live page. Say 1.5 has published
      // "export" after 1.4: publishing 1.4 again fails, unless its "export" would come out the
      // same as the live one.
      if (!contains(slugs, slug) || guide.live_text(slug).value_or("") == guide.future_text(slug)) continue;
      throw ReleaseError("the guide of " + later.tag + " has published a newer chapter " + slug +
                         " — change it there, or delete " +
                         shown_path(guide.staged / (slug + ".md"), guide.cfg.root));
    }
  }
}

// Works in two passes: all chapters are checked before the first file is written, so that a
// refusal of the last one leaves the live guide as it was. `texts[i]` belongs to `slugs[i]`.
void publish_chapters(const Guide& guide, const std::vector<std::string>& slugs, Publication& publication) {
  std::vector<std::string> texts;
  for (const std::string& slug : slugs) {
    // `stage` checks names as well, but a file can get into the folder without it.
    check_slug(slug);
    texts.push_back(guide.staged_text(slug));
    publishable(guide.cfg, guide.card.key, texts.back(), guide.staged);
  }
  for (std::size_t i = 0; i < slugs.size(); ++i) {
    const std::string text = relink_images(texts[i], [&](const std::string& path) {
      const fs::path image = normalized(guide.staged / path);
      // Must be asked before the copy, after which the file would exist in any case.
      const bool is_new = !is_file(guide.live_images / name_in(guide.live_images, image));
      const fs::path copy = copy_into(guide.live_images, image);
      publication.add(copy, is_new);
      return live_path(copy.filename().string());
    });
    const fs::path page = guide.live / (slugs[i] + ".md");
    publication.add(page, write_page(page, text));
  }
  // Comes last, because the index is made from the pages in the live folder and needs the new
  // chapters and titles there.
  publication.add(guide.live / INDEX_PAGE, write_index(guide));
}

}  // namespace

fs::path stage(const Config& cfg, std::string_view tag, std::string_view slug,
               const std::optional<NewChapter>& fresh) {
  check_slug(slug);
  const std::lock_guard lock(config::config_lock(cfg.root));
  const Guide guide(cfg, tag);
  const std::string name(slug);
  const fs::path file = guide.staged / (name + ".md");
  // A staged chapter is returned as it is, also with `fresh`, so staging again cannot overwrite
  // what somebody has written.
  if (is_own_file(file)) return file;

  const std::optional<std::string> live = guide.live_text(name);
  // The caller must say whether the chapter is new. A mistyped name thus fails instead of starting
  // a second chapter, and a new one cannot hide a live one.
  if (fresh && live) throw ReleaseError("chapter " + name + " exists — stage it without --new");
  if (!fresh && !live) throw ReleaseError("no chapter " + name + " in the guide — add --new");
  if (live) {
    write_page(file, with_own_images(guide, *live));
  } else {
    // Without a title the chapter's name serves, and without a screen the title does.
    const std::string title = inline_text(trimmed_text(fresh->title, display_name(name)));
    write_page(file, fill(playbooks::GUIDE_CHAPTER_TEMPLATE,
                          {{"title", title},
                           {"screen", inline_text(trimmed_text(fresh->screen, title))},
                           {"language", language_name(cfg)}}));
  }
  return file;
}

// Takes no lock, since it just reads. Comments are removed before the search, so a hint inside one
// does not count.
bool has_hints(const Config& cfg, std::string_view tag) {
  const Guide guide(cfg, tag);
  return std::ranges::any_of(chapters_in(guide.staged), [&](const std::string& slug) {
    return playbooks::has_draft_hints(guide.staged_text(slug));
  });
}

std::string diff(const Config& cfg, std::string_view tag) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  const Guide guide(cfg, tag);
  // Both tables are complete before the card is edited, and they are returned even when the card
  // has no section left for them.
  const std::string chapters = chapter_table(guide), images = image_table(guide);
  fill_sections(guide, {{CHAPTERS_HEADING, chapters}, {IMAGES_HEADING, images}});
  return chapters + "\n" + images;
}

// The order matters: the checks of release, card, later guides and files come first, then the
// pages, then the marks on the cards, and the push at the end without the lock.
Map publish_rows(const Config& cfg, std::string_view tag, const PublishOptions& options) {
  std::unique_lock lock(config::config_lock(cfg.root));
  const Release release = Release::load(cfg, tag);
  const Guide guide(cfg, release.tag);
  const std::vector<std::string> slugs = chapters_in(guide.staged);
  if (slugs.empty()) throw ReleaseError("the guide " + guide.card.key + " has no staged chapter");
  require_accepted(guide.card, "guide");
  const HubCards cards(cfg);
  refuse_superseded(guide, release.tag, slugs, cards);
  // Points into `cards`, which must live until the stamping is done. Cards of the release that the
  // hub no longer finds are skipped.
  std::vector<const CardRecord*> documented;
  for (const std::string& key : release.included_keys()) {
    const Member* member = cards.member(key);
    if (member && classify_card(cfg, release, member->card).user_facing == "yes") {
      documented.push_back(&member->card);
    }
  }
  // Gathers the draft's files and the cards to be stamped, so that they are checked before any of
  // them is changed.
  std::vector<fs::path> to_change = draft_files(cfg, guide.card);
  for (const CardRecord* card : documented) to_change.push_back(card->path);
  require_settled(cfg, to_change, options);

  Publication publication;
  publish_chapters(guide, slugs, publication);
  // The draft's files go along into the commit, but do not count as a change to what is published.
  for (const fs::path& file : draft_files(cfg, guide.card)) publication.add(file, false);
  const auto stamp = [&](const CardRecord& card) {
    const std::string log = "documented in " + release.tag + " by " + options.actor;
    return mutate::stamp_documented(card.path, release.tag, log, cfg.today());
  };
  // Not a vector of bool, whose elements share bytes: threads that set neighbouring ones would
  // race.
  std::vector<char> changed(documented.size());
  parallel_for(documented.size(), [&](std::size_t i) { changed[i] = stamp(*documented[i]); });
  std::vector<std::string> stamped;
  // Collected after the threads are done, so the result follows the order of the release.
  for (std::size_t i = 0; i < documented.size(); ++i) {
    publication.add(documented[i]->path, changed[i]);
    if (changed[i]) stamped.push_back(upper(documented[i]->key));
  }
  // On the guide's own card the mark says that it has been published.
  publication.add(guide.card.path, stamp(guide.card));
  // Released before `share_changes`, for git may take long and others need the lock.
  lock.unlock();

  // `published` is false when a repeated publication found pages, images and marks as they should
  // be; the files are still handed to `share_changes`.
  return {{"ok", true},
          {"published", publication.differs},
          {"tag", release.tag},
          {"chapters", slugs},
          {"stamped", stamped},
          {"push", share_changes(cfg, publication.files, "user guide " + release.tag, options)}};
}

}  // namespace tarnvel::guide
