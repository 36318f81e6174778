#include "engine/net/proxy.h"

#include "engine/base/text.h"
#include "engine/base/trace.h"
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

}  // namespace

ParsedProxy parseProxy(std::string_view text) {
  constexpr std::size_t urlLimit = 2048, loginLimit = 255;
  std::string url(text);
  if (url.find("://") == std::string::npos) url.insert(0, "http://");
  if (url.size() > urlLimit || hasBadBrackets(url)) return {};
  const auto scheme = url.substr(0, url.find("://"));
  if (scheme != "http" && scheme != "ws") return {.proxy = {}, .unsupportedScheme = scheme};
  if (hasBadPort(url)) return {};

  std::string_view authority = std::string_view(url).substr(scheme.size() + 3);
  authority = authority.substr(0, authority.find_first_of("/?#"));
  Proxy proxy;
  if (const auto at = authority.rfind('@'); at != std::string_view::npos) {
    const auto login = authority.substr(0, at);
    const auto colon = std::min(login.find(':'), login.size());
    proxy.hasLogin = true;
    proxy.user = SecretString(percentDecode(login.substr(0, colon)));
    proxy.password = SecretString(percentDecode(login.substr(std::min(colon + 1, login.size()))));
    if (proxy.user.view().size() > loginLimit || proxy.password.view().size() > loginLimit) return {};
    authority.remove_prefix(at + 1);
  }
  const auto bracket = authority.rfind(']');
  const auto colon = authority.find(':', bracket == std::string_view::npos ? 0 : bracket);
  if (colon != std::string_view::npos) {
    std::uint32_t port = 0;
    for (const char digit : authority.substr(colon + 1))
      port = std::min<std::uint32_t>(port * 10 + (digit - '0'), 65536);
    if (port > 65535) return {};
    proxy.port = static_cast<std::uint16_t>(port);
  }
  proxy.host = percentDecode(authority.substr(0, colon));
  SecretString::wipe(url);
  if (proxy.host.empty()) return {};
  return {.proxy = std::move(proxy), .unsupportedScheme = {}};
}

const Proxy* ProxySettings::choose(bool encrypted, std::string_view host) const {
  const auto& proxy = encrypted ? https : http;
  return proxy && !noProxyMatches(noProxy, host) ? &*proxy : nullptr;
}

ProxySettings readProxySettings(GetVariable get) {
  return {.http = readProxy(firstSet(get, {"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY"})),
          .https = readProxy(firstSet(get, {"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})),
          .noProxy = readNoProxy(firstSet(get, {"no_proxy", "NO_PROXY"}))};
}

const ProxySettings& proxyFromEnvironment() {
  static const ProxySettings settings = readProxySettings(env::get);
  return settings;
}

bool noProxyMatches(std::string_view list, std::string_view host) {
  while (host.starts_with('[') || host.starts_with(']')) host.remove_prefix(1);
  while (host.ends_with('[') || host.ends_with(']')) host.remove_suffix(1);
  if (text::equalsIgnoreCase(host, "localhost") || host == "::1") return true;
  if (const auto address = parseIpv4(host); address && host.starts_with("127.")) return true;

  while (!list.empty()) {
    auto entry = text::trim(text::next(list, ','), blanks);
    if (entry == "*") return true;
    if (entry.find_first_of("/:") != std::string_view::npos) continue;
    while (entry.starts_with('.')) entry.remove_prefix(1);
    if (entry.empty() || host.size() < entry.size()) continue;
    const auto rest = host.substr(0, host.size() - entry.size());
    if (text::equalsIgnoreCase(host.substr(rest.size()), entry) && (rest.empty() || rest.ends_with('.')))
      return true;
  }
  return false;
}

}  // namespace tarv::net
