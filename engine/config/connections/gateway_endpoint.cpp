/*
 * Decides which address the gateway is reached at and whether gateway credentials may be used. The
 * address comes from an environment variable, else from gateway_endpoint in the user's settings,
 * else from the built-in default. The settings are read once per process into a GatewayEndpoint,
 * which holds a base URL, an error, or neither when nothing is set. checkGatewayCredentialsAllowed
 * turns the first two into errors, for which gatewayEndpointErrorText has the wording.
 */
#include "engine/config/connections/gateway_endpoint.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/config/settings/settings_file.h"
#include "engine/net/url.h"

// The maker's gateway; a build for its users names the real one.
#ifndef TARV_GATEWAY_ADDRESS
#define TARV_GATEWAY_ADDRESS "https://ai-gateway.quorvel.example"
#endif

namespace tarv::connections {
namespace {

std::string withoutSlashes(std::string_view url) {
  while (url.ends_with('/')) url.remove_suffix(1);
  return std::string(url);
}

// http://127.0.0.1:<port> or http://[::1]:<port>, with or without a "/" at the end.
bool isLocalUrl(std::string_view url) {
  for (const std::string_view host : {"http://127.0.0.1:", "http://[::1]:"}) {
    if (!url.starts_with(host)) continue;
    // What follows must be the port alone: "8080" and "8080/" pass, "8080/v1" does not. Refusing a
    // "0" in front rules out port 0 as well as "080".
    std::string_view port = url.substr(host.size());
    if (port.ends_with('/')) port.remove_suffix(1);
    return !port.starts_with('0') && text::parseNumber<std::uint16_t>(port);
  }
  return false;
}

bool isKeyFileName(std::string_view name) {
  // The test for ".key" comes before name[0], so the name can't be empty there. ".key" by itself
  // fails, as it starts with a dot.
  return text::isName(name, 64, "_-.") && name.ends_with(".key") && text::isLetterOrDigit(name[0]);
}

// The variable, when it names a server on this machine.
std::optional<std::string_view> urlFromEnvironment() {
  const auto url = env::get("TARV_GATEWAY_BASE_URL");
  if (!url) return {};
  const net::EndpointUrl check = net::parseEndpointUrl(*url);
  if (check == net::EndpointUrl::accepted) return url;
  // A refused value is traced by the name of its reason, without the value itself; `none` is
  // passed over silently.
  if (check != net::EndpointUrl::none) {
    log::trace("provider", "TARV_GATEWAY_BASE_URL ignored: {}", net::endpointUrlName(check));
  }
  return {};
}

// No home folder, no readable file, broken JSON or no such setting all give an empty endpoint,
// which counts as not configured. Only a setting that is there but wrong gives an error.
GatewayEndpoint readEndpoint() {
  if (hostManaged()) return {};
  const auto userHome = env::homeDir();
  if (!userHome) return {};
  const auto home = HomeDir::open(*userHome, HomeDir::Access::read);
  const auto file = home ? settings::readHomeFile(*home) : fail(home.error());
  const auto document = file && file->text ? json::parse(*file->text) : fail(Error::FileNotFound);
  // Points into `document`, which must outlive every use of `setting`.
  const json::Value* setting = document ? document->find("gateway_endpoint") : nullptr;
  if (!setting) return {};

  const json::Value* url = setting->find("base_url");
  const json::Value* keyFile = setting->find("key_file");
  if (!url || !url->string() || !keyFile || !keyFile->string())
    return {.invalid = Error::GatewayEndpointInvalid};
  if (!isLocalUrl(*url->string())) return {.invalid = Error::GatewayEndpointBaseUrlInvalid};
  if (!isKeyFileName(*keyFile->string())) return {.invalid = Error::GatewayEndpointKeyFileNameInvalid};
  // The variable replaces the address only after the file's own base_url and key_file have passed,
  // so it can't hide a wrong setting. The name of the key file is checked but not kept.
  return {.baseUrl = withoutSlashes(urlFromEnvironment().value_or(*url->string()))};
}

}  // namespace

bool hostManaged() {
  return env::get("TARV_AUTH_MODE") == "host-managed";
}

const GatewayEndpoint& gatewayEndpoint() {
  // Read at the first call and then fixed: later edits of the settings show only after a restart.
  static const GatewayEndpoint endpoint = readEndpoint();
  return endpoint;
}

std::string gatewayBaseUrl() {
  // Unlike the settings, the variable is read again on each call.
  if (const auto url = urlFromEnvironment()) return withoutSlashes(*url);
  // A wrong setting has an empty baseUrl too, so the default is returned for it; its error comes
  // from checkGatewayCredentialsAllowed.
  return gatewayEndpoint().baseUrl.empty() ? TARV_GATEWAY_ADDRESS : gatewayEndpoint().baseUrl;
}

Result<> checkGatewayCredentialsAllowed() {
  if (gatewayEndpoint().invalid != Error::None) return fail(gatewayEndpoint().invalid);
  // A correct endpoint is refused as well: credentials are allowed only when none is configured.
  if (!gatewayEndpoint().baseUrl.empty()) return fail(Error::GatewayEndpointUnsupported);
  return {};
}

std::string gatewayEndpointErrorText(Error error) {
  switch (error) {
    case Error::GatewayEndpointInvalid:
      return fmt::format("gateway_endpoint in {} must have base_url and key_file.", settings::fileLabel());
    case Error::GatewayEndpointBaseUrlInvalid:
      return "gateway_endpoint.base_url must be http://127.0.0.1:<port> or http://[::1]:<port>.";
    case Error::GatewayEndpointKeyFileNameInvalid:
      return "gateway_endpoint.key_file must be a .key filename with no folder.";
    case Error::GatewayEndpointUnsupported:
      return "Gateway endpoint is not supported in this build.";
    default:
      // Other errors get an empty text, so the caller has to word them itself.
      return {};
  }
}

}  // namespace tarv::connections
