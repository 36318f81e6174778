/*
 * Checks SHA-256 against known digests, and that neither the cut between pieces nor a finish() in
 * between changes the result.
 */
#include "engine/base/digest/digest.h"

#include <gtest/gtest.h>

namespace tarv::digest {
namespace {

TEST(Digest, MatchesPublishedVectors) {
  EXPECT_EQ(sha256Hex(""), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
  EXPECT_EQ(sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(sha256Hex(std::string(1000000, 'a')),
            "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0");
}

TEST(Digest, PiecesGiveTheSameAsTheWhole) {
  const std::string text(300, 'x');
  // Cuts from 0 to 130 cover an empty first piece and both sides of the block edges at 64 and 128.
  for (std::size_t first = 0; first <= 130; ++first) {
    Sha256 sha;
    sha.update(std::string_view(text).substr(0, first));
    (void)sha.finish();
    sha.update(std::string_view(text).substr(first));
    ASSERT_EQ(sha.finish(), sha256(text)) << first;
  }
}

}  // namespace
}  // namespace tarv::digest
