#pragma once

#include <string_view>

/// What the files of a new hub say, with `{name}` places to be filled.
namespace tarnvel::scaffold {

/// `tarnvel.yml`. Places at the start of a line take whole lines, or nothing.
extern const std::string_view CONFIG_TEMPLATE;

extern const std::string_view ABOUT_TEMPLATE;      // {name}
extern const std::string_view ROADMAP_TEMPLATE;    // {name}
extern const std::string_view DOCS_README;         // {name}
extern const std::string_view REQUIREMENTS_INBOX;  // {name} {text}
extern const std::string_view SECRETS_HEADER;
extern const std::string_view HOOK_TEMPLATE;
extern const std::string_view GITIGNORE_TEMPLATE;

/// Double braces stand for single ones. {site_name} {site_description} {port} {eff_nav} {flow_nav}
extern const std::string_view MKDOCS_TEMPLATE;
extern const std::string_view MKDOCS_EFF_NAV;
extern const std::string_view MKDOCS_FLOW_NAV;

}  // namespace tarnvel::scaffold
