// Text from outside made fit to be shown: no control character, escape sequence or invisible character in it
// can move the cursor, change colours or reorder what the user reads.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::text {

// The strict form: control characters, bad bytes, invisible and direction-changing characters are written as
// "\x1b" or "\u{202e}".
void writeSanitized(std::string& out, std::string_view text);
std::string sanitized(std::string_view text);

// The lenient form, for text that keeps its lines: tabs, line feeds (unless `singleLine`) and invisible
// characters stay, CR LF becomes LF.
std::string allocSanitized(std::string_view text, bool singleLine = false);

// The strict form with "~/.tarv" named as the user knows the home folder.
void writeDisplayText(std::string& out, std::string_view text);

}  // namespace tarv::text

namespace tarv::text {

// The next character in the strict form, for writers with a limit of their own.
struct SafeUnit {
  std::size_t advance;  // bytes of the input; 0 at its end
  std::string bytes;    // at most 12, so nothing is allocated
};
SafeUnit nextSafeUnit(std::string_view text, std::size_t position);

// Whether the strict form replaces this character, above ASCII.
bool isInvisible(char32_t point);

// The strict form in at most `maximum` bytes; "..." ends a text that was cut.
std::string truncateWithEllipsis(std::string_view text, std::size_t maximum);
// The same after every run of blanks became one space.
std::string collapseToOneLine(std::string_view text, std::size_t maximum);

// The first line, 512 bytes of it at most, without escape sequences; what is left of control characters is
// "?".
std::string stripAnsi(std::string_view text, std::size_t maximum = 512);

// Line feeds and carriage returns as spaces, nothing else changed.
void writeSingleLine(std::string& out, std::string_view text);

// The text, or its beginning and end around `marker` in at most `budget` bytes; characters stay whole. An odd
// byte goes to the beginning if `longerHead`.
void writeMiddleElided(std::string& out, std::string_view text, std::size_t budget, std::string_view marker,
                       bool longerHead = false);

}  // namespace tarv::text

namespace tarv::text {

// A settings key as messages name it, "sound.max", in the strict form.
void writeKeyPath(std::string& out, std::optional<std::string_view> parent, std::string_view name);

}  // namespace tarv::text
