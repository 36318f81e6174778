/*
 * Compares and clears secret texts.
 */
#include "engine/base/secret_string.h"

#include <cstring>

namespace tarv {

bool SecretString::operator==(const SecretString& other) const {
  if (text_.size() != other.text_.size()) return false;
  // Differences are gathered over the whole length, with no early exit at the first one.
  unsigned char difference = 0;
  for (std::size_t i = 0; i < text_.size(); ++i)
    difference |= static_cast<unsigned char>(text_[i] ^ other.text_[i]);
  return difference == 0;
}

void SecretString::wipe(std::string& text) noexcept {
  // Growing to the capacity reaches leftovers behind the current end, without reallocating.
  text.resize(text.capacity());
  explicit_bzero(text.data(), text.size());
  text.clear();
}

}  // namespace tarv
