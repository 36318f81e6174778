// The road to a value inside a configuration, for messages: "local.headers."bad name"".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv {

class ConfigPath {
 public:
  void push(std::string_view key);
  void pop();
  const std::string& text() const { return text_; }

  // Reads something under a key. A failure leaves the key on the path, which then leads to the fault.
  template <class Read>
  auto under(std::string_view key, Read read) {
    push(key);
    auto result = read();
    if (result) pop();
    return result;
  }

 private:
  std::string text_;
  std::vector<std::size_t> lengths_;
};

}  // namespace tarv
