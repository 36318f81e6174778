#include "engine/net/url.h"

#include <gtest/gtest.h>

#include <random>

#include "engine/net/transfer.h"

namespace tarv::net {
namespace {

// Every address that our reader takes leads libcurl to the same server, or nowhere.
TEST(UrlTest, JudgesTheHostThatTheClientConnectsTo) {
  constexpr std::string_view pieces[] = {
      "http",    "https",    "HTTP", ":",   "/",  "//",    "\\",        "@",       "#",     "?",
      "%",       "%2f",      "%40",  "%31", "[",  "]",     "::1",       "::ffff:", "a",     "B",
      ".",       "-",        "_",    "\t",  " ",  "\n",    "0",         "80",      "65536", "0x7f",
      "127.0.1", "10.0.0.1", "012.", "é",   "１", "x.org", "localhost", ";",       "&",     "://"};
  const auto* curl = CurlLibrary::get();
  ASSERT_TRUE(curl);
  std::mt19937 random(7);
  const auto choose = [&](unsigned count) { return random() % count; };
  int same = 0;
  for (int round = 0; round < 60000; ++round) {
    std::string text = choose(8) == 0 ? "" : choose(2) == 0 ? "http://" : "https://";
    for (unsigned left = 1 + choose(7); left > 0; --left) text += pieces[choose(std::size(pieces))];
    const auto parts = url::splitUrl(text);
    const std::unique_ptr<CURLU, FreeUrl> url(curl->urlNew());
    if (!parts || curl->urlSet(url.get(), CURLUPART_URL, text.c_str(), urlFlags) != CURLUE_OK) continue;
    const auto read = [&](CURLUPart part) {
      char* found = nullptr;
      EXPECT_EQ(curl->urlGet(url.get(), part, &found, CURLU_DEFAULT_PORT), CURLUE_OK) << text;
      const std::string copy(found ? found : "");
      curl->free(found);
      return copy;
    };
    ASSERT_EQ(url::canonicalHost(read(CURLUPART_HOST)), url::canonicalHost(parts->host)) << text;
    ASSERT_EQ(read(CURLUPART_PORT), std::to_string(parts->portNumber())) << text;
    ASSERT_EQ(read(CURLUPART_SCHEME) == "https", parts->encrypted()) << text;
    ++same;
  }
  EXPECT_GT(same, 3000);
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
      // The same in other spellings, which the client would follow.
      {"https://[0:0:0:0:0:0:0:1]", internalEndpoint},
      {"https://[::ffff:a00:1]", internalEndpoint},
      {"https://2130706433", internalEndpoint},
      {"https://0xa9fea9fe", internalEndpoint},
      {"https://012.0.0.1", internalEndpoint},
      {"https://10.1", internalEndpoint},
      {"https://localhost.", internalEndpoint},
      {"https://72057594205700097", internalEndpoint},
      {"https://%31%30.0.0.1", insecureEndpoint},
      {"https://auth.example:", insecureEndpoint},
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
      {"http://%6cocalhost:80", invalidUrl},
      {"http://127.0.0.1:80\\@example.org", invalidUrl},
      {"ftp://127.0.0.1:8080", notHttp},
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
