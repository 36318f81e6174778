// The lines of a text that one answer of read_file shows.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::readFile {

struct LineWindow {
  std::uint64_t start = 1;  // the first line wanted
  std::uint64_t count = 400;
  std::size_t lineBytes = 2000;  // longer lines are cut
};

struct LineSelection {
  std::vector<std::string_view> lines;  // uncut, from window.start on
  std::uint64_t total = 0;              // lines of the whole content
  bool truncated = false;               // lines follow that are not shown
  std::uint64_t cutLine = 0;            // the first that was cut; 0: none
};

LineSelection selectLines(std::string_view content, const LineWindow& window);

// The numbered lines in their frame, with a note on what is not shown. `complete`: the content is the whole
// file.
std::string formatContent(std::string_view path, const LineSelection& selection, const LineWindow& window,
                          bool complete);

inline constexpr std::size_t maxReadBytes = 10u << 20;

}  // namespace tarv::readFile
