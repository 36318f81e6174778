// A text that clears itself: every key, token, code verifier and credential text is one.
#pragma once

#include <string>
#include <string_view>

namespace tarv {

class SecretString {
 public:
  SecretString() = default;
  explicit SecretString(std::string_view text) : text_(text) {}
  explicit SecretString(const char* text) : text_(text) {}
  // Takes the text over and clears what it leaves behind.
  explicit SecretString(std::string&& text) : text_(text) { wipe(text); }
  SecretString(const SecretString&) = default;
  SecretString(SecretString&& other) noexcept : text_(other.text_) { wipe(other.text_); }
  SecretString& operator=(const SecretString& other) {
    if (this != &other) assign(other.text_);
    return *this;
  }
  SecretString& operator=(SecretString&& other) noexcept {
    if (this != &other) {
      assign(other.text_);
      wipe(other.text_);
    }
    return *this;
  }
  ~SecretString() { wipe(text_); }

  std::string_view view() const { return text_; }
  bool empty() const { return text_.empty(); }
  // Compares in a time that does not tell how much was equal.
  bool operator==(const SecretString& other) const;

  // Overwrites the text's whole memory, then empties it.
  static void wipe(std::string& text) noexcept;

 private:
  void assign(std::string_view text) {
    wipe(text_);
    text_ = text;
  }

  std::string text_;
};

}  // namespace tarv
