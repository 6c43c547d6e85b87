#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/config.h"

/// Tolerant reading of the file's blocks; for the sources of `config` only.
namespace tarnvel::config {

/// What is found wrong while one file is read.
struct Findings {
  std::string file;  // its path, as errors name it
  std::vector<std::string> warnings;

  /// Throws `ConfigError`.
  [[noreturn]] void refuse(const std::string& what) const;
};

/// A mapping of the file. An absent or null value is the fallback; so is one that cannot be read, with a
/// warning that names the key. A mapping or a list of the wrong kind is refused.
class Block {
 public:
  /// `name` is the dotted path in the file; "" for the whole file.
  Block(Findings& findings, std::string name, const Value& value);

  const Map& map() const { return value_->map(); }
  const Value& get(std::string_view key) const { return map().get(key); }
  bool has(std::string_view key) const { return !get(key).is_null(); }

  Block block(std::string_view key) const;
  const List& list(std::string_view key) const;
  /// The mappings of a list.
  std::vector<Block> blocks(std::string_view key) const;

  /// A scalar as the file spells it.
  std::string text(std::string_view key, std::string_view fallback = "") const;
  /// Trimmed, without empty ones.
  std::vector<std::string> texts(std::string_view key) const;
  bool flag(std::string_view key, bool fallback) const;
  int whole(std::string_view key, int fallback, int least, int most) const;
  /// `positive` takes numbers above 0, `hours` also 0.
  Number positive(std::string_view key, Number fallback) const;
  Number hours(std::string_view key, Number fallback) const;
  std::optional<Date> date(std::string_view key) const;
  std::vector<Date> dates(std::string_view key) const;

 private:
  std::string path_of(std::string_view key) const;
  void ignore(std::string_view key, const Value& value, std::string_view expected) const;
  std::optional<std::string> scalar(std::string_view key, const Value& value) const;
  Number number(std::string_view key, Number fallback, bool zero_allowed) const;
  std::optional<Date> as_date(std::string_view key, const Value& value) const;

  Findings* findings_;
  std::string name_;
  const Value* value_;
};

/// The file's text with its own line ends; `ConfigError` when it cannot be read.
std::string read_file(const std::string& file);
/// `load_config` of the resolved hub `root`, as if its file held `text`.
Config parse_config(const fs::path& root, const std::string& text);

/// What a hub without file and pack has.
void use_builtin_statuses(Config& cfg);
/// The card types, tiers and texts of `cfg.pack`.
void use_pack(Config& cfg);
/// The default status table and its transitions: the file's, the pack's, or the built-in one.
void use_lifecycle(Config& cfg, const Block& lifecycle, const Findings& findings);

}  // namespace tarnvel::config
