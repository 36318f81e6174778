/*
 * Posts a token form to a sign-in server and turns the answer into tokens or a TokenFailure.
 * requestTokens() sends and parses, problemWith() decides whether an answer with status 200 can be
 * used, and explain() words the failure and judges whether it is final. The texts are clauses
 * without a full stop, so that callers can build them into sentences.
 */
#include "engine/mcp/sign_in/tokens.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json_document.h"
#include "engine/base/text/text.h"

namespace tarv::mcp_oauth {
namespace {

// What the error members of an answer say: "invalid_grant: the code has expired".
std::string errorOf(json::Field root) {
  const std::string_view code = text::trim(root["error"].text().value_or(""), text::wideBlanks);
  // A code of several lines would spoil a one-line message, so it counts as no code.
  if (code.empty() || !text::isOneLine(code)) return {};
  std::string_view description = text::trim(root["error_description"].text().value_or(""), text::wideBlanks);
  // "The code has expired. " becomes "The code has expired", ready to stand inside a sentence.
  while (!description.empty() && (description.back() == '.' || text::isSpace(description.back())))
    description.remove_suffix(1);
  return description.empty() ? std::string(code) : fmt::format("{}: {}", code, description);
}

// Why a good answer can't be used; empty when it can.
std::string problemWith(json::Field root) {
  const auto type = root["token_type"].text(), token = root["access_token"].text();
  if (!type) return "its token response has no token_type";
  // Only these types are turned down, in upper or lower case; any other type passes.
  for (const char* unsendable : {"DPoP", "PoP", "MAC", "N_A"}) {
    if (text::equalsIgnoreCase(*type, unsendable))
      return fmt::format("its token is of type {}, which can't be sent as a Bearer token", *type);
  }
  if (!token || token->empty()) return "its token response has no access_token";
  // The token goes into an HTTP header, where a line break or other control character must not
  // appear.
  const bool printable = std::ranges::all_of(*token, [](char c) { return c >= ' ' && c <= '~'; });
  return printable ? "" : "its token has characters OAuth doesn't allow";
}

TokenFailure explain(json::Field root, int status) {
  constexpr std::string_view finalCodes[] = {"invalid_grant", "invalid_client", "unauthorized_client",
                                             "invalid_refresh_token"};
  TokenFailure failure{.status = status, .code = std::string(root["error"].text().value_or(""))};
  // The status has to fit as well: invalid_grant with 400 is final, but with 429 or 503 it is not,
  // since the server may only be busy.
  const bool refused = status == 200 || (status >= 400 && status <= 499 && status != 429);
  failure.final = refused && text::isOneOf(failure.code, finalCodes);
  failure.text = errorOf(root);
  // The server's own words come first, then the status, and for a 200 what is wrong with its
  // content.
  if (failure.text.empty() && status != 200)
    failure.text = fmt::format("its token endpoint answered HTTP {}", status);
  if (failure.text.empty())
    failure.text = root.exists() ? problemWith(root) : "its token endpoint's answer isn't a JSON object";
  return failure;
}

}  // namespace

std::expected<OAuthTokenResponse, TokenFailure> requestTokens(const std::string& endpoint,
                                                              const oauth::TokenForm& token,
                                                              std::string_view resource,
                                                              const ClientAuth& client,
                                                              const CallControl& control) {
  oauth::Form form;
  oauth::writeTokenForm(form, token, resource, client);
  const auto answer = oauth::exchange({.url = endpoint,
                                       .kind = oauth::Body::form,
                                       .body = form.text(),
                                       .authorization = oauth::basicAuthHeader(client),
                                       .control = control});
  // The status stays 0 and final stays false, so a lost connection never condemns a login.
  if (!answer) return std::unexpected(TokenFailure{.text = "its token endpoint couldn't be reached"});
  json::Document document;
  // A body that can't be parsed becomes a missing field. problemWith() then rejects it, and
  // explain() tells it from an object that lacks members.
  const json::Field root = document.parse(answer->body.view()).value_or(json::Field());
  if (answer->status != 200 || !problemWith(root).empty())
    return std::unexpected(explain(root, answer->status));
  return OAuthTokenResponse{.accessToken = SecretString(root["access_token"].text().value_or("")),
                            .refreshToken = SecretString(root["refresh_token"].text().value_or("")),
                            .expiresIn = root["expires_in"].value().integer(),
                            .scope = std::string(root["scope"].text().value_or("")),
                            .tokenType = std::string(root["token_type"].text().value_or(""))};
}

}  // namespace tarv::mcp_oauth
