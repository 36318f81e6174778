/*
 * Turns an HTTP refusal by Google into an error kind, a message for the user and, where known, a
 * time to retry. describeRefusal parses the error body once, then the status picks a handler that
 * looks at the structured reason, phrases of the message, or both. Whether the request used a plan
 * or a key decides much of the advice. Handlers overwrite refusal.message, which at first holds
 * the body, so whatever needs the original text has to read it before that. For a 429, a Limit
 * gathers the evidence from details and prose before one verdict is drawn.
 */
#include "engine/providers/gemini_failure.h"

#include <algorithm>
#include <charconv>

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/providers/failure.h"

#ifndef TARV_GOOGLE_PLAN_PAGE
// A build may define its own page. It must be a string literal, because needPlan joins it to the
// neighbouring literals.
#define TARV_GOOGLE_PLAN_PAGE "https://one.google.com/ai"
#endif
#ifndef TARV_GEMINI_KEY_HELP
#define TARV_GEMINI_KEY_HELP "https://ai.google.dev/gemini-api/docs/api-key"
#endif

namespace tarv::gemini {
namespace {

using enum ProviderErrorKind;
using text::containsIgnoreCase;

// A longer body is not parsed at all. Its message and details then stay empty, and the handlers
// fall back to what the status alone tells them, or to the raw text.
constexpr std::size_t maxBody = 8192;
constexpr std::size_t maxDepth = 32;
constexpr std::uint64_t longWait = 300;  // from here on it is an allowance, not a rate

// Google's error body.
struct Body {
  explicit Body(std::string_view text) {
    // Text that is too long or not a JSON object leaves a default value in root, in which no error
    // is found.
    if (text.size() <= maxBody) root = json::parseObject(text, maxDepth).value_or(json::Value());
    if (const json::Value* error = root.find("error")) {
      message = json::textMember(*error, "message");
      details = error->find("details");
    }
  }

  // The first detail of that type: "google.rpc.ErrorInfo".
  const json::Value* detail(std::string_view type) const {
    // Details are optional in an error, so a missing or malformed list counts as no match.
    if (!details || !details->array()) return nullptr;
    for (const json::Value& detail : *details->array()) {
      if (json::textMember(detail, "@type") == fmt::format("type.googleapis.com/{}", type)) return &detail;
    }
    return nullptr;
  }
  // Empty if there is no ErrorInfo, so comparing it with a reason simply fails.
  std::string_view reason() const {
    const json::Value* info = detail("google.rpc.ErrorInfo");
    return info ? json::textMember(*info, "reason") : std::string_view();
  }
  // Searches the parsed message only, never the raw body.
  bool says(std::string_view words) const { return containsIgnoreCase(message, words); }

  json::Value root;
  // A view into root, just as details is a pointer into it. Pass a Body by reference: a copy would
  // still refer to the first one's root.
  std::string_view message;
  const json::Value* details = nullptr;
};

void set(ProviderFailure& refusal, ProviderErrorKind kind, std::string message) {
  refusal.kind = kind;
  refusal.message = std::move(message);
}

// The provider's own explanation, cut; its body has no secrets any more.
std::string refusedKey(int status, const Body& body, std::string_view whole) {
  // Falls back to the whole body if no message could be parsed. Callers pass refusal.message as
  // `whole`; the result is a new string, finished before set() replaces the text it was read from.
  const std::string_view detail = text::trim(body.message.empty() ? whole : body.message);
  std::string message = fmt::format("Google refused this Gemini API key (HTTP {}).", status);
  if (!detail.empty()) message += " " + std::string(utf8::prefix(detail, 256));
  return message;
}

// One advice with two endings: message names the shell command, appMessage the command typed
// inside the app. Keep the two in step, here and in needKey.
void needPlan(ProviderFailure& refusal) {
  constexpr std::string_view advice =
      "Your Google account needs an active Google AI Ultra subscription to use your plan in tarv. Upgrade to "
      "Google AI Ultra: " TARV_GOOGLE_PLAN_PAGE;
  set(refusal, forbidden, fmt::format("{}. Or use a Gemini API key: tarv login google --api-key.", advice));
  refusal.appMessage = fmt::format("{} · Use a Gemini API key: /provider google api-key", advice);
  refusal.needsAnotherKey = true;
}

void needKey(ProviderFailure& refusal) {
  constexpr std::string_view advice = "Google refused this Gemini API key. Paste a valid key: ";
  set(refusal, forbidden, fmt::format("{}tarv login google --api-key.", advice));
  refusal.appMessage = fmt::format("{}/provider google api-key", advice);
  refusal.needsAnotherKey = true;
}

void modelUnavailable(ProviderFailure& refusal, std::string_view model) {
  set(refusal, invalidRequest,
      model.empty()
          ? "This Gemini model is unavailable on this route. Switch to a supported Gemini model."
          : fmt::format("Gemini model {} is unavailable on this route. Switch to a supported Gemini "
                        "model.",
                        model));
}

void badRequest(ProviderFailure& refusal, const Body& body, bool plan) {
  // An invalid key is reported as a 400, not as a 401 or 403. On a plan there is no key to
  // replace, so the advice is about the subscription.
  if (body.reason() == "API_KEY_INVALID" || body.says("api key not valid"))
    return plan ? needPlan(refusal) : needKey(refusal);
  if (body.says("location is not supported") || body.says("not available in your current location"))
    return set(refusal, invalidRequest, "Gemini API is not available in your current location.");
  if (body.says("stored interactions") || body.says("previous_interaction_id")) {
    return set(refusal, invalidRequest,
               "Gemini rejected stored interaction state; stateless mode is required.");
  }
  // These phrases are not searched for a model name, so an empty one is passed and the message
  // speaks of "this Gemini model".
  for (const std::string_view words : {"not supported for per-user quota", "isn't supported for this request",
                                       "aren't supported for this request"}) {
    if (body.says(words)) return modelUnavailable(refusal, {});
  }
  refusal.kind = invalidRequest;
  // Has to run while refusal.message still holds Google's text; the next statement replaces it.
  const bool overflow = providers::isContextOverflow(refusal);
  refusal.message =
      overflow ? "Gemini request exceeds the context window." : "Gemini request failed (HTTP 400).";
}

void forbiddenRequest(ProviderFailure& refusal, const Body& body, bool plan) {
  // Gives the plan message to plan users, and to key users Google's own explanation of why the key
  // was refused.
  const auto explain = [&](std::string_view planMessage) {
    set(refusal, forbidden, plan ? std::string(planMessage) : refusedKey(403, body, refusal.message));
  };
  if (body.reason() == "ACCESS_TOKEN_SCOPE_INSUFFICIENT" || body.says("insufficient authentication scopes"))
    return explain("Sign in with Google again.");
  if (body.reason() == "SERVICE_DISABLED")
    return set(refusal, forbidden, "Generative Language API is disabled for this Google project.");
  if (body.says("oauth client is not authorized")) {
    return set(refusal, forbidden,
               "Google has turned off sign-in for tarv. Use a Gemini API key, or update tarv.");
  }
  if (body.says("serviceusage.services.use"))
    return explain("Google is still setting up your plan for tarv. Try again in a few minutes.");
  // With a plan, a 403 that nothing above recognised is taken as a missing subscription.
  if (plan) return needPlan(refusal);
  // Only key users get here, so the empty plan message is never shown.
  explain({});
}

// "37.2s" is 38 seconds.
std::optional<std::uint64_t> parseDelay(std::string_view text) {
  // Only seconds with the unit "s" are understood; anything else gives nullopt, and the caller
  // looks for another source of the wait.
  if (!text.ends_with('s')) return std::nullopt;
  text.remove_suffix(1);
  // Without a point, the whole text is the integer part and the fraction is empty.
  const std::size_t point = std::min(text.find('.'), text.size());
  std::uint64_t seconds = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + point, seconds);
  // Refuses an empty integer part (".5s"), a sign, stray characters and a number too big for 64
  // bits.
  if (error != std::errc() || end != text.data() + point) return std::nullopt;
  const std::string_view fraction = text.substr(point);
  if (fraction.find_first_not_of(".0123456789") != fraction.npos) return std::nullopt;
  const bool more = fraction.find_first_of("123456789") != fraction.npos;
  // Any nonzero digit in the fraction rounds up, so that a retry never comes too early: "37.2s"
  // gives 37 + 1, "37.0s" stays 37. The cap leaves room for that one, so the result still fits in
  // 32 bits.
  return std::min<std::uint64_t>(seconds, 0xfffffffe) + more;
}

// Shows at most two units and drops the rest: 5400 s is "1 h 30 min", 90061 s is "1 d 1 h". Rounds
// down, and leaves out a second unit that is zero.
std::string duration(std::uint64_t seconds) {
  const std::uint64_t minutes = seconds / 60, hours = seconds / 3600, days = seconds / 86400;
  if (minutes == 0) return "under a minute";
  if (hours == 0) return fmt::format("{} min", minutes);
  if (days == 0)
    return minutes % 60 ? fmt::format("{} h {} min", hours, minutes % 60) : fmt::format("{} h", hours);
  return hours % 24 ? fmt::format("{} d {} h", days, hours % 24) : fmt::format("{} d", days);
}

void usedUp(ProviderFailure& failure, bool plan, std::string_view model,
            std::optional<std::uint64_t> resetAfterSeconds) {
  failure.kind = quotaExhausted;
  failure.allowanceExhausted = true;
  // Also clears an earlier value if no reset time is known, so a short retry delay does not
  // survive next to a used-up allowance.
  failure.retryAfterSeconds = resetAfterSeconds;
  const std::string reset =
      resetAfterSeconds ? fmt::format("; resets in {}", duration(*resetAfterSeconds)) : std::string();
  // A key's limit is told per model, so switching models is offered. The plan's allowance is
  // shared by the models, which is why the text below ignores `model`.
  if (!plan) {
    failure.message = fmt::format("Daily limit reached for {}{}. Switch models or try again after reset.",
                                  model.empty() ? "Gemini" : model, reset);
    return;
  }
  const std::string fact =
      fmt::format("Monthly Google AI Ultra plan allowance used up{}. All Gemini models share it", reset);
  failure.message = fmt::format("{}. Use a Gemini API key: tarv login google --api-key. Help: {}", fact,
                                TARV_GEMINI_KEY_HELP);
  failure.appMessage = fmt::format("{} · Use a Gemini API key: /provider google api-key · Help: {}", fact,
                                   TARV_GEMINI_KEY_HELP);
}

// What a 429 says of its limit, in its details and in prose.
struct Limit {
  // Empty until a source names one. The quota details are read first, and the prose fills it only
  // if they left it empty.
  std::string model;
  bool lasting = false;    // a day, a week or a month
  bool allowance = false;  // it was there, and is used up
  bool zero = false;       // there never was any: this model is not for this account
};

// The text up to the first white space, or all of it if there is none; empty if it starts with
// white space.
std::string_view wordAt(std::string_view text) {
  return text.substr(0, text.find_first_of(" \t\n\v\f\r"));
}

// " (limit: 0 requests per day)", " (tokens per month)"
bool readLimitPhrase(std::string_view text, Limit& limit) {
  // Returns true only for a limit per day or month, and leaves `limit` untouched otherwise. "
  // (limit: 0 requests per day)" loses its brackets, then "limit: 0 " (7 + 1 + 1 characters), and
  // "requests per day" matches with zero set.
  const std::size_t end = text.find(')');
  if (!text.starts_with(" (") || end == text.npos) return false;
  std::string phrase = text::lowered(text.substr(2, end - 2));
  bool zero = false;
  if (phrase.starts_with("limit: ")) {
    const std::string number(wordAt(std::string_view(phrase).substr(7)));
    if (number.empty() || number.find_first_not_of("0123456789") != number.npos) return false;
    zero = number == "0";
    // If the phrase ends with the number, all of it is erased and nothing below can match.
    phrase.erase(0, std::min(phrase.size(), 7 + number.size() + 1));
  }
  for (const std::string_view what : {"tokens", "requests", "usage", "allowance"}) {
    for (const std::string_view period : {"month", "day"}) {
      if (phrase != fmt::format("{} per {}", what, period)) continue;
      limit.lasting = true;
      // Keeps a zero that the quota details have already reported.
      limit.zero = limit.zero || zero;
      return true;
    }
  }
  return false;
}

void readProse(std::string_view message, Limit& limit) {
  // Positions found in this copy are used to cut the original, so lowering must not change the
  // length. The model name is taken from the original and keeps its case.
  const std::string lower = text::lowered(message);
  for (const std::string_view opening : {"reached your monthly ", "reached today's "}) {
    const std::size_t from = lower.find(opening);
    if (from == lower.npos) continue;
    const std::size_t allowance = lower.find("allowance", from + opening.size());
    // Takes whichever word comes first; npos is the largest value, so a word that is missing
    // loses. "reached today's limit for gemini-4-neon today" yields that model.
    const std::size_t word = std::min(allowance, lower.find("limit", from + opening.size()));
    if (word == lower.npos) continue;
    limit.lasting = limit.allowance = true;
    const std::string_view rest = message.substr(word + (word == allowance ? 9 : 5));
    if (rest.starts_with(" for ") && limit.model.empty()) limit.model = wordAt(rest.substr(5));
    // This wording settles the matter: the allowance existed and is spent, so the rate limit
    // phrases are not read.
    return;
  }
  constexpr std::string_view exceeded = "rate limit exceeded";
  // Tries each occurrence in turn, because the first may carry a limit per minute, which
  // readLimitPhrase refuses, and a later one the limit per day.
  for (std::size_t at = lower.find(exceeded); at != lower.npos; at = lower.find(exceeded, at + 1)) {
    const std::string_view rest = message.substr(at + exceeded.size());
    constexpr std::string_view forModel = " for model ";
    if (rest.starts_with(forModel)) {
      const std::string_view model = wordAt(rest.substr(forModel.size()));
      if (!model.empty() && readLimitPhrase(rest.substr(forModel.size() + model.size()), limit)) {
        if (limit.model.empty()) limit.model = model;
        return;
      }
    }
    if (readLimitPhrase(rest, limit)) return;
  }
}

void readViolation(const Body& body, Limit& limit) {
  const json::Value* quota = body.detail("google.rpc.QuotaFailure");
  const json::Value* list = quota ? quota->find("violations") : nullptr;
  if (!list || !list->array() || list->array()->empty()) return;
  const auto isLasting = [](const json::Value& violation) {
    const std::string_view id = json::textMember(violation, "quotaId");
    return id.contains("Month") || id.contains("Per30Days") || id.contains("Week") || id.contains("PerDay");
  };
  // A lasting violation outranks the others: waiting out a limit per minute would not help while
  // the daily one holds. Without one, the first in the list speaks for the refusal.
  const auto found = std::ranges::find_if(*list->array(), isLasting);
  limit.lasting = found != list->array()->end();
  const json::Value& violation = limit.lasting ? *found : list->array()->front();
  const json::Value* value = violation.find("quotaValue");
  // The quota value may come as a number or as a string.
  limit.zero = value && (value->integer() == 0 || (value->string() && *value->string() == "0"));
  if (const json::Value* dimensions = violation.find("quotaDimensions"))
    limit.model = json::textMember(*dimensions, "model");
}

void tooMany(ProviderFailure& refusal, const Body& body, bool plan) {
  Limit limit;
  readViolation(body, limit);
  readProse(body.message, limit);
  const json::Value* info = body.detail("google.rpc.RetryInfo");
  // Google's RetryInfo comes first, then the delay that the refusal already carried.
  auto wait = info ? parseDelay(json::textMember(*info, "retryDelay")) : std::nullopt;
  if (!wait) wait = refusal.retryAfterSeconds;
  const bool wantsTier =
      !wait && body.message.contains("Please upgrade your tier") && !body.message.contains("Please retry in");
  // A zero limit means the model is not offered to this account, so waiting is pointless. "Rate
  // limit exceeded for model gemini-4-neon (limit: 0 requests per day)" ends here, with the model
  // named. An allowance that prose calls reached did exist, and therefore skips this.
  if (!limit.allowance && (limit.zero || wantsTier)) return modelUnavailable(refusal, limit.model);
  // An empty wait compares as less than any number and gives no reset. 299 s stays a rate limit,
  // while 300 s is reported as used up even if no lasting limit was named.
  const auto reset = wait >= longWait ? wait : std::nullopt;
  if (limit.lasting || reset) return usedUp(refusal, plan, limit.model, reset);
  set(refusal, rateLimited, fmt::format("Rate limited by Gemini; retry in {} s.", wait.value_or(15)));
  // With no delay from any source, the caller gets the same 15 s that the message states.
  if (!refusal.retryAfterSeconds) refusal.retryAfterSeconds = wait.value_or(15);
}

void serviceError(ProviderFailure& refusal, int status, bool plan) {
  refusal.kind = status == 502                    ? badGateway
                 : status == 503                  ? unavailable
                 : status == 504                  ? gatewayTimeout
                 : status == 501 || status == 505 ? providerError
                                                  : serverError;
  refusal.message = fmt::format("Gemini service error (HTTP {}); please retry.", status);
  // Only plan requests get this schedule of their own, and only for these two statuses.
  if (plan && (status == 503 || status == 504)) refusal.retryScheduleMs = {2000, 4000};
}

}  // namespace

void describeRefusal(ProviderFailure& refusal, bool plan) {
  const int status = refusal.status.value_or(0);
  // Parsed before the branches below replace the message it is read from.
  const Body body(refusal.message);
  if (status == 400) return badRequest(refusal, body, plan);
  if (status == 403) return forbiddenRequest(refusal, body, plan);
  if (status == 429) return tooMany(refusal, body, plan);
  if (status >= 500 && status <= 599) return serviceError(refusal, status, plan);
  if (status == 401) {
    return set(refusal, unauthorized,
               plan ? "Google authentication failed. Sign in with Google again."
                    : refusedKey(status, body, refusal.message));
  }
  if (status == 402) {
    // On a plan, a demand for payment means the subscription is missing; with a key, Google's
    // explanation is passed on.
    if (plan) return needPlan(refusal);
    return set(refusal, forbidden, refusedKey(status, body, refusal.message));
  }
  if (status == 404) {
    const std::string why(utf8::prefix(text::trim(body.message), 256));
    return set(refusal, providerError,
               body.says("model") ? fmt::format("This Gemini model is not available (HTTP 404). {}", why)
                                  : "Gemini endpoint or project is not allowlisted (HTTP 404).");
  }
  set(refusal, status == 413 ? requestTooLarge : providerError,
      fmt::format("Gemini request failed (HTTP {}).", status));
}

ProviderFailure planUsedUp(std::optional<std::uint64_t> resetAfterSeconds) {
  // No refusal was received, so the failure starts out blank and carries no HTTP status.
  ProviderFailure failure;
  usedUp(failure, true, {}, resetAfterSeconds);
  return failure;
}

}  // namespace tarv::gemini
