#include "engine/net/trust_roots.h"

#include <gtest/gtest.h>

#include "engine/base/files/files.h"
#include "engine/base/system/clock.h"
#include "tests/support/tls.h"

namespace tarv::net {
namespace {

constexpr std::int64_t day = 86400000;

// The subject "CN=Known" as certificates hold it.
const std::string known("\x30\x10\x31\x0E\x30\x0C\x06\x03\x55\x04\x03\x0C\x05Known", 18);

// Companies renew their root under its old name.
TEST(TrustRootsTest, KeepsAllOfASubjectAndNoneThatHasExpired) {
  const std::string first = test::TlsAuthority("Known").pem(), second = test::TlsAuthority("Known").pem();
  const auto now = clock::nowMs();
  TrustRoots roots, expected, late;
  EXPECT_TRUE(expected.add(first, now));
  EXPECT_TRUE(roots.add("Known\r\n" + first + "and\n" + second + test::TlsAuthority("Other").pem(), now));
  EXPECT_EQ(roots.size(), 2);
  ASSERT_EQ(roots.find(known).size(), 2u);
  EXPECT_EQ(roots.find(known)[1], expected.find(known)[0]);
  EXPECT_TRUE(late.add(first, now + 2 * day));
  EXPECT_EQ(late.size(), 0);
}

TEST(TrustRootsTest, RefusesAFileThatIsNotWhole) {
  const std::string good = test::TlsAuthority("Known").pem();
  const auto place = good.find('\n') + 1;
  std::string truncated = good, foreign = good, unclosed = good;
  truncated.replace(place + 4, 4, "BgjC");  // an inner length that runs past the end
  foreign[place + 8] = '*';
  unclosed.resize(unclosed.size() - 10);
  const std::string path = testing::TempDir() + "tarv-trust-roots-test.pem";
  for (const auto& text :
       {std::string(), std::string("no certificate"), truncated, foreign, good + unclosed}) {
    ASSERT_TRUE(fs::writeFile(fs::here, path, text));
    EXPECT_EQ(loadTrustRoots(path).error(), Error::SslCertFileUnusable) << text;
  }
  EXPECT_EQ(loadTrustRoots(testing::TempDir()).error(), Error::SslCertFileUnusable);
  EXPECT_EQ(loadTrustRoots("/nowhere").error(), Error::SslCertFileUnusable);
  ASSERT_TRUE(fs::writeFile(fs::here, path, good));
  EXPECT_EQ(loadTrustRoots(path)->find(known).size(), 1u);
}

}  // namespace
}  // namespace tarv::net
