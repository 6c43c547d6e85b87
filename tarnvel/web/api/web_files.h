#pragma once

#include <optional>
#include <string>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/web/handler_host.h"

/// Uploads, files on cards, and the browser of a project's material.
namespace tarnvel::web_files {

class FilesAPI : public virtual server::HandlerHost {
 public:
  /// Stores one file, as knowledge or, with `lane` "request", as a message to the agents. With `replaces`,
  /// the `rel` of a copy in the hub with that name, it takes its place.
  void _upload_file(const fs::path& hub, const Map& req);
  /// As `store_card_files`. With `remove`, a file's name, that one is deleted instead, unless a text of the
  /// card leads to it: {`ok`, `removed`}.
  void _card_files(const fs::path& hub, const std::string& key, const Map& req);
  /// Says of an image on a card that it shows nothing private, or takes that back.
  void _files_clean(const fs::path& hub, const Map& req);
  /// Lists the folder `path` of the `root` "sources", "repo:<id>" or "dir:<id>", and never leaves that root.
  void _browse(const fs::path& hub, const server::Query& q);
};

/// Stores the `files` of the request for the card, all or none, then logs that on it: {`ok`, `key`, `files`:
/// [{`name`, `rel`, `href`}], `count`}. With `images_only` they must be images that a card can show.
/// `nodes::NodeError` for what is refused.
Map store_card_files(const config::Config& cfg, const cards::CardRecord& card, const Map& req,
                     const std::string& actor, std::optional<Date> today = {});

}  // namespace tarnvel::web_files
