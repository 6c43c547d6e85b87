#include "tarnvel/core/content.h"

#include <gtest/gtest.h>

#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"

namespace tarnvel::content {
namespace {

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
  data.write("dovrask_content/packs/README.md", "");
  EXPECT_EQ(service().companion(), data / "dovrask_content");
  set_data_folder(old);
}

TEST(Content, HubsKnowTheirCloud) {
  const testing::Folder hub, stranger;
  registry::register_hub(hub.path(), "https://cloud.example");
  EXPECT_EQ(service().resolve(hub.path(), "pack").cloud, Value("https://cloud.example"));
  EXPECT_TRUE(service().resolve(stranger.path(), "pack").cloud.is_null());
}

}  // namespace
}  // namespace tarnvel::content
