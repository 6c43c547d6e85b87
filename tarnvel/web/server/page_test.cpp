#include <gmock/gmock.h>

#include "tarnvel/web/server/shared.h"
#include "tests/support/folder.h"

namespace tarnvel::server {
namespace {

using ::testing::HasSubstr;

class Page : public ::testing::Test {
 protected:
  Page() { set_data_folder(data.path()); }
  ~Page() override { set_data_folder(installed); }

  const fs::path installed = data_folder();
  testing::Folder data;
};

TEST_F(Page, may_run_its_own_script_as_it_is_now) {
  data.write("ui/board.html", "<script src=\"/assets/marked.min.js\"></script><script>abc</script>");
  EXPECT_THAT(page().headers.at(0).second,
              HasSubstr("script-src 'self' 'sha256-ungWv48Bz+pBQUDeXa4iI7ADYaOWF3qctBD/YfIAFa0='; "));
  data.write("ui/board.html", "<script></script>");
  EXPECT_THAT(page().headers.at(0).second,
              HasSubstr("'sha256-47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU='"));
}

TEST_F(Page, has_its_assets_and_no_other_file) {
  for (const char* name :
       {"ui/tokens.css", "ui/icons/a.svg", "ui/icons/notes.txt", "ui/other.js", "secret.css"})
    data.write(name, "x");
  EXPECT_EQ(asset("tokens.css").type, "text/css; charset=utf-8");
  EXPECT_EQ(asset("icons/a.svg").bytes, "x");
  for (const char* name :
       {"other.js", "icons/notes.txt", "icons/../other.js", "../secret.css", "logo-dark.png"}) {
    EXPECT_THROW(asset(name), StatusError) << name;
  }
}

}  // namespace
}  // namespace tarnvel::server
