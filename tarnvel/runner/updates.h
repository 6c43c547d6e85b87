#pragma once

#include <optional>
#include <string>

#include "tarnvel/release_verify.h"
#include "tarnvel/runner/cloud.h"

/// Replaces an engine that came as an archive by a newer one.
namespace tarnvel::runner {

/// The folder that holds `bin/<program>` and `release.json`.
class Installation {
 public:
  explicit Installation(fs::path program = this_program())
      : program_(std::move(program)), root_(program_.parent_path().parent_path()) {}

  /// What `release.json` says now; "" when it cannot be read.
  std::string version() const;
  /// What the cloud offers, when that claims to be newer. `CloudError`.
  std::optional<Release> newer_release(const Cloud& cloud) const;
  /// `Error` when it is refused or fails; the installation is untouched then. The former one stays beside it
  /// until the next update, for the processes that still run from it.
  void install(const Cloud& cloud, const Release& release,
               const release_verify::KeyRing& ring = release_verify::RELEASE_PUBKEYS) const;

 private:
  bool is_newer(std::string_view version) const;
  fs::path beside(std::string_view ending) const { return fs::path(root_) += ending; }
  void unpack(const std::string& archive, const fs::path& folder) const;
  void check(const fs::path& folder) const;
  void swap_in(const fs::path& folder) const;

  fs::path program_, root_;
};

}  // namespace tarnvel::runner
