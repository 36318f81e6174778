// Texts in the form encoding of OAuth requests: letters, digits and -._~ as they are, everything else as %XX.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/secret_string.h"

namespace tarv::oauth {

// "client_id=a&token=b": a request's body, or a URL's query. Clears itself.
class Form {
 public:
  Form() { text_.reserve(16384); }  // so that no copy of a token stays behind
  ~Form() { SecretString::wipe(text_); }
  Form(const Form&) = delete;
  Form(Form&& other) noexcept : text_(std::move(other.text_)) {}

  Form& add(std::string_view name, std::string_view value);
  Form& add(std::string_view name, const SecretString& value) { return add(name, value.view()); }

  std::string_view text() const { return text_; }

 private:
  std::string text_;
};

}  // namespace tarv::oauth
