#include "tarnvel/core/content.h"

#include <atomic>

#include "tarnvel/base/files.h"
#include "tarnvel/core/registry.h"

namespace tarnvel::content {
namespace {

Service built_in;
std::atomic<Service*> current = &built_in;

/// A file of the install by its plain name; `missing` is the message when it is not there.
fs::path installed_file(const std::string& folder, const std::string& name, const std::string& missing) {
  const fs::path file = data_folder() / folder / name;
  if (!is_plain_name(name) || !is_file(file)) throw ContentUnavailable(missing);
  return file;
}

}  // namespace

std::vector<fs::path> Service::pack_roots() { return {}; }

CloudRef Service::resolve(const fs::path& hub, const std::string&) {
  return {registry::entry_of(registry::guid_of(hub)).get("cloud")};
}

std::optional<fs::path> Service::packs_root(const Value&) { return std::nullopt; }

fs::path Service::pack(const fs::path&, const std::string&, std::optional<std::int64_t>) {
  throw ContentUnavailable("no content service is set up on this machine");
}

std::vector<Value> Service::packs_catalog() {
  throw ContentUnavailable("no content service is set up on this machine");
}

std::string Service::procedure(const std::string& role, const Fields& values) {
  const fs::path file =
      installed_file("procedures", role + ".md", "the procedure of " + role + " is not in this install");
  return fill(read_text(file), values);
}

fs::path Service::ui_file(const std::string& name) {
  return installed_file("site", name, name + " is not in this install");
}

std::optional<fs::path> Service::companion() {
  const fs::path folder = data_folder() / "dovrask_content";
  if (!is_dir(folder)) return std::nullopt;
  return folder;
}

Service& service() { return *current; }

void set_service(Service* replacement) { current = replacement ? replacement : &built_in; }

}  // namespace tarnvel::content
