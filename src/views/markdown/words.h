// The words of a paragraph, once the parser has found what is bold or code.
#pragma once

#include "src/views/markdown/document.h"
#include "src/views/markdown/prepare.h"

namespace tarv::markdown {

// "&" for "&amp;". An unknown one stays as it is.
std::string decode_entity(std::string_view entity);

// "a<br>b" breaks the line.
void break_lines(std::string& text);

// "[^1]" refers to a footnote, "x^2^" is a power.
std::vector<Span> with_raised(Span span, const Notes& notes);

}  // namespace tarv::markdown
