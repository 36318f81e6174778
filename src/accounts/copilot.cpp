/*
 * Trades the GitHub token of the sign-in for a short-lived Copilot token and prints it for the
 * engine. obtain_token answers from a private file while the kept token has enough time left, and
 * otherwise asks GitHub and replaces the file. github_json carries that request and also serves
 * the GitHub device sign-in.
 */
#include "src/accounts/copilot.h"

#include "engine/base/system/clock.h"
#include "src/accounts/token_output.h"
#include "src/config/files.h"
#include "src/config/keys.h"

namespace tarv::copilot {
namespace {

constexpr const char* token_file = "copilot-token.json";
constexpr std::int64_t renew_before = 120;  // seconds

Outcome<SecretString> obtain_token() {
  const json::Value kept = config::read_json_file(config::home_path(token_file)).value_or(json::Value());
  const json::Value* expiry = kept.find("expires_at");
  // The margin keeps a token from running out just after it is handed over. At second 1000 an
  // expiry of 1121 is fresh and 1120 is not; a missing expiry counts as 0 and leads to a new
  // request.
  const bool fresh = expiry && expiry->integer().value_or(0) > clock::nowMs() / 1000 + renew_before;
  if (fresh && !json::textMember(kept, "token").empty()) return SecretString(json::textMember(kept, "token"));

  const config::Keys keys = config::read_keys();
  const auto signed_in = keys.find("copilot");
  if (signed_in == keys.end()) return told("Not signed in to GitHub Copilot");
  net::Request request{.url = sign_ins::address(sign_ins::Site::github) + "/copilot_internal/v2/token"};
  request.headers.emplace_back("Authorization",
                               SecretString("token " + std::string(signed_in->second.view())));
  const json::Value answer = TRY(github_json(std::move(request)));
  const std::string_view token = json::textMember(answer, "token");
  if (token.empty()) {
    const std::string_view message = json::textMember(answer, "message");
    return told(message.empty() ? "This GitHub account has no Copilot access" : message);
  }
  // A failed write is ignored because the token in hand is still good; the next run may simply
  // have to ask again.
  const json::Value* until = answer.find("expires_at");
  (void)config::write_private_file(
      token_file, json::Object{{"token", token}, {"expires_at", until ? *until : json::Value()}});
  return SecretString(token);
}

}  // namespace

Outcome<json::Value> github_json(net::Request request) {
  request.headers.emplace_back("Accept", std::string_view("application/json"));
  request.headers.emplace_back("User-Agent", std::string_view("Tarv"));
  auto answer = sign_ins::request_json(std::move(request));
  // The HTTP status is not passed on, so callers recognise a refusal by the members of the answer.
  if (!answer) return told("Could not reach GitHub");
  if (answer->value.isNull()) return told("GitHub sent an unexpected reply");
  return std::move(answer->value);
}

int print_token() {
  return sign_ins::print_token(obtain_token());
}

}  // namespace tarv::copilot
