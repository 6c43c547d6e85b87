#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// The manager's verbatim words on a card: the "📝 Request" section.
namespace tarnvel::request {

extern const char* const REQUEST_PLACEHOLDER_BY;
extern const char* const REQUEST_PLACEHOLDER_ON;
extern const char* const REQUEST_PLACEHOLDER_TEXT;
extern const char* const READBACK_HEADING;
extern const char* const READBACK_PLACEHOLDER;

/// An agent may not change a Request.
class RequestLocked : public Error {
 public:
  using Error::Error;
  std::string_view type() const noexcept override { return "RequestLocked"; }
};

struct RequestSection {
  std::size_t start, end;  // byte offsets in the text given
  std::string block;
};

/// The first Request of a whole card, a body or a site page; front matter is skipped. These functions use
/// nothing but their arguments and never throw; any thread.
std::optional<RequestSection> request_section(std::string_view text);
bool has_request(std::string_view text);
/// Whether the Requests differ, one appears or one vanishes; moving a section is no change.
bool request_changed(std::string_view old_text, std::string_view new_text);
/// Whose words they are; nothing while that is the placeholder.
std::optional<std::string> request_author(std::string_view body);
/// Nobody has written the words yet: only the placeholder stands there, or nothing.
bool still_to_be_written(std::string_view block);

/// A Request's words, with its lists of files, and whose they are; `by` and `on` may be empty.
struct RequestWords {
  std::string by, on, text;
};
/// Nothing without a Request, and while it is still to be written.
std::optional<RequestWords> request_words(std::string_view text);
/// The whole section. Entries of the lists are mappings {`name`, `href`} or texts.
std::string render_request_block(std::string_view by, std::string_view on, std::string_view text,
                                 const List& attachments = {}, const List& references = {});
/// Name and relative address of a stored file for a card in `folder`; both relative to the hub.
std::pair<std::string, std::string> attachment_link(std::string_view stored, std::string_view folder);

/// Remembers, for the guard around agent runs, that a person wrote this Request (nothing: removed it) in
/// place of another one. `write` saves the card; it is not called when that could not be remembered, which is
/// an `OsError`: the guard would take the words for an agent's.
void note_human_edit(
    const fs::path& card, const std::optional<std::string>& block, const std::string& replaced = "",
    const std::function<void()>& write = [] {});
/// Where these notes lie, and the one of a card: {`path`, `at`, `block`, `replaced`}, the last a list of the
/// Requests that the person has seen there before.
fs::path notes_folder();
fs::path note_file(const fs::path& card);

}  // namespace tarnvel::request
