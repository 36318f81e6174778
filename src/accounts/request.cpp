/*
 * Knows the base address of each sign-in service and sends requests whose answers are read as
 * JSON. An HTTP error status is still an Answer, with `good` false, so callers must look at it
 * themselves.
 */
#include "src/accounts/request.h"

#include "engine/providers/model_request.h"

namespace tarv::sign_ins {

std::string address(Site site) {
  const auto url = [](const char* variable, const char* usual) {
    return providers::testableUrl(variable, usual, Error::InvalidE2EOAuthEndpoint).value_or(usual);
  };
  switch (site) {
    case Site::openrouter:
      return url("TARV_TEST_OPENROUTER_URL", "https://openrouter.ai");
    case Site::kimi:
      return url("TARV_TEST_KIMI_AUTH_URL", "https://auth.kimi.com");
    case Site::github_login:
      return url("TARV_TEST_GITHUB_URL", "https://github.com");
    case Site::mimo:
      return url("TARV_TEST_MIMO_URL", "https://platform.xiaomimimo.com");
    case Site::github:
      break;
  }
  // Site::github leaves the switch by its break and ends here, which gives the function a return
  // on every path.
  return url("TARV_TEST_GITHUB_API_URL", "https://api.github.com");
}

Result<Answer> request_json(net::Request request) {
  constexpr std::size_t most_bytes = 1 << 20;
  // Replaces a deadline that the caller has set.
  request.deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  auto response = TRY(net::requestCancellable(request, most_bytes));
  Answer answer{.status = response.head.status,
                .good = response.head.status >= 200 && response.head.status < 300};
  if (auto value = json::parse(response.body)) answer.value = std::move(*value);
  // The body can hold a token, so its raw text is wiped once it has been parsed.
  SecretString::wipe(response.body);
  return answer;
}

}  // namespace tarv::sign_ins
