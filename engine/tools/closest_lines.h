// The lines of a file that help a model to correct an old_string.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::editFile {

struct LineRange {
  std::size_t first = 0;  // from 1
  std::size_t last = 0;
  std::string_view text;
};

// Where an old text that is not in the file was most likely meant; nothing when no line is like it.
std::optional<LineRange> closestLines(std::string_view content, std::string_view oldText);

// Names the lines of an old text that is there several times, and quotes some with the lines around them.
std::string notUniqueText(std::string_view content, std::string_view oldText, std::size_t count);

}  // namespace tarv::editFile
