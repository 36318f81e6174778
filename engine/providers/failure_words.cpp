// The sentence that a user reads about a refused call.
#include <fmt/format.h>

#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/base/version.h"
#include "engine/providers/failure.h"

namespace tarv::providers {
namespace {

// "Providers considered: one, two."
std::string_view consideredProviders(std::string_view message) {
  constexpr std::string_view phrase = "Providers considered: ";
  const std::size_t at = message.find(phrase);
  if (at == std::string_view::npos) return {};
  message = text::trim(message.substr(at + phrase.size()), " \t");
  return message.substr(0, message.find_first_of(".\t\r\n"));
}

// What helps after a refusal of the maker's gateway that has to do with its credit plan.
std::string_view creditPlanHint(std::string_view message) {
  constexpr std::pair<std::string_view, std::string_view> hints[] = {
      {"Ombrel Pass credits are used up",
       "This API key spends only Ombrel Pass credit, so it does not fall back to AI Gateway credits. Wait "
       "for the next billing period, or use a standard API key or tarv login."},
      {"scoped to Quorvel Ombrel Pass",
       "This API key works only with Ombrel Pass models at standard speed. Choose one under Ombrel Pass in "
       "/models, or use a standard API key."},
      {"requires an active Quorvel Ombrel Pass",
       "Subscribe in the Ombrel Pass tab at " TARV_WEB_SITE
       "/d?to=%2F%5Bteam%5D%2F%7E%2Fai-gateway%2Fombrel-pass, or switch to the team that has Ombrel Pass "
       "with tarv teams or /login."},
  };
  for (const auto& [phrase, hint] : hints) {
    if (message.contains(phrase)) return hint;
  }
  return {};
}

bool isWebPage(std::string_view body) {
  const std::string_view start = text::trim(body).substr(0, 256);
  return start.starts_with('<') &&
         (text::containsIgnoreCase(start, "<html") || text::startsWithIgnoreCase(start, "<!doctype html"));
}

// What a proxy's or a load balancer's error page says: "Bad Gateway" of <title>502 Bad Gateway</title>.
std::string pageTitle(std::string_view page, int status) {
  const auto start = std::ranges::search(page, std::string_view("<title"), {}, text::toLower);
  std::string_view title(start.end(), page.end());
  text::next(title, '>');
  title = text::trim(title.substr(0, title.find('<')));
  const std::string number = std::to_string(status);
  if (title.starts_with(number)) title = text::trim(title.substr(number.size()));
  return text::collapseToOneLine(xml::unescape(title), 200);
}

}  // namespace

std::string describeFailure(int status, std::string_view body, std::string_view prefix) {
  std::string words = fmt::format("HTTP {}", status);
  if (body.empty()) return words;

  const auto root = json::parse(body);
  const json::Value* error = root ? root->find("error") : nullptr;
  if (isWebPage(body)) {
    if (const std::string title = pageTitle(body, status); !title.empty()) words += ": " + title;
  } else if (!error || !error->object()) {
    words += ": ";
    words += body;
  } else {
    const json::Value* param = error->find("param");
    const std::string* label = json::stringMember(*error, "code");
    if (!label) label = json::stringMember(*error, "type");
    if (!label && param) label = json::stringMember(*param, "name");
    const std::string* message = filledText(*error, "message");
    if (!message && param) message = filledText(*param, "message");
    const std::string* named = json::stringMember(*error, "provider");
    const std::string_view provider = named     ? std::string_view(*named)
                                      : message ? consideredProviders(*message)
                                                : "";

    const auto add = [&words](std::string_view text) { words.append(" · ").append(text); };
    if (!prefix.empty()) words = fmt::format("{} · {}", prefix, words);
    if (!provider.empty()) add(fmt::format("Provider: {}", provider));
    if (label && message && *label != *message) {
      add(fmt::format("{}: {}", *label, *message));
    } else if (label || message) {
      add(label ? *label : *message);
    }
    const std::string_view hint = status == 403 && message ? creditPlanHint(*message) : "";
    if (!hint.empty()) add(hint);
  }
  return text::collapseToOneLine(redact::redactSecrets(words), 1024);
}

}  // namespace tarv::providers
