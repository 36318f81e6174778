#include "engine/auth/oauth/jwt.h"

#include "engine/auth/oauth/request.h"
#include "engine/auth/store/addresses.h"
#include "engine/auth/store/subscription_login.h"
#include "engine/base/digest/base64.h"
#include "engine/net/http.h"

namespace tarv {
namespace {

// Under this name OpenAI's tokens say whose they are.
constexpr std::string_view chatGptClaim = "https://api.openai.com/auth";

// Servers write the member in one of two ways.
const json::Value* eitherMember(const json::Value& claims, std::string_view one, std::string_view other) {
  const json::Value* value = claims.find(one);
  return value ? value : claims.find(other);
}

}  // namespace

Result<json::Value> jwt::readClaims(const SecretString& token) {
  const auto invalid = fail(Error::InvalidJwt);
  const std::string_view text = token.view();
  const std::size_t first = text.find('.');
  const std::size_t second = first == text.npos ? text.npos : text.find('.', first + 1);
  if (second == text.npos || text.find('.', second + 1) != text.npos) return invalid;
  auto payload = base64::decodeUrl(text.substr(first + 1, second - first - 1));
  if (!payload) return invalid;
  auto claims = json::parseObject(*payload);
  SecretString::wipe(*payload);
  if (!claims) return invalid;
  return std::move(*claims);
}

std::optional<std::int64_t> jwt::expiry(const SecretString& token) {
  const auto claims = readClaims(token);
  const json::Value* expiry = claims ? claims->find("exp") : nullptr;
  const auto seconds = expiry ? expiry->integer() : std::nullopt;
  if (!seconds || *seconds <= 0 || *seconds > 1ll << 40) return {};
  return *seconds * 1000;
}

Result<std::string> accounts::ofChatGpt(const SecretString& token) {
  const auto claims = jwt::readClaims(token);
  const json::Value* claim = claims ? claims->find(chatGptClaim) : nullptr;
  const std::string* id = claim ? json::stringMember(*claim, "chatgpt_account_id") : nullptr;
  if (!id || !subscriptionLogin::isAccountId(*id)) return fail(Error::InvalidChatGptAccessToken);
  return *id;
}

Result<std::optional<std::string>> accounts::grokTeam(const SecretString& token) {
  const auto claims = jwt::readClaims(token);
  const json::Value* type = claims ? eitherMember(*claims, "principal_type", "principalType") : nullptr;
  if (!type || !type->string() || *type->string() != "Team") return std::nullopt;
  const json::Value* id = eitherMember(*claims, "principal_id", "principalId");
  if (!id || !id->string() || !subscriptionLogin::isAccountId(*id->string()))
    return fail(Error::InvalidGrokAccessToken);
  return *id->string();
}

Result<std::string> accounts::ofGrok(const SecretString& token, const CallControl& control) {
  if (auto team = TRY(grokTeam(token))) return std::move(*team);
  const std::string usual = std::string(addresses::xAi) + "/oauth2/userinfo";
  const std::string url =
      TRY(oauth::endpointUrl("TARV_TEST_GROK_USERINFO_URL", Error::InvalidE2EGrokEndpoint, usual));
  const auto answer =
      TRY(oauth::exchange({.url = url, .authorization = net::bearer(token), .control = control}));
  if (!answer.ok()) return fail(Error::GrokUserInfoRequestFailed);
  const auto user = json::parseObject(answer.body.view());
  const std::string_view id = user ? json::textMember(*user, "sub") : "";
  if (!subscriptionLogin::isAccountId(id)) return fail(Error::InvalidGrokUserInfoResponse);
  return std::string(id);
}

}  // namespace tarv
