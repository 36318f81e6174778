// A web page as Markdown: its text, without what only browsers need.
#pragma once

#include <string>
#include <string_view>

namespace tarv::web {

// Any text is HTML. `html` is UTF-8.
std::string htmlToMarkdown(std::string_view html);

// "&amp;" as "&"; unknown names stay.
std::string decodeReferences(std::string_view text);

// The body as UTF-8: by the charset of the header, of a byte order mark or of the page itself. What can't be
// read becomes U+FFFD.
std::string decodePage(std::string_view body, std::string_view contentType);

}  // namespace tarv::web
