/*
 * Takes server-sent events from a response body one at a time for a decoder, and settles texts,
 * names and finish words that decoders share. The data of an event goes from reader_ through
 * joinHalves, and the caller then gives it to parse. Both next and parse may use json_, so fields
 * of one event must be done with before the next is fetched. half_ carries a piece from one event
 * into the following one, which ties the result to the order of the calls.
 */
#include "engine/providers/event_stream.h"

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::providers {
namespace {

constexpr std::uint64_t maxStreamBytes = std::uint64_t{1} << 30;
constexpr std::size_t maxEventBytes = 32 << 20;

constexpr std::size_t escapeSize = 6;  // "\\ud83d"

// Whether a surrogate's escape stands here: the first half of a pair, or the second.
bool isHalf(std::string_view data, std::size_t at, bool first) {
  if (data.size() < at + escapeSize || data[at] != '\\' || data[at + 1] != 'u' ||
      text::toLower(data[at + 2]) != 'd') {
    return false;
  }
  const int next = text::hexValue(data[at + 3]);
  return first ? next >= 8 && next < 12 : next >= 12;
}

// Where a text ends in the first half of a pair. JSON inside JSON has its backslashes doubled: not an escape
// here.
std::size_t findCutPair(std::string_view data) {
  for (std::size_t at = data.find("\\u"); at != data.npos; at = data.find("\\u", at + 2)) {
    const bool doubled = at > 0 && (at - 1 - std::min(data.find_last_not_of('\\', at - 1), at - 1)) % 2 == 1;
    // Only a half right before the closing quote was cut off. isHalf has checked the length, so
    // substr can't start behind the end.
    if (!doubled && isHalf(data, at, true) && data.substr(at + escapeSize).starts_with('"')) return at;
  }
  return data.npos;
}

}  // namespace

EventStream::EventStream(net::ByteSource& body, const ModelCallRequest& request, const StreamRules& rules)
    : request_(request),
      rules_(rules),
      reader_(body, {.maxEventBytes = maxEventBytes, .maxStreamBytes = maxStreamBytes, .unfinished = true},
              request.control.cancel) {}

Result<std::optional<std::string_view>> EventStream::next() {
  // Comments and unknown fields count too: nobody may stream for ever without an event.
  const std::uint64_t before = reader_.streamBytes();
  // Each call may read one full event and 4096 bytes for what surrounds it, but never past the
  // total of 1 GiB.
  reader_.options().maxStreamBytes = std::min(before + maxEventBytes + 4096, maxStreamBytes);
  const auto event = reader_.next();
  if (!event) {
    // StreamTooLarge can come from the allowance of this call or from the total. Below 992 MiB it
    // is the former, so it is told as an event that is too large; from there on it is passed on as
    // it is.
    const bool early = before + maxEventBytes < maxStreamBytes;
    const bool tooLarge =
        event.error() == Error::EventTooLarge || (event.error() == Error::StreamTooLarge && early);
    return fail(tooLarge ? rules_.eventTooLarge : event.error());
  }
  if (!*event) return std::nullopt;
  const std::string_view data = (*event)->data;
  // The body ended inside this event. It counts if it is the end mark or complete JSON; a torn one
  // is taken as the end of the stream and not as an error.
  if ((*event)->unfinished && data != "[DONE]" && !json_.parse(data)) return std::nullopt;
  return joinHalves(data);
}

// Servers that cut texts by UTF-16 units send one half of an emoji at the end of a piece and the other at the
// start of the next. The first half waits.
std::string_view EventStream::joinHalves(std::string_view data) {
  const std::size_t cut = findCutPair(data);
  // The usual case: nothing waits and nothing is cut, so the data goes on without a copy.
  if (half_.empty() && cut == data.npos) return data;
  joined_ = data;
  const std::string half =
      std::exchange(half_, cut == data.npos ? std::string() : joined_.substr(cut, escapeSize));
  if (cut != data.npos) joined_.erase(cut, escapeSize);
  if (half.empty()) return joined_;
  for (std::size_t at = joined_.find("\"\\u"); at != joined_.npos; at = joined_.find("\"\\u", at + 2)) {
    if (isHalf(joined_, at + 1, false)) return joined_.insert(at + 1, half);
  }
  return joined_;
}

Result<Field> EventStream::parse(std::string_view data) {
  const auto event = json_.parse(data, maxJsonDepth);
  if (event) return event;
  // Errors of the JSON reader become those of the wire form. A repeated name is still well-formed
  // JSON, hence invalid and not malformed.
  if (event.error() == Error::TooDeep) return fail(rules_.tooDeep);
  return fail(event.error() == Error::DuplicateField ? rules_.invalid : rules_.malformed);
}

std::size_t LimitedText::append(std::string_view piece) {
  const std::uint64_t room = limit_ - text_.size();
  if (piece.size() > room) {
    piece = utf8::prefix(piece, static_cast<std::size_t>(room));
    // Lowers the limit to what is there, so later pieces find no room. With limit 5 and "abcd"
    // held, a two-byte character doesn't fit; the limit becomes 4, and a following "x" is refused
    // too.
    limit_ = text_.size() + piece.size();
  }
  text_ += piece;
  return piece.size();
}

Result<> appendBounded(std::string& text, std::string_view piece, std::size_t limit, Error tooLarge) {
  // The inner min stops the subtraction from wrapping when the text is already over the limit. On
  // failure the text stays as it was.
  if (piece.size() > limit - std::min(limit, text.size())) return fail(tooLarge);
  text += piece;
  return {};
}

FinishReason finishOf(std::string_view word) {
  const auto is = [word](std::initializer_list<std::string_view> list) {
    return std::ranges::any_of(list, [word](auto one) { return text::equalsIgnoreCase(word, one); });
  };
  if (is({"length", "max_tokens", "max_output_tokens", "model_length", "model_context_window_exceeded"}))
    return FinishReason::length;
  if (is({"content_filter", "refusal", "safety", "sensitive"})) return FinishReason::contentFilter;
  if (is({"tool_calls", "tool_use", "function_call"})) return FinishReason::toolCalls;
  // Comes after the exact words, so it sees only what they left over. "MALFORMED_FUNCTION_CALL" is
  // no exact match for "function_call" and ends here as providerError; an empty word ends as stop.
  const bool trouble = text::containsIgnoreCase(word, "error") ||
                       text::containsIgnoreCase(word, "malformed") || is({"insufficient_system_resource"});
  return trouble ? FinishReason::providerError : FinishReason::stop;
}

Result<FinishReason> fittingFinish(FinishReason told, bool calls) {
  if (told == FinishReason::toolCalls && !calls) return fail(Error::InconsistentFinishReason);
  // Only stop is corrected: an answer cut by length stays so, even with calls in it.
  return told == FinishReason::stop && calls ? FinishReason::toolCalls : told;
}

std::string_view toolNameOf(std::string_view told) {
  return text::trim(told.substr(0, told.find("<|")));
}

std::string keptFinishText(std::string_view word) {
  std::string kept(word.substr(0, 48));
  for (char& c : kept) {
    // Spaces are replaced too. Bytes above 127 fail one of the two comparisons whether char is
    // signed or not.
    if (c < '!' || c > '~') c = '?';
  }
  return kept;
}

std::string markIfSameName(std::string_view requested, std::string_view reported) {
  if (text::startsWithIgnoreCase(reported, requested)) {
    const std::string_view rest = reported.substr(requested.size());
    if (rest.empty()) return {};
    // For "m-4", the reported "m-4-0613" leaves "-0613" and counts as the same model; "m-4-mini"
    // has letters in the rest and is returned.
    const bool dated =
        rest.size() > 1 && rest[0] == '-' && rest.find_first_not_of("0123456789-", 1) == rest.npos;
    if (dated) return {};
  }
  return text::truncateWithEllipsis(reported, 256);
}

}  // namespace tarv::providers
