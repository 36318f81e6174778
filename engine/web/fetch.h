// Gets one page, over as many redirects as its host needs.
#pragma once

#include <functional>

#include "engine/base/call_control.h"
#include "engine/net/http.h"
#include "engine/web/address.h"

namespace tarv::web {

struct Page {
  std::string url;  // where it was found
  int status = 0;
  std::string contentType;  // as sent; may be empty
  std::string body;
  std::string encoding;                  // only where it couldn't be undone: the body is as it came
  std::optional<PageAddress> elsewhere;  // a redirect to another host; there is no body then
};

// The network; tests put their own in its place.
struct Network {
  std::function<Result<std::vector<native::IpAddress>>(const std::string& host, const CallControl& control)>
      lookUp;
  std::function<Result<net::Response>(const net::Request& request, std::size_t limit)> send;
};
const Network& internet();

inline constexpr std::size_t largestPage = 10 << 20;

// Any status is an answer. Errors: NonPublicDnsAnswer, RedirectLimitExceeded, MissingRedirectLocation, those
// of readRedirect and of the network.
Result<Page> fetch(const PageAddress& address, const CallControl& control,
                   const Network& network = internet());

}  // namespace tarv::web
