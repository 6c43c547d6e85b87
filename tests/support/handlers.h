#pragma once

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "tarnvel/base/json.h"
#include "tarnvel/web/handler_host.h"

/// Request handlers without a server.
namespace tarnvel::testing {

/// A request body from its JSON text.
inline Map body(std::string_view json) { return json_parse(json).map(); }

/// The status and the payload on one line: `400 {"ok": false, "error": "nothing to change"}`.
inline std::string shown(const server::Reply& reply) {
  return std::to_string(reply.status) + " " + json_line(reply.payload);
}

/// Stands in for `JobsAPI`: answers with what it was handed.
class EchoedJobs : public virtual server::HandlerHost {
 public:
  void _answer(const std::string& lane, const std::string& owner_id, const Map& req,
               const std::string& default_actor) override {
    _json(Map{{"lane", lane}, {"owner", owner_id}, {"req", req}, {"actor", default_actor}});
  }
  void _breakdown_post(const fs::path&, const Map& req) override { _json(Map{{"breakdown", req}}); }
};

/// Handler classes, among them `JobsAPI` or `EchoedJobs`, joined as the server joins them.
///
///     using Api = Handlers<LabelsAPI, EchoedJobs>;
///     const Reply reply = Api::call(&LabelsAPI::_labels_post, hub, body(R"({"labels": []})"));
template <typename... Apis>
class Handlers : public Apis... {
 public:
  /// Runs one handler on an object of its own. The test fails unless it answers exactly once.
  template <typename Handler, typename... Args>
  static server::Reply call(Handler handler, Args&&... args) {
    Handlers handlers;
    (handlers.*handler)(std::forward<Args>(args)...);
    EXPECT_NE(handlers.reply_.status, 0) << "the handler gave no answer";
    return std::move(handlers.reply_);
  }

  void _json(Value payload, int status = 200) override {
    EXPECT_EQ(reply_.status, 0) << "a second answer: " << json_line(payload);
    reply_ = {status, std::move(payload)};
  }

 private:
  server::Reply reply_;
};

}  // namespace tarnvel::testing
