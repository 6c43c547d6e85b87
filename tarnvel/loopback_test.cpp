#include "tarnvel/loopback.h"

#include <gmock/gmock.h>

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"

namespace tarnvel::loopback {
namespace {

TEST(DoorRecord, is_published_on_one_line_for_the_owner) {
  const testing::Folder folder;
  const fs::path file = folder / "new" / "app.json";
  publish(file, 8790, "key");
  const Pattern form(
      R"(^\{"port": 8790, "pid": \d+, "token": "key", "started_at": "[-\d]+T[:.\d]+\+00:00"\}\z)");
  EXPECT_TRUE(form.contains(folder.read("new/app.json"))) << folder.read("new/app.json");
  EXPECT_EQ(read_record(file), (Record{8790, own_pid(), "key"}));
  if (HOST_STYLE == Style::POSIX) {
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  }

  fs::remove(file);
  EXPECT_EQ(read_record(file), std::nullopt);
  EXPECT_NO_THROW(publish(folder.write("plain", "") / "app.json", 8790, "key"));
}

TEST(DoorRecord, needs_a_port_and_a_living_process) {
  const testing::Folder folder;
  const auto read = [&](std::string_view text) {
    return read_record(folder.write("app.json", replace_all(text, "PID", std::to_string(own_pid()))));
  };
  EXPECT_EQ(read(R"({"port": " 8790 ", "pid": PID.5})"), (Record{8790, own_pid(), ""}));
  for (const char* stale : {"", "[1]", R"({"pid": PID})", R"({"port": 0, "pid": PID})", R"({"port": 1})",
                            R"({"port": "x", "pid": PID})", R"({"port": [1], "pid": PID})",
                            R"({"port": 4294976086, "pid": PID})", R"({"port": 1, "pid": 2147483640})"}) {
    EXPECT_EQ(read(stale), std::nullopt) << stale;
  }
}

TEST(DoorRequest, gives_only_the_object_of_a_successful_reply) {
  HttpServer server(0, [](HttpExchange& request) {
    const std::map<std::string, std::string> replies = {
        {"/echo", request.body()}, {"/empty", ""}, {"/list", "[]"}, {"/text", "fine"}};
    request.reply(has_token(request, "key") ? 200 : 403, {}, replies.at(request.target()));
  });
  server.start();
  const auto answer = [&](const std::string& token, std::string_view path) {
    return or_null(post({server.port(), 1, token}, path, {{"query", "é"}}, 60));
  };
  EXPECT_EQ(answer("key", "echo"), Value(Map{{"query", "é"}}));
  EXPECT_EQ(answer("key", "empty"), Value(Map{}));
  for (const char* path : {"list", "text"}) EXPECT_TRUE(answer("key", path).is_null()) << path;
  for (const char* token : {"", "kez", "key2"}) EXPECT_TRUE(answer(token, "echo").is_null()) << token;
  server.stop();
  EXPECT_TRUE(answer("key", "echo").is_null());
}

}  // namespace
}  // namespace tarnvel::loopback
