#include "engine/base/secrets/redact.h"

#include <gtest/gtest.h>

namespace tarv::redact {
namespace {

// Put together here, so that no scanner takes this file for a leak.
const std::string apiKey = std::string("sk") + "-abcdefghijklm";
const std::string githubToken = std::string("ghp") + "_" + std::string(36, 'a');
const std::string awsKey = std::string("AKIA") + "ABCDEFGH12345678";

struct Case {
  std::string text, expected;
};

TEST(Redact, MasksSecretsInText) {
  for (const auto& [text, expected] : std::vector<Case>{
           {"run " + apiKey + " now", "run [redacted] now"},
           {"key=" + apiKey + "\n", "key=[redacted]\n"},
           {"Authorization: Bearer abc/def+ghi==, next", "Authorization: [redacted], next"},
           {githubToken + ' ' + awsKey, "[redacted] [redacted]"},
           {R"(a\n)" + apiKey, R"(a\n[redacted])"},
           {"PASSWORD=abc make", "PASSWORD=[redacted] make"},
           {"DATABASE_URL='postgres://a b' x", "DATABASE_URL='[redacted]' x"},
           {R"(docker run -e "API_KEY=a b" img)", R"(docker run -e "API_KEY=[redacted]" img)"},
           {R"(PASSWORD="a \" b" c)", R"(PASSWORD="[redacted]" c)"},
           {"PASSWORD='$DB_PASS'", "PASSWORD='[redacted]'"},
           {"if (token==\"abc\")", "if (token==\"[redacted]\")"},
           {"KEY_SECRET=\"-----BEGIN KEY-----\nabc\n-----END KEY-----\"\nx", "KEY_SECRET=\"[redacted]\"\nx"},
           {"tool --password hunter2 -v", "tool --password [redacted] -v"},
           {"tool --passwd \\\n 'a b' -v", "tool --passwd \\\n '[redacted]' -v"},
           {"mysql -u root -phunter2 db", "mysql -u root -p[redacted] db"},
           {"sh -c \"/usr/bin/mysqldump -px'y z'w\"", "sh -c \"/usr/bin/mysqldump -p[redacted]\""},
           {"machine h login me password pw\n", "machine h login me password [redacted]\n"},
           {"  password pw  \n", "  password [redacted]  \n"},
           {"password: hunter2hunter2", "password: [redacted]"},
           {"│ - db_password: 'x' │", "│ - db_password: '[redacted]' │"},
           {"password: Bearer abcdefghijk", "password: [redacted]"},
           {R"({"db_password": "a\"b", "n": 1})", R"({"db_password": "[redacted]", "n": 1})"},
           {R"({"command":"export TOKEN=abc\nmake all"})",
            R"({"command":"export TOKEN=[redacted]\nmake all"})"},
           {R"({"command":"TOKEN=abc make \"x\""})", R"({"command":"TOKEN=[redacted] make \"x\""})"},
           {R"({"command":"TOKEN=\"a b\" make"})", R"({"command":"TOKEN=\"[redacted]\" make"})"},
           {R"({"a":"--password ","b":"mysql -p"})", R"({"a":"--password ","b":"mysql -p"})"},
           {R"([{"Cookie":"a=1; b=\"2\"", "password":"}, x"},"machine h login u password p"])",
            R"([{"Cookie":"[redacted]", "password":"[redacted]"},"machine h login u password [redacted]"])"},
           {"[12:00] db_password: hunter2hunter2", "[12:00] db_password: hunter2hunter2"},
           {"[info] TOKEN=abc", "[info] TOKEN=[redacted]"},
           {"Set-Cookie: id=1; Path=/ \r\nHost: x", "Set-Cookie: [redacted] \r\nHost: x"},
           {R"(curl -H "Cookie: a=\"1 2\"; b=2" http://x)", R"(curl -H "Cookie: [redacted]" http://x)"},
           {"curl -u me:hunter2 http://x", "curl -u me:[redacted] http://x"},
           {"curl --user 'me:a b' http://x", "curl --user 'me:[redacted]' http://x"},
           {R"(curl -H "Authorization: Basic bWU6cHc=" x)", R"(curl -H "Authorization: Basic [redacted]" x)"},
           {R"(curl -H 'x-api-key: abc-def' x)", R"(curl -H 'x-api-key: [redacted]' x)"},
           {R"({"X-Goog-Api-Key": "abcdef"})", R"({"X-Goog-Api-Key": "[redacted]"})"},
           {"gsk" "_0123456789abcdef hf" "_0123456789abcdef", "[redacted] [redacted]"},
           {"-----BEGIN RSA PRIVATE KEY-----\nabc\n-----END RSA PRIVATE KEY-----\nx",
            "-----BEGIN RSA PRIVATE KEY-----[redacted]-----END RSA PRIVATE KEY-----\nx"},
           {"git clone https://me:pw@host/x.git", "git clone https://[redacted]@host/x.git"},
       }) {
    EXPECT_EQ(redactSecrets(text), expected);
    EXPECT_EQ(redactSecrets(expected), expected);
  }
}

TEST(Redact, LeavesOtherTextAlone) {
  for (std::string text : {"sk-abcdefghijkl",
                           "task-abcdefghijklmnop",
                           "ghp_tooshort",
                           "xAKIAABCDEFGH12345678",
                           "AKIAABCDEFGH1234567a",
                           "PASSWORD=\"$DB_PASS\" x",
                           "PASSWORD=${DB_PASS}; x",
                           "sh -c \"TOKEN=$X\"",
                           "PASSWORD=",
                           "max_tokens=4096",
                           "if (token == other)",
                           "tool --password --verbose",
                           "cp -pr a b",
                           "mysql -u root",
                           "the password is wrong",
                           "password: str",
                           "password: string;",
                           "password: {{ value }}",
                           "  password: abc def",
                           "https://me@host/x",
                           "http://localhost:80/a:b@c",
                           R"({"url":"http://h:80","mail":"a@b"})",
                           "cookie: yes",
                           "[12:00] listening: ok",
                           "\\\\\\\\\"",
                           "=",
                           ":",
                           "-",
                           "--password",
                           "-p",
                           "TOKEN=\""}) {
    std::string before = text;
    redactInPlace(text);
    EXPECT_EQ(text, before);
  }
}

TEST(Redact, KnowsSecretNames) {
  for (std::string_view name : {"Passwd", "DATABASE_URL", "my_password_file", "GITHUB_TOKEN"}) {
    EXPECT_TRUE(isSecretName(name)) << name;
  }
  EXPECT_FALSE(isSecretName("database_url_2"));
  for (std::string_view name :
       {"access%5Ftoken", "X-Api-Key", "sig", "client_secret", "api[key]", "user[passwd]"}) {
    EXPECT_TRUE(isSensitiveParamName(name)) << name;
  }
  for (std::string_view name : {"keyboard", "design", "page", ""})
    EXPECT_FALSE(isSensitiveParamName(name)) << name;
}

TEST(Redact, CutsBeforeSecrets) {
  std::string text = "see " + awsKey + " there";
  EXPECT_EQ(safeCutPoint(text, 10), 4u);
  EXPECT_EQ(safeCutPoint(text, 24), 24u);
  EXPECT_EQ(safeCutPoint(text, 999), text.size());
  EXPECT_EQ(safeCutPoint("ab é", 4), 3u);
  EXPECT_EQ(safeCutPoint("go https://me:pass;word@host.example/x", 18), 3u);
  EXPECT_EQ(safeCutPoint("go https://host.example/a;b", 24), 3u);
  EXPECT_EQ(safeCutPoint("go https://host.example/a;b", 25), 25u);
  EXPECT_EQ(safeCutPoint(std::string(600, 'a'), 590), 590u);
  EXPECT_EQ(safeCutPoint(std::string(560, 'a') + githubToken, 580), 560u);
}

TEST(Redact, MasksUrls) {
  for (const auto& [url, expected] : std::vector<Case>{
           {" https://me:pw@host:8080/a?b=1&&c#d ", "https://[redacted]@host:8080/a?b=1&&c#d"},
           {"file:///etc/passwd", "[redacted URL]"},
           {"https://h//x/" + githubToken + "/y/?", "https://h//x/[redacted]/y/?"},
           {"https://h/?page=2&api_key=x&X-Amz-Signature=y&max_tokens=5",
            "https://h/?page=2&api_key=[redacted]&X-Amz-Signature=[redacted]&max_tokens=5"},
           {"https://h/?q=" + apiKey + "&" + apiKey + "=1", "https://h/?q=[redacted]&[redacted]"},
           {"https://h/?next=https://u:p&w@i/x?token=t&z=1",
            "https://h/?next=https://[redacted]@i/x?token=[redacted]&z=1"},
           {"https://h/?next=https://u:p&ss/word@i/x&z=1", "https://h/?next=[redacted]&z=1"},
           {"https://h/?next=https://i:80/x&to=a@b", "https://h/?next=https://i:80/x&to=a@b"},
           {"https://h/a;v=1;password=x/y", "https://h/a;v=1;password=[redacted]"},
           {"https://h/go/https://u:p@i/", "https://h/go/https://[redacted]@i/"},
           {"https://h//a/b@c?d", "https://h/[redacted]"},
           {"http://a/http://b/http://c/http://d/http://e/",
            "http://a/http://b/http://c/http://d/[redacted]"},
       }) {
    EXPECT_EQ(allocRedacted(url), expected);
    EXPECT_EQ(allocRedacted(expected), expected);
  }
}

TEST(Redact, MasksToolArguments) {
  EXPECT_EQ(
      redactToolArguments(
          "shell", R"({ "b":1.50, "Authorization":{"x":1}, "a":["PASSWORD=x y"], "password_hint":"dog" })"),
      R"({"b":1.50,"Authorization":"[REDACTED]","a":["PASSWORD=[redacted] y"],"password_hint":"dog"})");
  EXPECT_EQ(redactToolArguments("web_fetch", R"({"url":"https://u:p@h/","x":{"url":5}})"),
            R"({"url":"https://[redacted]@h/","x":{"url":"[redacted URL]"}})");
  EXPECT_EQ(redactToolArguments("web_fetch", "[1]"), R"("[redacted URL]")");
  EXPECT_EQ(redactToolArguments("shell", "{PASSWORD=x"), "{PASSWORD=[redacted]");
}

}  // namespace
}  // namespace tarv::redact
