/*
 * Puts filters in front of the buffers of std::cout and std::cerr. Switch diverts output into the
 * innermost Capture, or passes it on when there is none; Guard makes control characters visible on
 * a terminal. The captures form a chain through their outer pointers, and one mutex protects both
 * the current target and the collected text.
 */
#include "tarnvel/base/console.h"

#include <cstdio>
#include <iostream>
#include <mutex>
#include <streambuf>
#include <utility>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/process.h"
#include "tarnvel/base/text.h"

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

/// Stands before a stream's own buffer for good.
class Filter : public std::streambuf {
 public:
  // Installs this buffer in the stream and keeps the one it replaces, to which output is passed
  // on.
  explicit Filter(std::ostream& stream) : stream_buffer_(stream.rdbuf(this)) {}

 protected:
  // There is no put area, so single characters arrive here; they take the same way as longer
  // pieces.
  int_type overflow(int_type c) override {
    if (traits_type::eq_int_type(c, traits_type::eof())) return traits_type::not_eof(c);
    const char byte = traits_type::to_char_type(c);
    return xsputn(&byte, 1) == 1 ? c : traits_type::eof();
  }

  int sync() override { return stream_buffer_->pubsync(); }

  std::streambuf* const stream_buffer_;
};

/// Lets a capture begin and end while other threads print.
class Switch : public Filter {
  using Filter::Filter;

  std::streamsize xsputn(const char* bytes, std::streamsize count) override {
    std::lock_guard lock(captured().mutex);
    // The lock is held while writing too, so a capture cannot begin or end in the middle of a
    // piece.
    if (!captured().text) return stream_buffer_->sputn(bytes, count);
    captured().text->append(bytes, static_cast<std::size_t>(count));
    return count;
  }
};

/// For a stream that leads to a terminal.
class Guard : public Filter {
  using Filter::Filter;

  std::streamsize xsputn(const char* bytes, std::streamsize count) override {
    const std::string text = harmless({bytes, static_cast<std::size_t>(count)});
    const auto size = static_cast<std::streamsize>(text.size());
    // The signs are longer than the bytes they replace, so the caller is told its own count, not
    // the number written.
    return stream_buffer_->sputn(text.data(), size) == size ? count : 0;
  }

  static std::string harmless(std::string_view text) {
    std::string shown;
    for (std::size_t pos = 0; pos < text.size();) {
      const std::size_t start = pos;
      const char32_t c = next_char(text, pos);
      if (c == 0x7F) {
        shown += "␡";
      } else if (c < 0x20 && c != '\t' && c != '\n') {
        // The signs lie in the same order as the characters: escape, 0x1B, gets the last byte 0x9B
        // and shows as ␛.
        shown += {'\xE2', '\x90', static_cast<char>(0x80 + c)};  // ␀ to ␟
      } else if (c >= 0x80 && c < 0xA0) {
        shown += "\uFFFD";
      } else {
        shown += text.substr(start, pos - start);
      }
    }
    return shown;
  }
};

}  // namespace

struct Capture::Buffers {
  std::string text;
  std::string* outer = nullptr;
};

Capture::Capture() : buffers_(std::make_unique<Buffers>()) {
  // Runs once, at the first capture, and the filters stay. A guard set up earlier then lies behind
  // the switch, so captured text keeps its control characters.
  static const bool switched = (new Switch(std::cout), new Switch(std::cerr), true);
  static_cast<void>(switched);
  std::lock_guard lock(captured().mutex);
  buffers_->outer = std::exchange(captured().text, &buffers_->text);
}

Capture::~Capture() {
  std::lock_guard lock(captured().mutex);
  // Gives output back to the enclosing capture, or to the streams if there was none. This is right
  // only when the innermost capture ends first.
  captured().text = buffers_->outer;
}

std::string Capture::text() const {
  std::lock_guard lock(captured().mutex);
  // Copied under the lock, as other threads may be appending.
  return buffers_->text;
}

void guard_terminal() {
  // Never destroyed, as the streams are not.
  if (port::is_terminal(port::Stream::OUTPUT)) new Guard(std::cout);
  if (port::is_terminal(port::Stream::ERRORS)) new Guard(std::cerr);
}

bool person_agrees(std::string_view question) {
  // The question goes to standard error, so that is the output that must be a terminal.
  if (!port::is_terminal(port::Stream::INPUT) || !port::is_terminal(port::Stream::ERRORS)) return false;
  std::cerr << question << std::flush;
  std::string answer;
  // At the end of input the answer stays empty, which counts as no.
  std::getline(std::cin, answer);
  answer = folded(answer);
  return answer == "y" || answer == "yes";
}

void swallowed(std::string_view what, const std::exception& error) {
  std::string line(what);
  line.append(": ").append(error_text(error)).append("\n");
  std::cerr << line << std::flush;
}

void leave(int code) {
  // The C++ streams come first, since they may hand their text to the C streams flushed after
  // them.
  std::cout.flush();
  std::cerr.flush();
  std::fflush(stdout);
  std::fflush(stderr);
  port::exit_now(code);
}

}  // namespace tarnvel
