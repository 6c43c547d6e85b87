#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/value.h"

/// Accounts, repositories and deploy keys at a git hosting service.
namespace tarnvel::git_hosting {

inline constexpr std::string_view BITBUCKET_API = "https://api.bitbucket.org/2.0";
/// The most repositories that `list_repos` returns.
inline constexpr std::size_t REPOS_CAP = 500;
inline constexpr double HTTP_TIMEOUT = 20;  // seconds
/// The keys of the supported services.
inline constexpr std::string_view HOSTS[] = {"bitbucket"};

/// The service refused or cannot be reached; the message tells the user what to do.
class HostError : public Error {
 public:
  using Error::Error;
  std::string_view type() const noexcept override { return "HostError"; }
};
/// The service does not accept the credentials.
class HostAuthError : public HostError {
 public:
  using HostError::HostError;
  std::string_view type() const noexcept override { return "HostAuthError"; }
};

struct HostedRepo {
  std::string full_name;  // workspace/repository
  std::string url;        // SSH clone address
  std::string https_url;
  std::string default_branch;
  bool is_private = false;
  std::string description;  // at most 200 characters

  Value to_json() const;
};

/// Bitbucket Cloud. Credentials are the account's e-mail address and an API token; they are passed with
/// every call and kept nowhere. Calls throw `HostError`, and `ParseError` or `DecodeError` for an answer
/// that is no JSON. Any thread.
class BitbucketRunnerHost {
 public:
  static constexpr std::string_view name = "bitbucket";
  static constexpr std::string_view label = "Bitbucket";
  static constexpr std::string_view hostname = "bitbucket.org";

  /// The API's address; "" takes `TARNVEL_BITBUCKET_API`, else `BITBUCKET_API`. The service may take
  /// `timeout` seconds to connect, and again between any two pieces of data.
  explicit BitbucketRunnerHost(std::string_view base_url = "", double timeout = HTTP_TIMEOUT);

  const std::string& base_url() const { return base_url_; }

  /// "workspace/repository" of a clone address of this service; "" for any other text.
  static std::string full_name_of(std::string_view url);

  /// The account's user name.
  std::string whoami(const std::string& email, const std::string& token) const;
  std::vector<std::string> workspaces(const std::string& email, const std::string& token) const;
  /// The repositories of all workspaces; true when there are more than the list holds.
  std::pair<std::vector<HostedRepo>, bool> list_repos(const std::string& email,
                                                      const std::string& token) const;
  /// Registers a public key on a repository; the key's id.
  std::string add_deploy_key(const std::string& email, const std::string& token, std::string_view full_name,
                             const std::string& title, const std::string& pubkey) const;

 private:
  Value call(const std::string& email, const std::string& token, const std::string& method,
             const std::string& url, const Value* payload = nullptr) const;

  std::string base_url_;
  double timeout_;
};

}  // namespace tarnvel::git_hosting
