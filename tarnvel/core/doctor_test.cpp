/*
 * Builds up one hub step by step and diagnoses it after each, so every expectation rests on the
 * files written before it and the order matters.
 */
#include "tarnvel/core/doctor.h"

#include <gtest/gtest.h>

#include "tests/support/folder.h"

namespace tarnvel::doctor {
namespace {

TEST(Doctor, levels_in_order) {
  const testing::Folder hub;
  std::string settings =
      "project: {id: shop, name: Shop}\nworkspace: {code_repos: [{id: app, path: ../app}]}\n";
  // The settings are written anew each time, so a change to the string counts from the next
  // diagnosis on.
  const auto diagnosis = [&] {
    hub.write("tarnvel.yml", settings);
    return diagnose(config::load_config(hub.path()));
  };
  const auto expect = [&](const std::string& maturity, const std::string& next_step, std::size_t failed) {
    const Diagnosis found = diagnosis();
    EXPECT_EQ(found.maturity, maturity);
    EXPECT_TRUE(found.next_step.starts_with(next_step)) << found.next_step;
    // Every text starts with "", so an expected empty step needs this comparison as well.
    EXPECT_EQ(found.next_step.empty(), next_step.empty());
    EXPECT_EQ(!found.next_prompt.empty(), next_step.starts_with("write"));
    std::size_t count = 0;
    for (const Check& check : found.checks) count += !check.ok;
    EXPECT_EQ(count, failed);
  };

  hub.write("docs/execution-plan.md", " \n");
  hub.write("docs/README.md", "x");
  hub.write("docs/_notes.md", "x");
  hub.write("docs/runtime-testing.md", "x");
  // Of five checks only the testing page passes: the main page is blank, and README.md and
  // _notes.md are no code pages.
  expect("", "write the project bible", 4);
  hub.write("docs/execution-plan.md", "x");
  expect("", "write the project bible", 3);
  hub.write("docs/stack.md", "x");
  expect("L0", "define the sections", 2);
  // None of these three is a planned card: one lies outside any section, the others have "_" in
  // front of the folder or file name.
  hub.write("cards/about.md", "x");
  hub.write("cards/_files/note.md", "x");
  hub.write("cards/web/_progress.md", "x");
  settings += "sections: [{name: web}]\n";
  expect("L1", "plan the first cards — board › Plan, or /build-functional-card-shop", 1);
  hub.write("cards/web/checkout/p-1.md", "x");
  expect("L1", "", 0);
}

}  // namespace
}  // namespace tarnvel::doctor
