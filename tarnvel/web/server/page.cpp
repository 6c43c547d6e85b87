#include <algorithm>
#include <array>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/upload_name.h"
#include "tarnvel/web/server/shared.h"

namespace tarnvel::server {
namespace {

constexpr std::string_view PAGE_POLICY =
    "default-src 'none'; connect-src 'self'; img-src 'self' data: blob:; style-src 'self' 'unsafe-inline'; "
    "script-src 'self' 'sha256-{hash}'; frame-ancestors 'none'; base-uri 'none'; form-action 'none'";

constexpr std::array<std::string_view, 3> ASSETS = {"tokens.css", "marked.min.js", "logo-dark.png"};
constexpr std::string_view ICONS = "icons/";

struct AssetType {
  std::string_view suffix, type;
};
constexpr AssetType ASSET_TYPES[] = {
    {".css", "text/css; charset=utf-8"},
    {".js", "text/javascript; charset=utf-8"},
    {".png", "image/png"},
    {".svg", "image/svg+xml"},
    {".ico", "image/x-icon"},
};

/// The text of the script element that has no attributes.
std::string_view inline_script(std::string_view html) {
  constexpr std::string_view OPENING = "<script>";
  const std::size_t start = html.find(OPENING);
  if (start == html.npos) return "";
  html.remove_prefix(start + OPENING.size());
  return html.substr(0, html.find("</script>"));
}

std::string sha256_base64(std::string_view text) {
  const std::string digits = sha256_hex(text);
  std::string bytes;
  for (std::size_t i = 0; i < digits.size(); i += 2) {
    bytes += static_cast<char>(hex_value(digits[i]) * 16 + hex_value(digits[i + 1]));
  }
  return base64(bytes);
}

}  // namespace

Content page() {
  std::string html = read_text(ui_folder() / "board.html");
  const std::string policy = fill(PAGE_POLICY, {{"hash", sha256_base64(inline_script(html))}});
  return {"text/html; charset=utf-8", std::move(html), {{"Content-Security-Policy", policy}}};
}

Content asset(const std::string& name) {
  const bool icon = name.starts_with(ICONS) && files::_safe_upload_name(name.substr(ICONS.size()));
  const auto* known = std::ranges::find(ASSET_TYPES, suffix(name), &AssetType::suffix);
  if (!(icon || contains(ASSETS, name)) || known == std::end(ASSET_TYPES) || !is_file(ui_folder() / name)) {
    throw refusal(404, "unknown route");
  }
  return {std::string(known->type), read_bytes(ui_folder() / name)};
}

}  // namespace tarnvel::server
