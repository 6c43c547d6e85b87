/*
 * Checks which doubled keys are reported, writing each as its path and two lines.
 */
#include "tarnvel/base/yaml_doubles.h"

#include <gtest/gtest.h>

namespace tarnvel {
namespace {

std::string shown(std::string_view text) {
  std::string all;
  for (const DoubledKey& key : doubled_keys(text)) {
    all += key.path + " " + std::to_string(key.first) + " " + std::to_string(key.last) + "; ";
  }
  return all;
}

TEST(DoubledKeys, are_found_in_their_own_mapping_only) {
  EXPECT_EQ(shown("labels: [a]\nb:\n  labels: 1\nlabels: [c]\n"), "labels 1 4; ");
  EXPECT_EQ(shown("card:\n  status: A\n  x: {status: 1}\n  status: B\n  status: C\n"),
            "card.status 2 4; card.status 4 5; ");
  // Each item is a mapping of its own, so only the third has a doubled name; the path carries no
  // index.
  EXPECT_EQ(shown("sections:\n- name: a\n- name: b\n- name: c\n  name: d\n"), "sections.name 4 5; ");
  EXPECT_EQ(shown("- name: c\n  name : d\n"), "name 1 2; ");
  EXPECT_EQ(shown("a: 1\n'a': 2\n"), "a 1 2; ");
  // Neither repeated merge keys nor a k beside a merged k count, and a list may be a key.
  EXPECT_EQ(shown("a: &x {k: 1}\nb: {<<: *x, <<: *x, ? [1] : 2, k: 3}\n"), "");
  EXPECT_EQ(shown("a: 1\na: 2\n<<<<<<< HEAD\n"), "") << "no YAML";
  EXPECT_EQ(shown(""), "");
}

}  // namespace
}  // namespace tarnvel
