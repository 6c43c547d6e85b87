#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/status_rules.h"

/// Finds, checks and makes template packs: the versioned `pack.yml` files that give a hub its statuses,
/// card types, sections and know-how. All functions may be called from any thread.
namespace tarnvel::packs {

using PackStatus = config::StatusEntry;
using config::Transitions;

/// A pack cannot be used; the text names the file, or the pack, and what is wrong.
class PackError : public ValueError {
 public:
  using ValueError::ValueError;
  std::string_view type() const noexcept override { return "PackError"; }
};

/// The pack is not on this machine and the content service cannot serve it.
class PackUnavailable : public PackError {
 public:
  using PackError::PackError;
  std::string_view type() const noexcept override { return "PackUnavailable"; }
};

/// No folder of packs holds one of that name.
class UnknownPack : public PackError {
 public:
  using PackError::PackError;
  /// The message, and what a person can do about it.
  std::string advice() const {
    return message() + "; TARNVEL_PACKS_DIR can name a folder with packs of your own";
  }
};

/// A value that cards of a type carry in their front matter, or as evidence; also a question of the
/// intake.
struct PackField {
  std::string id, label;
  std::string type;                         // text, number, date, person, select, url, tags or file
  List options;                             // of a select field
  Value default_value, required, writable;  // as written, null when not given

  bool operator==(const PackField&) const = default;
};

/// Business questions that are asked once, when a hub is created.
struct PackIntake {
  std::string title, hint;
  std::vector<PackField> fields;

  bool operator==(const PackIntake&) const = default;
};

/// A "## " heading of every new card of a type.
struct BodySection {
  std::string id, title, hint;
  bool required = false;

  bool operator==(const BodySection&) const = default;
};

struct PackCardType {
  std::string id, name;
  std::vector<PackField> fields;
  std::vector<BodySection> body_sections;
  std::vector<PackStatus> statuses;  // empty: the pack's own table holds
  Transitions transitions;
  bool unscheduled = false;
  std::vector<PackField> evidence;
  std::vector<std::string> ready, done;  // items of "Ready when" and "Done when"

  bool operator==(const PackCardType&) const = default;
};

struct SectionBlueprint {
  std::string name;  // its folder below `cards`
  std::string title;
  std::vector<std::string> aliases;
  List cards;  // card stubs, mappings as written

  bool operator==(const SectionBlueprint&) const = default;
};

/// A lower-case letter or digit, then lower-case letters, digits and dashes: the form of ids.
bool is_id(std::string_view s);
/// Whether readers of cards see a folder or a card file of that name; they skip those that begin with "_".
bool is_visible_name(std::string_view name);
/// Whether a new hub can have such a section: a visible folder, whose name stands in `tarnvel.yml` without
/// quotes.
bool is_section_name(std::string_view name);

/// A ready-made workflow that a hub can take over; its statuses may carry limits.
struct WorkflowPreset {
  std::string id, name;
  std::vector<PackStatus> statuses;
  Transitions transitions;

  bool operator==(const WorkflowPreset&) const = default;
};
Value to_json(const WorkflowPreset& preset);

struct PackTier {
  std::string type, label;

  bool operator==(const PackTier&) const = default;
};

struct PackHierarchy {
  std::vector<PackTier> tiers;  // outer, inner
  std::string leaf;             // the card type below them

  bool operator==(const PackHierarchy&) const = default;
};

struct Pack {
  std::string id;
  std::int64_t version = 0;
  std::string domain, task_type, name, description, category;
  std::vector<std::string> keywords;
  std::string materials_examples;
  std::optional<PackIntake> intake;
  /// Role (implement, review, progress, build_card, release_notes, ground) and text, in file order.
  std::vector<std::pair<std::string, std::string>> guidance;
  std::string scheduling = "time";  // or "none"
  std::vector<PackStatus> statuses;
  Transitions transitions;
  std::vector<PackCardType> card_types;
  std::vector<SectionBlueprint> sections;
  std::vector<WorkflowPreset> workflow_presets;
  std::optional<PackHierarchy> hierarchy;
  fs::path path;  // its `pack.yml`

  bool operator==(const Pack&) const = default;
};

/// `<id>`, or `<id>@<version>`.
struct PackRef {
  std::string id;
  std::optional<std::int64_t> version;

  bool operator==(const PackRef&) const = default;
};
/// Blanks around do not matter; `PackError` for anything else.
PackRef parse_ref(std::string_view ref);

/// Finds, reads and checks a pack. A reference without version means the current one. What is not on this
/// machine is asked of the content service; when that fails for a current version, the highest one here is
/// taken, with a warning on standard error. `PackError`, or `OsError` and `DecodeError` of the file.
Pack load_pack(std::string_view ref, const fs::path& hub = {});

/// The latest version of a pack as catalogues show it; read without checking.
struct PackRow {
  std::string id;
  std::vector<std::int64_t> versions;  // ascending
  std::int64_t latest = 0;
  std::string name, domain, task_type, description, category;
  std::vector<std::string> keywords;
  std::string materials_examples;
  Map intake;
  bool timed = true;  // its cards have hours; no part of the JSON
};
/// The packs on this machine, by id.
std::vector<PackRow> list_packs();

struct LibraryDomain {
  std::string domain;
  std::vector<PackRow> missions;  // by task type, then id
};
Value to_json(const LibraryDomain& domain);
using Library = std::shared_ptr<const std::vector<LibraryDomain>>;

/// The packs on this machine by domain; the same object until a `pack.yml` appears, changes or goes.
Library catalog(bool force = false);
/// What a new hub can be made from: the content service's packs, or those on this machine.
Library library();

struct NewPack {
  std::string domain = "general", task_type = "task", name;
  fs::path root;  // empty: the folder that `TARNVEL_PACKS_DIR` names
};
/// Writes version 1 of a new pack, an annotated `pack.yml` that loads as it is; its path. `PackError` for a
/// bad id, `ValueError` without a folder, `FileExists` when the version is there already.
fs::path pack_new(std::string_view pack_id, const NewPack& options = {});
/// Checks what `target` names as the engine would: a `pack.yml`, the folder that holds one, or a reference.
Pack validate_target(std::string_view target);

/// Reads a status table; null gives an empty one. `PackError` with a text that begins with `path` (left out
/// when empty) and `where`, the name of the table. Limits (`wip`) are unknown keys unless allowed.
std::vector<PackStatus> _statuses_of(const Value& raw, const std::string& where, const fs::path& path,
                                     bool allow_wip = false);
/// `PackError` when the table has no backlog, closed or rework status.
void _require_anchor_stages(const std::vector<PackStatus>& statuses, const std::string& where,
                            const fs::path& path);

}  // namespace tarnvel::packs
