/*
 * Pins down how proxy settings are read from text and variables, and when a host goes without a
 * proxy. The tests hand readProxySettings() a lookup function of their own, so the results do not
 * depend on the environment of the machine.
 */
#include "engine/net/proxy.h"

#include <gtest/gtest.h>

namespace tarv::net {
namespace {

TEST(ProxyTest, ReadsProxyUrls) {
  const struct {
    std::string text, read;  // "host port user:password"
  } cases[] = {
      {"proxy.example", "proxy.example 80"},
      {"proxy.example:3128", "proxy.example 3128"},
      {"http://proxy.example:3128/", "proxy.example 3128"},
      {"http://[::1]:3128", "[::1] 3128"},
      {"u:p%40%3A:x@proxy:1", "proxy 1 u:p@::x"},
      {"http://u@proxy", "proxy 80 u:"},
      {"https://proxy", "unsupported https"},
      {"socks5://proxy:1", "unsupported socks5"},
      {"proxy:31a", ""},
      {"proxy:", ""},
      {"proxy:65536", ""},
      {"[::1]x", ""},
      {"http://", ""},
      {"http://" + std::string(2048, 'a'), ""},
      {std::string(256, 'u') + "@proxy", ""},
  };
  for (const auto& [text, read] : cases) {
    const auto [proxy, scheme] = parseProxy(text);
    // Text that gives neither a proxy nor a scheme to report leaves this empty, as a port of 65536
    // does.
    std::string result = scheme.empty() ? "" : "unsupported " + scheme;
    if (proxy) result = proxy->host + " " + std::to_string(proxy->port);
    if (proxy && proxy->hasLogin) {
      result += " " + std::string(proxy->user.view()) + ":" + std::string(proxy->password.view());
    }
    EXPECT_EQ(result, read) << text;
  }
}

TEST(ProxyTest, TakesTheFirstVariableThatSaysSomething) {
  // The blank http_proxy is passed over, so http ends at ALL_PROXY, trimmed. The unsupported
  // https_proxy does end the search: HTTPS_PROXY is not used in its place.
  const auto settings = readProxySettings([](std::string_view name) -> std::optional<std::string_view> {
    if (name == "http_proxy") return " \t";
    if (name == "https_proxy") return "https://unsupported";
    if (name == "HTTPS_PROXY" || name == "ALL_PROXY") return " all:1 ";
    if (name == "NO_PROXY") return "direct.example";
    return std::nullopt;
  });
  ASSERT_TRUE(settings.http);
  EXPECT_EQ(settings.http->host, "all");
  EXPECT_FALSE(settings.https);
  EXPECT_EQ(settings.choose(false, "x.example"), &*settings.http);
  EXPECT_EQ(settings.choose(false, "direct.example"), nullptr);
  EXPECT_EQ(settings.choose(true, "x.example"), nullptr);
}

TEST(ProxyTest, CutsALongNoProxyListBetweenEntries) {
  const auto settings = readProxySettings([](std::string_view name) -> std::optional<std::string_view> {
    // Static because the lambda returns a view of it. Of the 5000 characters only the first entry
    // stays, not a piece of the second.
    static const std::string list = std::string(4000, 'a') + "," + std::string(999, 'b');
    return name == "no_proxy" ? std::optional<std::string_view>(list) : std::nullopt;
  });
  EXPECT_EQ(settings.noProxy, std::string(4000, 'a'));
}

TEST(ProxyTest, KnowsWhoNeedsNoProxy) {
  const std::string list = " .Example.com, ,10.0.0.0/8,host:80,.,corp,fd00::1,[fd00::2]:81,fd10::/12,9.9.9.9";
  // Loopback matches without an entry. A /12 fixes the first three hex digits, so fd10::/12 takes
  // in fd1f::9 but not fd20::1.
  for (const auto* host :
       {"example.com", "a.EXAMPLE.com", "corp", "x.corp", "LocalHost", "[::1]", "127.0.0.1", "127.9.9.9",
        "127.1", "10.20.30.40", "host", "[fd00:0::1]", "[fd1f::9]", "9.9.9.9"}) {
    EXPECT_TRUE(noProxyMatches(list, host, "80")) << host;
  }
  // A suffix counts only from a dot on, and fd00::2 is listed for port 81 alone.
  for (const auto* host :
       {"badexample.com", "11.0.0.1", "[fd00::2]", "[fd20::1]", "com", "127.0.0.1.evil.org", "1127.0.0.1"}) {
    EXPECT_FALSE(noProxyMatches(list, host, "80")) << host;
  }
  EXPECT_FALSE(noProxyMatches(list, "host", "443"));
  EXPECT_TRUE(noProxyMatches("a,*", "anything"));
}

}  // namespace
}  // namespace tarv::net
