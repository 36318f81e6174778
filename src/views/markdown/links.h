// What in a text is a link, and where it leads.
#pragma once

#include "src/views/markdown/document.h"

namespace tarv::markdown {

// "github.com/ada/engine" for an address, shortened.
std::string host_label(std::string_view address);

// Adds a text to a line; the web addresses in it become links.
void append_linked(std::vector<Span>& line, Span span);

// Of the web address that begins the text.
std::size_t address_length(std::string_view text);

}  // namespace tarv::markdown
