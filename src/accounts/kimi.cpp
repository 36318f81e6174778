/*
 * Keeps the Kimi sign-in alive and prints an access token for the engine. save_tokens writes the
 * tokens with an absolute expiry, and obtain_token later reads them, renewing under a lock file
 * when too little time is left. post_form carries both the renewal and the device sign-in, with
 * the same identity headers that are stored in the provider's connection.
 */
#include "src/accounts/kimi.h"

#include "engine/auth/oauth/form.h"
#include "engine/base/digest/digest.h"
#include "engine/base/digest/random_hex.h"
#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "src/accounts/token_output.h"
#include "src/config/files.h"

namespace tarv::kimi {
namespace {

constexpr const char* token_file = "kimi-oauth.json";
constexpr std::int64_t renew_before = 300;  // seconds

// The id is made once and then read back, so that requests from separate processes carry the same
// one. Trimming keeps a line break in the file out of the header.
std::string device_id() {
  const std::string path = config::home_path("kimi-device-id");
  const std::string known = fs::readFile(fs::here, path).value_or("");
  if (!text::trim(known).empty()) return std::string(text::trim(known));
  const std::string id = digest::randomHex(16);
  (void)fs::writeFile(fs::here, path, id, 0600);  // else the next request has another id
  return id;
}

// The stored token that is good for a while; empty when there is none.
SecretString fresh_token(const json::Value& store) {
  const json::Value* expiry = store.find("expires_at");
  const std::int64_t until = expiry ? expiry->integer().value_or(0) : 0;
  // With 300 seconds of margin, at second 1000 an expiry of 1300 is already too close and 1301 is
  // still good. A missing expiry counts as 0.
  if (until <= clock::nowMs() / 1000 + renew_before) return {};
  return SecretString(json::textMember(store, "access_token"));
}

// Call it with the lock held and a store read under that lock, since a renewal can replace the
// refresh token.
Outcome<SecretString> renew(const json::Value& store) {
  const std::string_view refresh = json::textMember(store, "refresh_token");
  if (refresh.empty()) return told("Not signed in to Kimi Code");
  oauth::Form form;
  form.add("client_id", client_id).add("grant_type", "refresh_token").add("refresh_token", refresh);
  auto answer = TRY(post_form("/api/oauth/token", form.text()));
  const SecretString token(json::textMember(answer.value, "access_token"));
  // Statuses other than 400, 401 and 403 say nothing about the sign-in itself, so the user is told
  // to try again and the stored tokens stay as they are.
  if (!answer.good && answer.status != 400 && answer.status != 401 && answer.status != 403)
    return told("Kimi did not answer. Try again.");
  if (!answer.good || token.empty()) return told("Kimi Code connection expired. Connect again in Settings.");
  // An answer may leave out the refresh token when the old one goes on. Without this line
  // save_tokens would store null in its place and the next renewal would find no sign-in.
  if (json::textMember(answer.value, "refresh_token").empty()) answer.value.set("refresh_token", refresh);
  (void)save_tokens(answer.value);  // the token is good all the same
  return token;
}

// One process renews; those that waited for it find its token.
Outcome<SecretString> obtain_token() {
  const auto read = [] {
    return config::read_json_file(config::home_path(token_file)).value_or(json::Value());
  };
  // The common case ends here without touching the lock.
  if (SecretString token = fresh_token(read()); !token.empty()) return token;
  constexpr std::int64_t longest_wait_ms = 40000;  // a renewal may take half a minute
  const auto home = HomeDir::open(env::homeDir().value_or(""), HomeDir::Access::own);
  if (!home) return told("Not signed in to Kimi Code");
  const auto lock = fs::acquireLockFile(home->folder, "kimi-oauth.lock", longest_wait_ms);
  if (!lock) return told("Another Tarv is still renewing the Kimi Code connection. Try again.");
  // Another process may have renewed during the wait, so the file is read again. The lock lives
  // until this function returns, which is after renew has tried to save the new tokens.
  const json::Value store = read();
  if (SecretString token = fresh_token(store); !token.empty()) return token;
  return renew(store);
}

}  // namespace

std::vector<std::pair<std::string, std::string>> identity_headers() {
  return {{"X-Msh-Platform", "kimi_cli"}, {"X-Msh-Version", "1.0.0"},
          {"X-Msh-Device-Name", "tarv"},  {"X-Msh-Device-Model", "Linux x86_64"},
          {"X-Msh-Os-Version", "Linux"},  {"X-Msh-Device-Id", device_id()}};
}

Outcome<sign_ins::Answer> post_form(std::string_view path, std::string_view form) {
  net::Request request{.method = "POST", .url = sign_ins::address(sign_ins::Site::kimi) + std::string(path)};
  request.headers.emplace_back("Accept", std::string_view("application/json"));
  request.headers.emplace_back("Content-Type", std::string_view("application/x-www-form-urlencoded"));
  for (const auto& [name, value] : identity_headers())
    request.headers.emplace_back(name, std::string_view(value));
  request.body = form;
  auto answer = sign_ins::request_json(std::move(request));
  if (!answer) return told("Could not reach Kimi");
  return std::move(*answer);
}

Outcome<> save_tokens(const json::Value& answer) {
  const std::string_view token = json::textMember(answer, "access_token");
  if (token.empty()) return told("Kimi sent no token");
  const json::Value* refresh = answer.find("refresh_token");
  const json::Value* lifetime = answer.find("expires_in");
  // A missing or negative lifetime counts as an hour. At second 1000 a lifetime of 900 is stored
  // as 1900, and none as 4600; zero is kept and makes the token stale at once.
  const std::int64_t seconds = lifetime ? lifetime->integer().value_or(-1) : -1;
  return config::write_private_file(
      token_file, json::Object{{"access_token", token},
                               {"refresh_token", refresh ? *refresh : json::Value()},
                               {"expires_at", clock::nowMs() / 1000 + (seconds < 0 ? 3600 : seconds)}});
}

int print_token() {
  return sign_ins::print_token(obtain_token());
}

}  // namespace tarv::kimi
