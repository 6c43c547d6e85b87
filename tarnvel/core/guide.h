#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/release.h"

/// The living user guide in `guide/`: chapters staged for a release, their images, their publication; and
/// the list of a card's files. Part of the library `release`.
///
/// What is refused is a `release::ReleaseError`. Any thread: who writes holds the hub's
/// `config::config_lock`.
namespace tarnvel::guide {

using config::Config;

/// The type of a guide's draft card, and the kind of its row among the releases.
inline constexpr std::string_view GUIDE_TYPE = "user-guide";
inline constexpr std::string_view GUIDE_DIR = "guide";
inline constexpr std::array<std::string_view, 5> INLINE_IMAGE_EXT = {".png", ".jpg", ".jpeg", ".gif",
                                                                     ".webp"};

// ---- A card's files

/// The files directly in the card's own folder, in natural order: {`name`, `rel`, `size`, `image`, `clean`}.
/// `clean` is {`by`, `on`} while the image is the one in which a person found nothing private, else null.
List card_files(const Config& cfg, std::string_view key);
/// Sets or removes that flag, with an entry in the card's log: {`key`, `name`, `clean`, `changed`}.
Map set_clean(const Config& cfg, std::string_view key, std::string_view name, bool on, const std::string& by,
              std::optional<Date> today = {});

// ---- The guide of a release. The first five are those of `release` for the note.

std::string guide_key(std::string_view tag);
std::optional<cards::CardRecord> guide_card(const Config& cfg, std::string_view tag);
Value revise_guide(const Config& cfg, std::string_view tag);
/// Also for a published release; a `reset` keeps the staged chapters.
fs::path draft(const Config& cfg, const release::Release& release, const std::string& actor,
               bool reset = false);
fs::path renew(const Config& cfg, const release::Release& release, const std::string& actor);

struct NewChapter {
  std::string title, screen;  // no screen: the title
};
/// The file in which a chapter is written for the release: a copy of the live one, or with `fresh` a new one.
/// One that is staged already stays as it is.
fs::path stage(const Config& cfg, std::string_view tag, std::string_view slug,
               const std::optional<NewChapter>& fresh = {});
/// Whether a staged chapter still holds a hint of its template.
bool has_hints(const Config& cfg, std::string_view tag);
/// Compares the staged chapters with the live ones, fills the tables of chapters and images on the guide's
/// card and returns them, with a warning for each heading that is gone.
std::string diff(const Config& cfg, std::string_view tag);

/// The names of the card's files that a text, lying in `folder`, shows as images. Refuses a text that may not
/// be published: one with a hint of its template left, or an image that is missing or not flagged clean.
std::vector<std::string> publishable(const Config& cfg, std::string_view key, std::string_view markdown,
                                     const fs::path& folder);
/// Publishes the staged chapters of a guide that a person has accepted and marks the release's user-facing
/// cards as documented: {`ok`, `published`, `tag`, `chapters`, `stamped`, `push`}; `published` is false when
/// nothing differed. May be repeated, but not over a chapter of a later release. Otherwise as
/// `release::publish_rows`.
Map publish_rows(const Config& cfg, std::string_view tag, const release::PublishOptions& options);

}  // namespace tarnvel::guide
