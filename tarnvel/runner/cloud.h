#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/machine.h"

/// What the runner asks of a cloud. Whatever comes back is a stranger's word.
namespace tarnvel::runner {

/// The cloud could not be reached, refused, or answered nonsense.
class CloudError : public Error {
 public:
  explicit CloudError(std::string message, int status = 0) : Error(std::move(message)), status_(status) {}

  /// Of a refusal; else 0.
  int status() const { return status_; }
  /// Whether it may be this machine that is refused, until it is paired again or updated.
  bool may_mean_machine() const { return status_ == 401 || status_ == 403 || status_ == 426; }
  /// Whether the same request may succeed later.
  bool may_pass() const {
    return status_ < 400 || status_ >= 500 || status_ == 408 || status_ == 429 || may_mean_machine();
  }
  std::string_view type() const noexcept override { return "CloudError"; }

 private:
  int status_;
};

/// A job as it was handed over.
struct Job {
  Value fields;
  /// The most characters that the cloud wants of a summary; 0: any number.
  std::size_t summary_chars = 0;

  std::string id() const { return field_text(fields.get("id")); }
  const std::string& type() const { return fields.get("type").text(); }
  const std::string& hub_guid() const { return fields.get("hub_guid").text(); }
  const Value& params() const { return fields.get("params"); }
  const Value& requester() const { return fields.get("requested_by"); }
  bool needs_agent() const;
  /// Short, and on one line.
  std::string name() const;
};

struct Release {
  std::string name, version, signature, key_id;
};

/// One account's cloud. Every request throws `CloudError`.
class Cloud {
 public:
  explicit Cloud(Pairing pairing) : pairing_(std::move(pairing)) {}

  const Pairing& pairing() const { return pairing_; }
  /// The address of a hub's repository.
  std::string hub_url(std::string_view guid) const;

  struct Claimed {
    std::optional<Job> job;
    std::size_t summary_chars = 0;
  };
  Claimed claim(const Allow& wanted) const;
  /// `path` lies below the job's own, like "/status". With the token that the account has now: the machine
  /// may be paired again during a job.
  Value post(std::string_view job, std::string_view path, const Value& body) const;
  /// For this version and platform.
  std::optional<Release> offered_release() const;
  std::string download(const Release& release) const;

 private:
  Pairing pairing_;
};

}  // namespace tarnvel::runner
