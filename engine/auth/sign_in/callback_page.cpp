/*
 * Builds complete HTTP/1.1 answers as strings: the page for a finished, failed or unknown request,
 * and the reply to a preflight. callbackPage() makes the body first because the header states its
 * length, then puts the status, the optional CORS lines and the fixed headers before it. Those
 * headers forbid caching, framing and outside content, so the page has to make do with inline
 * styles and an icon in a data URL.
 */
#include "engine/auth/sign_in/callback_page.h"

#include <fmt/format.h>

#include "engine/auth/store/addresses.h"
#include "engine/base/digest/base64.h"
#include "engine/base/version.h"

namespace tarv {
namespace {

// Goes into the page as base64, so its quotes and '#' need no escaping inside the data URL.
constexpr std::string_view icon =
    R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 180 180"><rect x="1.5" y="1.5" width="177" )"
    R"(height="177" rx="40" fill="#101112" stroke="#2a2b2d" stroke-width="3"/><path d="M48 58h84M90 58v68" )"
    R"(stroke="#fff" stroke-width="18" stroke-linecap="round"/></svg>)";

// With the icon, the title, its detail, and the addresses of the product and its maker.
constexpr std::string_view page = R"(<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<meta name="theme-color" content="#08090a"><link rel="icon" href="data:image/svg+xml;base64,{0}">
<title>Tarv by Quorvel</title><style>
body{{margin:0;min-height:100vh;display:grid;place-items:center;background:#08090a;color:#ededed;font:16px system-ui}}
main{{text-align:center}}b{{font-size:40px}}h1{{font-size:22px}}p,footer{{color:#a1a1a1}}a{{color:inherit}}
</style></head><body><main><b>tarv</b><h1>{1}</h1><p>{2}</p></main>
<footer><a href="{3}">Tarv</a> by <a href="{4}">Quorvel</a></footer></body></html>
)";

}  // namespace

std::string callbackPage(CallbackPage kind, std::string_view origin) {
  // Two flags for three kinds: success is found and good, failure is found but not good, notFound
  // is neither.
  const bool found = kind != CallbackPage::notFound;
  const bool good = kind == CallbackPage::success;
  // fmt reads the template, so the braces of its CSS are doubled; a single one would be taken for
  // a field.
  const std::string body =
      found ? fmt::format(fmt::runtime(page), base64::encode(icon),
                          good ? "Authorization complete" : "Authorization failed",
                          good ? "You can close this tab and return to tarv." : "Return to tarv for details.",
                          TARV_WEB_SITE, addresses::signIn)
            : "<!doctype html><title>Not found</title>Not found.";
  std::string answer = fmt::format("HTTP/1.1 {}\r\n", good    ? "200 OK"
                                                      : found ? "400 Bad Request"
                                                              : "404 Not Found");
  // Without the first header the calling script couldn't read the answer; Vary keeps a cached
  // answer for one origin from serving another.
  if (!origin.empty()) answer += fmt::format("Access-Control-Allow-Origin: {}\r\nVary: Origin\r\n", origin);
  // Content-Length counts bytes, as size() does. The caller closes the socket after sending, hence
  // Connection: close.
  return answer +
         fmt::format(
             "Cache-Control: no-store\r\nReferrer-Policy: no-referrer\r\n"
             "Content-Security-Policy: default-src 'none'; img-src data:; style-src 'unsafe-inline'; "
             "frame-ancestors 'none'\r\nContent-Type: text/html; charset=utf-8\r\n"
             "Content-Length: {}\r\nConnection: close\r\n\r\n{}",
             body.size(), body);
}

std::string preflightAnswer(std::string_view origin) {
  // Allow-Private-Network is for browsers that ask before a public site's page may call a loopback
  // address.
  return fmt::format(
      "HTTP/1.1 204 No Content\r\nAccess-Control-Allow-Origin: {}\r\nAccess-Control-Allow-Methods: GET\r\n"
      "Access-Control-Allow-Private-Network: true\r\nVary: Origin, Access-Control-Request-Method, "
      "Access-Control-Request-Private-Network\r\nContent-Length: 0\r\nConnection: close\r\n\r\n",
      origin);
}

}  // namespace tarv
