#include "engine/tools/image_view.h"

namespace tarv::readFile {

// LATER: attach images. Until then they are named as binary files.
std::optional<ToolOutput> viewImage(std::string_view, std::string_view, std::uint64_t) {
  return std::nullopt;
}

}  // namespace tarv::readFile
