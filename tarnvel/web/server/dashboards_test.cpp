#include <gmock/gmock.h>

#include "tarnvel/site_programs.h"
#include "tarnvel/web/server/shared.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::server {
namespace {

class Dashboards : public ::testing::Test {
 protected:
  Dashboards() {
    for (const std::string hub : {"a", "b"}) {
      machine.write(hub + "/tarnvel.yml", "dashboards: {port: " + std::to_string(port) + "}\n");
      machine.write(hub + "/mkdocs.yml", hub);
    }
  }
  ~Dashboards() override { end_sites(); }

  void install_mkdocs(const std::string& script) const {
    testing::write_program(machine / "bin/mkdocs", script);
  }
  std::string refusal_for(const std::string& hub) const {
    try {
      return serve_site(machine / hub);
    } catch (const StatusError& error) {
      return std::to_string(error.status()) + " " + error.message();
    }
  }

  testing::Folder machine;
  testing::Env path{"PATH", testing::path_with(machine / "bin")};
  testing::Env agreed{site_programs::AGREED_ENV, "1"};
  const int port = HttpServer(0, {}).port();
};

/// Serves the hub's folder.
constexpr char STAND_IN[] = R"(#!/usr/bin/env python3
import http.server, sys, threading
address = sys.argv[sys.argv.index("-a") + 1]
host, port = address.split(":")
server = http.server.ThreadingHTTPServer((host, int(port)), http.server.SimpleHTTPRequestHandler)
threading.Thread(target=server.serve_forever, daemon=True).start()
open("starts", "a").write("x")
print(f"INFO     -  [09:30:00] Serving on http://{address}/", flush=True)
sys.stdin.read()
)";

TEST_F(Dashboards, of_each_hub_have_an_address_of_their_own_and_end_with_the_server) {
  SKIP_ON_WINDOWS("the stand-in needs the system's Python");
  install_mkdocs(STAND_IN);
  const HttpServer somebody_elses(port, {});
  const std::string a = serve_site(machine / "a"), b = serve_site(machine / "b");
  const auto served = [](const std::string& url) { return http_request("GET", url + "mkdocs.yml").body; };
  EXPECT_EQ(served(a), "a");
  EXPECT_EQ(served(b), "b");
  EXPECT_EQ(serve_site(machine / "a"), a);
  EXPECT_EQ(machine.read("a/starts"), "x");

  // Another clone has taken the place of the first.
  fs::remove_all(machine / "a");
  machine.write("a/tarnvel.yml", "dashboards: {port: " + std::to_string(port) + "}\n");
  machine.write("a/mkdocs.yml", "new");
  EXPECT_EQ(serve_site(machine / "a"), a);
  EXPECT_EQ(served(a), "new");
  end_sites();
  EXPECT_THROW(served(a), OsError);
  EXPECT_THROW(served(b), OsError);
}

TEST_F(Dashboards, that_do_not_start_tell_why) {
  install_mkdocs("#!/bin/sh\necho 'INFO     -  Building'; echo 'No such theme' >&2; echo; exit 1");
  EXPECT_EQ(refusal_for("a"), "409 the dashboard site did not start: No such theme");
  fs::remove(machine / "b/mkdocs.yml");
  EXPECT_EQ(refusal_for("b"), "409 this hub has no mkdocs.yml");
}

}  // namespace
}  // namespace tarnvel::server
