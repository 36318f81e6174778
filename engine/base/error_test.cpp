/*
 * Checks that numbers and names of errors agree, and that TRY passes on both values and errors.
 */
#include "engine/base/error.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(Error, NumbersAndNamesStayTogether) {
  EXPECT_EQ(errorName(Error::None), "");
  EXPECT_EQ(static_cast<int>(Error::TarvHomeNotAbsolute), 1);
  EXPECT_EQ(static_cast<int>(Error::InvalidJson), 246);
  EXPECT_EQ(errorName(Error::InvalidJson), "InvalidJson");
  // This is the last name in the list, so one appended after it moves this edge.
  EXPECT_EQ(errorName(static_cast<Error>(1720)), "CorruptReloc");
  EXPECT_EQ(errorName(static_cast<Error>(1721)), "");
}

Result<int> half(int n) {
  return n % 2 ? Result<int>(fail(Error::InvalidNumber)) : n / 2;
}
Result<int> quarter(int n) {
  return TRY(half(TRY(half(n))));
}

TEST(Error, TryHandsTheErrorOn) {
  EXPECT_EQ(quarter(12), 3);
  // 6 halves to 3, which is odd, so the outer half() fails and its error leaves through quarter().
  EXPECT_EQ(quarter(6).error(), Error::InvalidNumber);
}

}  // namespace
}  // namespace tarv
