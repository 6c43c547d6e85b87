#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"

/// What the engine serves instead of storing it in each hub: template packs, the role procedures, the
/// site's skin files.
namespace tarnvel::content {

/// Something is not to be had on this machine.
class ContentUnavailable : public Error {
 public:
  using Error::Error;
  std::string_view type() const noexcept override { return "ContentUnavailable"; }
};

/// The cloud that serves a hub; null without one.
struct CloudRef {
  Value cloud;
};

/// The built-in answers: this machine's own files and no network. To be overridden by a service that has
/// more, and by tests. Called from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// The folders into which served packs are placed, each laid out as `<id>/<version>/pack.yml`.
  virtual std::vector<fs::path> pack_roots();
  /// Where the hub gets its content of a kind ("pack") from.
  virtual CloudRef resolve(const fs::path& hub, const std::string& what);
  /// The one of `pack_roots` that belongs to a cloud.
  virtual std::optional<fs::path> packs_root(const Value& cloud);
  /// Places a pack on this machine, without `version` its current one; the path of its `pack.yml`.
  /// An empty `hub` means none. `ContentUnavailable` when it cannot.
  virtual fs::path pack(const fs::path& hub, const std::string& id, std::optional<std::int64_t> version);
  /// A row for each pack that can be served: {`id`, `latest`, `versions`, …}.
  virtual std::vector<Value> packs_catalog();

  /// The procedure of a role, its `{name}` places filled from `values`. `{>name}` stands for a file of the
  /// folder `parts`. What follows `{?name}`, up to `{/}` or the line's end, stands only where that value is
  /// not empty, what follows `{!name}` only where it is; the steps that are left are counted from 1.
  virtual std::string procedure(const std::string& role, const Fields& values);
  /// A file of the site's skin, by its plain name.
  virtual fs::path ui_file(const std::string& name);
  /// The folder of the companion package `dovrask_content`, while it is installed.
  virtual std::optional<fs::path> companion();
};

Service& service();
/// Replaces the service for the whole process; null brings the built-in one back.
void set_service(Service* replacement);

}  // namespace tarnvel::content
