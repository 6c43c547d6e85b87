#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// The fields that a hub's pack gives its cards. Pure functions; any thread.
namespace tarnvel::state {

/// The pack's custom fields {`id`, `label`, `type`, `options` of a select, `required`, `writable`}: those of
/// `type` when the pack has such a card type, else those of all.
List _pack_fields_manifest(const config::Config& cfg, std::string_view type = "");
/// The evidence fields {`id`, `label`, `type`, `options` of a select, `required`} of a card type; none for a
/// type that the pack does not have. Without a type those of all, required when every type requires them.
List _evidence_manifest(const config::Config& cfg, std::string_view type = "");
/// The ids of the required fields that have no value.
std::vector<std::string> _missing_evidence(const List& manifest, const Map& values);

}  // namespace tarnvel::state
