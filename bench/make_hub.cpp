/*
 * Runs the hub maker from the command line: the folder comes first, the size options after it, and
 * errors become a message and an exit status.
 */
#include <iostream>

#include "bench/hub_maker.h"
#include "tarnvel/base/errors.h"

int main(int argc, char** argv) {
  using namespace tarnvel;
  try {
    if (argc < 2) throw ExitRequest("make_hub FOLDER [--cards N] [--pages N] [--seed N]");
    bench::make_hub(argv[1], bench::parse_size({argv + 2, argv + argc}));
  } catch (const ExitRequest& request) {
    std::cerr << request.text << "\n";
    return request.code;
  } catch (const Error& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
