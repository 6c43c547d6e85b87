#include "tarnvel/web/server/shared.h"

#include <iostream>

#include "tarnvel/base/console.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/docs_viewer.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/web/server.h"

namespace tarnvel::server {
namespace {

constexpr int DEEPEST_BODY = 100;

StatusError no_object() { return refusal(400, "the body must be a JSON object"); }

/// JSON can spell half a character, which a browser sends when a text was cut inside an emoji.
void mend(Value& value, int depth) {
  if (value.is_text()) {
    if (!valid_utf8(value.text())) value = well_formed(value.text());
    return;
  }
  if (!value.is_list() && !value.is_map()) return;
  if (depth > DEEPEST_BODY) throw no_object();
  if (value.is_list()) {
    for (Value& item : value.make_list()) mend(item, depth + 1);
    return;
  }
  Map mended;
  for (const Map::Entry& entry : value.map()) {
    Value& item = mended[well_formed(entry.first)] = std::move(value[entry.first]);
    mend(item, depth + 1);
  }
  value = std::move(mended);
}

}  // namespace

void Request::_json(Value payload, int status) {
  if (reply) {
    std::cerr << "a second reply to " + method + " " + path + " was dropped\n";
    return;
  }
  reply = {status, std::move(payload)};
}

std::optional<fs::path> listed_hub(std::string_view guid) {
  const Map entry = registry::entry_of(guid);
  const fs::path folder = entry.get("path").text();
  if (entry.get("state") != "active" || !is_file(folder / config::CONFIG_FILENAME)) return std::nullopt;
  return resolve(folder);
}

Map checked_body(Value body) {
  if (!body.is_map()) throw no_object();
  mend(body, 1);
  return std::move(body.make_map());
}

void answer(Request& request, const std::function<void()>& work) {
  try {
    work();
    if (!request.reply && !request.content) throw RuntimeError("the handler gave no answer");
  } catch (const StatusError& error) {
    request.reply = {error.status(), error.payload()};
  } catch (const docs_viewer::DocsError& error) {
    request.reply = {error.status(), refusal_payload(error.detail())};
  } catch (const std::exception& error) {
    swallowed(request.method + " " + request.path, error);
    request.reply = {500, refusal_payload(error.what())};
  }
}

Reply dispatch(std::string_view method, std::string_view path, const Query& query, const Map& body) {
  Request request;
  request.method = method;
  request.path = path;
  request.query = query;
  answer(request, [&] {
    const Route& route = find_route(request);
    request.req = checked_body(body);
    route.handler(request);
  });
  if (request.reply) return std::move(*request.reply);
  const Content& content = *request.content;
  return {content.status, content.type == JSON_TYPE ? json_parse(content.bytes) : Value()};
}

Query parse_query(std::string_view text) {
  const auto decoded = [](std::string_view part) { return percent_decode(replace_all(part, "+", " ")); };
  Query query;
  for (const std::string_view field : split(text, "&")) {
    if (field.empty()) continue;
    const std::size_t equals = field.find('=');
    query[decoded(field.substr(0, equals))].push_back(
        equals == field.npos ? "" : decoded(field.substr(equals + 1)));
  }
  return query;
}

}  // namespace tarnvel::server
