#include <gmock/gmock.h>

#include "tarnvel/base/process.h"
#include "tarnvel/logon_service/host.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::logon_service {
namespace {

TEST(RealProcesses, ShowTheirCommandLines) {
  const tarnvel::testing::Folder folder;
  const std::string program =
      tarnvel::testing::write_program(folder / "tarnvel", "#!/bin/sh\necho ready; exec cat\n").string();
  Child engine({program, "-m", "tarnvel", "runner", "Grüße 日本"}), other({"cat"});
  ASSERT_EQ(engine.read_line(), "ready");

  const std::vector<ProcessRow> rows = _win_process_cmdlines(*host::process_api());
  EXPECT_THAT(rows,
              ::testing::Contains(ProcessRow{engine.pid(), program + " -m tarnvel runner \"Grüße 日本\""}));
  EXPECT_THAT(rows, ::testing::Each(::testing::Field(&ProcessRow::pid, ::testing::Ne(other.pid()))));
}

}  // namespace
}  // namespace tarnvel::logon_service
