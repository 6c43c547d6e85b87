/*
 * Checks how pack files on disk become library rows, when the cached library is built again, and
 * when the content service takes precedence. The fixture acts as the service: rows_ sets what it
 * serves, and files are written into its temporary roots. Libraries are shared pointers, so
 * comparing two of them asks whether they are the same object, not whether their contents match.
 */
#include <gmock/gmock.h>

#include "tarnvel/core/packs/machine_fixture.h"
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {
namespace {

class Catalogue : public Machine {
 protected:
  // While rows_ is empty the base class answers, and library then shows the local packs.
  std::vector<Value> packs_catalog() override { return rows_.empty() ? Service::packs_catalog() : rows_; }

  std::vector<Value> rows_;
};

TEST_F(Catalogue, LatestVersionsByDomainAndMission) {
  folder_.write("mine/ops/1/pack.yml", "{ name: Old, domain: Finance }");
  // The same id under a second root: both versions must be listed, and the name must come from
  // version 2.
  folder_.write("data/packs/ops/2/pack.yml",
                "{ name: New, domain: Finance, task_type: Closing, keywords: [a, 7], intake: { title: T } }");
  // Keywords and intake of the wrong kind are no error here; both must come out empty.
  folder_.write("mine/audit/1/pack.yml", "{ domain: Finance, task_type: Closing, keywords: a, intake: [] }");
  folder_.write("mine/early/1/pack.yml", "domain: Finance");
  // Invalid YAML, and below it a list at the top level, still give a row that is named by its id.
  folder_.write("mine/broken/3/pack.yml", "name: [");
  folder_.write("mine/a-list/1/pack.yml", "- name");
  folder_.write("mine/no-version/draft/pack.yml", "name: Draft");

  // The qualifier is needed because the variable hides the function from its own initializer.
  const Library library = packs::library();
  ASSERT_EQ(library->size(), 2U);
  const LibraryDomain& others = library->at(0);
  EXPECT_EQ(others.domain, "(uncategorized)");
  EXPECT_EQ(others.missions.at(0).id, "a-list");
  EXPECT_EQ(others.missions.at(1).name, "broken");
  const LibraryDomain& finance = library->at(1);
  ASSERT_EQ(finance.missions.size(), 3U);
  // "early" has no task type and so precedes the two closing missions, which are ordered by id.
  EXPECT_EQ(finance.missions[0].id, "early");
  EXPECT_EQ(finance.missions[1].id, "audit");
  EXPECT_TRUE(finance.missions[1].keywords.empty() && finance.missions[1].intake.empty());

  const Value ops = to_json(finance).get("missions").list().at(2);
  EXPECT_EQ(ops, Value(Map{{"task_type", "Closing"},
                           {"id", "ops"},
                           {"name", "New"},
                           {"description", ""},
                           {"category", ""},
                           {"keywords", List{"a", "7"}},
                           {"materials_examples", ""},
                           {"intake", Map{{"title", "T"}}},
                           {"latest", 2},
                           {"versions", List{1, 2}}}));
}

TEST_F(Catalogue, IsReadAgainOnlyAfterAChange) {
  // The counter runs for the whole process, so only differences from this start value mean
  // anything.
  const int builds = catalog_builds();
  const Library nothing = catalog();
  EXPECT_TRUE(nothing->empty());
  EXPECT_EQ(catalog(), nothing);
  EXPECT_EQ(catalog_builds(), builds + 1);
  const fs::path file = folder_.write("mine/ops/1/pack.yml", "domain: Finance");
  const Library one = catalog();
  EXPECT_EQ(one->size(), 1U);
  EXPECT_EQ(catalog(), one);
  // A shift by a full second changes the signature even where the file system stores coarse times.
  fs::last_write_time(file, fs::last_write_time(file) + std::chrono::seconds(1));
  EXPECT_NE(catalog(), one);
  EXPECT_NE(catalog(true), one);
  // Four builds: the empty library, the new file, the changed time and the forced call. The
  // repeated calls add none.
  EXPECT_EQ(catalog_builds(), builds + 4);
}

TEST_F(Catalogue, ServiceComesFirstWhenItsRowsAreWhole) {
  folder_.write("mine/local/1/pack.yml", "domain: Here");
  rows_ = {Map{{"id", "served"}, {"latest", 3}, {"versions", List{2, 3}}, {"domain", "There"}}};
  EXPECT_EQ(library()->at(0).domain, "There");
  EXPECT_EQ(library()->at(0).missions.at(0).name, "served");
  // This row has no id, so the good row beside it is dropped as well and the local pack shows.
  rows_.push_back(Map{{"latest", 1}, {"versions", List{1}}});
  EXPECT_EQ(library()->at(0).domain, "Here");
  rows_.pop_back();
  // With this folder there is a companion, so the served row no longer counts and library returns
  // the cached object itself.
  fs::create_directories(folder_ / "data/dovrask_content/packs");
  EXPECT_EQ(library(), catalog());
}

}  // namespace
}  // namespace tarnvel::packs
