/*
 * Joins the short interpreter name, major and minor without separators, then a hyphen and the
 * platform.
 */
#include "tarnvel/wheel_tag.h"

#include "tarnvel/base/about.h"
#include "tarnvel/base/text.h"

namespace tarnvel::wheel_tag {

namespace {

std::string short_name(const std::string& implementation) {
  return implementation == "cpython" ? "cp" : implementation == "pypy" ? "pp" : implementation;
}

}  // namespace

std::string wheel_tag() {
  const InterpreterInfo& info = interpreter_info();
  // The platform loses its own hyphens and dots: "macosx-11.0-arm64" becomes "macosx_11_0_arm64".
  return short_name(info.implementation) + std::to_string(info.major) + std::to_string(info.minor) + "-" +
         replace_all(replace_all(info.platform, "-", "_"), ".", "_");
}

}  // namespace tarnvel::wheel_tag
