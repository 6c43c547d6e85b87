#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/packs.h"

/// Checks the answers from which a new hub is made.
namespace tarnvel::hub_answers {

struct EnvironmentEntry {
  std::string name, url, note;
};

struct TeamMember {
  std::string name;
  config::Number hours = 8;  // per day
};

/// What the wizard asks; texts may be empty, except `id` and `name`.
struct WizardAnswers {
  std::string id, name;
  std::string hub_name;  // of the hub's folder; "" for one made of the id
  std::string profile = "software";
  std::string code, description;
  std::string language;  // in which agents write; "" for that of the requests
  std::string pack;      // a reference, with or without a version
  std::string pack_pin;  // the pack's id and version, set when the hub is made
  /// From the pack's intake: key → text or list of texts.
  Map business;
  std::vector<config::CodeRepo> repos;
  std::vector<std::string> remote_repos;
  std::vector<config::KnowledgeEntry> knowledge;
  std::vector<EnvironmentEntry> environments;
  std::vector<config::Section> sections;
  std::string deadline;
  std::vector<TeamMember> team;
  bool flow_metrics = true;
  int port = 8011;
  std::string requirements_text, secrets_text;
  bool git_init = false;
};

/// Reads the answers, a mapping from JSON or YAML, for a hub below the absolute folder `base_dir`. Texts are
/// taken as they are spelled; addresses of repositories lose their passwords. A `StatusError` 400 names the
/// first answer that cannot be used in `error` and, by its key, in `field`.
WizardAnswers check_answers(const fs::path& base_dir, const Value& answers);

/// The names among the answers that mean nothing here.
std::vector<std::string> unknown_answers(const Value& answers);
/// A `StatusError` like those above when the pack needs a business answer that is missing.
void check_business(const packs::Pack& pack, const Map& business);

/// The project's code, and the language in which agents write, as they are stored; a blank language is none.
/// The same errors.
std::string project_code(std::string_view text);
std::string project_language(std::string_view text);

/// A repository's address without the password, or the access token, in it.
std::string without_password(std::string_view address);

}  // namespace tarnvel::hub_answers
