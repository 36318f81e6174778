// What edit_file does to a text, in memory.
#pragma once

#include <expected>
#include <span>
#include <string>
#include <string_view>

namespace tarv {
struct EditReplacement;
}

namespace tarv::editFile {

// The new content, or why there is none, as a text for the model. With `quoteFile` that text may show the
// lines that the model probably meant. Each replacement looks for its text in the content as it was, and
// only where that isn't there in what the others made.
std::expected<std::string, std::string> applyReplacements(std::string_view content,
                                                          std::span<const EditReplacement> replacements,
                                                          bool quoteFile);

// A text with plain line feeds gets CR LF for a file that has no other line ends.
std::string withLineEndsOf(std::string_view file, std::string_view text);

}  // namespace tarv::editFile
