#include "engine/net/proxy.h"

#include <atomic>
#include <list>
#include <mutex>

#include "engine/base/system/trace.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/net/url.h"

namespace tarv::net {
namespace {

constexpr std::string_view blanks = " \t";

struct Variable {
  std::string_view name, value;
};

// The first that says something; whether it can be used is another question.
Variable firstSet(GetVariable get, std::initializer_list<std::string_view> names) {
  for (const auto name : names) {
    const auto value = text::trim(get(name).value_or(""), blanks);
    if (!value.empty()) return {name, value};
  }
  return {};
}

std::optional<Proxy> readProxy(const Variable& variable) {
  if (variable.value.empty()) return std::nullopt;
  auto parsed = parseProxy(variable.value);
  if (!parsed.unsupportedScheme.empty()) {
    log::trace("net", "{} is ignored: proxies of scheme {} are not supported", variable.name,
               parsed.unsupportedScheme);
  } else if (!parsed.proxy) {
    log::trace("net", "{} is ignored: it is no proxy URL", variable.name);
  }
  return std::move(parsed.proxy);
}

std::string readNoProxy(const Variable& variable) {
  constexpr std::size_t limit = 4096;
  if (variable.value.size() <= limit) return std::string(variable.value);
  const auto comma = variable.value.substr(0, limit + 1).rfind(',');
  const auto kept = variable.value.substr(0, comma == std::string_view::npos ? 0 : comma);
  log::trace("net", "{} is too long: only its first {} bytes count", variable.name, kept.size());
  return std::string(kept);
}

// An IPv6 address may stand without its brackets here.
std::optional<native::IpAddress> readAddress(std::string_view text) {
  const bool bare = text.contains(':') && !text.starts_with('[');
  return url::hostAddress(bare ? "[" + std::string(text) + "]" : std::string(text));
}

// "10.0.0.0/8"
bool isInRange(std::string_view range, const native::IpAddress& address) {
  const auto network = readAddress(text::next(range, '/'));
  const auto bits = text::parseNumber<unsigned>(range);
  if (!network || !bits || network->ipv6 != address.ipv6 || *bits > (address.ipv6 ? 128u : 32u)) return false;
  for (unsigned bit = 0; bit < *bits; ++bit) {
    const auto differs = network->bytes[bit / 8] ^ address.bytes[bit / 8];
    if (differs >> (7 - bit % 8) & 1) return false;
  }
  return true;
}

}  // namespace

ParsedProxy parseProxy(std::string_view text) {
  constexpr std::size_t urlLimit = 2048, loginLimit = 255;
  if (text.size() > urlLimit) return {};
  const auto schemeEnd = text.find("://");
  const bool hasScheme = schemeEnd != text.npos;
  if (hasScheme && text.substr(0, schemeEnd) != "http" && text.substr(0, schemeEnd) != "ws")
    return {.proxy = {}, .unsupportedScheme = std::string(text.substr(0, schemeEnd))};
  std::string_view authority = text.substr(hasScheme ? schemeEnd + 3 : 0);
  authority = authority.substr(0, authority.find_first_of("/?#"));
  Proxy proxy;
  if (const auto at = authority.rfind('@'); at != std::string_view::npos) {
    const auto login = authority.substr(0, at);
    const auto colon = std::min(login.find(':'), login.size());
    proxy.hasLogin = true;
    proxy.user = SecretString(url::percentDecode(login.substr(0, colon)));
    proxy.password = SecretString(url::percentDecode(login.substr(std::min(colon + 1, login.size()))));
    if (proxy.user.view().size() > loginLimit || proxy.password.view().size() > loginLimit) return {};
    authority.remove_prefix(at + 1);
  }
  const auto hostEnd = authority.starts_with('[') ? authority.find(']') : 0;
  const auto colon = hostEnd == text.npos ? hostEnd : authority.find(':', hostEnd);
  const auto host = authority.substr(0, colon);
  if (host.starts_with('[') ? host.size() < 3 || !host.ends_with(']') : host.empty()) return {};
  if (colon != text.npos) {
    const auto port = text::parseNumber<std::uint16_t>(authority.substr(colon + 1));
    if (!port) return {};
    proxy.port = *port;
  }
  // Taken as the user wrote it: no check depends on a proxy's name.
  proxy.host = url::percentDecode(host);
  return {.proxy = std::move(proxy), .unsupportedScheme = {}};
}

const Proxy* ProxySettings::choose(bool encrypted, std::string_view host, std::string_view port) const {
  const auto& proxy = encrypted ? https : http;
  return proxy && !noProxyMatches(noProxy, host, port) ? &*proxy : nullptr;
}

ProxySettings readProxySettings(GetVariable get) {
  return {.http = readProxy(firstSet(get, {"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY"})),
          .https = readProxy(firstSet(get, {"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})),
          .noProxy = readNoProxy(firstSet(get, {"no_proxy", "NO_PROXY"}))};
}

namespace {

std::atomic<const ProxySettings*> chosen = nullptr;

}  // namespace

const ProxySettings& proxyFromEnvironment() {
  if (const ProxySettings* settings = chosen) return *settings;
  static const ProxySettings settings = readProxySettings(env::get);
  return settings;
}

void useProxies(const ProxySettings& settings) {
  // Requests that run hold on to the older ones.
  static std::mutex mutex;
  static std::list<ProxySettings> all;
  const std::lock_guard lock(mutex);
  chosen = &all.emplace_back(settings);
}

bool noProxyMatches(std::string_view list, std::string_view host, std::string_view port) {
  if (hostIsLoopback(host)) return true;
  const auto address = readAddress(host);

  while (!list.empty()) {
    auto entry = text::trim(text::next(list, ','), blanks);
    if (entry == "*") return true;
    if (entry.contains('/')) {
      if (address && isInRange(entry, *address)) return true;
      continue;
    }
    // A port stands behind the only colon, or behind the bracket of an IPv6 address.
    const auto colon = entry.rfind(':');
    const bool hasPort = colon != entry.npos && (entry.find(':') == colon || entry[colon - 1] == ']');
    if (hasPort && entry.substr(colon + 1) != port) continue;
    if (hasPort) entry = entry.substr(0, colon);
    if (address && readAddress(entry) == address) return true;
    while (entry.starts_with('.')) entry.remove_prefix(1);
    if (entry.empty() || host.size() < entry.size()) continue;
    const auto rest = host.substr(0, host.size() - entry.size());
    if (text::equalsIgnoreCase(host.substr(rest.size()), entry) && (rest.empty() || rest.ends_with('.')))
      return true;
  }
  return false;
}

}  // namespace tarv::net
