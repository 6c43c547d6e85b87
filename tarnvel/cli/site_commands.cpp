#include <array>
#include <cstdio>
#include <cstring>
#include <iostream>
#include <thread>

#include "tarnvel/base/console.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/sharing.h"
#include "tarnvel/engine.h"
#include "tarnvel/site.h"
#include "tarnvel/site_hooks.h"
#include "tarnvel/site_programs.h"
#include "tarnvel/web/server.h"

namespace tarnvel::cli {

namespace {

int build(const Call& call) {
  const fs::path hub = call.hub_to_change();
  const engine::BuildResult result = engine::build(config::load_config(hub));
  std::cout << "✔ " << result.written << " page(s) written\n";
  for (const cards::SkippedCard& card : result.skipped) {
    std::cout << "⚠ " << card.path << ": " << card.reason << "\n";
  }
  for (const std::string& warning : result.warnings) std::cout << "⚠ " << warning << "\n";
  const std::string branch = sharing::branch_note(hub);
  if (!branch.empty()) std::cout << "⚠ " << branch << "\n";
  return 0;
}

site::SiteOptions site_options(const fs::path& hub) {
  return {.board_url = server::board_url(hub), .stamp = "", .shell = true};
}

/// Starts MkDocs, once the person at the terminal has agreed to the programs that the hub brings.
template <typename Start>
auto start_agreed(const Start& start) {
  try {
    return start();
  } catch (const site_programs::NotAgreed& unseen) {
    if (!person_agrees("The dashboard site of this hub runs programs that came with it:\n  " +
                       join(unseen.files(), "\n  ") +
                       "\nDo you know them, and may they run on this machine? [y/N] ")) {
      throw;
    }
    site_programs::agree(unseen.digest());
  }
  return start();
}

int build_site(const Call& call) {
  const fs::path hub = call.hub(), usual = hub / "site";
  const auto [ok, output] = start_agreed([&] { return site::build_site(hub, site_options(hub)); });
  (ok ? std::cout : std::cerr) << output;
  // Its settings may name another folder.
  const std::string first_page = site::is_own_site(usual) ? ": " + (usual / "index.html").string() : "";
  if (ok) std::cout << "✔ site built" << first_page << "\n";
  return ok ? 0 : 1;
}

int serve_site(const Call& call) {
  const fs::path hub = call.hub();
  watch_interrupts();
  site::ServedSite site = start_agreed([&] { return site::ServedSite(hub, site_options(hub)); });
  Event ended;
  std::thread passing_on([&] {
    while (const auto line = site.read_line()) std::cout << *line << std::endl;
    ended.set();
  });
  bool interrupted = false;
  try {
    ended.wait();
  } catch (const Interrupt&) {
    interrupted = true;  // Ctrl-C does not reach MkDocs, and is how serving is meant to end.
  }
  const int status = site.end();
  passing_on.join();
  return interrupted || status == 0 ? 0 : 1;
}

/// Standard input a line at a time. `std::cin` takes a lock for each character, which was half of our work on
/// a page.
class InputLines : public std::streambuf {
  int_type underflow() override {
    if (!std::fgets(line_.data(), static_cast<int>(line_.size()), stdin)) return traits_type::eof();
    // A NUL in the line must not make it empty.
    setg(line_.data(), line_.data(), line_.data() + 1 + std::strlen(line_.data() + 1));
    return traits_type::to_int_type(line_.front());
  }

  std::array<char, 16384> line_;
};

int hooks(const Call& call) {
  InputLines lines;
  std::istream in(&lines);
  return site_hooks::hooks_main(call.word(0), in, std::cout);
}

constexpr Command COMMANDS[] = {
    {"build", "", "bring the hub's generated files up to date", build},
    {"site build", "", "build the dashboard site with MkDocs", build_site},
    {"site serve", "", "serve the dashboard site until Ctrl-C; it follows the cards", serve_site},
    {"site hooks", "DIR", "", hooks},
};

}  // namespace

Commands site_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
