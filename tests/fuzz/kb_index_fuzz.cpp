// Reads arbitrary bytes as a stored index: what is taken for one must come back when it is written again.

#include <cstdint>
#include <memory>

#include "tarnvel/core/kb_search/index_file.h"
#include "tests/fuzz/expect.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace tarnvel;
  // A copy that ends where the text does: reading on is noticed.
  const std::unique_ptr<char[]> copy(new char[size]);
  std::copy_n(data, size, copy.get());
  const std::string_view text(copy.get(), size);
  kb_search::read_index(text, std::vector<std::string>{"call", "x"});
  if (const auto index = kb_search::read_index(text, {})) {
    const std::string written = kb_search::write_index(*index);
    const auto again = kb_search::read_index(written, {});
    expect(again && kb_search::write_index(*again) == written, "an index reads back");
  }
  return 0;
}
