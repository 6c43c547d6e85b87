#pragma once

#include <string>
#include <string_view>

#include "tarnvel/core/packs.h"

/// The texts of new cards, to be completed with `fill_card`. In their front matter all places take YAML
/// values, and {parent} what may stand inside double quotes.
namespace tarnvel::playbooks {

/// {key} {epic} {story} {story_y} {task} {task_y} {layer} {hours} {parent}; {hier}: whole front-matter lines.
extern const std::string_view CARD_TEMPLATE;
/// The same without {layer} and {hours}; {request_rule} {request_block} {readback_block}: whole lines.
extern const std::string_view FUNCTIONAL_CARD_TEMPLATE;
/// {key} {type} {parent} {epic} {story_y} {task} {task_y} {icon} {tier_label_upper} {children_word}
/// {agent_note}, and the Request as above.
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
