/*
 * Runs the device-code sign-in for GitHub and Kimi: the user approves a code in the browser while
 * this side polls for the token. sign_in holds the shared steps, and a Service supplies the names,
 * paths and the function that posts a form. The two public functions fill in a Service and differ
 * in what they return: GitHub's gives just the access token, Kimi's the whole answer, whose
 * refresh token and lifetime are needed later.
 */
#include "src/accounts/device_code.h"

#include "engine/auth/oauth/form.h"
#include "engine/base/system/env.h"
#include "src/accounts/copilot.h"
#include "src/accounts/kimi.h"

namespace tarv::sign_ins {
namespace {

constexpr int most_polls = 180;
constexpr std::string_view grant = "urn:ietf:params:oauth:grant-type:device_code";

using Post = std::function<Outcome<json::Value>(std::string_view path, const oauth::Form& form)>;

// All text members are views, so the strings behind them must outlive the call to sign_in. The
// GitHub caller keeps its client id and page in locals for that reason.
struct Service {
  std::string_view name, client_id, scope, device_path, token_path, usual_page;
  Post post;
};

// Keeps the server's wish between 2 and 60 seconds: 1 becomes 2 and 90 becomes 60. A missing or
// unusable value gives 5.
int interval_of(const json::Value& answer) {
  const json::Value* interval = answer.find("interval");
  const auto seconds = interval ? interval->unsignedInteger() : std::nullopt;
  return seconds ? static_cast<int>(std::clamp<std::uint64_t>(*seconds, 2, 60)) : 5;
}

// Waits until the user has agreed, on the page and with the code that `person` shows.
Outcome<json::Value> sign_in(const Service& service, const Person& person) {
  oauth::Form start;
  start.add("client_id", service.client_id);
  if (!service.scope.empty()) start.add("scope", service.scope);
  const json::Value device = TRY(service.post(service.device_path, start));
  const std::string_view code = json::textMember(device, "device_code");
  if (code.empty())
    return told(i18n::tr_args("{name} did not start the sign-in", {{"name", std::string(service.name)}}));
  // Prefers the address that already contains the code, then the plain one. Anything that is not a
  // web address gives way to the service's usual page.
  std::string_view page = json::textMember(device, "verification_uri_complete");
  if (page.empty()) page = json::textMember(device, "verification_uri");
  if (!page.starts_with("https://") && !page.starts_with("http://")) page = service.usual_page;
  if (person.show_code) person.show_code(std::string(json::textMember(device, "user_code")));
  if (!person.browse(std::string(page))) return told("Could not open the browser");

  int interval = interval_of(device);
  // The wait comes before each request, so the first poll is also delayed. At 5 seconds, 180 polls
  // last about 15 minutes, plus the time of the requests.
  for (int i = 0; i < most_polls; i++) {
    if (!wait_seconds(interval, person.cancel)) return told("Sign-in was cancelled");
    oauth::Form ask;
    ask.add("client_id", service.client_id).add("device_code", code).add("grant_type", grant);
    auto polled = service.post(service.token_path, ask);
    if (!polled) continue;  // a network that sleeps, a server that is busy: the code still holds
    json::Value answer = std::move(*polled);
    if (!json::textMember(answer, "access_token").empty()) return answer;
    const std::string_view problem = json::textMember(answer, "error");
    // The longer interval holds for the remaining polls: 5 becomes 10, then 15 if the server
    // complains again. Errors not named here, such as one for a pending approval, just lead to the
    // next poll.
    if (problem == "slow_down") interval += 5;
    if (problem == "expired_token") return told("The code expired. Try again.");
    if (problem == "access_denied") return told("Sign-in was cancelled");
  }
  return told("Sign-in timed out");
}

}  // namespace

bool wait_seconds(int seconds, const CancelToken& cancel) {
  return !cancel.waitFor(seconds * 1000);
}

Outcome<SecretString> github_device_sign_in(const Person& person) {
  // The number under which GitHub knows the application; whoever builds Tarv registers one.
  const auto client = env::get("TARV_GITHUB_CLIENT_ID");
  if (!client || client->empty()) return told("This build cannot sign in to GitHub.");
  const auto post = [](std::string_view path, const oauth::Form& form) {
    net::Request request{.method = "POST", .url = address(Site::github_login) + std::string(path)};
    request.headers.emplace_back("Content-Type", std::string_view("application/x-www-form-urlencoded"));
    request.body = form.text();
    return copilot::github_json(std::move(request));
  };
  const std::string page = address(Site::github_login) + "/login/device";
  const json::Value answer = TRY(sign_in({.name = "GitHub",
                                          .client_id = *client,
                                          .scope = "read:user",
                                          .device_path = "/login/device/code",
                                          .token_path = "/login/oauth/access_token",
                                          .usual_page = page,
                                          .post = post},
                                         person));
  return SecretString(json::textMember(answer, "access_token"));
}

Outcome<json::Value> kimi_device_sign_in(const Person& person) {
  const auto post = [](std::string_view path, const oauth::Form& form) -> Outcome<json::Value> {
    // Status and success flag are dropped on purpose of the polling: a refusal must arrive as a
    // value, so that sign_in can read its "error" member. Only a failed request becomes a failed
    // Outcome.
    return std::move(TRY(kimi::post_form(path, form.text())).value);
  };
  return sign_in({.name = "Kimi",
                  .client_id = kimi::client_id,
                  .scope = {},
                  .device_path = "/api/oauth/device_authorization",
                  .token_path = "/api/oauth/token",
                  .usual_page = "https://www.kimi.com",
                  .post = post},
                 person);
}

}  // namespace tarv::sign_ins
