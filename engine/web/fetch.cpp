/*
 * Gets a page and follows redirects for as long as they stay on one host. For each hop, get has
 * addressesOf turn the host into public addresses, sets headers and a deadline, and lets send try
 * the addresses in turn. A hop's name is looked up and judged anew, so a redirect can't lead past
 * the check. A redirect to another host ends the loop and is handed to the caller. The network is
 * reached only through the two functions of Network.
 */
#include "engine/web/fetch.h"

#include "engine/net/look_up.h"

namespace tarv::web {
namespace {

// Redirects followed, not pages asked for: with the first page there are up to 11 hops.
constexpr int mostRedirects = 10;

// IPv4 first: where IPv6 is broken, it is so silently.
Result<std::vector<native::IpAddress>> addressesOf(const PageAddress& page, const CallControl& control,
                                                   const Network& network) {
  // An address written in the URL was judged by readAddress already.
  if (page.address) return std::vector{*page.address};
  std::vector<native::IpAddress> found = TRY(network.lookUp(page.host, control));
  if (found.empty()) return fail(Error::NoAddressReturned);
  // One address that isn't public spoils the whole answer. The check comes before the list is
  // shortened, so it sees them all.
  if (!std::ranges::all_of(found, isPublic)) return fail(Error::NonPublicDnsAnswer);
  // false sorts before true, and addresses of one kind keep the order of the lookup. Shortening
  // comes after it: of five IPv6 and two IPv4 addresses, both IPv4 and two IPv6 remain.
  std::ranges::stable_sort(found, {}, &native::IpAddress::ipv6);
  constexpr std::size_t most = 4;
  found.resize(std::min(found.size(), most));
  return found;
}

// Failures to connect, where the next address may do better. With another error send gives up at
// once.
bool isUnreachable(Error error) {
  using enum Error;
  constexpr std::array errors{ConnectionRefused,  ConnectionTimedOut, ConnectionSetupTimedOut,
                              NetworkDown,        NetworkUnreachable, HostUnreachable,
                              AddressUnavailable, ProxyConnectFailed};
  return std::ranges::find(errors, error) != errors.end();
}

// The connection goes to an address that was judged, whatever the name leads to a moment later.
Result<net::Response> send(net::Request& request, const std::vector<native::IpAddress>& addresses,
                           const Network& network) {
  constexpr auto patience = std::chrono::seconds(10);  // while there is another address to try
  // Kept before the loop writes over it. Addresses with others behind them get the short limit,
  // the last one this.
  const auto longest = request.connectLimit;
  for (const native::IpAddress& address : addresses) {
    // Compares places in the list, not values, so an address listed twice doesn't end the loop
    // early.
    const bool last = &address == &addresses.back();
    request.address = address.text();
    request.connectLimit = last ? longest : patience;
    auto response = network.send(request, largestPage);
    if (response || last || !isUnreachable(response.error())) return response;
  }
  // Reached only with an empty list, which addressesOf doesn't return.
  return fail(Error::NoAddressReturned);
}

// `encoded`: whether the body's encoding is unknown or wrong, and the body as it came.
Result<net::Response> get(const PageAddress& page, const CallControl& control, const Network& network,
                          bool& encoded) {
  constexpr auto longest = std::chrono::seconds(60);
  const std::vector<native::IpAddress> addresses = TRY(addressesOf(page, control, network));
  net::Request request{.url = page.url, .acceptCompressed = true};
  request.headers.emplace_back(
      "Accept", std::string_view("text/html,application/xhtml+xml,text/plain;q=0.9,*/*;q=0.8"));
  request.headers.emplace_back("Accept-Language", std::string_view("en;q=0.9,*;q=0.5"));
  request.cancel = control.cancel;
  // Set once for this hop, so trying several addresses and asking a second time share the 60
  // seconds. An earlier deadline of the caller wins.
  const auto until = std::chrono::steady_clock::now() + longest;
  request.deadline = control.deadline ? std::min(*control.deadline, until) : until;
  auto response = send(request, addresses, network);
  // The server chose an encoding that can't be undone. The page is asked for once more without
  // offering compression, and its body is then taken as it comes. `encoded` stays true even if the
  // second answer is plain.
  encoded = !response && response.error() == Error::HttpContentEncodingUnsupported;
  if (!encoded) return response;
  request.acceptCompressed = false;
  request.keepEncoded = true;
  return send(request, addresses, network);
}

}  // namespace

const Network& internet() {
  // Built at the first call and kept until the program ends, so the reference can serve as a
  // default argument.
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
    bool encoded = false;
    net::Response response = TRY(get(page, control, network, encoded));
    const int status = response.head.status;
    const std::string* type = response.head.find("content-type");
    const std::string* encoding = encoded ? response.head.find("content-encoding") : nullptr;
    // Other statuses, 304 among them, are returned as a page.
    const bool moved = status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
    if (!moved)
      return Page{.url = page.url,
                  .status = status,
                  .contentType = type ? *type : "",
                  .body = std::move(response.body),
                  .encoding = encoding ? *encoding : "",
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
