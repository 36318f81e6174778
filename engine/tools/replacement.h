// One replacement of edit_file, on texts in memory.
#pragma once

#include <expected>
#include <string>
#include <string_view>

namespace tarv {
struct EditReplacement;
}

namespace tarv::editFile {

// The new content, or why there is none, as a text for the model. With `quoteFile` that text may show the
// lines that the model probably meant.
std::expected<std::string, std::string> applyReplacement(std::string_view content,
                                                         const EditReplacement& replacement, bool quoteFile);

// A text with plain line feeds gets CR LF for a file that has no other line ends.
std::string withLineEndsOf(std::string_view file, std::string_view text);

}  // namespace tarv::editFile
