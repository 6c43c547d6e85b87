#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/paths.h"

/// Whose programs MkDocs runs for a hub.
///
/// A hub can name hooks, plugins and templates in `mkdocs.yml`, and they come with a clone or a pull. Those
/// that a hub is made with are our own and start at once; to any others a person agrees first, once for
/// exactly these files. Any thread.
namespace tarnvel::site_programs {

/// For machines where nobody can be asked, such as a build server: set to 1, every hub may run what it
/// brings.
inline constexpr char AGREED_ENV[] = "TARNVEL_RUN_SITE_PROGRAMS";

/// Nobody has agreed yet to what the hub would run.
class NotAgreed : public RuntimeError {
 public:
  NotAgreed(std::vector<std::string> files, std::string digest);

  /// Relative to the hub; sorted.
  const std::vector<std::string>& files() const { return files_; }
  /// Stands for this hub and what these files hold now.
  const std::string& digest() const { return digest_; }

 private:
  std::vector<std::string> files_;
  std::string digest_;
};

/// The settings for MkDocs: a file of this machine that says what the hub's says, as far as that runs nothing
/// but us; or the hub's own `mkdocs.yml`, where a person has agreed. `NotAgreed` where nobody has; `OsError`.
fs::path settings_file(const fs::path& hub);
/// Keeps a person's agreement to the files with that digest, for this user of the machine. `OsError`.
void agree(std::string_view digest);

}  // namespace tarnvel::site_programs
