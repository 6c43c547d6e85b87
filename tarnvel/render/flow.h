#pragma once

#include <string>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// How long cards stay in each stage.
namespace tarnvel::flow {

/// The site's `flow.md`, from the status moves in the cards' progress logs. Pure, never fails; any thread.
std::string render_flow(const config::Config& cfg, const cards::Sections& sections);

}  // namespace tarnvel::flow
