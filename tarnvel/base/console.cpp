#include "tarnvel/base/console.h"

#include <unistd.h>

#include <cstdio>
#include <iostream>
#include <mutex>
#include <streambuf>
#include <utility>

#include "tarnvel/base/errors.h"

namespace tarnvel {

namespace {

/// What the innermost capture has collected; no captures: null.
struct Captured {
  std::mutex mutex;
  std::string* text = nullptr;
};

/// Never destroyed: threads may print until the very end.
Captured& captured() {
  static Captured& one = *new Captured;
  return one;
}

/// Stands before a stream's own buffer for good, so that a capture may begin and end while other threads
/// print.
class Switch : public std::streambuf {
 public:
  explicit Switch(std::ostream& stream) : stream_buffer_(stream.rdbuf(this)) {}

 protected:
  std::streamsize xsputn(const char* bytes, std::streamsize count) override {
    std::lock_guard lock(captured().mutex);
    if (!captured().text) return stream_buffer_->sputn(bytes, count);
    captured().text->append(bytes, static_cast<std::size_t>(count));
    return count;
  }

  int_type overflow(int_type c) override {
    if (traits_type::eq_int_type(c, traits_type::eof())) return traits_type::not_eof(c);
    const char byte = traits_type::to_char_type(c);
    return xsputn(&byte, 1) == 1 ? c : traits_type::eof();
  }

  int sync() override { return stream_buffer_->pubsync(); }

 private:
  std::streambuf* stream_buffer_;
};

}  // namespace

struct Capture::Buffers {
  std::string text;
  std::string* outer = nullptr;
};

Capture::Capture() : buffers_(std::make_unique<Buffers>()) {
  static const bool switched = (new Switch(std::cout), new Switch(std::cerr), true);
  static_cast<void>(switched);
  std::lock_guard lock(captured().mutex);
  buffers_->outer = std::exchange(captured().text, &buffers_->text);
}

Capture::~Capture() {
  std::lock_guard lock(captured().mutex);
  captured().text = buffers_->outer;
}

std::string Capture::text() const {
  std::lock_guard lock(captured().mutex);
  return buffers_->text;
}

void swallowed(std::string_view what, const std::exception& error) {
  std::string line(what);
  line.append(": ").append(error_text(error)).append("\n");
  std::cerr << line << std::flush;
}

void leave(int code) {
  std::cout.flush();
  std::cerr.flush();
  std::fflush(stdout);
  _exit(code);
}

}  // namespace tarnvel
