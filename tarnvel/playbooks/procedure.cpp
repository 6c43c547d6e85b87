// The procedures, and who serves them.

#include "tarnvel/base/process.h"
#include "tarnvel/base/shell_word.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/content.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/roles.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

// Empty means that hosted() has to find out for itself. Each thread has its own, so a scope on one
// thread does not change what another renders.
thread_local std::optional<bool> hosted_override;

// The id is checked before it gets into a text with commands. The port is added here because
// hub_words leaves it out.
std::string procedure(const Config& cfg, const std::string& role, int port) {
  require_harmless_id(cfg.project_id);
  Fields values = hub_words(cfg);
  values.emplace_back("port", std::to_string(port));
  return content::service().procedure(role, values);
}

}  // namespace

// The base class is initialised before role_, so the message has used the role by the time it is
// moved from.
ContentMissing::ContentMissing(std::string role)
    : RuntimeError("the procedure of '" + role +
                   "' is not in this install — it is served by the Dovrask cloud (`tarnvel playbook " + role +
                   "` prints the current one)"),
      role_(std::move(role)) {}

std::string render_playbook(const Config& cfg, std::string_view name, std::optional<bool> no_code_quotes) {
  // Without the companion package the procedure comes bare: no house rules, and no_code_quotes has
  // no effect.
  if (!content::service().companion()) {
    return procedure(cfg, skill_role(cfg, name), cfg.port);
  }
  const std::string skill = render_skill(cfg, name, no_code_quotes);
  const auto front = front_matter(skill);
  std::string text;
  for (const std::string_view line : lines_lf(std::string_view(skill).substr(front ? front->end : 0))) {
    // Drops the blank line that followed the marker, so the text begins with the procedure itself.
    if (text.empty() && line.empty()) continue;
    if (!line.starts_with("<!-- tarnvel:generated")) text.append(line).append("\n");
  }
  // The last newline of the skill leaves an empty line behind it, which got a newline of its own
  // in the loop.
  if (!text.empty()) text.pop_back();
  return text;
}

std::string with_hub_folder(const Config& cfg, std::string_view procedure) {
  const std::string push = "-C <hub> " + join(checkout::push_words(cfg.root), " "),
                    last = "'" + repository::but_private().back() + "'";
  std::string but = last;
  for (const std::string& file :
       checkout::emptied_files(cfg.root, {"."}).value_or(std::vector<std::string>()))
    but += " " + shell_word(repository::but(file));
  // The push goes first, while its placeholder can still be found; the new words keep "-C <hub>",
  // which the last replacement then fills in along with the others.
  const std::string whole = replace_all(replace_all(procedure, last, but), "-C <hub> push", push);
  return replace_all(whole, "-C <hub>", "-C " + shell_path(cfg.root));
}

std::string on_this_machine(const Config& cfg, std::string_view name) {
  const std::string missing = "not on this machine";
  const auto line = [](const std::string& what, const std::string& place) {
    return "- " + what + ": " + place + "\n";
  };
  std::string lines = line("the hub", "`" + path_text(cfg.root) + "`");
  if (known_role(skill_role(cfg, name)).reads_code) {
    for (const config::CodeRepo& repo : cfg.code_repos) {
      lines += line("`" + repo.id + "`", is_dir(repo.path) ? "`" + repo.path + "`" : missing);
    }
    for (const std::string& url : cfg.remote_repos) lines += line(url, missing);
  }
  return "\n**On this machine**\n\n" + lines;
}

std::string handover_status(const Config& cfg, std::string_view type) {
  return status_name(cfg, "totest", type);
}

std::optional<Builders> builders() {
  if (!content::service().companion()) return std::nullopt;
  Builders table;
  for (const std::string& role : role_ids()) {
    // A role without a procedure file gets no entry, which render_skill reports as ContentMissing.
    if (!is_file(data_folder() / "procedures" / (role + ".md"))) continue;
    // The key keeps "{pid}" literally, and render_skill looks it up that way. The role is captured
    // by copy because the builder outlives the loop.
    table[role + "-{pid}"] = [role](const Config& cfg, const fs::path&, int port) {
      return _trigger(cfg, role) + _marker(cfg.project_id) + "\n\n" + procedure(cfg, role, port);
    };
  }
  return table;
}

Builders module_attr(std::string_view name) {
  if (name == "_BUILDERS") {
    // Without the companion package this falls through to the same error as an unknown name.
    if (auto table = builders()) return *std::move(table);
  }
  throw LookupError("module 'tarnvel.playbooks' has no attribute '" + std::string(name) + "'",
                    std::string(name));
}

bool hosted(const fs::path& hub) {
  // The override beats the environment, and the environment beats the registry. A registry that
  // cannot be read counts as not hosted.
  if (hosted_override) return *hosted_override;
  if (env_flag("TARNVEL_HOSTED")) return true;
  try {
    const std::string guid = registry::guid_of(hub);
    return !guid.empty() && truthy(registry::entry_of(guid).get("cloud"));
  } catch (const std::exception&) {
    return false;
  }
}

// The old value is saved before the new one is set, so scopes nest if they end in reverse order.
HostedScope::HostedScope(bool hosted) : outer_(hosted_override) { hosted_override = hosted; }

HostedScope::~HostedScope() { hosted_override = outer_; }

// The caller must keep the result in a variable; otherwise the scope ends at once.
HostedScope rendering_as(bool hosted) { return HostedScope(hosted); }

}  // namespace tarnvel::playbooks
