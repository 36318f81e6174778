// The proxies that the environment names, and the hosts that need none.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/secret_string.h"
#include "engine/base/system/env.h"

namespace tarv::net {

struct Proxy {
  std::string host;  // an IPv6 address in its brackets
  std::uint16_t port = 80;
  bool hasLogin = false;
  SecretString user, password;
};

struct ParsedProxy {
  std::optional<Proxy> proxy;
  std::string unsupportedScheme;  // why there is none, unless the text is no proxy URL at all
};
// "host", "host:port" or an http URL. The connection to a proxy itself is never encrypted.
ParsedProxy parseProxy(std::string_view text);

struct ProxySettings {
  std::optional<Proxy> http, https;
  std::string noProxy;

  // Null when the request goes straight to its host.
  const Proxy* choose(bool encrypted, std::string_view host, std::string_view port = {}) const;
};
using GetVariable = std::optional<std::string_view> (*)(std::string_view name);
ProxySettings readProxySettings(GetVariable get);
// Read once in a process: later changes of the environment are not seen.
const ProxySettings& proxyFromEnvironment();
// In place of the environment's, for the requests from now on.
void useProxies(const ProxySettings& settings);

// Whether a no_proxy list lets requests to this host pass the proxy by: "example.com,10.0.0.0/8,host:8000,*".
// This machine's own addresses always do.
bool noProxyMatches(std::string_view list, std::string_view host, std::string_view port = {});

}  // namespace tarv::net
