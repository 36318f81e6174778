#include "src/text/secrets.h"

#include <gtest/gtest.h>

#include <string>

namespace tarv::words {
namespace {

// Put together here, so that no key-like text stands in the repository.
std::string key(const char* prefix, std::size_t length) {
  std::string text(prefix);
  while (text.size() < length) text += "aB3x9Q"[text.size() % 6];
  return text;
}

TEST(Secrets, TellKeysFromWords) {
  const std::string secrets[] = {
      "use " + key("sk-", 30) + " for it",
      key("sk_live_", 32),
      key("ghp_", 40),
      key("AIza", 39),
      key("xai-", 40),
      "(\"" + key("eyJ", 30) + "." + key("b", 10) + "." + key("c", 10) + "\")",
      "-----BEGIN RSA PRIVATE KEY-----",
      "login with Password=x",
      "Authorization: Bearer " + key("t", 30),
  };
  for (const std::string& text : secrets) EXPECT_TRUE(looks_like_secret(text)) << text;
  const char* words[] = {"",
                         "Our customers are in Slovakia",
                         "Ask Faizan",
                         "sk-short",
                         "eyJhbGciOi.only-one",
                         "The password is checked in login.cpp",
                         "Use tabs, not spaces."};
  for (const char* text : words) EXPECT_FALSE(looks_like_secret(text)) << text;
}

}  // namespace
}  // namespace tarv::words
