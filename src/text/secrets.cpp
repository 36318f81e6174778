#include "src/text/secrets.h"

#include "engine/base/secrets/redact.h"
#include "engine/base/text/text.h"
#include "src/text/words.h"

namespace tarv::words {
namespace {

constexpr std::string_view markers[] = {"-----begin ", "private key", "password=", "api_key=", "secret_key="};

// Keys that show by their first letters, and the length from which on they are one.
struct KeyShape {
  std::string_view prefix;
  std::size_t length;
};
constexpr KeyShape shapes[] = {{"sk-", 24},      {"rk-", 24},      {"sk_live_", 20}, {"rk_live_", 20},
                               {"sk_test_", 20}, {"rk_test_", 20}, {"AIza", 30},     {"AKIA", 20},
                               {"xai-", 20},     {"xoxb-", 16},    {"xoxp-", 16}};

bool is_json_web_token(std::string_view word) {
  return word.size() >= 40 && word.starts_with("eyJ") && std::ranges::count(word, '.') >= 2;
}

}  // namespace

bool looks_like_secret(std::string_view text) {
  for (const std::string_view marker : markers) {
    if (text::containsIgnoreCase(text, marker)) return true;
  }
  for (std::string_view word : words::split_words(text)) {
    word = text::trim(word, "\"'(),;");
    const auto fits = [&](const KeyShape& shape) {
      return word.size() >= shape.length && word.starts_with(shape.prefix);
    };
    if (std::ranges::any_of(shapes, fits) || is_json_web_token(word)) return true;
  }
  return redact::SecretFinder(text).next().has_value();
}

}  // namespace tarv::words
