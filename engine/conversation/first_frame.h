// The first picture of an animation, as a still image of the same format.
#pragma once

#include <string>
#include <string_view>

namespace tarv::images {

struct FirstFrame {
  enum class Kind { still, rebuilt, unreadable };
  Kind kind = Kind::still;  // still: the content can be used as it is
  std::string content;      // rebuilt
};

// Copies the parts that make up the frame; decodes nothing.
FirstFrame firstFrame(std::string_view mediaType, std::string_view content);

}  // namespace tarv::images
