/*
 * Calls the upload, card-file, clean-flag and browse handlers on a test hub and checks both the
 * replies and what lies on disk afterwards. The helpers of the fixture fill in a valid request, so
 * that a test names just the fields it is about. Several tests compare hub.files() from before and
 * after to show that a refusal stored nothing. Those about links put a file outside the hub and
 * check at the end that it is unchanged.
 */
#include "tarnvel/web/api/web_files.h"

#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/core/sources.h"
#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"
#include "tests/support/system.h"

namespace tarnvel::web_files {
namespace {

using server::Reply;
using ::testing::HasSubstr;
using testing::shown;
using Api = testing::Handlers<FilesAPI, testing::EchoedJobs>;

// Has to match the factor in the handler's size check, as some uploads here lie exactly on a
// limit.
constexpr std::size_t MEGABYTE = 1024 * 1024;

class Files : public ::testing::Test {
 protected:
  /// Of "hi" as a.txt, unless the request says otherwise.
  Reply upload(const Map& fields = {}) const {
    Map req{{"name", "a.txt"}, {"content_b64", "aGk="}};
    // Fields of the test replace the defaults, even with null or a wrong type, which is how the
    // refused cases are built.
    req.merge(fields);
    return Api::call(&FilesAPI::_upload_file, hub.path(), req);
  }
  // Gives every name the same two bytes. An empty list of names is sent as it is, to reach the
  // refusal for it.
  Reply attach(const std::string& key, const std::vector<std::string>& names, bool images_only) const {
    List files;
    for (const std::string& name : names) files.push_back(Map{{"name", name}, {"content_b64", "aGk="}});
    return Api::call(&FilesAPI::_card_files, hub.path(), key,
                     Map{{"files", files}, {"images_only", images_only}});
  }
  // Returns status and payload as one text, so listings and refusals are matched the same way.
  std::string browse(const std::string& root, const std::string& path = "") const {
    return shown(
        Api::call(&FilesAPI::_browse, hub.path(), server::Query{{"root", {root}}, {"path", {path}}}));
  }
  // Encodes exactly `size` bytes; the limits apply to the decoded size, not to the longer base64
  // text.
  static std::string bytes(std::size_t size) { return base64(std::string(size, 'x')); }

  // Both limits are small and differ, so that an upload can be warned about without being refused.
  // The repo app lies next to the hub, not in it, and far has no path.
  testing::BoardHub hub{
      "files: {max_mb: 0.5, warn_mb: 0.25}\nworkspace: {code_repos: [{id: app, path: ../app}, {id: far}]}\n"};
};

// The dir " /x\y//" is trimmed, its backslash becomes a slash and the empty segments drop out,
// which leaves x/y under the sources.
TEST_F(Files, an_upload_becomes_a_source) {
  EXPECT_EQ(
      shown(upload({{"dir", " /x\\y//"}, {"note", "Prices"}, {"actor", " ada "}})),
      R"(200 {"ok": true, "name": "a.txt", "rel": "cards/_files/sources/x/y/a.txt", "size": 2, "actor": "ada"})");
  EXPECT_EQ(hub.read("cards/_files/sources/x/y/a.txt"), "hi");
  EXPECT_EQ(sources::list_sources(hub.path()).at(0).note, "Prices");
  EXPECT_TRUE(hub.rebuilt());

  // A dir of slashes alone has no segment, so the file goes straight to cards/_files. Exactly 0.25
  // MB gives no warning, as the size must be above the limit. The next upload, of exactly 0.5 MB,
  // is still accepted but warned about; it needs overwrite because a.txt is there by now.
  EXPECT_FALSE(upload({{"dir", "//"}, {"content_b64", bytes(MEGABYTE / 4)}}).payload.map().has("warning"));
  EXPECT_EQ(upload({{"overwrite", true}, {"content_b64", bytes(MEGABYTE / 2)}}).payload.get("warning"),
            "file exceeds files.warn_mb (0.25 MB)");
  EXPECT_EQ(hub.read("cards/_files/a.txt").size(), MEGABYTE / 2);
}

// A `replaces` that matches no listed copy is not refused. The file goes where its dir puts it,
// here cards/_files/a.txt, and since the loop writes there repeatedly it passes overwrite.
TEST_F(Files, a_newer_version_takes_the_place_of_a_copy_that_came_by_its_path) {
  const std::string copy = "cards/_files/sources/a.txt";
  sources::ingest(hub.path(), {hub.around.write("a.txt", "old").string()}, "Prices");
  // Succeeds without overwrite: naming a listed copy is itself the consent to replace it.
  EXPECT_EQ(upload({{"replaces", copy}}).payload.get("rel"), copy);
  EXPECT_EQ(hub.read(copy), "hi");
  // The copy keeps its single entry in the list instead of gaining a second one.
  EXPECT_EQ(sources::list_sources(hub.path()).size(), 1u);
  // It names no copy of that file.
  for (const std::string other :
       {"cards/_files/.sources.json", "tarnvel.yml", "cards/_files/sources/../a.txt"})
    EXPECT_NE(upload({{"replaces", other}, {"overwrite", true}}).payload.get("rel"), other);
  EXPECT_TRUE(hub.rebuilt());
}

TEST_F(Files, a_pasted_image_is_deleted_again_unless_the_card_shows_it) {
  const auto remove = [&](const std::string& name) {
    return Api::call(&FilesAPI::_card_files, hub.path(), "K-1", Map{{"remove", name}}).payload.get("removed");
  };
  hub.add_card("K-1");
  attach("K-1", {"seen.png", "slip.png"}, true);
  // The card now holds a link to seen.png in the form the handler looks for; slip.png has none.
  hub.add_card("K-1", "", "![seen.png](../_files/k-1/seen.png)\n");
  EXPECT_EQ(remove("seen.png"), false);
  // The path does lead to slip.png, but only a bare file name is taken.
  EXPECT_EQ(remove("../k-1/slip.png"), false);
  EXPECT_EQ(remove("slip.png"), true);
  // Deleting the same file twice is no error; the second call just reports false.
  EXPECT_EQ(remove("slip.png"), false);
  EXPECT_TRUE(is_file(hub.path() / "cards/_files/k-1/seen.png"));
  EXPECT_TRUE(hub.rebuilt());
}

// The blanks around the lane and the note are trimmed, and without an actor the entry is the
// manager's.
TEST_F(Files, a_request_goes_to_the_inbox) {
  EXPECT_EQ(
      shown(upload({{"lane", " request "}, {"note", " Read it "}})),
      R"(200 {"ok": true, "name": "a.txt", "rel": "cards/_files/a.txt", "size": 2, "intake": true, "actor": "manager"})");
  EXPECT_THAT(hub.read("cards/_inbox.md"),
              HasSubstr("📝 request via the ingest door: [a.txt](cards/_files/a.txt) — Read it_"));
  // The two lanes exclude each other: what goes to the inbox is not listed as a source.
  EXPECT_TRUE(sources::list_sources(hub.path()).empty());
}

TEST_F(Files, a_source_that_cannot_be_listed_is_stored_and_told) {
  // Content that cannot be read as a list, so that registering the upload fails after the file has
  // been stored.
  hub.write("cards/_files/.sources.json", "broken");
  // Must exist before the upload, whose handler prints the message.
  const Capture output;
  EXPECT_EQ(upload().status, 200);
  hub.rebuilt();
  EXPECT_THAT(output.text(), HasSubstr("cards/_files/a.txt is stored, but not listed as a source: "));
}

TEST_F(Files, a_refused_upload_writes_nothing) {
  // Makes "ts-12" the name of a card's folder. The last upload of this test, minutes-12, looks
  // alike but belongs to no card and is accepted.
  hub.add_card("TS-12");
  // Brings about the conflict in the last case, where overwrite is the text "true" and not a
  // boolean.
  hub.write("cards/_files/a.txt", "old");
  // The first two cases each break two rules and so fix the order of the checks: the name is
  // judged before the dir, and the dir before the content. "aGk" is refused for its missing
  // padding, and the 413 case is one byte above the limit.
  const std::pair<Map, std::string_view> cases[] = {
      {{{"name", "../a"}, {"dir", ".."}},
       R"(400 {"ok": false, "error": "invalid file name — use one basename;)"},
      {{{"dir", "x/../.."}, {"content_b64", 1}},
       R"(400 {"ok": false, "error": "invalid dir — relative folder)"},
      {{{"content_b64", nullptr}}, "content_b64 must be a base64 string"},
      {{{"dir", "x"}, {"content_b64", "aGk"}}, "invalid base64 content"},
      {{{"content_b64", bytes(MEGABYTE / 2 + 1)}},
       R"x(413 {"ok": false, "error": "file exceeds files.max_mb cap (0.5 MB)", "field": "content_b64"})x"},
      {{{"name", "Sources"}}, "a file cannot be called Sources here"},
      {{{"name", "ts-12"}}, "a file cannot be called ts-12 here"},
      {{{"overwrite", "true"}},
       R"(409 {"ok": false, "error": "file already exists — pass overwrite: true to replace it", "field": "name"})"},
  };
  const auto before = hub.files();
  for (const auto& [fields, refusal] : cases) EXPECT_THAT(shown(upload(fields)), HasSubstr(refusal));
  EXPECT_EQ(hub.files(), before);
  EXPECT_EQ(upload({{"name", "minutes-12"}}).status, 200) << "no card is called that";
}

TEST_F(Files, nothing_is_stored_in_a_cards_folder_that_leads_out) {
  SKIP_WITHOUT_LINKS();
  hub.add_card("K-1");
  // The cards folder moves out of the hub and a link takes its place. Every path below it still
  // looks right by its spelling; resolving the link is what shows that it leads out.
  fs::rename(hub.path() / "cards", hub.around / "private");
  fs::create_directory_symlink(hub.around / "private", hub.path() / "cards");
  const auto before = hub.files();
  EXPECT_THAT(shown(upload()), HasSubstr("invalid dir"));
  EXPECT_THAT(shown(attach("K-1", {"a.txt"}, false)), HasSubstr("leads out of the hub"));
  EXPECT_EQ(hub.files(), before);
}

TEST_F(Files, the_inbox_and_the_list_of_sources_are_not_written_through_a_link) {
  SKIP_WITHOUT_LINKS();
  const fs::path settings = hub.around.write("settings.json", "{}");
  fs::create_directories(hub.path() / "cards/_files");
  fs::create_symlink(settings, hub.path() / "cards/_files/.sources.json");
  fs::create_symlink(settings, hub.path() / "cards/_inbox.md");
  const Capture output;
  upload();
  // The inbox refuses the link by throwing, and the handler lets that through. In the upload
  // before it, a failure to list the source would be caught and printed.
  EXPECT_THROW(upload({{"name", "b.txt"}, {"lane", "request"}}), ValueError);
  hub.rebuilt();
  // Both links point to this one file, so a write through either would show here.
  EXPECT_EQ(hub.around.read("settings.json"), "{}");
}

TEST_F(Files, an_upload_never_writes_through_a_link) {
  SKIP_WITHOUT_LINKS();
  const fs::path outside = hub.around.write("private/a.txt", "mine").parent_path(),
                 kept = hub.path() / "cards/_files";
  // Sets up three kinds of link: a folder among the sources, a file whose target exists, and
  // b.txt, whose target does not exist yet.
  fs::create_directories(kept / "sources");
  fs::create_directory_symlink(outside, kept / "sources/x");
  fs::create_symlink(outside / "a.txt", kept / "a.txt");
  fs::create_symlink(outside / "new.txt", kept / "b.txt");
  EXPECT_THAT(shown(upload({{"dir", "x/deeper"}})), HasSubstr("invalid dir"));
  // A link without a target still takes the name. Were it followed, new.txt would appear outside
  // the hub.
  EXPECT_EQ(upload({{"name", "b.txt"}}).status, 409);
  // Overwriting replaces the link and not the file behind it, as the last line of the test
  // confirms.
  EXPECT_EQ(upload({{"overwrite", true}}).status, 200);
  // The linked folder is listed by its name, but opening it is refused.
  EXPECT_THAT(browse("sources"), HasSubstr(R"("dirs": [{"name": "x", "path": "x"}])"));
  EXPECT_THAT(browse("sources", "x"), HasSubstr("path escapes the root"));
  // Removes the links themselves and leaves their targets alone. Now the sources folder as a whole
  // leads outside.
  fs::remove_all(kept / "sources");
  fs::create_directory_symlink(outside, kept / "sources");
  EXPECT_THAT(browse("sources"), Not(HasSubstr("cards/_files/sources/a.txt")));

  hub.rebuilt();
  // In the last round even cards/_files is a link, so both the upload and the card's folder have
  // to be refused.
  fs::remove_all(kept);
  fs::create_directory_symlink(outside, kept);
  EXPECT_THAT(shown(upload({{"name", "c.txt"}})), HasSubstr("invalid dir"));
  hub.add_card("K-1");
  EXPECT_THAT(shown(attach("K-1", {"c.txt"}, false)), HasSubstr("cards/_files/k-1 leads out of the hub"));
  // Neither new.txt nor c.txt nor the folder "deeper" has been made outside.
  EXPECT_EQ(list_names(outside), std::vector<std::string>{"a.txt"});
  EXPECT_EQ(hub.around.read("private/a.txt"), "mine");
}

TEST_F(Files, are_attached_to_a_card_all_or_none) {
  hub.add_card("K-1");
  const auto before = hub.files();
  EXPECT_EQ(shown(attach("K-2", {"a.png"}, false)), R"(404 {"ok": false, "error": "unknown card K-2"})");
  EXPECT_THAT(shown(attach("K-1", {}, false)),
              HasSubstr("files must be a non-empty list of {name, content_b64}"));
  // One name that does not fit refuses the whole request, including the a.png that would have
  // passed.
  EXPECT_EQ(
      shown(attach("K-1", {"a.png", "b.svg"}, true)),
      R"x(400 {"ok": false, "error": "b.svg is not an inline image — only png · jpg · jpeg · gif · webp can be )x"
      R"x(pasted into a card (svg stays a download-only attachment)", "field": "files"})x");
  EXPECT_THAT(shown(attach("K-1", {""}, true)), HasSubstr("(unnamed) is not an inline image"));
  // Compared after four refusals: unknown card, empty list, wrong kind and missing name.
  EXPECT_EQ(hub.files(), before);

  // The key is found in either case and answered as the card has it, while the folder is in lower
  // case. The file keeps the spelling of its name although its extension is compared without case.
  EXPECT_EQ(shown(attach("k-1", {"a.PNG"}, true)),
            R"(200 {"ok": true, "key": "K-1", "files": [{"name": "a.PNG", "rel": "cards/_files/k-1/a.PNG", )"
            R"("href": "../_files/k-1/a.PNG"}], "count": 1})");
  // Without images_only any kind goes, even a name with no extension, and the log line speaks of
  // files instead of images.
  attach("K-1", {"b.svg", "c"}, false);
  EXPECT_THAT(hub.card("K-1"), AllOf(HasSubstr("🖼 1 image(s) added by manager: a.PNG_"),
                                     HasSubstr("📎 2 file(s) attached by manager: b.svg, c_")));
  EXPECT_TRUE(hub.rebuilt());
}

TEST_F(Files, an_image_is_flagged_clean) {
  hub.add_card("K-1");
  hub.write("cards/_files/k-1/a.png", "x");
  const auto flag = [&](const Map& fields) {
    Map req{{"key", "K-1"}, {"name", "a.png"}, {"actor", " ada "}};
    req.merge(fields);
    return Api::call(&FilesAPI::_files_clean, hub.path(), req);
  };
  EXPECT_EQ(flag({{"name", "gone.png"}}).status, 400);
  // Null means off. The image was not flagged, so nothing changes and, as the next line checks,
  // nothing is rebuilt.
  EXPECT_EQ(flag({{"on", nullptr}}).payload.get("changed"), false);
  EXPECT_FALSE(hub.rebuilt());
  // With no `on` at all the flag is set.
  EXPECT_EQ(flag({}).payload.get("changed"), true);
  EXPECT_THAT(hub.card("K-1"), HasSubstr("by ada"));
  EXPECT_TRUE(hub.rebuilt());
}

TEST_F(Files, are_browsed_one_folder_at_a_time) {
  // The listing expected below has neither .env nor the folder bin, and puts a.md before B.md, so
  // case does not decide the order.
  for (const std::string name : {"src/B.md", "src/a.md", "src/.env", "src/bin/x", "src/lib/x"})
    hub.around.write("app/" + name, "12");
  // The "lib/.." in the path is resolved to find the folder but kept in the paths of the answer.
  EXPECT_EQ(
      browse("repo:app", " src\\lib/.. "),
      R"(200 {"dirs": [{"name": "lib", "path": "src/lib/../lib"}], "files": [)"
      R"({"name": "a.md", "path": "src/lib/../a.md", "rel": "repo:app/src/lib/../a.md", "kind": "markdown", "bytes": 2}, )"
      R"({"name": "B.md", "path": "src/lib/../B.md", "rel": "repo:app/src/lib/../B.md", "kind": "markdown", "bytes": 2}]})");

  const std::string id =
      sources::register_dir_root(hub.path(), hub.around.write("papers/p.pdf", "").parent_path(), "", "").id;
  EXPECT_THAT(browse("dir:" + id), HasSubstr("\"rel\": \"dir:" + id + "/p.pdf\""));
  upload();
  upload({{"dir", "x"}});
  // The empty root shows two places at once: folder x from the sources, and a.txt from
  // cards/_files.
  EXPECT_EQ(
      browse(""),
      R"(200 {"dirs": [{"name": "x", "path": "x"}], "files": [)"
      R"({"name": "a.txt", "path": "a.txt", "rel": "cards/_files/a.txt", "kind": "text", "bytes": 2}]})");
  EXPECT_THAT(browse("sources", "x"), HasSubstr(R"("rel": "cards/_files/sources/x/a.txt")"));
}

TEST_F(Files, browsing_stays_inside_its_root) {
  hub.around.write("app/a.md", "");
  const std::string empty = R"(200 {"dirs": [], "files": []})",
                    escapes = R"(400 {"error": "path escapes the root"})";
  EXPECT_EQ(browse("repo:app", "../hub"), escapes);
  // The doubled slash at the front must not turn an absolute path into one that is accepted.
  EXPECT_EQ(browse("repo:app", (hub.around / "app").generic_string().insert(0, "/")), escapes);
  // The length is given because a plain literal would end at the zero byte, leaving just "..".
  EXPECT_EQ(browse("repo:app", std::string("..\0/app", 7)), R"(400 {"error": "unreadable path"})");
  // A file in place of a folder, and on the next line a repo without a path, give an empty listing
  // and not an error.
  EXPECT_EQ(browse("repo:app", "a.md"), empty);
  EXPECT_EQ(browse("repo:far"), empty);
  EXPECT_EQ(browse("repo:"), R"(404 {"error": "unknown repo: "})");
  EXPECT_EQ(browse("dir:x"), R"(404 {"error": "unknown material root: x"})");
  // Names of roots are matched with their case: "sources" is known, "Sources" is not.
  EXPECT_EQ(browse("Sources"), R"(404 {"error": "unknown root: Sources"})");
}

}  // namespace
}  // namespace tarnvel::web_files
