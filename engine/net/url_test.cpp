#include "engine/net/url.h"

#include <gtest/gtest.h>

namespace tarv::net {
namespace {

TEST(UrlTest, SplitsOnlyStrictUrls) {
  const auto parts = parseUrlParts("HTTPS://Host.example:8443/a/b?c=d#e");
  ASSERT_TRUE(parts);
  EXPECT_EQ(parts->scheme, "HTTPS");
  EXPECT_EQ(parts->host, "Host.example");
  EXPECT_EQ(parts->origin, "HTTPS://Host.example:8443");
  EXPECT_EQ(parts->path, "/a/b");
  EXPECT_EQ(parts->target, "/a/b?c=d");
  EXPECT_EQ(parts->port, 8443);
  EXPECT_EQ(parseUrlParts("http://[::1]?x")->host, "::1");
  EXPECT_EQ(parseUrlParts("http://a")->port, 80);
  for (const auto* bad :
       {"", "a", "ftp://a", "http://", "http://:80", "http://a:", "http://a:8o", "http://a:65536",
        "http://u@a", "http://a b", "http://a\x7F", "http://[::1", "http://[::1]x", "http://[::1]:"}) {
    EXPECT_FALSE(parseUrlParts(bad)) << bad;
  }
}

TEST(UrlTest, KeepsServersFromSendingUsInside) {
  using enum EndpointCheck;
  const std::pair<const char*, EndpointCheck> fromOutside[] = {
      {"HTTPS://auth.example/token", allowed},
      {"http://auth.example/token", insecureEndpoint},
      {"https://user@auth.example/", insecureEndpoint},
      {"https://metadata.google.internal./", internalEndpoint},
      {"https://METADATA", internalEndpoint},
      {"https://metadata.example", allowed},
      {"https://169.254.169.254", internalEndpoint},
      {"https://10.1.2.3", internalEndpoint},
      {"https://100.64.0.1", internalEndpoint},
      {"https://100.128.0.1", allowed},
      {"https://172.31.0.1", internalEndpoint},
      {"https://172.32.0.1", allowed},
      {"https://198.19.0.1", internalEndpoint},
      {"https://224.0.0.1", internalEndpoint},
      {"https://[::ffff:10.0.0.1]", internalEndpoint},
      {"https://[::FFFF:127.0.0.1]", internalEndpoint},
      {"https://[fd00::1]", internalEndpoint},
      {"https://[FEBF::1]", internalEndpoint},
      {"https://[fec0::1]", allowed},
      {"https://[::]", internalEndpoint},
      {"http://127.0.0.1:80", internalEndpoint},
      {"https://a.LOCALHOST", internalEndpoint},
  };
  for (const auto& [url, check] : fromOutside)
    EXPECT_EQ(checkUrlTarget(url, "https://mcp.example"), check) << url;
  for (const auto* url : {"http://127.0.0.1:80", "https://localhost", "https://auth.example"}) {
    EXPECT_EQ(checkUrlTarget(url, "http://127.9.9.9:1"), allowed) << url;
  }
  EXPECT_EQ(checkUrlTarget("https://10.0.0.1", "http://localhost"), internalEndpoint);
}

TEST(UrlTest, RedirectsTheEngineOnlyToThisMachine) {
  using enum EndpointUrl;
  const std::pair<const char*, EndpointUrl> cases[] = {
      {" \t\r\n", none},
      {"http://127.0.0.1:8080", accepted},
      {"HTTP://LocalHost:1/v1", accepted},
      {"http://[::1]:8080/x", accepted},
      {" http://127.0.0.1:8080", invalidUrl},
      {"http://127.0.0.1:", invalidUrl},
      {"http://127.0.0.1:80a", invalidUrl},
      {"http://127.0.0.1:99999", invalidUrl},
      {"http://[::1", invalidUrl},
      {"localhost:80", invalidUrl},
      {"https://127.0.0.1:8080", notHttp},
      {"http://u:p@127.0.0.1:8080", hasCredentials},
      {"http://127.0.0.1", noPort},
      {"http://127.0.0.2:80", hostNotLoopback},
      {"http://10.0.0.1:80", hostNotLoopback},
      {"http://127.0.0.1.example:80", hostNotLoopback},
  };
  for (const auto& [url, check] : cases) EXPECT_EQ(parseEndpointUrl(url), check) << url;
}

}  // namespace
}  // namespace tarv::net
