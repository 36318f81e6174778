// Formulas as plain text.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::markdown {

// "x²" for "x^2", "(a+b)/2" for "\frac{a+b}{2}". What it does not know stays readable.
std::string math_to_text(std::string_view source);

// Letters without a form of their own stay as they are.
std::string superscript(std::string_view text);
// Nothing when a letter has none.
std::optional<std::string> subscript(std::string_view text);

}  // namespace tarv::markdown
