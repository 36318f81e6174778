/*
 * Turns the body of a failed answer into words for the user. The body is parsed and searched for
 * known error objects, the innermost usual places first and the outermost object last; what is
 * found first stays, so outer objects mostly fill gaps. Web pages give their title instead, and
 * text without recognisable words is shown as it came. The final sentence is redacted, put on one
 * line and cut. Reading an error can call itself, for a host's error packed as text inside a
 * router's.
 */
#include "engine/providers/error_words.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/base/version.h"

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
  // The first phrase found wins. The comparison is exact, including case, so a phrase has to
  // follow the gateway's wording to the letter.
  for (const auto& [phrase, hint] : hints) {
    if (message.contains(phrase)) return hint;
  }
  return {};
}

bool isWebPage(std::string_view body) {
  // Looks only near the start, and only if that is a tag, so JSON or plain text that merely quotes
  // some HTML is not taken for a page.
  const std::string_view start = text::trim(body).substr(0, 256);
  return start.starts_with('<') &&
         (text::containsIgnoreCase(start, "<html") || text::startsWithIgnoreCase(start, "<!doctype html"));
}

// What a proxy's or a load balancer's error page says: "Bad Gateway" of <title>502 Bad Gateway</title>.
std::string pageTitle(std::string_view page, int status) {
  // Searched without the closing bracket, so a title tag with attributes is found too. Without any
  // title the search ends at the end of the page and the result is empty.
  const auto start = std::ranges::search(page, std::string_view("<title"), {}, text::toLower);
  std::string_view title(start.end(), page.end());
  text::next(title, '>');
  title = text::trim(title.substr(0, title.find('<')));
  const std::string number = std::to_string(status);
  if (title.starts_with(number)) title = text::trim(title.substr(number.size()));
  return text::collapseToOneLine(xml::unescape(title), 200);
}

// A text, or what the first element of a list says: FastAPI lists all that is wrong with a request.
std::string sentence(const json::Value* value) {
  if (value && value->array() && !value->array()->empty()) value = &value->array()->front();
  if (!value) return {};
  if (const std::string* text = value->string()) return *text;
  return std::string(json::textMember(*value, value->find("msg") ? "msg" : "message"));
}

std::string firstText(const json::Value& object, std::initializer_list<std::string_view> names) {
  // The order of the names is their rank; an empty text counts as absent and the next name is
  // tried.
  for (const std::string_view name : names) {
    if (std::string text = sentence(object.find(name)); !text.empty()) return text;
  }
  return {};
}

std::optional<int> statusIn(const json::Value& object) {
  for (const std::string_view name : {"code", "status", "statusCode", "status_code"}) {
    const json::Value* value = object.find(name);
    if (!value) continue;
    const auto number =
        value->string() ? text::parseNumber<std::int64_t>(*value->string()) : value->integer();
    // Providers also put numbers of their own under "code". With {"code":1302,"status":429} the
    // first is out of range, and the search goes on to 429.
    if (number && *number >= 400 && *number < 600) return static_cast<int>(*number);
  }
  return std::nullopt;
}

bool saysOnlyThatItIsAnError(std::string_view type) {
  return type == "error" || type == "AI_APICallError";
}

// Adds what one object says and an outer one did not.
void addWords(ErrorWords& words, const json::Value& object) {
  const auto fill = [](std::string& text, std::string_view found) {
    if (text.empty()) text = found;
  };
  const std::string_view type = json::textMember(object, "type");
  if (!saysOnlyThatItIsAnError(type)) fill(words.type, type);
  std::string_view code = json::textMember(object, "code");
  // A code that only repeats the status says nothing as a label.
  // {"code":"429","type":"rate_limited"} gives status 429 and the label rate_limited.
  if (statusIn(object) && text::parseNumber<int>(code)) code = {};
  fill(words.label, code);
  fill(words.label, words.type);
  fill(words.message, firstText(object, {"message", "detail", "msg", "status_msg"}));
  if (!words.status) words.status = statusIn(object);
  if (const json::Value* param = object.find("param")) {
    fill(words.label, json::textMember(*param, "name"));
    fill(words.message, json::textMember(*param, "message"));
    if (!words.status) words.status = statusIn(*param);
  }
  fill(words.label, json::textMember(object, "status"));  // Google's "RESOURCE_EXHAUSTED"
  fill(words.provider, json::textMember(object, "provider"));
  // OpenRouter passes on what the model's host said.
  if (const json::Value* host = object.find("metadata")) {
    fill(words.provider, json::textMember(*host, "provider_name"));
    const std::string_view raw = json::textMember(*host, "raw");
    // The host's text may itself be a JSON error, whose message is then taken; otherwise the raw
    // text is used. Unlike the other words it replaces a message already found. The recursion ends
    // because the inner text is always shorter than the body around it.
    const std::string inner = readErrorWords(raw).message;
    if (!raw.empty()) words.message = inner.empty() ? std::string(raw) : inner;
  }
}

}  // namespace

ErrorWords readErrorWords(std::string_view body) {
  ErrorWords words;
  const auto root = json::parse(body);
  const json::Value* top = root ? &*root : nullptr;
  if (top && top->array() && !top->array()->empty()) top = &top->array()->front();
  if (!top || !top->object()) return words;
  for (const std::string_view name : {"error", "providerError", "base_resp"}) {
    const json::Value* error = top->find(name);
    if (!error) continue;
    // Some servers send the error as a bare text: {"error":"Busy"}.
    if (const std::string* text = error->string(); text && words.message.empty()) words.message = *text;
    if (!error->object()) continue;
    addWords(words, *error);
    if (const json::Value* inner = error->find("error"); inner && inner->object()) addWords(words, *inner);
  }
  // Comes last so that the error objects take precedence, and is all there is to read for a body
  // such as {"detail":"Not found"}.
  addWords(words, *top);
  return words;
}

std::string saidIn(int status, std::string_view body) {
  if (isWebPage(body)) return pageTitle(body, status);
  // JSON without a known message gives an empty text, not the JSON itself; only what isn't JSON is
  // passed on whole.
  return json::parse(body) ? readErrorWords(body).message : std::string(body);
}

std::string describeFailure(int status, std::string_view body, std::string_view prefix) {
  std::string sentence = fmt::format("HTTP {}", status);
  if (body.empty()) return sentence;

  const ErrorWords words = readErrorWords(body);
  if (isWebPage(body)) {
    // A page without a title leaves just "HTTP 502"; its markup is never shown.
    if (const std::string title = pageTitle(body, status); !title.empty()) sentence += ": " + title;
  } else if (words.label.empty() && words.message.empty()) {
    sentence += ": ";
    sentence += body;
  } else {
    const auto add = [&sentence](std::string_view text) { sentence.append(" · ").append(text); };
    // Only this branch uses the prefix: pages and unrecognised bodies start with "HTTP".
    if (!prefix.empty()) sentence = fmt::format("{} · {}", prefix, sentence);
    const std::string_view provider =
        words.provider.empty() ? consideredProviders(words.message) : std::string_view(words.provider);
    if (!provider.empty()) add(fmt::format("Provider: {}", provider));
    // A label equal to the message is shown once.
    const bool both = !words.label.empty() && !words.message.empty() && words.label != words.message;
    add(both                  ? fmt::format("{}: {}", words.label, words.message)
        : words.label.empty() ? words.message
                              : words.label);
    if (const std::string_view hint = status == 403 ? creditPlanHint(words.message) : ""; !hint.empty())
      add(hint);
  }
  // Redacts before cutting: a key cut in half at the limit might no longer be recognised as one.
  return text::collapseToOneLine(redact::redactSecrets(sentence), 1024);
}

}  // namespace tarv::providers
