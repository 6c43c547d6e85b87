/*
 * Fixes one day, so that tests can expect exact dates.
 */
#pragma once

#include "tarnvel/core/mutate.h"

namespace tarnvel::mutate {

inline constexpr Date MAY_1{std::chrono::year(2024), std::chrono::month(5), std::chrono::day(1)};

}  // namespace tarnvel::mutate
