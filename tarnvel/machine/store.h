#pragma once

#include <functional>
#include <string_view>

#include "tarnvel/base/files.h"
#include "tarnvel/base/value.h"

/// The JSON files of the runner's folder. Only for the sources of `machine`.
namespace tarnvel::runner::store {

/// `if_missing` when there is no such file. `OsError` when it cannot be read, `ParseError` when it holds no
/// value of that kind.
Value read(std::string_view name, const Value& if_missing);
/// Empty when the file is missing or damaged.
Map read_map(std::string_view name);
/// Keeps other writers out, of any process.
FileLock lock();
/// Reads, lets `change` work and writes what it changed, under the `lock`.
void edit(std::string_view name, const Value& if_missing, const std::function<void(Value&)>& change);

}  // namespace tarnvel::runner::store
