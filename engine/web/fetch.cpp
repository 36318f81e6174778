#include "engine/web/fetch.h"

#include "engine/net/look_up.h"

namespace tarv::web {
namespace {

constexpr int mostRedirects = 10;

// The connection goes to the address that was judged, whatever the name leads to a moment later.
Result<native::IpAddress> choose(const PageAddress& page, const CallControl& control,
                                 const Network& network) {
  if (page.address) return *page.address;
  const std::vector<native::IpAddress> found = TRY(network.lookUp(page.host, control));
  if (found.empty()) return fail(Error::NoAddressReturned);
  if (!std::ranges::all_of(found, isPublic)) return fail(Error::NonPublicDnsAnswer);
  const auto ipv4 = std::ranges::find(found, false, &native::IpAddress::ipv6);
  return ipv4 == found.end() ? found.front() : *ipv4;
}

Result<net::Response> get(const PageAddress& page, const CallControl& control, const Network& network) {
  constexpr auto longest = std::chrono::seconds(60);
  const native::IpAddress address = TRY(choose(page, control, network));
  net::Request request{.url = page.url, .address = address.text(), .acceptCompressed = true};
  request.headers.emplace_back(
      "Accept", std::string_view("text/html,application/xhtml+xml,text/plain;q=0.9,*/*;q=0.8"));
  request.headers.emplace_back("Accept-Language", std::string_view("en;q=0.9,*;q=0.5"));
  request.cancel = control.cancel;
  const auto until = std::chrono::steady_clock::now() + longest;
  request.deadline = control.deadline ? std::min(*control.deadline, until) : until;
  return network.send(request, largestPage);
}

}  // namespace

const Network& internet() {
  static const Network network{
      .lookUp = [](const std::string& host,
                   const CallControl& control) { return net::lookUpHost(host, control); },
      .send = [](const net::Request& request,
                 std::size_t limit) { return net::requestCancellable(request, limit); }};
  return network;
}

Result<Page> fetch(const PageAddress& address, const CallControl& control, const Network& network) {
  PageAddress page = address;
  for (int hop = 0; hop <= mostRedirects; hop++) {
    net::Response response = TRY(get(page, control, network));
    const int status = response.head.status;
    const std::string* type = response.head.find("content-type");
    const bool moved = status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
    if (!moved)
      return Page{.url = page.url,
                  .status = status,
                  .contentType = type ? *type : "",
                  .body = std::move(response.body),
                  .elsewhere = {}};
    const std::string* location = response.head.find("location");
    if (!location) return fail(Error::MissingRedirectLocation);
    Redirect redirect = TRY(readRedirect(page, *location));
    if (!redirect.sameHost)
      return Page{.url = page.url, .status = status, .elsewhere = std::move(redirect.to)};
    page = std::move(redirect.to);
  }
  return fail(Error::RedirectLimitExceeded);
}

}  // namespace tarv::web
