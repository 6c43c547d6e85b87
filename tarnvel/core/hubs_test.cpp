/*
 * Exercises the hub look-ups, the registry clean-up and the naming of working copies against real
 * folders and git repositories. The fixture writes configurations into its own folder and points
 * the registry there as well, so that each test starts without listings. Several tests build up
 * state step by step: a successful resolve_project may register what it found, and later
 * expectations depend on that.
 */
#include "tarnvel/core/hubs.h"

#include <gmock/gmock.h>

#include "tarnvel/base/errors.h"
#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::hubs {
namespace {

using ::testing::ElementsAre;
using testing::Env;
using testing::Folder;

class Hubs : public ::testing::Test {
 protected:
  // The id goes into the YAML unquoted, so a caller can break the file on purpose: "shop\n- ["
  // still declares shop but does not parse. A second call with the same name replaces the
  // configuration.
  fs::path make_hub(const std::string& name, const std::string& pid) {
    folder.write(name + "/tarnvel.yml", "project:\n  id: " + pid + "\n");
    return folder / name;
  }

  // An unexpected success comes back as "found …", so that the comparison in the test fails with
  // the path in view.
  std::string refusal(std::string_view pid, const fs::path& start) {
    try {
      return "found " + resolve_project(pid, start).string();
    } catch (const ExitRequest& request) {
      EXPECT_EQ(request.code, 1);
      return request.text;
    }
  }

  Folder folder;
  // Must stay below `folder`, from which its initializer takes the path. The leading dot keeps the
  // registry out of the folder search.
  Env registry_place{"TARNVEL_REGISTRY_DIR", (folder / ".machine").string()};
};

// A blank but quoted id is truthy before trimming and so yields an empty text, whereas 0 and ''
// count as no id at all.
TEST_F(Hubs, a_project_id_is_text_or_nothing) {
  const std::pair<std::string, std::optional<std::string>> cases[] = {
      {"project: {id: shop}", "shop"},
      {"project:\n  id: ' shop '\n", "shop"},
      {"project: {id: 42}", "42"},
      {"project: {id: '  '}", ""},
      {"project: {id: 0}", std::nullopt},
      {"project: {id: ''}", std::nullopt},
      {"project: shop", std::nullopt},
      {"- project", std::nullopt},
      {"", std::nullopt},
      {"project: [", std::nullopt},
      {"project: {id: \xff}", std::nullopt},
  };
  for (const auto& [yaml, id] : cases) {
    folder.write("tarnvel.yml", yaml);
    EXPECT_EQ(project_id_of(folder.path()), id) << yaml;
  }
  EXPECT_EQ(project_id_of(folder / "missing"), std::nullopt);
}

TEST_F(Hubs, the_nearest_hub_encloses_the_folder) {
  const fs::path hub = make_hub("shop", "shop");
  fs::create_directories(hub / "cards/api");
  EXPECT_EQ(nearest_hub(hub / "cards/api"), hub);
  EXPECT_EQ(nearest_hub(hub), hub);
  // A folder called tarnvel.yml makes no hub, for is_hub asks for a file.
  fs::create_directories(folder / "elsewhere/tarnvel.yml");
  EXPECT_EQ(nearest_hub(folder / "elsewhere"), std::nullopt);
}

TEST_F(Hubs, the_enclosing_hub_wins_over_the_registry) {
  const fs::path outer = make_hub("shop", "shop"), inner = make_hub("shop/parts/pay", "pay");
  registry::register_hub(make_hub("clone", "shop"));
  // The walk passes the inner hub, whose id is pay, and reaches the outer one before the registry
  // is asked.
  EXPECT_EQ(resolve_project(" shop ", inner), outer);
  EXPECT_EQ(resolve_project("shop", folder / "missing"), folder / "clone");
}

TEST_F(Hubs, a_hub_nearby_is_found_and_remembered) {
  const fs::path hub = make_hub("work/teams/shop", "shop");
  make_hub("work/teams/broken", "[");
  make_hub("work/node_modules/shop", "hidden");
  make_hub("work/.cache/shop", "hidden");
  // The search lists each folder above the start, its subfolders and theirs. From work it reaches
  // a and a/b, but c lies one level further down.
  make_hub("work/a/b/c", "too-deep");
  fs::create_directories(folder / "work/start/here");
  SKIP_WITHOUT_LINKS();
  // A link to itself makes the directory check fail; the error must skip this entry alone and not
  // lose its neighbour shop.
  fs::create_symlink("loop", folder / "work/teams/loop");
  EXPECT_EQ(resolve_project("shop", folder / "work/start/here"), hub);
  EXPECT_EQ(registry::list_hubs().begin()->second.get("path").text(), hub.string());

  const std::string start = (folder / "work").string();
  for (const std::string pid : {"hidden", "too-deep"}) {
    EXPECT_EQ(refusal(pid, folder / "work"),
              "no hub found for project '" + pid + "', searched the registry and the tree around " + start +
                  " -- registered projects: shop. Use --hub PATH once and it will be remembered.");
  }
}

// The links let a few real folders count many times, since the limit applies to folders looked at
// and not to distinct ones.
TEST_F(Hubs, a_search_ends_after_4000_folders) {
  make_hub("hub", "shop");
  for (int i = 0; i < 99; ++i) fs::create_directories(folder / ("many/" + std::to_string(i)));
  fs::create_directories(folder / "start");
  SKIP_WITHOUT_LINKS();
  const auto add_links = [&](int from, int to) {
    for (int i = from; i < to; ++i) {
      fs::create_directory_symlink("../many", folder / "start" / std::to_string(i));
    }
  };
  add_links(0, 39);  // 39 + 39 * 99 = 3900 folders, then "hub"
  EXPECT_EQ(resolve_project("shop", folder / "start"), folder / "hub");
  // The first search has registered the hub, and the registry would answer before any search
  // begins.
  registry::unregister(registry::guid_of(folder / "hub"));
  // Now 40 + 40 * 99 = 4000 folders come first, so "hub" would be number 4001 and the search gives
  // up just before it.
  add_links(39, 40);
  EXPECT_THAT(refusal("shop", folder / "start"), ::testing::StartsWith("no hub found"));
}

TEST_F(Hubs, messages_name_what_is_missing_or_too_many) {
  EXPECT_EQ(refusal(" ", folder.path()), "--project needs a project id (e.g. --project vantor)");
  EXPECT_EQ(
      refusal("it's", folder.path()),
      "no hub found for project \"it's\", searched the registry and the tree around " +
          folder.path().string() +
          " -- no hubs are registered on this machine yet. Use --hub PATH once and it will be remembered.");

  const fs::path one = make_hub("x/one", "shop"), two = make_hub("x/two", "shop");
  registry::register_hub(one);
  registry::register_hub(two);
  EXPECT_EQ(refusal("shop", folder.path()), "project 'shop' is ambiguous -- 2 hubs declare it:\n  " +
                                                one.string() + "\n  " + two.string() +
                                                "\nPass --hub PATH to say which one.");

  registry::register_hub(make_hub("pay", "pay"));
  // The listing of pay stays because its id differs, and that of `two` because it is the one to
  // keep; two listings remain.
  EXPECT_THAT(retire_other_listings("shop", two), ElementsAre(one));
  EXPECT_EQ(resolve_project("shop", folder.path()), two);
  EXPECT_EQ(registry::list_hubs().size(), 2u);
}

TEST_F(Hubs, git_tells_which_of_several_is_meant) {
  const fs::path hub = make_hub("one/hub", "shop"), clone = folder / "two/hub";
  testing::make_repository(folder / "one");
  testing::git(folder / "one", {"worktree", "add", "-q", "../linked"});
  testing::git(folder.path(), {"clone", "-q", "one", "two"});
  registry::register_hub(folder / "linked/hub");
  // With a single listing choose is not called, so even a copy in a linked work tree stands.
  EXPECT_EQ(resolve_project("shop", folder.path()), folder / "linked/hub") << "the only one";
  registry::register_hub(hub);
  // own_hub maps the linked copy to one/hub, which leaves one distinct folder.
  EXPECT_EQ(resolve_project("shop", folder.path()), hub);
  registry::register_hub(clone);
  // A clone is a repository of its own and does not fold into one/hub. The start decides: only
  // two/hub lies inside the checkout around it.
  EXPECT_EQ(resolve_project("shop", folder / "two"), clone);
  // The main checkout of the linked tree is "one", so its hub is meant and not the copy beside the
  // start.
  EXPECT_EQ(resolve_project("shop", folder / "linked"), hub);
  // No repository surrounds this start, so one/hub and two/hub both remain. The message lists the
  // registry's hits before folding, hence 3.
  EXPECT_THAT(refusal("shop", folder.path()), ::testing::StartsWith("project 'shop' is ambiguous -- 3 hubs"));
}

TEST_F(Hubs, an_unreadable_hub_nearby_is_noticed) {
  const fs::path broken = make_hub("one/hub", "shop\n- ["), other = make_hub("two/hub", "shop");
  make_hub("one/more", "else\n- [");
  fs::create_directories(folder / "one/code");
  for (const char* start : {"one", "one/code", "one/hub/cards"}) {
    EXPECT_EQ(unreadable_hub("shop", folder / start), broken) << start;
  }
  // A readable hub at the start itself ends the look-up at once.
  EXPECT_EQ(unreadable_hub("shop", other), std::nullopt);
  EXPECT_EQ(unreadable_hub("pay", folder / "one"), std::nullopt);

  const fs::path elsewhere = folder / "code/of/mine";
  fs::create_directories(elsewhere);
  // Unlike the search in resolve_project, this one looks only one level below each folder above
  // the start, so one/hub is out of reach until it is registered.
  EXPECT_EQ(unreadable_hub("shop", elsewhere), std::nullopt);
  registry::register_hub(broken);
  EXPECT_EQ(unreadable_hub("shop", elsewhere), broken) << "a listed one counts everywhere";
  const fs::path nearby = make_hub("code/shop", "shop");
  // The readable hub nearby is not registered, so the walk stops there and the listed broken one
  // is reported; once both are listed, the nearer one settles it.
  EXPECT_EQ(unreadable_hub("shop", elsewhere), broken);
  registry::register_hub(nearby);
  EXPECT_EQ(unreadable_hub("shop", elsewhere), std::nullopt);
}

TEST_F(Hubs, an_unreadable_hub_belongs_to_the_project_that_it_declares) {
  const fs::path hub = folder / "hub";
  // Since the text does not parse, the id is sought line by line. Conflict markers and comments
  // are skipped without leaving the project section, while another key at the margin, such as
  // workspace, ends it.
  const std::pair<const char*, bool> cases[] = {
      {"project: {id: shop, name: Shop}\n- [", true},
      {"project:\n  name: Shop\n  id: 'shop'  # ours\n- [", true},
      {"<<<<<<< HEAD\nproject:\n=======\nproject:\n  code: S\n>>>>>>> 1c2d3e4\n  id: shop\n", true},
      {"# not the shop\nproject: {id: pay}\n- [", false},
      {"project: {id: shop-2}\n- [", false},
      {"project: {id: pay}\nworkspace:\n  code_repos: [{id: shop, path: .}]\n- [", false},
  };
  for (const auto& [text, is_its] : cases) {
    folder.write("hub/tarnvel.yml", text);
    EXPECT_EQ(unreadable_hub("shop", hub).has_value(), is_its) << text;
  }
}

TEST_F(Hubs, an_unreadable_hub_is_noticed_from_a_work_tree_inside_its_repository) {
  const fs::path hub = make_hub("one/hub", "shop");
  testing::make_repository(folder / "one");
  testing::git(folder / "one", {"worktree", "add", "-q", ".work/K-1"});
  const fs::path tree = folder / "one/.work/K-1";
  EXPECT_EQ(unreadable_hub("shop", tree), std::nullopt);
  // Only the main work tree breaks; the copy in the linked one keeps its readable configuration,
  // through which the hub is recognised.
  make_hub("one/hub", "shop\n- [");
  EXPECT_EQ(unreadable_hub("shop", tree), hub);
  EXPECT_EQ(unreadable_hub("shop", tree / "hub"), std::nullopt) << "that copy is meant";
}

TEST_F(Hubs, working_copies_are_named_by_code_and_guid) {
  const std::string guid = "0d9f3c1e-77aa";
  // The code wins over the id unless it is blank. One that has no ASCII letters or digits left
  // becomes HUB and does not fall back to the id. Separators leave the guid before it is cut to 8
  // characters, so "../../etc" gives "....etc".
  const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
      {" ab-c 1 ", "shop", guid, "ABC1-0d9f3c1e"},
      {"abcdefghijklmnopqrs", "", guid, "ABCDEFGHIJKL-0d9f3c1e"},
      {"stra\u00dfe", "", guid, "STRASSE-0d9f3c1e"},
      {"\u00e4\u00f6\u00fc", "shop", guid, "HUB-0d9f3c1e"},
      {" ", "shop", guid, "SHOP-0d9f3c1e"},
      {"", "", " abc ", "HUB-abc"},
      {"shop", "", "../../etc", "SHOP-....etc"},
  };
  for (const auto& [code, id, hub_guid, name] : cases) {
    config::Config cfg(folder.path(), id, "");
    cfg.project_code = code;
    EXPECT_EQ(clone_folder_name(cfg, hub_guid), name);
  }

  EXPECT_TRUE(folder_matches_guid(guid, guid + " "));
  EXPECT_TRUE(folder_matches_guid("SHOP-0d9f3c1e", guid));
  // A readable name needs at least one character before the dash.
  EXPECT_FALSE(folder_matches_guid("-0d9f3c1e", guid));
  EXPECT_FALSE(folder_matches_guid("SHOP-0D9F3C1E", guid));
  // Name and guid are equal here, yet a guid that is no plain folder name must match nothing.
  for (const std::string outside : {"", " ", ".", "..", "../x", "a\\b"}) {
    EXPECT_FALSE(folder_matches_guid(outside, outside)) << outside;
  }
}

TEST_F(Hubs, a_working_copy_is_found_inside_its_folder_only) {
  const std::string guid = "0d9f3c1e-77aa";
  fs::create_directories(folder / "clones/A-0d9f3c1e");
  make_hub("other", "other");
  EXPECT_EQ(find_working_copy_folder(folder / "clones", guid), std::nullopt);
  EXPECT_EQ(find_working_copy_folder(folder / "missing", guid), std::nullopt);
  // That path leads to a real hub outside the root, so the guid has to be refused before it is
  // joined to a path.
  EXPECT_EQ(find_working_copy_folder(folder / "clones", "../other"), std::nullopt);

  make_hub("clones/C-0d9f3c1e", "shop");
  // Made after C but expected first: among several matches the order of list_names decides. A
  // folder named by the whole guid is tried before any listing.
  const fs::path first = make_hub("clones/B-0d9f3c1e", "shop");
  EXPECT_EQ(find_working_copy_folder(folder / "clones", guid), first);
  const fs::path direct = make_hub("clones/" + guid, "shop");
  EXPECT_EQ(find_working_copy_folder(folder / "clones", guid), direct);
}

TEST_F(Hubs, a_working_copy_gets_its_readable_name_unless_that_is_taken) {
  const std::string guid = "0d9f3c1e-77aa";
  const fs::path dest = make_hub(guid, "shop"), named = folder / "SHOP-0d9f3c1e";
  const config::Config cfg(dest, "shop", "Shop");
  EXPECT_EQ(rename_to_readable(dest, cfg, guid),
            std::pair(named, "→ " + named.string() + " (the readable folder: <CODE>-<guid8>)"));
  EXPECT_TRUE(is_file(named / "tarnvel.yml"));
  EXPECT_EQ(rename_to_readable(named, cfg, guid), std::pair(named, std::string()));

  // The earlier rename moved the folder away, so it is made anew to meet a target that already
  // exists.
  make_hub(guid, "shop");
  EXPECT_EQ(rename_to_readable(dest, cfg, guid),
            std::pair(dest, "kept " + guid + " — " + named.string() + " already exists"));
  // Neither the folder nor its parent exists, so the target is free and the rename itself fails;
  // the path comes back unchanged with the system's reason.
  const fs::path gone = folder / "nowhere/clone";
  EXPECT_EQ(rename_to_readable(gone, cfg, guid),
            std::pair(gone, std::string("kept clone — could not rename to SHOP-0d9f3c1e (No such file or "
                                        "directory)")));
}

}  // namespace
}  // namespace tarnvel::hubs
