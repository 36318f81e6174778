/*
 * Turns bytes into Base64 text and back, for two alphabets that differ in their last two letters.
 * The public functions choose the alphabet and deal with the padding; encodeWith() and
 * decodeWith() do the work in groups of three bytes or four letters and know no '='.
 */
#include "engine/base/digest/base64.h"

#include <array>
#include <cstdint>

namespace tarv::base64 {
namespace {

constexpr std::string_view standardLetters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view urlLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
// One more than the highest letter value, 63, so it can't be mistaken for a letter.
constexpr std::uint8_t foreign = 64;

constexpr std::array<std::uint8_t, 256> valuesOf(std::string_view letters) {
  std::array<std::uint8_t, 256> values{};
  values.fill(foreign);
  for (std::size_t i = 0; i < letters.size(); ++i) {
    values[static_cast<std::uint8_t>(letters[i])] = static_cast<std::uint8_t>(i);
  }
  return values;
}

std::string encodeWith(std::string_view letters, std::string_view bytes) {
  std::string out;
  out.reserve((bytes.size() + 2) / 3 * 4);
  for (; !bytes.empty(); bytes.remove_prefix(std::min<std::size_t>(3, bytes.size()))) {
    std::uint32_t group = 0;
    for (std::size_t i = 0; i < 3; ++i) {
      group = group << 8 | (i < bytes.size() ? static_cast<std::uint8_t>(bytes[i]) : 0u);
    }
    // A group of n bytes needs n + 1 letters: "f" alone gives the two letters "Zg", and encode()
    // adds "==".
    const std::size_t count = std::min<std::size_t>(3, bytes.size()) + 1;
    for (std::size_t i = 0; i < count; ++i) out += letters[group >> (18 - 6 * i) & 63];
  }
  return out;
}

// The text without padding.
std::optional<std::string> decodeWith(const std::array<std::uint8_t, 256>& values, std::string_view text) {
  // One letter left over carries six bits, too few for a byte, so no encoded text has such a
  // length.
  if (text.size() % 4 == 1) return std::nullopt;
  std::string out;
  out.reserve(text.size() / 4 * 3 + 2);
  for (; !text.empty(); text.remove_prefix(std::min<std::size_t>(4, text.size()))) {
    std::uint32_t group = 0;
    const std::size_t count = std::min<std::size_t>(4, text.size());
    for (std::size_t i = 0; i < 4; ++i) {
      // Places past the end of a short group count as zero bits, not as foreign letters.
      const std::uint8_t value = i < count ? values[static_cast<std::uint8_t>(text[i])] : 0;
      if (value == foreign) return std::nullopt;
      group = group << 6 | value;
    }
    for (std::size_t i = 0; i + 1 < count; ++i) out += static_cast<char>(group >> (16 - 8 * i) & 255);
  }
  return out;
}

}  // namespace

std::string encode(std::string_view bytes) {
  std::string out = encodeWith(standardLetters, bytes);
  // The outer remainder makes it no padding, instead of four signs, when the length is already a
  // multiple of 4.
  out.append((4 - out.size() % 4) % 4, '=');
  return out;
}

std::string encodeUrl(std::string_view bytes) {
  return encodeWith(urlLetters, bytes);
}

std::optional<std::string> decode(std::string_view text) {
  static constexpr auto values = valuesOf(standardLetters);
  // At most two '=' are taken off below. One that remains, as in "Z===", is foreign to the table
  // and fails there.
  if (text.size() % 4 != 0) return std::nullopt;
  if (text.ends_with("==")) {
    text.remove_suffix(2);
  } else if (text.ends_with('=')) {
    text.remove_suffix(1);
  }
  return decodeWith(values, text);
}

std::optional<std::string> decodeUrl(std::string_view text) {
  static constexpr auto values = valuesOf(urlLetters);
  return decodeWith(values, text);
}

}  // namespace tarv::base64
