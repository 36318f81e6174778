/*
 * Pins down which addresses are refused and for what reason, how the accepted ones are split, and
 * which spelling a host ends up with. The first two tests go through `splitUrl`, so
 * `splitHostPort` is tested by way of it.
 */
#include "engine/base/text/url.h"

#include <gtest/gtest.h>

namespace tarv::url {
namespace {

TEST(Url, RefusesWhatCouldBeReadInTwoWays) {
  using enum UrlSplitFailure;
  const std::pair<std::string_view, UrlSplitFailure> cases[] = {
      {" \n", empty},
      {"http://a\tb", controlByte},
      {"http://a\x7F", controlByte},
      {"ftp://a", unsupportedScheme},
      {"http:/a", unsupportedScheme},
      {"http:a", unsupportedScheme},
      {"//a", unsupportedScheme},
      {"http://a b/", spaceInAuthority},
      {"http://a\\@b", backslashInAuthority},
      {"http:///x", missingHost},
      {"http://:80", missingHost},
      {"http://u@", missingHost},
      {"http://[]", missingHost},
      {"http://[::1", unclosedBracket},
      {"http://[::1%25eth0]", scopeId},
      {"http://[::g]", badAddressByte},
      {"http://[::1]x", textAfterBracket},
      {"http://a%41", percentInHost},
      {"http://a_b", badHostByte},
      {"http://é", unicodeHost},
      {"http://a:65536", invalidPort},
      {"http://a:8x", invalidPort},
      {"http://a:-1", invalidPort},
      {"http://a:1:2", invalidPort},
      {"http://[::1]:8x", invalidPort},
  };
  for (const auto& [url, failure] : cases) {
    const auto parts = splitUrl(url);
    // `!parts` comes first because `error()` may be called only when there is no value.
    EXPECT_TRUE(!parts && parts.error() == failure) << url;
  }
}

TEST(Url, SplitsHardOnes) {
  struct Case {
    std::string_view url, host;
    int port;
    std::string_view rest;  // path|query|fragment
  };
  // These put `@`, `?`, `#` and `\` where a reader could take the wrong host or cut the query in
  // the wrong place.
  for (const auto& [url, host, port, rest] : {
           Case{" HTTPS://Host.example:8443/a/b?c=d#e\n", "Host.example", 8443, "/a/b|c=d|e"},
           Case{"Http://u:p%40@[::1]:80/a/b#f?g", "[::1]", 80, "/a/b|-|f?g"},
           Case{"http://u@v@a:", "a", 80, "|-|-"},
           Case{"https://a?@b/", "a", 443, "|@b/|-"},
           Case{"https://a#@b", "a", 443, "|-|@b"},
           Case{"https://a/\\@b?", "a", 443, "/\\@b||-"},
       }) {
    const auto parts = splitUrl(url);
    ASSERT_TRUE(parts) << url;
    EXPECT_EQ(parts->host, host);
    EXPECT_EQ(parts->portNumber(), port) << url;
    const auto text = [](std::string_view part) { return "|" + std::string(part); };
    // A `-` stands for a part that is absent, and nothing for one that is empty: `b?` gives `||-`.
    EXPECT_EQ(
        std::string(parts->path) + text(parts->query.value_or("-")) + text(parts->fragment.value_or("-")),
        rest);
    // A case must have a small `u` just when it has user information, or this check fails.
    EXPECT_EQ(parts->hasUserinfo, url.contains("u"));
  }
}

TEST(Url, GivesAHostOneSpelling) {
  // A leading 0 means octal, so `012` is 10, and 2130706433 is 0x7f000001. Five numbers or a
  // broken IPv6 address are no address and come back as they were.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"Example.COM.", "example.com"},    {"127.1", "127.0.0.1"},    {"2130706433", "127.0.0.1"},
      {"0x7f.0.0.1.", "127.0.0.1"},       {"012.0.0.1", "10.0.0.1"}, {"1.2.3.4.5", "1.2.3.4.5"},
      {"127.0.0.1.org", "127.0.0.1.org"}, {"[0:0::0001]", "[::1]"},  {"[::FFFF:a00:1]", "[::ffff:10.0.0.1]"},
      {"[1::2::3]", "[1::2::3]"},
  };
  for (const auto& [host, spelling] : cases) EXPECT_EQ(canonicalHost(host), spelling);
}

}  // namespace
}  // namespace tarv::url
