#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/config.h"

/// Adds, renames and removes a hub's sections: their entries in `tarnvel.yml` and their folders.
///
/// All other lines of the file stay as they are (CR LF becomes LF). When the hub could not be loaded with the
/// changed file, or an entry is written in a way that does not allow the change, everything stays and
/// `ConfigError` is thrown.
namespace tarnvel::scaffold {

/// Adds those of `wanted` that the hub does not have yet, and gives every one of them a tracker when it has
/// none. The names added, in order. Entries without a name are ignored; `ValueError`, before anything is
/// written, for a name that `check_section_name` refuses.
std::vector<std::string> ensure_sections(const fs::path& hub, const std::vector<config::Section>& wanted);
/// Gives a section a new title; false when the hub has no such section, or its entry no title line.
bool rename_section(const fs::path& hub, std::string_view name, std::string_view title);
/// Removes a section that holds no cards: its entry, its folder or both; false when there was neither.
/// `ValueError` while its folder still holds card files.
bool delete_section(const fs::path& hub, std::string_view name);

/// Whether two titles of sections or stories are the same to people: letter case, blanks and punctuation make
/// no difference, but C++ is not C#.
bool same_title(std::string_view a, std::string_view b);
/// The section that people mean by its name, an alias or its title; "" when the hub has none.
std::string known_section(const config::Config& cfg, std::string_view word);
/// A name for a new section of that title, which no section of the hub and none of `planned` has. A name that
/// was made up brings the title along as an alias.
std::string new_section_name(const config::Config& cfg, std::string_view title,
                             const std::vector<std::string>& planned = {});

/// `ValueError` unless the name can be a section's folder and stand in `tarnvel.yml` without quotes.
void check_section_name(std::string_view name);

/// A text as a value of `tarnvel.yml`: bare where it is simple enough, else in double quotes.
inline constexpr auto& _yaml_str = config_scalar;

/// A section's tracker as it begins, with the place {title}.
extern const std::string_view TRACKER_TEMPLATE;
/// The same, filled. A section without a title gets one made of its name.
std::string tracker_text(const config::Section& section);
/// The three lines of the section's entry in `tarnvel.yml`, behind its dash.
std::string section_entry(const config::Section& section);

}  // namespace tarnvel::scaffold
