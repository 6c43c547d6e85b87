#include "tarnvel/logon_service/documents.h"

#include "tarnvel/base/text.h"

namespace tarnvel::logon_service {

namespace {

constexpr std::string_view TASK_XML = R"(<?xml version="1.0" encoding="UTF-16"?>
<Task version="1.2" xmlns="http://schemas.microsoft.com/windows/2004/02/mit/task">
  <RegistrationInfo>
    <Description>Dovrask runner - executes your organization's agent jobs on this machine, on your own Claude/Codex login (installed by: tarnvel runner install-task; remove with: tarnvel runner uninstall-task)</Description>
    <URI>\{name}</URI>
  </RegistrationInfo>
  <Triggers>
    <LogonTrigger>
      <Enabled>true</Enabled>
      <UserId>{user}</UserId>
    </LogonTrigger>
  </Triggers>
  <Principals>
    <Principal id="Author">
      <UserId>{user}</UserId>
      <LogonType>InteractiveToken</LogonType>
      <RunLevel>LeastPrivilege</RunLevel>
    </Principal>
  </Principals>
  <Settings>
    <MultipleInstancesPolicy>IgnoreNew</MultipleInstancesPolicy>
    <DisallowStartIfOnBatteries>false</DisallowStartIfOnBatteries>
    <StopIfGoingOnBatteries>false</StopIfGoingOnBatteries>
    <AllowHardTerminate>true</AllowHardTerminate>
    <StartWhenAvailable>true</StartWhenAvailable>
    <RunOnlyIfNetworkAvailable>false</RunOnlyIfNetworkAvailable>
    <IdleSettings>
      <StopOnIdleEnd>false</StopOnIdleEnd>
      <RestartOnIdle>false</RestartOnIdle>
    </IdleSettings>
    <AllowStartOnDemand>true</AllowStartOnDemand>
    <Enabled>true</Enabled>
    <Hidden>true</Hidden>
    <RunOnlyIfIdle>false</RunOnlyIfIdle>
    <WakeToRun>false</WakeToRun>
    <ExecutionTimeLimit>PT0S</ExecutionTimeLimit>
    <Priority>7</Priority>
    <RestartOnFailure>
      <Interval>PT1M</Interval>
      <Count>999</Count>
    </RestartOnFailure>
  </Settings>
  <Actions Context="Author">
    <Exec>
      <Command>{exe}</Command>
      <Arguments>{arguments}</Arguments>
      <WorkingDirectory>{workdir}</WorkingDirectory>
    </Exec>
  </Actions>
</Task>
)";

/// Places at the start of a line take whole lines, or nothing.
constexpr std::string_view PLIST = R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
  <dict>
    <key>Label</key>
    <string>{label}</string>
    <key>ProgramArguments</key>
    <array>
{arguments}    </array>
    <key>WorkingDirectory</key>
    <string>{workdir}</string>
    <key>RunAtLoad</key>
    <true/>
    <key>KeepAlive</key>
    <dict>
      <key>SuccessfulExit</key>
      <false/>
    </dict>
    <key>ThrottleInterval</key>
    <integer>10</integer>
    <key>ProcessType</key>
    <string>Background</string>
    <key>StandardOutPath</key>
    <string>{logs}/launchd.out.log</string>
    <key>StandardErrorPath</key>
    <string>{logs}/launchd.err.log</string>
{environment}  </dict>
</plist>
)";

constexpr std::string_view PLIST_ENVIRONMENT = R"(    <key>EnvironmentVariables</key>
    <dict>
{entries}    </dict>
)";

constexpr std::string_view UNIT = R"([Unit]
Description=Dovrask runner - executes your organization's agent jobs on this machine (tarnvel runner install-task)
After=network-online.target
Wants=network-online.target
StartLimitIntervalSec=0

[Service]
Type=simple
ExecStart={command}
WorkingDirectory={workdir}
Restart=on-failure
RestartSec=5
{environment}
[Install]
WantedBy=default.target
)";

/// A line of an array or a dictionary inside the property list's own.
std::string plist_item(const std::string& tag, std::string_view text) {
  return "      <" + tag + ">" + escape_markup(text) + "</" + tag + ">\n";
}

bool needs_unit_quotes(std::string_view argument) {
  for (std::size_t pos = 0; pos < argument.size();) {
    const char32_t c = next_char(argument, pos);
    if (is_space(c) || c == '"' || c == '\'') return true;
  }
  return false;
}

}  // namespace

std::string render_task_xml(const Launch& launch, std::string_view user_id, std::string_view workdir) {
  std::vector<std::string> words;
  for (const std::string& argument : launch.args) words.push_back(_win_quote(argument));
  return fill(TASK_XML, {{"name", TASK_NAME},
                         {"user", escape_markup(user_id)},
                         {"exe", escape_markup(launch.exe)},
                         {"arguments", escape_markup(join(words, " "))},
                         {"workdir", escape_markup(workdir)}});
}

std::string render_plist(const Launch& launch, std::string_view workdir, const Environment& env,
                         std::string_view logs) {
  std::string arguments = plist_item("string", launch.exe);
  for (const std::string& argument : launch.args) arguments += plist_item("string", argument);
  std::string entries;
  for (const auto& [name, value] : env) entries += plist_item("key", name) + plist_item("string", value);
  return fill(PLIST, {{"label", LAUNCHD_LABEL},
                      {"arguments", arguments},
                      {"workdir", escape_markup(workdir)},
                      {"logs", escape_markup(logs)},
                      {"environment", env.empty() ? "" : fill(PLIST_ENVIRONMENT, {{"entries", entries}})}});
}

std::string render_unit(const Launch& launch, std::string_view workdir, const Environment& env) {
  std::string command = _unit_quote(launch.exe);
  for (const std::string& argument : launch.args) command += " " + _unit_quote(argument);
  std::string environment;
  for (const auto& [name, value] : env)
    environment += "Environment=" + _unit_quote(name + "=" + value) + "\n";
  // systemd puts something else in the place of "%h" and the like.
  const auto verbatim = [](std::string_view text) { return replace_all(text, "%", "%%"); };
  return fill(UNIT, {{"command", verbatim(command)},
                     {"workdir", verbatim(workdir)},
                     {"environment", verbatim(environment)}});
}

std::string _win_quote(std::string_view argument) {
  const std::string text(argument);
  return text.empty() || contains(text, ' ') ? "\"" + text + "\"" : text;
}

std::string _unit_quote(std::string_view argument) {
  if (!needs_unit_quotes(argument)) return std::string(argument);
  return "\"" + replace_all(argument, "\"", "\\\"") + "\"";
}

fs::path _plist_path() {
  return home_folder() / "Library" / "LaunchAgents" / (std::string(LAUNCHD_LABEL) + ".plist");
}

fs::path _unit_path() {
  const std::string named = env("XDG_CONFIG_HOME");
  return (named.empty() ? home_folder() / ".config" : fs::path(named)) / "systemd" / "user" / SYSTEMD_UNIT;
}

std::optional<fs::path> _legacy_startup_cmd() {
  const std::string app_data = env("APPDATA");
  if (app_data.empty()) return std::nullopt;
  fs::path script = fs::path(app_data) / "Microsoft" / "Windows" / "Start Menu" / "Programs" / "Startup" /
                    "tarnvel-runner.cmd";
  return is_file(script) ? std::optional(std::move(script)) : std::nullopt;
}

}  // namespace tarnvel::logon_service
