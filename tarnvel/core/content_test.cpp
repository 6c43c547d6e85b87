/*
 * Checks the built-in service against temporary folders. The tests that need files point the
 * process-wide data folder at their own and put the old one back at the end, because later tests
 * share it. The last test goes through the registry instead.
 */
#include "tarnvel/core/content.h"

#include <gtest/gtest.h>

#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"

namespace tarnvel::content {
namespace {

// Gives "" when nothing is thrown, so a comparison with a message then fails; other exceptions
// pass through.
std::string unavailable(const std::function<void()>& call) {
  try {
    call();
    return "";
  } catch (const ContentUnavailable& e) {
    return e.what();
  }
}

TEST(Content, ServesTheFilesOfTheInstall) {
  const testing::Folder data;
  const fs::path old = data_folder();
  set_data_folder(data.path());
  data.write("procedures/progress.md", "# progress\n\ndovrask --project {pid} resume\n");
  data.write("site/logo.png", "image");
  // Lies where `../secret` leads from `procedures` and `site`, so the refusals below come from the
  // name and not from a missing file.
  data.write("secret.md", "not served");

  EXPECT_EQ(service().procedure("progress", {{"pid", "shop"}, {"port", "8010"}}),
            "# progress\n\ndovrask --project shop resume\n");
  EXPECT_EQ(service().ui_file("logo.png"), data / "site/logo.png");
  EXPECT_EQ(unavailable([] { service().procedure("juggle", {}); }),
            "the procedure of juggle is not in this install");
  EXPECT_EQ(unavailable([] { service().procedure("../secret", {}); }),
            "the procedure of ../secret is not in this install");
  EXPECT_EQ(unavailable([] { service().ui_file("../secret.md"); }), "../secret.md is not in this install");

  EXPECT_FALSE(service().companion());
  // The same service is asked before and after the folder appears, so the answer must not be
  // remembered.
  data.write("dovrask_content/packs/README.md", "");
  EXPECT_EQ(service().companion(), data / "dovrask_content");
  set_data_folder(old);
}

TEST(Content, ProceduresLeaveOutWhatAHubDoesNotHave) {
  const testing::Folder data;
  const fs::path old = data_folder();
  set_data_folder(data.path());
  // The part holds `{pid}` itself, which shows that values are filled in after the parts.
  data.write("procedures/parts/pull.md", "**Pull** in {pid}.\n\n   Then go on.\n");
  data.write(
      "procedures/progress.md",
      "# progress\n\n1. {>pull}\n{?code}2. **Branch**{?hours}, count{/} and log.\n{?code}\n{?code}   git\n\n"
      "3. Hand over{?hours} the hours{/}{!hours} the card{/}.\n");
  const auto text = [](const std::string& code, const std::string& hours) {
    return service().procedure("progress", {{"pid", "shop"}, {"code", code}, {"hours", hours}});
  };
  const std::string start = "# progress\n\n1. **Pull** in shop.\n\n   Then go on.\n";
  EXPECT_EQ(text("yes", "yes"),
            start + "2. **Branch**, count and log.\n\n   git\n\n3. Hand over the hours.\n");
  EXPECT_EQ(text("yes", ""), start + "2. **Branch** and log.\n\n   git\n\n3. Hand over the card.\n");
  // All three `{?code}` lines go, one of the blank lines stays as the gap, and step 3 is counted
  // as 2.
  EXPECT_EQ(text("", ""), start + "\n2. Hand over the card.\n");
  // A value that is absent throws, while an empty one only leaves its part out.
  EXPECT_THROW(service().procedure("progress", {{"pid", "shop"}}), LookupError);
  set_data_folder(old);
}

TEST(Content, HubsKnowTheirCloud) {
  const testing::Folder hub, stranger;
  registry::register_hub(hub.path(), "https://cloud.example");
  EXPECT_EQ(service().resolve(hub.path(), "pack").cloud, Value("https://cloud.example"));
  // A hub that was never registered gets a null cloud and no error.
  EXPECT_TRUE(service().resolve(stranger.path(), "pack").cloud.is_null());
}

}  // namespace
}  // namespace tarnvel::content
