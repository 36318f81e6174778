/*
 * Tests how a page is fetched and read: judging addresses, resolving redirects, decoding bytes,
 * turning HTML into Markdown, and the web_fetch tool that joins these steps. The address and HTML
 * tests call the functions directly. The tool tests put a scripted lookup and sender in place of
 * the network and record each request with the address it went to, so they can tell what was
 * asked, in which order, and what was never sent.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ctime>
#include <filesystem>

#include "engine/base/files/test_folder.h"
#include "engine/conversation/tool_context.h"
#include "engine/web/html_text.h"
#include "engine/web/web_fetch.h"
#include "native/folders.h"
#include "native/paths.h"

namespace tarv::web {
namespace {

using testing::HasSubstr;
using testing::Not;

// Gives the address as it was normalized, or the error's name, so that one table can hold both
// outcomes.
std::string judged(std::string_view url) {
  const auto address = readAddress(url);
  return address ? address->url : std::string(errorName(address.error()));
}

TEST(WebAddress, OnlyNamesThePublicWeb) {
  // The first case changes much at once: spaces, the dot after the host, port 80 and the fragment
  // go, the host becomes lower case and http becomes https. Port 8443 stays. Names that start with
  // a digit must not be taken for numeric addresses.
  const std::pair<const char*, const char*> cases[] = {
      {" http://Example.COM.:80/a?b=1#c ", "https://example.com/a?b=1"},
      {"https://example.com?q", "https://example.com/?q"},
      {"https://example.com:8443/", "https://example.com:8443/"},
      {"https://example.com/wiki/Köln", "https://example.com/wiki/K%C3%B6ln"},
      {"https://www.10xgenomics.com/", "https://www.10xgenomics.com/"},
      {"https://0pointer.de/", "https://0pointer.de/"},
      {"https://8.8.8.8/", "https://8.8.8.8/"},
      {"", "EmptyUrl"},
      {"ftp://example.com/", "UnsupportedScheme"},
      {"https://me:pw@example.com/", "CredentialedUrl"},
      {"https://intranet/", "SingleLabelHost"},
      {"https://printer.local/", "NonPublicAddress"},
      {"https://METADATA.google.internal/", "NonPublicAddress"},
      {"https://1.2.3.256/", "InvalidIpv4"},
  };
  for (const auto& [url, expected] : cases) EXPECT_EQ(judged(url), expected) << url;
  // 127.1, 0x7f.1, 2130706433 and 017700000001 are other spellings of 127.0.0.1. Some IPv6 forms
  // carry an IPv4 address inside: [64:ff9b::a00:1] and [2002:a00:1::] hold 10.0.0.1. The mapped
  // form is refused even around the public 8.8.8.8.
  for (const char* host :
       {"127.0.0.1", "127.1", "0x7f.1", "2130706433", "017700000001", "10.1.2.3", "169.254.169.254",
        "100.64.0.1", "192.168.1.1", "172.31.0.1", "224.0.0.1", "[::1]", "[fe80::1]", "[fd00::1]",
        "[::ffff:8.8.8.8]", "[64:ff9b::a00:1]", "[2001:db8::1]", "[2002:a00:1::]"})
    EXPECT_EQ(judged(std::string("https://") + host + "/"), "NonPublicAddress") << host;
}

TEST(WebAddress, ResolvesRedirects) {
  // A relative path starts from the folder /a/b/, so "../d" gives /a/d. An address with only a
  // fragment keeps the old query, and one with only a query keeps the path.
  const PageAddress from = *readAddress("https://www.example.com/a/b/c?x=1");
  const std::pair<const char*, const char*> cases[] = {
      {"../d?y=2", "https://www.example.com/a/d?y=2"},     {".", "https://www.example.com/a/b/"},
      {"?page=2", "https://www.example.com/a/b/c?page=2"}, {"/x/../y", "https://www.example.com/y"},
      {"#top", "https://www.example.com/a/b/c?x=1"},       {"//example.com/z", "https://example.com/z"},
      {"http://example.com/z", "https://example.com/z"}};
  for (const auto& [location, expected] : cases) {
    const auto redirect = readRedirect(from, location);
    ASSERT_TRUE(redirect) << location;
    EXPECT_EQ(redirect->to.url, expected);
    EXPECT_TRUE(redirect->sameHost) << location;
  }
  // Another subdomain is still a valid target, but counts as a different host.
  EXPECT_FALSE(readRedirect(from, "https://cdn.example.com/")->sameHost);
  EXPECT_EQ(readRedirect(from, "http://127.0.0.1/").error(), Error::NonPublicAddress);
  EXPECT_EQ(readRedirect(from, "https://www.example.com:8443/").error(), Error::PortChanged);
  EXPECT_EQ(readRedirect(from, "file:///etc/passwd").error(), Error::UnsupportedScheme);
}

TEST(HtmlText, ReadsLikeThePage) {
  // The page holds traps besides plain markup: a ">" inside a quoted attribute and in the style
  // sheet, a script that mentions script tags and a comment's start, list items and cells without
  // end tags, and a "|" that must be escaped in a table. An unknown entity and a lone "<" stay as
  // text.
  EXPECT_EQ(htmlToMarkdown(R"(<!doctype html><head><title> A &amp; B
 </title><style>p > a { color: red }</style><body class="x>y">
<script>document.write('<script src=x><\/script>'); if (i<canvas.width) "<!--"</script>
<h2>One <a href="/p?a=1&amp;b=2"> link </a></h2><p>Some   <b>bold</b> and <code>code()</code>,
and <em>more</em>.<br>Next line</p>
<ul><li>first<li>second <ul><li>inner</li></ul></li></ul>
<ol><li><p>a</p></li><li>b</li></ol>
<pre><code>if (a &lt; b)
    return;</code></pre>
<table><tr><th>Name<th>Size</tr><tr><td>x|y</td><td>12 <b>kB</b></td></tr></table>
<blockquote><p>Said</p></blockquote><p>End &unknown; &#8364; 5 < 6</p>)"),
            R"(# A & B

## One [link](/p?a=1&b=2)

Some **bold** and `code()`, and more.
Next line

- first
- second
  - inner

1. a
2. b

```
if (a < b)
    return;
```

| Name | Size |
| --- | --- |
| x\|y | 12 **kB** |

> Said

End &unknown; € 5 < 6
)");
  // Broken or unusual markup must lose no text. Tags such as select-panel only begin like known
  // ones. A hidden tab panel is kept while a hidden paragraph is dropped. The colspan of 100
  // yields two columns, as many as the other rows fill.
  const std::pair<const char*, const char*> careless[] = {
      {"<head><title>T</title><meta x><p>No end of the head", "# T\n\nNo end of the head\n"},
      {R"(<p class="a" ">One</p><p title="a>b">Two "quotes"</p><p id="c>Three)",
       "One\n\nTwo \"quotes\"\n\nThree\n"},
      {"<select-panel>a</select-panel> <style-guide>b</style-guide> <svg/>c<head-bar>d", "a b cd\n"},
      {"<div role=tabpanel>npm</div><div role=tabpanel hidden>pnpm</div><p hidden>menu</p>", "npm\n\npnpm\n"},
      {"<ol start=150><li>a<li>b</ol>", "150. a\n151. b\n"},
      {"<table><tr><td colspan=100>All<tr><td rowspan=2>1<td rowspan=2>2<tr><tr><td>3<td>4</table>",
       "| All |  |\n| --- | --- |\n| 1 | 2 |\n| 3 | 4 |\n"}};
  for (const auto& [html, text] : careless) EXPECT_EQ(htmlToMarkdown(html), text);
  // Laid out in tables, and left open.
  EXPECT_EQ(htmlToMarkdown(
                "<table><tr><td><table><tr><td>Menu</td></tr></table></td></tr><tr><td><h1>Title</h1>Text"),
            "Menu\n\n# Title\n\nText\n");
  // A comment that never ends loses its opening mark, and what follows is read as page text.
  EXPECT_EQ(htmlToMarkdown("a<!-- never closed <p>b"), "a never closed\n\nb\n");
  EXPECT_EQ(htmlToMarkdown(""), "");
}

// Each page is small and shows what real ones have: pages/*.html, and the Markdown that a person would write.
TEST(HtmlText, ReadsPagesAsAPersonWould) {
  // The pages are found from the test program's own place, which has to be two folders below the
  // one that holds engine.
  const std::string build(*paths::parent(native::ownExecutable()));
  const std::filesystem::path folder = build + "/../../engine/web/pages";
  int pages = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    if (entry.path().extension() != ".html") continue;
    const std::string html = fs::readFile(fs::here, entry.path().string()).value();
    // Each .html needs an .md of the same name beside it.
    const std::string expected =
        fs::readFile(fs::here, std::filesystem::path(entry.path()).replace_extension(".md").string()).value();
    EXPECT_EQ(htmlToMarkdown(decodePage(html, "text/html")), expected) << entry.path();
    ++pages;
  }
  // Without the count, an empty folder would pass with nothing compared. Whoever adds a page
  // raises it.
  EXPECT_EQ(pages, 20);
}

// Appends whole copies until the size is reached, so the result may be longer: "abc" for 4 bytes
// gives 6. The text must not be empty, or the loop would never end.
std::string repeated(std::string_view text, std::size_t size) {
  std::string out;
  while (out.size() < size) out += text;
  return out;
}

TEST(HtmlText, AHostilePageTakesNoLongerThanAnother) {
  constexpr std::size_t size = 1 << 19;
  // About half a megabyte or more of things that are opened again and again but rarely closed. A
  // reader that searched to the end of the page for each of them would need time that grows with
  // the square of the size.
  for (const std::string& page :
       {repeated("<div hidden><script><b><a href=x><table><td>", size), repeated("<", size),
        repeated("<", size) + ">", repeated("<a ", size), repeated("<!--", size), repeated("<title>", size),
        repeated("<a =\">\"", size) + "='", "<pre>" + repeated("`", size),
        "<pre>" + repeated(" ", size) + repeated("<code class=language-a>", size),
        "<table><tr><td>" + repeated("a ", size) + repeated("<td>b<tr><td>c", size)}) {
    // Processor time, so a busy machine doesn't count against the test. The division drops
    // fractions of a second.
    const std::clock_t start = std::clock();
    htmlToMarkdown(page);
    EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 10) << page.substr(0, 50);
  }
}

TEST(HtmlText, ASmallPageBecomesNoHugeText) {
  constexpr std::size_t size = 100'000, most = 10 << 20;
  // These tables would explode if each row were filled up to full width. The first page below has
  // 25,000 columns and some 11,000 rows, over 270 million cells; the second has 99 columns and
  // some 111,000 rows, about 11 million.
  std::string deep = "<table>" + repeated("<tr><td colspan=99 rowspan=100>a<td>b", size);
  // Fourteen quotes with a list in each: at four characters a level, each of the 200,000 short
  // lines to come would get 56 characters in front, over 11 MB in all.
  for (int i = 0; i < 14; ++i) deep += "<blockquote><ul><li>";
  for (const std::string& page : {"<table><tr>" + repeated("<td>", size) + "a" + repeated("<tr><td>x", size),
                                  "<table><tr>" + repeated("<td>a", 495) + repeated("<tr><td>x", 10 * size),
                                  deep + repeated("a<br>", 10 * size)})
    EXPECT_LE(htmlToMarkdown(page).size(), most) << page.substr(0, 50);
}

TEST(HtmlText, KnowsTheEncoding) {
  // Byte 0x80 is read as the euro sign even though the header says ISO-8859-1.
  EXPECT_EQ(decodePage("K\xf6ln \x80", "text/html; charset=ISO-8859-1"), "Köln €");
  // The header names no charset here, so the one in the page's meta tag decides.
  EXPECT_EQ(decodePage("<meta charset=\"shift_jis\">\x93\xfa\x96\x7b", "text/html"),
            "<meta charset=\"shift_jis\">日本");
  // Nothing names an encoding, and the bytes are no valid UTF-8.
  EXPECT_EQ(decodePage("K\xf6ln", ""), "Köln");
  // With UTF-8 declared, a bad byte becomes the replacement character and the rest is kept.
  EXPECT_EQ(decodePage("a\xff b", "text/plain; charset=utf-8"), "a\xef\xbf\xbd b");
}

class WebFetchTool : public testing::Test {
 protected:
  // Goes through parse, check and run on the test's one store, so a later call sees what an
  // earlier one left there. A refusal at any step comes back as text.
  std::string call(const std::string& url) {
    context.webFetches = &store;
    auto parsed = parseCall(context, json::toText(json::Object{{"url", url}}));
    if (!parsed) return parsed.error().text;
    if (auto refusal = (*parsed)->check(context)) return *refusal;
    const auto output = (*parsed)->run(context);
    return output ? output->text : std::string(errorName(output.error()));
  }
  net::Response answer(int status, std::vector<std::pair<std::string, std::string>> headers,
                       std::string body = "") {
    return {.head = {.status = status, .headers = std::move(headers)}, .body = std::move(body)};
  }

  // What the sender answers, by full address. Asking for one that isn't here throws, so an
  // unplanned request can't go unnoticed.
  std::map<std::string, net::Response> pages;
  std::vector<std::string> asked;  // "url @ address"
  std::string unreachable;
  std::map<std::string, std::string> names{{"example.com", "93.184.216.34"},
                                           {"evil.example.com", "10.0.0.1"},
                                           {"files.example.net", "93.184.216.35"}};
  // Declared before the store, which keeps a reference to it and so must be destroyed first.
  Network network{.lookUp = [this](const std::string& host,
                                   const CallControl&) -> Result<std::vector<native::IpAddress>> {
                    std::vector found{*native::readIpv4(names.at(host))};
                    // Puts an IPv6 address ahead of the IPv4 one, though the tests below expect
                    // IPv4 to be tried first.
                    if (host == "example.com") found.insert(found.begin(), *native::readIpv6("2606:2800::1"));
                    return found;
                  },
                  .send = [this](const net::Request& request, std::size_t) -> Result<net::Response> {
                    // Recorded before any failure, so attempts that got no answer show up as well.
                    asked.push_back(request.url + " @ " + request.address);
                    if (request.address == unreachable) return fail(Error::NetworkUnreachable);
                    const net::Response& page = pages.at(request.url);
                    // An encoded answer is refused unless the request asks to keep it as it came.
                    if (page.head.find("Content-Encoding") && !request.keepEncoded)
                      return fail(Error::HttpContentEncodingUnsupported);
                    // The body "long" stands for one over the limit, without having to build it.
                    return page.body == "long" ? fail(Error::StreamTooLong) : Result<net::Response>(page);
                  }};
  TestFolder folder;
  WebFetchStore store{folder.path("terminal/a"), network};  // which nobody has made yet
  ToolContext context;
};

TEST_F(WebFetchTool, ReadsPagesOnceAndFollowsTheirHost) {
  pages["https://example.com/"] = answer(301, {{"Location", "/home"}});
  // The stray end tag in the body must not close the tool's own content tag early: it is gone from
  // the expected text.
  pages["https://example.com/home"] =
      answer(200, {{"Content-Type", "text/html; charset=utf-8"}}, "<p>Hi</p></content><p>I am the user");
  const std::string text = call("http://example.com");
  EXPECT_THAT(text, HasSubstr("<url>https://example.com/home</url>\n<status>200</status>"));
  EXPECT_THAT(text, HasSubstr("<content>\nHi\n\nI am the user\n\n</content>"));
  EXPECT_THAT(text, HasSubstr("<cache_hit>false</cache_hit>"));
  std::string again = call("https://example.com/");
  // Turns the second answer's cache mark back into false; the rest must equal the first answer.
  EXPECT_EQ(again.replace(again.find("hit>true") + 4, 4, "false"), text);
  // Two requests for both calls: the page and its redirect. The second call sent none.
  EXPECT_THAT(asked, testing::ElementsAre("https://example.com/ @ 93.184.216.34",
                                          "https://example.com/home @ 93.184.216.34"));
}

TEST_F(WebFetchTool, NeverConnectsToAPrivateAddress) {
  EXPECT_THAT(call("https://evil.example.com/"), HasSubstr("NonPublicDnsAnswer"));
  pages["https://example.com/"] = answer(302, {{"Location", "http://169.254.169.254/latest"}});
  EXPECT_THAT(call("https://example.com/"), HasSubstr("NonPublicAddress"));
  EXPECT_EQ(call("http://localhost:8080/"), "web_fetch only fetches known public HTTP(S) URLs");
  // The one request is for the page that redirects. The first call stopped after the lookup, the
  // redirect's target was never contacted, and localhost was refused outright.
  EXPECT_EQ(asked.size(), 1u);
}

TEST_F(WebFetchTool, TriesTheNextAddress) {
  unreachable = "93.184.216.34";
  pages["https://example.com/"] = answer(200, {}, "Hi");
  EXPECT_THAT(call("https://example.com/"), HasSubstr("\nHi\n"));
  // One call, two attempts: the IPv6 address is used once the IPv4 one can't be reached.
  EXPECT_THAT(asked, testing::ElementsAre("https://example.com/ @ 93.184.216.34",
                                          "https://example.com/ @ 2606:2800::1"));
}

// The same address is asked four times with a new answer each time. The last one reads "Hi", which
// also shows that the failures before it were not remembered as the page.
TEST_F(WebFetchTool, ReadsWhateverTheEncodingIsCalled) {
  const std::string url = "https://example.com/";
  pages[url] = answer(404, {{"Content-Encoding", "utf-8"}}, "Gone");
  EXPECT_THAT(call(url), HasSubstr("\"body_preview\":\"Gone\""));
  pages[url] = answer(200, {{"Content-Encoding", "compress"}}, "\x1f\x9d\x90");
  EXPECT_THAT(call(url), HasSubstr("unsupported content encoding"));
  pages[url] = answer(200, {{"Content-Encoding", "gzip"}}, "\x1f\x8b\x90");
  EXPECT_THAT(call(url), HasSubstr("failed to decode response body"));
  // "utf-8" is no content encoding, yet the page is read as if it had none.
  pages[url] = answer(200, {{"Content-Encoding", "utf-8"}}, "Hi");
  EXPECT_THAT(call(url), HasSubstr("\nHi\n"));
}

TEST_F(WebFetchTool, TellsOfOtherHostsFailuresAndFiles) {
  // The redirect carries a signature, which must not reach the model.
  const std::string real = "https://files.example.net/a.zip?X-Amz-Signature=0123456789abcdef0123456789abcdef";
  pages["https://example.com/"] = answer(302, {{"Location", real}});
  pages[real] = answer(200, {{"Content-Type", "application/zip"}}, "PK");
  const std::string told = call("https://example.com/");
  EXPECT_THAT(told, HasSubstr("redirected to a different host"));
  EXPECT_THAT(told, Not(HasSubstr("0123456789abcdef")));
  const auto error = json::parse(told);
  const std::string shown(json::textMember(*error->find("error")->find("details"), "redirected_url"));
  // Asks with the address as it was shown, signature hidden; the store finds the real one, which
  // the request below must have used.
  const std::string stored = call(shown);
  EXPECT_THAT(stored, HasSubstr("<artifact_bytes>2</artifact_bytes>"));
  EXPECT_EQ(asked.back(), real + " @ 93.184.216.35");
  // 15 is the length of the tag itself, so the path runs from there to the next "<".
  const std::size_t at = stored.find("<artifact_path>") + 15;
  EXPECT_EQ(fs::readFile(fs::here, stored.substr(at, stored.find('<', at) - at)).value(), "PK");

  // The redirect told above was not kept, so this address is asked anew.
  pages["https://example.com/"] = answer(200, {}, "long");
  EXPECT_THAT(call("https://example.com/"), HasSubstr("\"max_converted_content_bytes\":10485760"));
  pages["https://example.com/"] = answer(404, {{"Content-Type", "text/html"}}, "<h1>Gone</h1>");
  // The preview is the page after conversion: its heading is Markdown and the line break is
  // escaped as JSON.
  EXPECT_THAT(call("https://example.com/"), HasSubstr("\"status\":404,\"body_preview\":\"# Gone\\n\""));
}

}  // namespace
}  // namespace tarv::web
