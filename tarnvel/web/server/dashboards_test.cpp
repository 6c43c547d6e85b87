#include <gmock/gmock.h>

#include "tarnvel/web/server/request.h"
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
    testing::write_program(machine / "bin/mkdocs", "#!/bin/sh\n" + script);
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
  const int port = HttpServer(0, {}).port();
};

TEST_F(Dashboards, are_those_of_the_hub_that_was_asked_for_and_end_with_the_server) {
  SKIP_ON_WINDOWS("the stand-in needs the system's Python");
  install_mkdocs("echo >> starts; exec python3 -m http.server --bind 127.0.0.1 " + std::to_string(port));
  const auto served = [&](const std::string& hub) {
    return http_request("GET", serve_site(machine / hub) + "mkdocs.yml").body;
  };
  EXPECT_EQ(served("a"), "a");
  EXPECT_EQ(served("a"), "a");
  EXPECT_EQ(machine.read("a/starts"), "\n");
  EXPECT_EQ(served("b"), "b");
  end_sites();
  EXPECT_FALSE(port_listens(port));
}

TEST_F(Dashboards, that_do_not_start_tell_why) {
  install_mkdocs("echo Building; echo 'No such theme' >&2; echo; exit 1");
  EXPECT_EQ(refusal_for("a"), "409 the dashboard site did not start: No such theme");
  fs::remove(machine / "b/mkdocs.yml");
  EXPECT_EQ(refusal_for("b"), "409 this hub has no mkdocs.yml");

  const HttpServer started_by_hand(port, {});
  EXPECT_EQ(refusal_for("a"), "http://127.0.0.1:" + std::to_string(port) + "/");
}

}  // namespace
}  // namespace tarnvel::server
