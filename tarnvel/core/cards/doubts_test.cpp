#include <gmock/gmock.h>

#include "tarnvel/core/cards.h"
#include "tests/support/folder.h"

namespace tarnvel::cards {
namespace {

using ::testing::ElementsAre;

TEST(Doubts, name_what_readable_cards_get_wrong) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "");
  // Clones in which cards are made apart give the same next key.
  hub.write_card("a/k-1.md", "key: K-1, status: wip, dependsOn: [k-2, K-99]");
  hub.write_card("b/x/k-1.md", "key: k-1, status: Draft");
  for (int i = 2; i < 9; ++i) {
    const std::string key = "K-" + std::to_string(i);
    hub.write_card("b/" + key + ".md", "key: " + key + ", status: Accepted");
  }
  hub.write_card("b/done.md", "key: K-20, status: Done, dependsOn: K-98");
  hub.write_card("b/story.md", "key: ST-1, type: story, status: Parked");
  const Config cfg = config::load_config(hub.path());
  EXPECT_THAT(find_doubts(cfg, collect(cfg)),
              ElementsAre("K-1 is the key of 2 cards — give the newer ones a new key and file name: "
                          "cards/a/k-1.md, cards/b/x/k-1.md",
                          "the hub has no status 'Accepted', it counts as one to do: "
                          "K-2, K-3, K-4, K-5, K-6 and 2 more",
                          "no card is called K-99, for which K-1 waits"));
}

}  // namespace
}  // namespace tarnvel::cards
