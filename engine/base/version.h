// Which build this is.
#pragma once

#include <cstdint>
#include <string_view>

// The maker's web site and address; macros, so that texts can hold them.
#define TARV_WEB_SITE "https://tarv.example"
#define TARV_CONTACT "hello@tarv.example"

namespace tarv {

inline constexpr std::string_view engineVersion = "0.0.20";

struct BuildStamp {
  std::string_view version = engineVersion;
  std::string_view revision = "unknown";  // the commit it was built from
  std::uint32_t build = 0;                // number of a dev build
  bool dev = false;                       // came from the dev channel
};

}  // namespace tarv
