/*
 * Turns one login into a JSON object and back. Both directions must agree on the member names, as
 * the reader looks each of them up by name. Reading gives a login or nothing: the members that a
 * request can't do without are checked first, and the others fall back to empty or default values.
 */
#include "engine/mcp/sign_in/login_record.h"

#include <algorithm>

#include "engine/base/json/json_document.h"
#include "engine/net/url.h"

namespace tarv::mcpLogins {
namespace {

void writeTexts(json::JsonWriter& out, std::string_view name, const std::vector<std::string>& texts) {
  out.key(name).beginArray();
  for (const std::string& text : texts) out.value(text);
  out.endArray();
}

// A missing or wrongly typed list counts as empty, and items that aren't text are skipped, so a
// bad scope list doesn't cost the login.
std::vector<std::string> readTexts(json::Field list) {
  std::vector<std::string> texts;
  if (!list.is(json::Kind::array)) return texts;
  for (const json::Field item : list.elements()) {
    if (const auto text = item.text()) texts.emplace_back(*text);
  }
  return texts;
}

// The token goes into an HTTP header, so a line break, another control character or a byte above
// '~' rules it out.
bool isSendable(std::string_view token) {
  return !token.empty() && std::ranges::all_of(token, [](char c) { return c >= ' ' && c <= '~'; });
}

}  // namespace

SecretString writeRecord(const McpLogin& login) {
  std::string text;
  // Growing would copy the tokens to a new buffer and leave the old one in freed memory.
  text.reserve(65536);
  json::JsonWriter out(text);
  out.beginObject()
      .member("access", login.accessToken.view())
      .textOrNull("refresh", login.refreshToken.view())
      .memberOrNull("expires_at_ms", login.expiresAtMs)
      .member("skew_ms", login.skewMs)
      .member("token_endpoint", login.tokenEndpoint)
      .textOrNull("revocation_endpoint", login.revocationEndpoint)
      .member("resource", login.resource)
      .member("client_id", login.client.id)
      .textOrNull("client_secret", login.client.secret.view())
      .member("method", oauth::clientAuthName(login.client.method));
  writeTexts(out, "scope", login.scopes);
  writeTexts(out, "step_up", login.stepUp);
  out.endObject();
  return SecretString(std::move(text));
}

std::optional<McpLogin> parseRecord(const SecretString& text, std::string_view serverUrl) {
  json::Document document;
  const auto root = document.parse(text.view());
  if (!root) return {};
  // Missing members and those that aren't text both read as empty. That is why resource and
  // client_id are looked up once more below: they may be empty, but must be there.
  const auto value = [&](std::string_view name) { return (*root)[name].text().value_or(""); };
  const auto method = oauth::parseClientAuth(value("method"));
  const std::string_view revocation = value("revocation_endpoint");
  // Tokens go to nobody whom the sign-in would have refused, whatever the file says.
  const auto mayBeSentTo = [&](std::string_view endpoint) {
    return net::checkUrlTarget(endpoint, serverUrl) == net::EndpointCheck::allowed;
  };
  if (!method || !isSendable(value("access")) || !mayBeSentTo(value("token_endpoint")) ||
      (!revocation.empty() && !mayBeSentTo(revocation)) || !(*root)["resource"].text() ||
      !(*root)["client_id"].text()) {
    return {};
  }
  McpLogin login{.accessToken = SecretString(value("access")),
                 .refreshToken = SecretString(value("refresh")),
                 .expiresAtMs = (*root)["expires_at_ms"].value().integer(),
                 .tokenEndpoint = std::string(value("token_endpoint")),
                 .revocationEndpoint = std::string(revocation),
                 .resource = std::string(value("resource")),
                 .client = {std::string(value("client_id")), SecretString(value("client_secret")), *method},
                 .scopes = readTexts((*root)["scope"]),
                 .stepUp = readTexts((*root)["step_up"])};
  // A record without skew_ms keeps the default that McpLogin starts with.
  login.skewMs = (*root)["skew_ms"].value().integer().value_or(login.skewMs);
  return login;
}

}  // namespace tarv::mcpLogins
