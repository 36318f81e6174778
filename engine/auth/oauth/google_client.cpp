#include "engine/auth/oauth/google_client.h"

#include "engine/auth/oauth/dpop.h"
#include "engine/auth/oauth/request.h"
#include "engine/auth/oauth/token.h"
#include "engine/auth/store/addresses.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"

// A build for users has its own client.
#ifndef TARV_GOOGLE_CLIENT_ID
#define TARV_GOOGLE_CLIENT_ID "5820391746-qwkz7mbtn2xe9rplv4ycsh6gjdafu8no.apps.googleusercontent.com"
#endif
#ifndef TARV_GOOGLE_CLIENT_SECRET
#define TARV_GOOGLE_CLIENT_SECRET ""
#endif

namespace tarv::googleClient {
namespace {

Result<std::string> tokenUrl() {
  return oauth::endpointUrl("TARV_TEST_GOOGLE_TOKEN_URL", Error::InvalidE2EGoogleEndpoint,
                            std::string(addresses::googleTokens) + "/token");
}

std::string_view trimmed(std::string_view variable) {
  return text::trim(env::get(variable).value_or(""));
}

}  // namespace

Result<GoogleClient> load() {
  GoogleClient client{TARV_GOOGLE_CLIENT_ID, SecretString(TARV_GOOGLE_CLIENT_SECRET)};
  if (TRY(oauth::testUrl("TARV_TEST_GOOGLE_TOKEN_URL", Error::InvalidE2EGoogleEndpoint))) {
    if (const auto id = trimmed("TARV_TEST_GOOGLE_CLIENT_ID"); !id.empty()) client.id = id;
    client.secret = SecretString(trimmed("TARV_TEST_GOOGLE_CLIENT_SECRET"));
  }
  if (client.id.empty() || client.secret.empty()) return fail(Error::GoogleClientNotConfigured);
  return client;
}

Result<TokenAnswer> requestTokens(TokenRequest request) {
  const std::string url = TRY(tokenUrl());
  std::int64_t now = clock::nowMs() / 1000;
  bool nonceTold = false, clockTold = false;
  while (true) {
    request.beforeEach();
    const SecretString id = oauth::makeVerifier();
    const SecretString proof = TRY(dpop::buildProof(
        request.dpopKey,
        {.url = url, .issuedAt = now, .id = std::string(id.view()), .nonce = request.dpopNonce}));
    auto answer = oauth::exchange({.url = url,
                                   .kind = oauth::Body::form,
                                   .body = request.form.text(),
                                   .dpopProof = proof,
                                   .control = request.control});
    if (!answer && answer.error() == Error::Cancelled) return fail(Error::Cancelled);
    if (!answer) log::trace("auth", "Google's token endpoint failed err={}", errorName(answer.error()));
    if (!answer) return fail(Error::GoogleOAuthRequestFailed);
    if (answer->ok()) {
      if (!answer->dpopNonce.empty()) request.dpopNonce = answer->dpopNonce;
      return TokenAnswer{std::move(answer->body), std::move(request.dpopNonce)};
    }
    const auto body = json::parseObject(answer->body.view());
    const std::string_view code = body && answer->status == 400 ? json::textMember(*body, "error") : "";
    const auto serverTime = parseHttpDate(answer->date);
    log::trace("auth", "Google's token endpoint refused status={}", answer->status);
    if (code == "use_dpop_nonce" && !answer->dpopNonce.empty() && !std::exchange(nonceTold, true)) {
      request.dpopNonce = answer->dpopNonce;
    } else if (code == "invalid_dpop_proof" && serverTime && !std::exchange(clockTold, true)) {
      now = *serverTime;
    } else if (code == "invalid_grant" || code == "unauthorized_client") {
      return fail(Error::InvalidGrant);
    } else {
      return fail(Error::GoogleOAuthRequestFailed);
    }
  }
}

std::optional<std::int64_t> parseHttpDate(std::string_view text) {
  using namespace std::chrono;
  constexpr std::string_view monthNames = "JanFebMarAprMayJunJulAugSepOctNovDec";
  constexpr std::string_view dayNames = "SunMonTueWedThuFriSat";
  text = text::trim(text, " \t");
  if (text.size() != 29 || text[3] != ',' || text[4] != ' ' || text[7] != ' ' || text[11] != ' ' ||
      text[16] != ' ' || text[19] != ':' || text[22] != ':' || !text.ends_with(" GMT"))
    return {};
  const std::size_t monthAt = monthNames.find(text.substr(8, 3));
  const auto part = [&](std::size_t at, std::size_t size) {
    return text::parseNumber<unsigned>(text.substr(at, size)).value_or(UINT16_MAX);
  };
  const unsigned hour = part(17, 2), minute = part(20, 2), second = part(23, 2);
  const year_month_day date{year(static_cast<int>(part(12, 4))),
                            month(static_cast<unsigned>(monthAt / 3 + 1)), day(part(5, 2))};
  if (dayNames.find(text.substr(0, 3)) % 3 != 0 || monthAt % 3 != 0 || !date.ok() ||
      date.year() < year(1970) || date.year() > year(9999) || hour > 23 || minute > 59 || second > 59)
    return {};
  return sys_days(date).time_since_epoch().count() * 86400ll + hour * 3600 + minute * 60 + second;
}

}  // namespace tarv::googleClient
