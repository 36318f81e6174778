/*
 * Answers questions about a model from the text of its id alone. Small helpers take numbers,
 * prefixes and dash segments off a string view, the two version parsers are built on them, and the
 * questions compare the parsed version with a minimum. A version that can't be read counts as
 * below the minimum, so an unknown id gets the more careful answer. No state is kept between
 * calls.
 */
#include "engine/providers/model_ids.h"

#include <charconv>

#include "engine/base/text/text.h"

namespace tarv::modelIds {
namespace {

using text::isDigit;

// Takes the digits off the front of `text`; nothing when there are none or they overflow.
std::optional<std::uint32_t> takeNumber(std::string_view& text) {
  std::uint32_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // `text` is still untouched here, so a failed call takes nothing off it. A sign or a blank in
  // front is a failure, too.
  if (error != std::errc{}) return std::nullopt;
  text.remove_prefix(static_cast<std::size_t>(end - text.data()));
  return number;
}

std::optional<std::string_view> after(std::string_view text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return std::nullopt;
  return text.substr(prefix.size());
}

bool versionAtLeast(std::optional<Version> version, Version minimum) {
  return version && *version >= minimum;
}

std::string_view takeSegment(std::string_view& text) {
  // Without a dash, find returns npos and the whole text is the segment; the second min keeps the
  // step over the dash within bounds. "opus-4-6" gives "opus" and leaves "4-6".
  const std::size_t dash = std::min(text.find('-'), text.size());
  const std::string_view segment = text.substr(0, dash);
  text.remove_prefix(std::min(dash + 1, text.size()));
  return segment;
}

}  // namespace

std::optional<Version> parseDottedVersion(std::string_view text) {
  const auto major = takeNumber(text);
  if (!major) return std::nullopt;
  // "12" is 12.0, and "5.6-luna" is 5.6, as the rest is ignored. "4." is refused, because a dot
  // has to be followed by a number.
  if (!text.starts_with('.')) return Version{*major, 0};
  text.remove_prefix(1);
  const auto minor = takeNumber(text);
  if (!minor) return std::nullopt;
  return Version{*major, *minor};
}

std::optional<Version> parseVersion(std::string_view text) {
  while (!text.empty()) {
    const std::string_view segment = takeSegment(text);
    if (segment.empty() || !isDigit(segment[0])) continue;
    // A segment such as "4.6" holds its version by itself, so the next one is not looked at.
    if (!std::ranges::all_of(segment, isDigit)) return parseDottedVersion(segment);
    std::string_view digits = segment;
    const auto major = takeNumber(digits);
    if (!major) return std::nullopt;
    const std::string_view next = takeSegment(text);
    // One or two digits are a minor version, more are a date: "4-20250514" has a run of 8 and
    // gives 4.0, "4-06x" a run of 2 and gives 4.6. With nothing after the major number the run is
    // 0, and so is the minor.
    const std::size_t run = std::min(next.find_first_not_of("0123456789"), next.size());
    if (run < 1 || run > 2) return Version{*major, 0};
    digits = next.substr(0, run);
    return Version{*major, takeNumber(digits).value_or(0)};
  }
  return std::nullopt;
}

bool containsToken(std::string_view id, std::string_view token) {
  // Written as a sum because id.size() - token.size() would wrap around for a token longer than
  // the id.
  for (std::size_t at = 0; at + token.size() <= id.size(); ++at) {
    const std::size_t end = at + token.size();
    if (text::equalsIgnoreCase(id.substr(at, token.size()), token) &&
        (at == 0 || !text::isLetterOrDigit(id[at - 1])) &&
        (end == id.size() || !text::isLetterOrDigit(id[end]))) {
      return true;
    }
  }
  return false;
}

bool familyNumberAtLeast(std::string_view id, std::string_view family, std::uint32_t minimum) {
  for (std::size_t at = 0; at + family.size() < id.size(); ++at) {
    std::string_view rest = id.substr(at);
    if (!text::startsWithIgnoreCase(rest, family)) continue;
    rest.remove_prefix(family.size());
    // A number that is too small doesn't end the search, as the family may occur again further on.
    if (const auto number = takeNumber(rest); number && *number >= minimum) return true;
  }
  return false;
}

bool isCurrentFrontierModel(std::string_view id) {
  constexpr Version claude{4, 6};
  constexpr Version gpt{6, 0};
  // Claude ids can have a name before the version and dashes within it, as in "claude-opus-4-6",
  // which parseVersion copes with. In GPT ids the number follows at once.
  if (const auto rest = after(id, "anthropic/claude-")) return versionAtLeast(parseVersion(*rest), claude);
  if (const auto rest = after(id, "openai/gpt-")) return versionAtLeast(parseDottedVersion(*rest), gpt);
  if (const auto rest = after(id, "claude-")) return versionAtLeast(parseVersion(*rest), claude);
  if (const auto rest = after(id, "gpt-")) return versionAtLeast(parseDottedVersion(*rest), gpt);
  return false;
}

bool isOpenAiOrAnthropicModel(std::string_view id) {
  if (text::startsWithIgnoreCase(id, "anthropic/") || text::startsWithIgnoreCase(id, "openai/")) return true;
  // Without a slash, rfind returns npos, and npos + 1 wraps to 0, so the whole id is the name.
  const std::string_view name = id.substr(id.rfind('/') + 1);
  for (std::size_t at = 0; at < name.size(); ++at) {
    if (text::startsWithIgnoreCase(name.substr(at), "anthropic.")) return true;
  }
  for (const std::string_view prefix : {"claude", "gpt-", "chatgpt-", "codex-"}) {
    if (text::startsWithIgnoreCase(name, prefix)) return true;
  }
  // The digit keeps other names with an "o" out: "o1x" passes, "opus" doesn't.
  return name.size() > 1 && text::toLower(name[0]) == 'o' && isDigit(name[1]);
}

bool acceptsEffortUpdates(std::string_view id) {
  const auto rest = after(id, "openai/gpt-");
  return rest && versionAtLeast(parseDottedVersion(*rest), {6, 0});
}

std::optional<CompactionStyle> compactionStyle(std::string_view id) {
  if (const auto rest = after(id, "anthropic/claude-")) {
    // The version must follow the first dash and be written with a dot: "sonnet-4.6" is 4.6, but
    // "opus-4-6" reads as 4.0 and gets no style.
    const std::size_t dash = rest->find('-');
    if (dash != std::string_view::npos &&
        versionAtLeast(parseDottedVersion(rest->substr(dash + 1)), {4, 6})) {
      return CompactionStyle::anthropic;
    }
  }
  if (acceptsEffortUpdates(id)) return CompactionStyle::openai;
  return std::nullopt;
}

RouteTraits routeTraits(std::string_view id) {
  RouteTraits traits{.fast = id.ends_with("-fast"), .xai = id.starts_with("xai/")};
  if (traits.xai) {
    traits.contextWindow = 131072;
  } else if (id.starts_with("anthropic/")) {
    traits.contextWindow = 200000;
    for (const std::string_view family :
         {"anthropic/claude-opus-", "anthropic/claude-sonnet-", "anthropic/claude-fable-"}) {
      const auto rest = after(id, family);
      // The digit has to follow the family at once, since parseVersion would skip words to find
      // one. "opus-4-5-20251101" is 4.5 and keeps 200000.
      if (rest && !rest->empty() && isDigit((*rest)[0]) && versionAtLeast(parseVersion(*rest), {4, 6})) {
        traits.contextWindow = 1000000;
      }
    }
  } else if (id.starts_with("openai/")) {
    const bool reasoner = containsToken(id, "o3") || containsToken(id, "o4") || containsToken(id, "o1");
    // The GPT number is asked first and outranks the o-series. "gpt-4.1" reads as 4, names no
    // reasoner and gets 128000.
    traits.contextWindow = familyNumberAtLeast(id, "gpt-", 5) ? 256000 : reasoner ? 200000 : 128000;
  } else if (id.starts_with("google/")) {
    traits.contextWindow = 1000000;
  }
  return traits;
}

}  // namespace tarv::modelIds
