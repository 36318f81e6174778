/*
 * Checks Base64 in both alphabets against fixed texts, there and back, and that decode() refuses
 * malformed ones.
 */
#include "engine/base/digest/base64.h"

#include <gtest/gtest.h>

namespace tarv::base64 {
namespace {

TEST(Base64Test, GoesThereAndBack) {
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
      {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xFB\xFF\xFE", "+//+"},
  };
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(encode(bytes), text);
    EXPECT_EQ(decode(text), bytes);
    EXPECT_EQ(decodeUrl(encodeUrl(bytes)), bytes);
  }
  EXPECT_EQ(encodeUrl("\xFB\xFF\xFE\xFB"), "-__--w");
  // These have a wrong length, misplaced padding, a foreign letter, or, in the last one, two
  // padded texts run together.
  for (const auto* text : {"Z", "Zg", "Zg=", "Zg=a", "Z===", "Zm9v\n", "-__-", "Zg==Zg=="})
    EXPECT_FALSE(decode(text)) << text;
}

}  // namespace
}  // namespace tarv::base64
