/*
 * Runs git and turns its printed text into plain values; a failed run becomes an empty string, an
 * empty map or no value. File ages go from a path to its top-level folder, then through one `git
 * log` to a map from file to days. Top-level folders and whole histories are kept in static caches
 * for the life of the process, while branch, origin, head and `ages_now` ask git on each call.
 */
#include "tarnvel/core/git_facts.h"

#include <functional>
#include <mutex>
#include <vector>

#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::git_facts {
namespace {

constexpr double TIMEOUT = 15;      // seconds
constexpr double LOG_TIMEOUT = 60;  // for a whole history

/// What git prints; nothing when it fails. No credential helper: a partial clone could start one.
std::optional<std::string> git_output(std::vector<std::string> args, const fs::path& folder,
                                      double timeout = TIMEOUT) {
  // Goes in front because git takes `-c` only before the subcommand.
  args.insert(args.begin(), {"-c", "credential.helper="});
  return identity::git_output(args, folder, timeout);
}

std::string one_answer(const std::vector<std::string>& args, const fs::path& folder) {
  return std::string(trim(decode_lossy(git_output(args, folder).value_or(""))));
}

/// Answers that are asked for once; threads that need the same one wait for it.
template <typename T>
class Answers {
 public:
  // The map's lock is held only while the entry is looked up, so a slow git call for one key does
  // not block the others. A std::map never moves its entries, which keeps the returned reference
  // valid while other keys are added.
  const T& get(const std::string& key, const std::function<T()>& ask) {
    Entry& entry = entry_of(key);
    std::call_once(entry.asked, [&] { entry.answer = ask(); });
    return entry.answer;
  }

 private:
  struct Entry {
    std::once_flag asked;
    T answer;
  };

  Entry& entry_of(const std::string& key) {
    const std::scoped_lock lock(mutex_);
    return entries_[key];
  }

  std::mutex mutex_;
  std::map<std::string, Entry> entries_;
};

bool looks_like_date(std::string_view line) { return line.size() == 10 && line[4] == '-' && line[7] == '-'; }

/// From a log that names, newest commit first, its date and then its files.
FileAges parse_log(std::string_view log, const Date& today) {
  FileAges ages;
  std::optional<int> age;
  for (std::string_view line : lines_lf(log)) {
    line = trim(line);
    if (line.empty()) continue;
    if (looks_like_date(line)) {
      const std::optional<Date> date = parse_date(line);
      age = date ? std::optional(days_between(*date, today)) : std::nullopt;
    } else if (age) {
      // The first mention wins, and that is the newest commit: with today 2025-03-11, a file named
      // under 2025-03-08 and again under 2025-03-01 gets 3, not 10. Files below a date that does
      // not parse are passed over.
      ages.try_emplace(std::string(line), *age);
    }
  }
  return ages;
}

std::optional<FileAges> read_ages(const std::string& top, const std::string& commits, const Date& day) {
  // `--end-of-options` keeps `commits` from being read as an option, and the last `--` from being
  // read as a path.
  const std::optional<std::string> log =
      git_output({"log", "--format=%cs", "--name-only", "--no-renames", "--end-of-options", commits, "--"},
                 top, LOG_TIMEOUT);
  return log ? std::optional(parse_log(decode_lossy(*log), day)) : std::nullopt;
}

// The key is the folder alone, so the first caller's day sets the ages for everyone. A failed log
// is kept too, as an empty map.
const FileAges& ages_below(const std::string& top, const std::optional<Date>& day) {
  static Answers<FileAges> ages;
  return ages.get(top, [&] { return read_ages(top, "HEAD", day.value_or(today())).value_or(FileAges()); });
}

}  // namespace

std::string branch_of(const fs::path& repo) {
  std::string branch;
  // Goes byte by byte, so one ü, two bytes in UTF-8, gives two U+FFFD.
  for (const char c : git_output({"rev-parse", "--abbrev-ref", "HEAD"}, repo).value_or("")) {
    append_char(branch, static_cast<unsigned char>(c) < 0x80 ? static_cast<char32_t>(c) : U'\uFFFD');
  }
  return std::string(trim(branch));
}

std::string origin_of(const fs::path& repo) { return one_answer({"remote", "get-url", "origin"}, repo); }

std::string toplevel_of(const fs::path& path) {
  static Answers<std::string> tops;
  // Asked for every folder of a repository, git would take seconds.
  const fs::path folder = repository::top_folder(resolve(is_dir(path) ? path : path.parent_path()));
  return tops.get(path_text(folder), [&] { return one_answer({"rev-parse", "--show-toplevel"}, folder); });
}

const FileAges& file_ages(const fs::path& root, const std::optional<Date>& today) {
  static const FileAges none;
  const std::string top = toplevel_of(root);
  return top.empty() ? none : ages_below(top, today);
}

std::optional<FileAges> ages_now(const fs::path& root, const std::string& since) {
  const std::string top = toplevel_of(root);
  if (top.empty()) return {};
  // `abc..HEAD` means the commits reachable from HEAD but not from abc.
  return read_ages(top, since.empty() ? "HEAD" : since + "..HEAD", today());
}

std::string head_of(const fs::path& root) {
  return one_answer({"rev-parse", "--verify", "--quiet", "HEAD"}, root);
}

std::optional<int> age_days(const fs::path& path) {
  const fs::path file = resolve(path);
  const std::string top = toplevel_of(file);
  if (top.empty()) return {};
  // Both sides are resolved, so that a link in either does not spoil the comparison; the rest has
  // the form of the log's paths.
  const std::optional<std::string> name = below(file, resolve(top));
  if (!name) return {};
  const FileAges& ages = ages_below(top, {});
  const auto found = ages.find(*name);
  return found == ages.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace tarnvel::git_facts
