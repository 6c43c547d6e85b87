#pragma once

#include <exception>
#include <string>
#include <string_view>

/// The kinds of errors and their texts.
namespace tarnvel {

/// Something that people can act on: `what()` is a full sentence, `type()` names the kind.
class Error : public std::exception {
 public:
  explicit Error(std::string message) : message_(std::move(message)) {}

  const char* what() const noexcept override { return message_.c_str(); }
  const std::string& message() const noexcept { return message_; }
  virtual std::string_view type() const noexcept { return "Error"; }

 private:
  std::string message_;
};

/// A value, an argument or a file's content is not acceptable.
class ValueError : public Error {
 public:
  using Error::Error;
  std::string_view type() const noexcept override { return "ValueError"; }
};

/// Bytes that are no UTF-8.
class DecodeError : public ValueError {
 public:
  using ValueError::ValueError;
  std::string_view type() const noexcept override { return "DecodeError"; }
};

/// A text that does not follow its grammar (JSON, YAML).
class ParseError : public ValueError {
 public:
  using ValueError::ValueError;
  std::string_view type() const noexcept override { return "ParseError"; }
};

/// Nothing is stored under a key.
class LookupError : public Error {
 public:
  LookupError(std::string message, std::string key) : Error(std::move(message)), key_(std::move(key)) {}

  const std::string& key() const noexcept { return key_; }
  std::string_view type() const noexcept override { return "LookupError"; }

 private:
  std::string key_;
};

/// The operating system refused: `<reason>: <path>`.
class OsError : public Error {
 public:
  explicit OsError(std::string message, int code = 0) : Error(std::move(message)), code_(code) {}

  /// The system's own error number; 0 when there is none.
  int code() const noexcept { return code_; }
  std::string_view type() const noexcept override { return "OsError"; }

 private:
  int code_;
};

class FileExists : public OsError {
 public:
  using OsError::OsError;
  std::string_view type() const noexcept override { return "FileExists"; }
};

class FileMissing : public OsError {
 public:
  using OsError::OsError;
  std::string_view type() const noexcept override { return "FileMissing"; }
};

/// A child process could not do its work.
class ProcessError : public Error {
 public:
  using Error::Error;
  std::string_view type() const noexcept override { return "ProcessError"; }
};

/// Any other failure.
class RuntimeError : public Error {
 public:
  using Error::Error;
  std::string_view type() const noexcept override { return "RuntimeError"; }
};

/// Asks the program, or whoever called the command, to end with `code`; a non-empty `text` goes to
/// standard error first. No error: `catch (const std::exception&)` lets it pass.
struct ExitRequest {
  int code = 0;
  std::string text;

  explicit ExitRequest(int exit_code) : code(exit_code) {}
  explicit ExitRequest(std::string message) : code(1), text(std::move(message)) {}
};

/// Ctrl-C. No error: `catch (const std::exception&)` lets it pass.
struct Interrupt {};

/// Throws `FileMissing`, `FileExists` or `OsError` for an `errno` value: `<reason>: <path>`.
[[noreturn]] void throw_os_error(int code, std::string_view path);

/// The kind as people see it: `type()` of an `Error`; "OsError" or "RuntimeError" for others.
std::string_view error_type(const std::exception& error) noexcept;
/// `Type: message`; only the type when the message is empty.
std::string error_text(const std::exception& error);

}  // namespace tarnvel
