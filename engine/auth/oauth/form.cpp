#include "engine/auth/oauth/form.h"

#include "engine/base/text/text.h"

namespace tarv::oauth {
namespace {

void writeEncoded(std::string& out, std::string_view text) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  for (const char c : text) {
    if (text::isLetterOrDigit(c) || c == '-' || c == '.' || c == '_' || c == '~') {
      out += c;
    } else {
      const auto byte = static_cast<unsigned char>(c);
      out.append({'%', digits[byte >> 4], digits[byte & 15]});
    }
  }
}

}  // namespace

std::string percentEncode(std::string_view text) {
  std::string out;
  writeEncoded(out, text);
  return out;
}

Form& Form::add(std::string_view name, std::string_view value) {
  if (!text_.empty()) text_ += '&';
  writeEncoded(text_, name);
  text_ += '=';
  writeEncoded(text_, value);
  return *this;
}

}  // namespace tarv::oauth
