/*
 * Checks how text is cut into terms and sections, how sections are scored, when the stored index
 * is reused or rebuilt, and how hits are printed. The plain tests call the functions on literal
 * text; the fixture tests work on a small hub in a folder, with git repositories where ages
 * matter. There the files and `docs/_kb_index.json` carry state from call to call, so the order of
 * writing, committing, building and searching is part of what a test checks.
 */
#include "tarnvel/core/kb_search.h"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::kb_search {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using testing::Folder;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::MatchesRegex;
using ::testing::Not;

/// "heading level start-end", a row per section.
std::vector<std::string> outline(std::string_view text) {
  std::vector<std::string> rows;
  for (const KbSection& s : split_sections(text)) {
    rows.push_back(s.heading + " " + std::to_string(s.level) + " " + std::to_string(s.line_start) + "-" +
                   std::to_string(s.line_end));
  }
  return rows;
}

TEST(Terms, are_lower_case_words_without_stop_words) {
  // Dots, dashes and underscores hold a term together only between letters or digits, so "e.g."
  // loses its last dot and "__init__" its underscores. An accented letter splits a Latin word:
  // "Größe" leaves "gr", and the lone "e" is dropped like the "7". Scripts without blanks, and
  // Korean, give overlapping pairs: three characters make two terms, and the single 税 makes none.
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {"The Deploy, the BUILD", {"deploy", "build"}},
      {"v1.2.3 well-known e.g. a..b", {"v1.2.3", "well-known", "e.g", "a..b"}},
      {"__init__ -x- .env.", {"init", "env"}},
      {"naïve Größe 7 42 Łódź", {"na", "ve", "gr", "42"}},
      {"Оплата КАРТОЙ, в API-ключах", {"оплата", "картой", "api", "ключах"}},
      {"支払いの方法。サーバーv2", {"支払", "払い", "いの", "の方", "方法", "サー", "ーバ", "バー", "v2"}},
      {"주문은 사흘", {"주문", "문은", "사흘"}},
      {"भुगतान 税 ❤️", {"भुगतान"}},
      {"is a 1 . - _", {}},
  };
  for (const auto& [text, found] : cases) EXPECT_EQ(terms(text), found) << text;
}

TEST(Sections, cover_every_line_once) {
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {"", {"(preamble) 1 1-1"}},
      {"# Title\n\nIntro\n## A\nbody", {"Title 1 1-3", "A 2 4-5"}},
      {"## A\n### B \n", {"A 2 1-1", "B 3 2-3"}},
      {"#### x\n## A\r\n##\n## \n ## y\n##  ", {"(preamble) 1 1-1", "A 2 2-5", " 2 6-6"}},
      {"# \n# Late\n```\n## In a fence\n```", {"(preamble) 1 1-3", "In a fence 2 4-5"}},
  };
  for (const auto& [text, rows] : cases) EXPECT_EQ(outline(text), rows) << text;
}

TEST(Sections, count_terms_with_a_bonus_for_headings) {
  const std::vector<KbSection> sections = split_sections("# Title\n\nIntro\n## A\n| x |\n---\n body body \n");
  // The heading line is counted with the text and then gets a bonus of 2, so "title" has 1 + 2 =
  // 3. The 14 characters up to the end of "Intro" make 3.5, rounded up to 4 tokens.
  EXPECT_EQ(sections[0].tf, (TermCounts{{"title", 3}, {"intro", 1}}));
  EXPECT_EQ(sections[0].dl, 4);
  EXPECT_EQ(sections[0].first_line, "Intro");
  EXPECT_EQ(sections[0].tokens, 4);
  EXPECT_EQ(sections[1].tf, (TermCounts{{"body", 2}}));
  EXPECT_EQ(sections[1].first_line, "body body");
  const KbSection empty = split_sections("")[0];
  EXPECT_EQ(empty.tf, (TermCounts{{"preamble", 2}}));
  EXPECT_EQ(empty.first_line, "");
  // No word here is a term, yet the length is 1, which keeps the average length in `rank` above
  // zero.
  EXPECT_EQ(split_sections("## A\nis it")[0].dl, 1);
}

TEST(Sections, count_the_terms_of_every_script) {
  const KbSection section = split_sections("## Оплата\nAPI оплата")[0];
  EXPECT_EQ(section.tf, (TermCounts{{"оплата", 4}, {"api", 1}}));
  EXPECT_EQ(section.dl, 5);
}

TEST(Rank, by_bm25) {
  KbSection s1, s2, s3;
  s1.tf = {{"deploy", 3}}, s1.dl = 3;
  s2.tf = {{"deploy", 1}, {"build", 1}}, s2.dl = 2;
  s3.tf = {{"other", 4}}, s3.dl = 4;
  const std::vector<const KbSection*> sections = {&s1, &s2, &s3};
  const auto ranked = [&](std::string_view query, int top = 8) {
    std::vector<std::pair<std::size_t, double>> rows;
    for (const auto& [position, score] : rank(sections, query, top)) rows.emplace_back(position, score);
    return rows;
  };
  using Row = std::pair<std::size_t, double>;
  // The lengths 3, 2 and 4 average to 3. "deploy" is in two of three sections and weighs ln(1.5 /
  // 2.5 + 1) = 0.47. The first section has it three times at average length, which gives 3 * 2.5 /
  // (3 + 1.5) = 1.667, and 0.47 * 1.667 = 0.7833.
  EXPECT_THAT(ranked("Deploy"), ElementsAre(Row(0, 0.7833), Row(1, 0.5529)));
  EXPECT_THAT(ranked("deploy deploy"), ElementsAre(Row(0, 1.5667), Row(1, 1.1059)));
  EXPECT_THAT(ranked("build"), ElementsAre(Row(1, 1.1539)));
  // The sum is rounded, not its parts: 0.5529 and 1.1539 would add up to 1.7068.
  EXPECT_THAT(ranked("deploy the build"), ElementsAre(Row(1, 1.7069), Row(0, 0.7833)));
  EXPECT_THAT(ranked("deploy", 1), ElementsAre(Row(0, 0.7833)));
  EXPECT_THAT(ranked("deploy", 0), IsEmpty());
  EXPECT_THAT(ranked("the a 1"), IsEmpty());
  EXPECT_THAT(rank({}, "deploy"), IsEmpty());

  KbSection a, b;
  a.tf = b.tf = {{"x1", 1}};
  // Equal lengths and one occurrence each leave only the weight, ln(0.5 / 2.5 + 1) = 0.1823. A tie
  // keeps the sections in the order given.
  const std::vector<Ranked> equal = rank({&a, &b}, "x1");
  EXPECT_EQ(equal[0].position, 0u);
  EXPECT_EQ(equal[0].score, 0.1823);
}

class Search : public ::testing::Test {
 protected:
  Search() {
    folder.write("tarnvel.yml", "project: {id: shop}\n");
    folder.write("docs/api.md", "# API\n\nHow to \"call\" it — büro\n\n## Deploy\nPush the image.\n");
    folder.write("docs/web.md", "## Styles\nColours\n");
  }

  /// Builds an index that is, beyond doubt, younger than every file.
  void build_later() {
    // Puts at least 50 ms between the files written so far and the index; without the wait, both
    // could carry the same time stamp.
    const auto later = fs::file_time_type::clock::now() + std::chrono::milliseconds(50);
    while (fs::file_time_type::clock::now() < later) std::this_thread::yield();
    build_index(folder.path());
  }
  void set_date(std::string_view name, int hours_from_now) {
    fs::last_write_time(folder / name, fs::file_time_type::clock::now() + std::chrono::hours(hours_from_now));
  }
  std::vector<std::string> find(std::string_view query, const std::vector<std::string>& paths = {}) {
    std::vector<std::string> rows;
    for (const KbHit& hit : find_sections(folder.path(), query, 8, paths)) {
      rows.push_back(hit.path + ":" + std::to_string(hit.line_start) + "-" + std::to_string(hit.line_end));
    }
    return rows;
  }

  Folder folder;
};

TEST_F(Search, the_index_is_stored_on_one_line) {
  const KbIndex index = build_index(folder.path());
  const std::string stored = folder.read("docs/_kb_index.json");
  EXPECT_THAT(index.built_at, MatchesRegex("....-..-..T..:..:..\\+00:00"));
  // Compared byte for byte, so the order of the keys counts too. "API" has 1 from its line and 2
  // as heading; "how", "to" and "it" are stop words; "büro" leaves "ro", as the accent splits it
  // and a lone "b" is no term. 3 + 1 + 1 give the length 5.
  EXPECT_TRUE(stored.starts_with("{\"built_at\": \"" + index.built_at +
                                 "\", \"files\": {\"docs/api.md\": {\"sha\": \"" + index.files[0].second.sha +
                                 "\", \"bytes\": 61, \"tokens\": 15, \"class\": \"bible\", \"sections\": "
                                 "[{\"heading\": \"API\", \"level\": 1, "
                                 "\"line_start\": 1, \"line_end\": 4, \"tokens\": 8, \"first_line\": \"How "
                                 "to \\\"call\\\" it — büro\", "
                                 "\"tf\": {\"api\": 3, \"call\": 1, \"ro\": 1}, \"dl\": 5}, "))
      << stored;
  EXPECT_TRUE(stored.ends_with("\"age\": null}}, \"scanned\": 2, \"sections\": 3}")) << stored;
  EXPECT_EQ(json_line(json_parse(stored)), stored);

  const KbIndex loaded = load_index(folder.path());
  ASSERT_EQ(loaded.files.size(), 2u);
  EXPECT_EQ(loaded.files[0].second.sections[0].tf, index.files[0].second.sections[0].tf);
  // Given a list of terms, loading leaves out the counts of the others, here "api" and "ro".
  EXPECT_EQ(load_index(folder.path(), std::vector<std::string>{"call"}).files[0].second.sections[0].tf,
            (TermCounts{{"call", 1}}));
}

TEST_F(Search, a_link_in_place_of_the_index_is_not_followed) {
  const fs::path notes = folder.write("notes", "mine");
  SKIP_WITHOUT_LINKS();
  // The link stands where the index belongs. The build has to replace it, since writing through it
  // would overwrite `notes`.
  fs::create_symlink(notes, index_path(folder.path()));
  build_index(folder.path());
  EXPECT_EQ(folder.read("notes"), "mine");
  EXPECT_EQ(load_index(folder.path()).files.size(), 2u);
}

TEST_F(Search, a_build_splits_only_changed_files) {
  EXPECT_EQ(build_index(folder.path()).scanned, 2);
  EXPECT_EQ(build_index(folder.path()).scanned, 0);
  folder.write("docs/web.md", "## Styles\r\nColours\n");
  // The third argument keeps the result from being stored, so the next build finds the same page
  // changed once more.
  const KbIndex unsaved = build_index(folder.path(), false, false);
  EXPECT_EQ(unsaved.scanned, 1);
  EXPECT_EQ(build_index(folder.path()).scanned, 1);
  EXPECT_EQ(build_index(folder.path(), true).scanned, 2);
  fs::remove(folder / "docs/web.md");
  EXPECT_EQ(build_index(folder.path()).files.size(), 1u);

  // Broken JSON, wrong types at several depths and invalid UTF-8 load as an empty index and raise
  // no error. The build then starts from nothing and splits the one page left.
  for (const std::string damaged :
       {"", "{", "[]", "3", "{\"files\": 3}", "{\"files\": {\"a\": []}}",
        "{\"files\": {\"a\": {\"sections\": [3]}}}",
        "{\"files\": {\"a\": {\"sections\": [{\"tf\": {\"x\": {}}}]}}}", "{\"files\": {\"\xff\": {}}}"}) {
    folder.write("docs/_kb_index.json", damaged);
    EXPECT_THAT(load_index(folder.path()).files, IsEmpty()) << damaged;
    EXPECT_EQ(build_index(folder.path()).scanned, 1) << damaged;
  }
}

TEST_F(Search, finds_every_script) {
  folder.write("docs/ru.md",
               "# Магазин\n\n## Оплата картой\nПокупатель платит.\n\n## Доставка\nНа следующий день.\n");
  folder.write("docs/ja.md", "## 支払い方法\nカードで支払います。\n\n## 配送\n翌日に届きます。\n");
  // The query is lower-cased like the page. "支払い" is searched as the pairs 支払 and 払い, which both
  // occur in the first section and not in the second.
  EXPECT_THAT(find("ОПЛАТА"), ElementsAre("docs/ru.md:3-5"));
  EXPECT_THAT(find("支払い"), ElementsAre("docs/ja.md:1-3"));
  EXPECT_THAT(find("配送"), ElementsAre("docs/ja.md:4-6"));
}

TEST_F(Search, a_search_sees_the_files_as_they_are) {
  EXPECT_THAT(find("deploy"), ElementsAre("docs/api.md:5-7"));
  build_later();
  const std::string stored = folder.read("docs/_kb_index.json");
  EXPECT_THAT(find("deploy"), ElementsAre("docs/api.md:5-7"));
  EXPECT_EQ(folder.read("docs/_kb_index.json"), stored) << "nothing changed, nothing is built";

  folder.write("docs/api.md", "# API\n\n\nMore\n\n## Deploy\nPush the image.\n");
  EXPECT_THAT(find("deploy"), ElementsAre("docs/api.md:6-8"));
  folder.write("docs/new.md", "How we deploy\n");
  fs::remove(folder / "docs/api.md");
  EXPECT_THAT(find("deploy"), ElementsAre("docs/new.md:1-2"));
}

TEST_F(Search, the_date_of_a_file_does_not_matter) {
  set_date("docs/api.md", 24);
  build_later();
  const auto stored = fs::last_write_time(index_path(folder.path()));
  EXPECT_THAT(find("styles"), ElementsAre("docs/web.md:1-3"));
  EXPECT_EQ(fs::last_write_time(index_path(folder.path())), stored) << "nothing changed, nothing is built";

  // "Stylez" has as many bytes as "Styles" and the date is set a day back, so the change shows
  // neither in the size nor as a date newer than the index.
  folder.write("docs/web.md", "## Stylez\nColours\n");
  set_date("docs/web.md", -24);
  EXPECT_THAT(find("stylez"), ElementsAre("docs/web.md:1-3"));
}

TEST_F(Search, changed_and_new_pages_get_their_ages_at_once) {
  build_later();
  folder.write("docs/web.md", "deploy");
  folder.write("docs/new.md", "deploy");
  testing::make_repository(folder.path());
  EXPECT_THAT(find_sections(folder.path(), "deploy", 8, {"docs/web.md", "docs/new.md"}),
              ::testing::AllOf(::testing::SizeIs(2),
                               ::testing::Each(::testing::Field(&KbHit::age, ::testing::Ne(std::nullopt)))));
}

TEST_F(Search, a_commit_makes_a_page_young_again) {
  const auto commit = [&](const std::string& day) {
    const testing::Env date("GIT_COMMITTER_DATE", day + "T12:00:00Z");
    testing::git(folder.path(), {"add", "-A"});
    testing::git(folder.path(), {"commit", "-q", "-m", day});
  };
  const auto ages = [&] {
    std::vector<int> found;
    for (const KbHit& hit : find_sections(folder.path(), "deploy styles"))
      found.push_back(hit.age.value_or(-1));
    std::ranges::sort(found);
    return found;
  };
  const Date now = today();
  testing::git(folder.path(), {"init", "-q"});
  commit(date_text(add_days(now, -20)));
  EXPECT_THAT(ages(), ElementsAre(20, 20));
  folder.write("docs/api.md", "# API\n\n## Deploy\nPush it.\n");
  EXPECT_THAT(ages(), ElementsAre(20, 20));
  build_later();
  // This commit changes `docs/api.md` but not `docs/web.md`, so only one age falls to 3.
  commit(date_text(add_days(now, -3)));
  EXPECT_THAT(ages(), ElementsAre(3, 20));
}

TEST_F(Search, an_index_of_an_older_version_is_read) {
  build_index(folder.path());
  // Rewrites the index to the older form, in which `all_terms` holds the length and `dl` another
  // number: reading must give 5, not 1.
  std::string older =
      replace_all(folder.read("docs/_kb_index.json"), "\"dl\": 5}", "\"dl\": 1, \"all_terms\": 5}");
  older.replace(older.size() - 1, 1, ", \"version\": 2, \"head\": \"12ab\"}");
  folder.write("docs/_kb_index.json", older);
  EXPECT_EQ(load_index(folder.path()).files.at(0).second.sections.at(0).dl, 5);
}

TEST_F(Search, ages_are_those_of_the_branch_and_of_every_page) {
  const Date now = today();
  const auto commit = [&](int days_ago) {
    const testing::Env date("GIT_COMMITTER_DATE", date_text(add_days(now, -days_ago)) + "T12:00:00Z");
    testing::git(folder.path(), {"add", "-A"});
    testing::git(folder.path(), {"commit", "-q", "-m", "x"});
  };
  const auto age_of = [&](const std::string& page) {
    return find_sections(folder.path(), "deploy", 8, {page}).at(0).age;
  };
  folder.write("notes/plan.md", "deploy");
  testing::git(folder.path(), {"init", "-q", "-b", "main"});
  commit(20);
  testing::git(folder.path(), {"checkout", "-q", "-b", "idea"});
  folder.write("docs/api.md", "## Deploy\nNow.\n");
  commit(2);
  EXPECT_EQ(age_of("docs/api.md"), 2);
  testing::git(folder.path(), {"checkout", "-q", "main"});
  EXPECT_EQ(age_of("docs/api.md"), 20) << "the other branch does not count";
  folder.write("tarnvel.yml", "project: {id: shop}\nknowledge: [{path: notes/plan.md}]\n");
  EXPECT_EQ(age_of("notes/plan.md"), 20) << "a page that was listed later has its age as well";
}

TEST_F(Search, a_page_of_a_submodule_has_the_age_it_has_there) {
  const auto commit = [&](const fs::path& repository, int days_ago) {
    const testing::Env date("GIT_COMMITTER_DATE", date_text(add_days(today(), -days_ago)) + "T12:00:00Z");
    testing::git(repository, {"init", "-q"});
    testing::git(repository, {"add", "-A"});
    testing::git(repository, {"commit", "-q", "-m", "x"});
  };
  folder.write("docs/guide/start.md", "deploy");
  // The inner repository comes first, because git refuses to add a nested repository without a
  // commit. The outer one then records only a link to that commit, not `start.md`, so the age of 5
  // has to come from the inner history.
  commit(folder / "docs/guide", 5);
  commit(folder.path(), 9);
  // The second pass runs after `docs/web.md` has changed, so the ages must outlast an update of
  // the index.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(find_sections(folder.path(), "deploy", 8, {"docs/guide/start.md"}).at(0).age, 5);
    EXPECT_EQ(find_sections(folder.path(), "deploy", 8, {"docs/api.md"}).at(0).age, 9);
    folder.write("docs/web.md", "## Styles\nBlack\n");
  }
}

TEST_F(Search, works_where_nothing_can_be_written_in_the_folder_of_git) {
  testing::make_repository(folder.path());
  build_index(folder.path());
  // Where the build has left a file with this prefix in `.git`, a folder takes its place, and no
  // file can be written under that name.
  for (const fs::directory_entry& entry : fs::directory_iterator(folder / ".git")) {
    const fs::path note = entry.path();
    if (!note.filename().string().starts_with("tarnvel-index-")) continue;
    fs::remove(note);
    fs::create_directory(note);
    break;
  }
  fs::remove(index_path(folder.path()));
  EXPECT_THAT(find("deploy"), ElementsAre("docs/api.md:5-7"));
}

TEST_F(Search, ages_of_a_section_in_another_repository_go_on) {
  SKIP_WITHOUT_LINKS();
  const Folder elsewhere;
  testing::git(elsewhere.path(), {"init", "-q"});
  fs::create_directories(folder / "cards");
  fs::create_directory_symlink(elsewhere.path(), folder / "cards/api");
  const Date now = today();
  const auto age_after_commit = [&](int days_ago) {
    elsewhere.write("_progress.md", "rollout " + std::to_string(days_ago));
    const testing::Env date("GIT_COMMITTER_DATE", date_text(add_days(now, -days_ago)) + "T12:00:00Z");
    testing::git(elsewhere.path(), {"add", "-A"});
    testing::git(elsewhere.path(), {"commit", "-q", "-m", "x"});
    build_index(folder.path());
    return find_sections(folder.path(), "rollout").at(0).age;
  };
  EXPECT_EQ(age_after_commit(20), 20);
  // The next day.
  const std::string index = "docs/_kb_index.json", day = utc_seconds(wall_now()).substr(0, 10);
  // Today's UTC date becomes an old one throughout the stored index, which makes it look built on
  // an earlier day without touching the clock.
  folder.write(index, replace_all(folder.read(index), day, "2020-01-01"));
  EXPECT_EQ(age_after_commit(3), 3);
}

TEST_F(Search, docs_that_a_link_leads_out_of_the_repository_get_no_index) {
  const Folder elsewhere;
  fs::rename(folder / "docs", elsewhere / "docs");
  SKIP_WITHOUT_LINKS();
  // The pages now lie outside and are reached through the link. They are still searched, but an
  // index stored beside them would be written into that outside folder.
  fs::create_directory_symlink(elsewhere / "docs", folder / "docs");
  EXPECT_THAT(find("deploy"), ElementsAre("docs/api.md:5-7"));
  EXPECT_FALSE(fs::exists(index_path(folder.path())));
}

TEST_F(Search, what_lies_outside_the_repository_is_found_and_not_stored) {
  const Folder documents;
  documents.write("diary.md", "## Holidays\nIn Lisbon\n");
  folder.write("tarnvel.yml", "project: {id: shop}\nknowledge: [{path: " +
                                  fs::relative(documents.path(), folder.path()).generic_string() + "}]\n");
  testing::make_repository(folder.path());
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(find("lisbon"), ElementsAre(::testing::EndsWith("/diary.md:1-3")));
    // "isbon" matches with a capital or a small L, so neither the first line nor the lower-cased
    // terms may have been stored.
    EXPECT_THAT(folder.read("docs/_kb_index.json"), AllOf(HasSubstr("Colours"), Not(HasSubstr("isbon"))));
  }
}

TEST_F(Search, named_files_are_a_pool_of_their_own) {
  folder.write("docs/more.md", "deploy deploy deploy");
  EXPECT_THAT(find("deploy", {"docs/api.md", "docs/none.md"}), ElementsAre("docs/api.md:5-7"));
  EXPECT_THAT(find("deploy", {"docs/none.md"}), IsEmpty());
  EXPECT_THAT(find("the"), IsEmpty());

  KbIndex index = load_index(folder.path());
  // An index with files is searched as handed over: cut to `docs/api.md`, it gives one hit
  // although `docs/more.md` matches on disk. An empty one counts as none.
  index.files.resize(1);
  EXPECT_EQ(find_sections(folder.path(), "deploy", 8, {}, &index).size(), 1u);
  index.files.clear();
  EXPECT_EQ(find_sections(folder.path(), "deploy", 8, {}, &index).size(), 2u);
}

TEST_F(Search, a_hub_without_docs_is_searched_and_left_alone) {
  fs::remove_all(folder / "docs");
  folder.write("cards/api/_progress.md", "deploy");
  EXPECT_THAT(find("deploy"), ElementsAre("cards/api/_progress.md:1-1"));
  EXPECT_FALSE(is_dir(folder / "docs"));
}

TEST_F(Search, section_text_gives_the_lines_as_they_stand) {
  // "\r\n", a lone "\r" and "\n" each end a line. The byte 0xff is not valid UTF-8 and comes back
  // as U+FFFD.
  folder.write("docs/api.md", "1\r\n2\r3\n4 \xff\n");
  const auto lines = [&](int start, int end, const char* path = "docs/api.md") {
    KbHit hit;
    hit.path = path;
    hit.line_start = start;
    hit.line_end = end;
    return section_text(folder.path(), hit);
  };
  EXPECT_EQ(lines(2, 4), "2\n3\n4 \uFFFD");
  EXPECT_EQ(lines(4, 99), "4 \uFFFD\n");
  EXPECT_EQ(lines(50, 60), "");
  EXPECT_EQ(lines(1, 2, "docs/none.md"), "");
  EXPECT_EQ(lines(1, 2, "docs"), "");
}

TEST(Hits, are_shown_as_a_table) {
  EXPECT_EQ(format_hits({}),
            "no section matches — try other words (the index covers the bible, the knowledge sources and the "
            "trackers)");
  const KbHit guide = {"Deploy", 2, 12, 40, 412, "", "docs/guide.md", {}, 0.7833};
  // Numbers wider than their columns push the row to the right and are not cut, whereas the first
  // line is cut from 160 characters to 110.
  const KbHit old = {"Büro", 1, 1, 2, 123456, std::string(160, 'x'), "docs/old.md", 1234, 12.345};
  EXPECT_EQ(format_hits({guide, old}),
            " score  ~tok  age  location · heading\n"
            "  0.78   412    —  docs/guide.md:L12-L40 · Deploy\n"
            " 12.35 123456 1234d  docs/old.md:L1-L2 · Büro\n"
            "                   " +
                std::string(110, 'x') +
                "\n\nread a hit by its RANGE (sed -n 'A,Bp' / Read offset+limit) — never "
                "the whole file");
  EXPECT_EQ(
      json_line(guide.to_json()),
      R"({"heading": "Deploy", "level": 2, "line_start": 12, "line_end": 40, "tokens": 412, "first_line": "", )"
      R"("path": "docs/guide.md", "age": null, "score": 0.7833})");
}

}  // namespace
}  // namespace tarnvel::kb_search
