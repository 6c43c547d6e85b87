/*
 * Checks the image rewriting on plain strings, and the rest on a small hub with one card. Some
 * tests call the fixture's `hooks` directly; others send JSON through replies, where hooks_main
 * makes hooks of its own, so the two ways share the hub's files but no loaded configuration. Env
 * objects give a test its variables and have to live as long as the calls that read them.
 */
#include "tarnvel/site_hooks.h"

#include <gmock/gmock.h>

#include <sstream>

#include "tarnvel/base/json.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/content.h"
#include "tarnvel/site.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::site_hooks {
namespace {

using tarnvel::testing::Env;
using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

TEST(ImageWidth, AppliesToALineWithNothingButTheImage) {
  EXPECT_EQ(image_width_html("a\n  ![\"It's\" <b>](i/a&b.png#w=040) \t\nb"),
            "a\n  <img alt=\"&quot;It&#x27;s&quot; &lt;b&gt;\" src=\"i/a&amp;b.png\" width=\"040\">\nb");
  // All six hold `#w=`, so they pass the quick check and it is the pattern that turns them down:
  // for text or an image beside it, a unit, a no-break space, a bracket, a title.
  for (const char* line : {"![a](a.png#w=4) b", "![a](a.png#w=4)![a](a.png#w=4)", "![a](a.png#w=4px)",
                           "![a](a\u00A0b.png#w=4)", "![a]b](a.png#w=4)", "![a](a.png#w=4 \"t\")"}) {
    EXPECT_EQ(image_width_html(line), line);
  }
}

class SiteHooks : public ::testing::Test {
 protected:
  SiteHooks() {
    hub.write("tarnvel.yml", "");
    hub.write_card("a/k.md", "key: K-1");
  }

  /// The configuration with these entries, given as YAML.
  Map config_with(std::string_view entries) const {
    // The three entries that the hooks ask for through `entry`, which throws without them; a
    // test's own go on top.
    Map config{{"docs_dir", (hub / "cards").string()}, {"extra_css", List()}, {"extra_javascript", List()}};
    config.merge(yaml_load(entries).map());
    return config;
  }

  /// What the bridge is told, one reply for each line.
  List replies(const std::string& lines) const {
    std::istringstream in(lines);
    std::ostringstream out;
    EXPECT_EQ(hooks_main(hub.path(), in, out), 0);
    const std::string text = out.str();
    List found;
    for (const std::string_view line : lines_any(text)) found.push_back(json_parse(line));
    return found;
  }

  // Has to stand before `hooks`, which takes its path. The hub's files are written only after
  // both, which works because make_hooks reads nothing yet.
  const tarnvel::testing::Folder hub;
  const Hooks hooks = make_hooks(hub.path());
};

TEST_F(SiteHooks, PreBuildChangesNothingUnasked) {
  const Env blank(site::BOARD_URL_ENV, " ");
  const Map before = config_with("{nav: [own.md], extra: {tarnvel_nav: tree, tarnvel_skin: true}}");
  Map config = before;
  hooks.on_pre_build(config);
  EXPECT_EQ(json_line(config), json_line(before));
  EXPECT_THAT(hub.read("cards/index.md"), HasSubstr("[K-1](a/k.md)"));
}

TEST_F(SiteHooks, PreBuildMayRunAgainOnTheSameConfiguration) {
  const Env url(site::BOARD_URL_ENV, " http://board ");
  Map config = config_with(R"(
extra: {tarnvel_nav: " Hierarchy", tarnvel_skin: SHELL}
theme: {palette: [{scheme: default}, {scheme: slate, n: 1}, odd, {scheme: slate, n: 2}]})");
  // Twice on the same map: without add_once both lists would name the skin's file two times.
  hooks.on_pre_build(config);
  hooks.on_pre_build(config);
  EXPECT_THAT(json_line(config.get("nav")), HasSubstr(R"([{"Dashboard": "a/_dashboard.md"}, )"));
  EXPECT_EQ(config.get("extra").get("tarnvel_board_url").text(), "http://board");
  EXPECT_EQ(json_line(config.get("extra_css")), R"(["assets/skin/site-skin.css"])");
  EXPECT_EQ(json_line(config.get("extra_javascript")), R"(["assets/skin/site-skin.js"])");
  EXPECT_EQ(
      json_line(config.get("theme")),
      R"({"palette": [{"scheme": "slate", "n": 1}, {"scheme": "slate", "n": 2}, {"scheme": "default"}, )"
      R"("odd"], "logo": "assets/skin/logo.png", "font": false})");
  EXPECT_THAT(hub.read("cards/assets/skin/logo.png"), StartsWith("\x89PNG"));
}

TEST_F(SiteHooks, EveryPageLeadsBackToARunningBoard) {
  // Has to come before the Env objects: with no board and no front matter the text passes
  // unchanged.
  EXPECT_EQ(hooks.on_page_markdown("# A", Value()), "# A");
  const Env url(site::BOARD_URL_ENV, "http://board/?a&\"b"), stamp(site::STAMP_ENV, " 09:30 ");
  // Checks the order too: the link, then the card's box, then the page's own text, whose image
  // still has a line to itself.
  EXPECT_THAT(
      hooks.on_page_markdown("![a](a.png#w=4)", yaml_load("meta: {card: {key: K-1}}")),
      AllOf(StartsWith(R"(<p><a class="tarnvel-board" href="http://board/?a&amp;&quot;b">⬅ Board</a> · )"
                       "<small>built 09:30</small></p>\n\n<div style=\"float:right"),
            EndsWith("\n\n<img alt=\"a\" src=\"a.png\" width=\"4\">")));
}

TEST_F(SiteHooks, EveryPageFollowsTheConfigurationAsItIsNow) {
  const auto page = [&] { return hooks.on_page_markdown("", yaml_load("meta: {card: {key: K-1}}")); };
  EXPECT_THAT(page(), HasSubstr("estimated effort"));
  hub.write("tarnvel.yml", "sections: x");
  // The second throw shows that a failed load does not leave the old configuration in use.
  for (int i = 0; i < 2; ++i) EXPECT_THROW(page(), config::ConfigError);
  hub.write("tarnvel.yml", "pack: checklist@1");
  EXPECT_THAT(page(), HasSubstr("not started"));
  // Without the file there is no text to compare, and the last good configuration must not stand
  // in for it.
  fs::remove(hub / "tarnvel.yml");
  EXPECT_THROW(page(), config::ConfigError);
}

TEST_F(SiteHooks, TheBridgeHearsOnlyOfChanges) {
  const Env skin(site::SKIN_ENV, "shell");
  // `font` is false already and a palette that is a map is not reordered, so of the theme only the
  // logo is new.
  Value reply = replies(json_line(config_with(R"({do: pre_build, extra: {a: 1}, extra_css: [own.css],
      extra_javascript: [assets/review.js], theme: {font: false, palette: {scheme: slate}}})")))[0];
  EXPECT_THAT(reply.get("script").text(), AllOf(StartsWith("<script>\n"), EndsWith("\n</script>")));
  reply.make_map().erase("script");
  EXPECT_EQ(json_line(reply),
            R"({"ok": true, "print": [], "theme": {"logo": "assets/skin/logo.png"}, )"
            R"("extra_css": ["assets/skin/site-skin.css"], )"
            R"("extra_javascript": ["assets/skin/site-skin.js", "assets/daily-efficiency.js"]})");
}

TEST_F(SiteHooks, AMissingSkinIsOnlyAWarning) {
  struct WithoutSkin : content::Service {
    WithoutSkin() { content::set_service(this); }
    ~WithoutSkin() override { content::set_service(nullptr); }
    fs::path ui_file(const std::string& name) override {
      // The last of SKIN_FILES: two have been found by then, and still nothing may be copied.
      if (name == "logo.png") throw content::ContentUnavailable("no logo");
      return Service::ui_file(name);
    }
  } service;
  const Value reply = replies(json_line(config_with("{do: pre_build, extra: {tarnvel_skin: shell}}")))[0];
  EXPECT_EQ(json_line(reply.get("print")), R"(["⚠ the site is built without the shell skin — no logo"])");
  // Not `extra_javascript`, to which install_assets adds with or without a skin.
  EXPECT_FALSE(reply.map().has("extra_css"));
  EXPECT_FALSE(is_dir(hub / "cards/assets/skin"));
}

TEST_F(SiteHooks, TheBridgeGoesOnAfterAnError) {
  const std::string page = R"({"do": "page", "markdown": "ä"})";
  // The last line ends as on Windows: getline leaves the carriage return, which JSON counts as
  // blank space.
  const List got = replies("nonsense\n{\"do\": \"pre_build\"}\n" + page + "\r\n");
  ASSERT_EQ(got.size(), 3U);
  EXPECT_THAT(got[0].get("error").text(), StartsWith("ParseError: "));
  EXPECT_THAT(got[1].get("error").text(), HasSubstr("no docs_dir"));
  EXPECT_EQ(json_line(got[2]), R"({"ok": true, "print": [], "markdown": "ä"})");

  hub.write("tarnvel.yml", "sections: x");
  EXPECT_THAT(json_line(replies(page)), StartsWith(R"([{"ok": false, "error": "ConfigError: )"));
}

TEST_F(SiteHooks, CopyNothingThroughALinkOutOfTheHub) {
  SKIP_WITHOUT_LINKS();
  const tarnvel::testing::Folder outside;
  fs::create_directory_symlink(outside.path(), hub / "cards/assets");
  // With the skin asked for, both places that copy are reached, `assets/skin` in pre_build and
  // `assets` in answer; each asks may_change by itself.
  const List said = replies(json_line(config_with("{do: pre_build, extra: {tarnvel_skin: shell}}")));
  EXPECT_THAT(json_line(said), AllOf(HasSubstr(R"("ok": true)"), HasSubstr("left alone")));
  EXPECT_TRUE(fs::is_empty(outside.path()));
}

}  // namespace
}  // namespace tarnvel::site_hooks
