#pragma once

#include <string>
#include <string_view>

#include "tarnvel/core/packs.h"

/// The texts of new cards, with `{name}` places to be filled. A name that ends in `_y` takes a YAML value,
/// the same name without it the plain text.
namespace tarnvel::playbooks {

/// {key} {epic} {story} {task} {issue_type_y} {layer_y} {ready_y} {hours} {parent_y}; {hier}: whole
/// front-matter lines.
extern const std::string_view CARD_TEMPLATE;
/// {key} {epic} {story} {task} {ready} {parent_y} {hier}; {request_rule} {request_block} {readback_block}:
/// whole lines; {intent_hint} {mockups_hint}: the hints.
extern const std::string_view FUNCTIONAL_CARD_TEMPLATE;
/// {key} {type_y} {parent_y} {epic} {story_y} {task} {icon} {tier_label_upper} {children_word} {agent_note},
/// and the Request as above.
extern const std::string_view NODE_TEMPLATE;

/// What the manager is to write into a functional card; without a line end.
extern const std::string_view FUNCTIONAL_INTENT_HINT;
extern const std::string_view FUNCTIONAL_MOCKUPS_HINT;

extern const std::string_view REQUEST_BANNER_RULE;
/// Stands in its place on a node that an agent proposes.
extern const std::string_view AGENT_AUTHORED_NOTE;

/// What a new card of a pack says in that section; whole lines, or nothing.
std::string section_hint(const packs::BodySection& section);

}  // namespace tarnvel::playbooks
