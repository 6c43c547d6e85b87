#pragma once

#include <gtest/gtest.h>

#include "tarnvel/core/content.h"
#include "tests/support/folder.h"

/// For the tests of `packs`: a machine of their own, with a folder of the user's packs (`mine`), the
/// install's data folder (`data`), and themselves as the content service.
namespace tarnvel::packs {

class Machine : public ::testing::Test, public content::Service {
 protected:
  Machine() : packs_dir_("TARNVEL_PACKS_DIR", (folder_ / "mine").string()), old_data_(data_folder()) {
    set_data_folder(folder_ / "data");
    content::set_service(this);
  }
  ~Machine() override {
    content::set_service(nullptr);
    set_data_folder(old_data_);
  }

  testing::Folder folder_;

 private:
  testing::Env packs_dir_;
  fs::path old_data_;
};

}  // namespace tarnvel::packs
