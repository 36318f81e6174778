// Where links lead: addresses as people and agents write them, made whole.
#pragma once

#include "native/std.h"

namespace tarv::preview {

// "localhost:3000", ":3000" and "/srv/site/index.html" as URLs; empty when there is nothing to open.
std::string normalize_address(std::string_view text);

// The page of a site that lies in the folder, as a file URL; empty when there is none.
std::string find_index_html(const std::string& folder);

// What a clicked link stands for.
struct LinkTarget {
  enum class Kind : std::uint8_t {
    nothing,
    file,          // of the project, to be shown in the window; `target` is its path
    missing_file,  // `target` is what the link says
    reveal,        // a program or script: shown in its folder, never started
    address,       // for the system's handler
  };
  Kind kind = Kind::nothing;
  std::string target;
  bool operator==(const LinkTarget&) const = default;
};
LinkTarget resolve_link(std::string_view link, const std::string& folder);

}  // namespace tarv::preview
