// Text placed inside something with a syntax of its own: prompt blocks, quotes, shell commands.
#pragma once

#include <string>
#include <string_view>

namespace tarv::xml {

// For the inside of tagged prompt blocks and their attribute values.
void writeEscaped(std::string& out, std::string_view text);
std::string escaped(std::string_view text);
// At most `limit` bytes, characters and references whole. The answer is the length of the whole escaped text.
std::size_t writeEscapedWithin(std::string& out, std::string_view text, std::size_t limit);
// Back again. A reference cut off by the end of the text is dropped.
std::string unescape(std::string_view text);

}  // namespace tarv::xml

namespace tarv::text {

// Escaped for a prompt, 256 bytes of the text at most and "..." after a cut; tells whether it was cut.
bool writeClipped(std::string& out, std::string_view text);

// For display between double quotes, which the caller writes.
void writeEscapedQuoted(std::string& out, std::string_view text);

}  // namespace tarv::text

namespace tarv::text {

// One argument of a POSIX shell command line; quoted only when it must be.
std::string quoteArgument(std::string_view text);

}  // namespace tarv::text
