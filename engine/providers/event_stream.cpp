#include "engine/providers/event_stream.h"

#include "engine/base/display_text.h"
#include "engine/base/text.h"

namespace tarv::providers {

EventStream::EventStream(net::ByteSource& body, const ModelCallRequest& request, const StreamRules& rules)
    : request_(request),
      rules_(rules),
      reader_(body, {.maxEventBytes = rules.maxEventBytes, .maxStreamBytes = rules.maxStreamBytes},
              request.control.cancel) {}

Result<std::optional<std::string_view>> EventStream::next() {
  // Comments and unknown fields count too: nobody may stream for ever without an event.
  const std::uint64_t before = reader_.streamBytes();
  reader_.options().maxStreamBytes = std::min(before + rules_.maxEventBytes + 4096, rules_.maxStreamBytes);
  const auto event = reader_.next();
  if (!event) {
    const bool early = before + rules_.maxEventBytes < rules_.maxStreamBytes;
    const bool tooLarge =
        event.error() == Error::EventTooLarge || (event.error() == Error::StreamTooLarge && early);
    return fail(tooLarge ? rules_.eventTooLarge : event.error());
  }
  if (!*event) return std::nullopt;
  if (events_++ == rules_.maxEvents) return fail(rules_.tooManyEvents);
  return (*event)->data;
}

Result<Field> EventStream::parse(std::string_view data) {
  const auto event = json_.parse(data);
  if (event) return event;
  if (event.error() == Error::TooDeep) return fail(rules_.tooDeep);
  return fail(event.error() == Error::DuplicateField ? rules_.invalid : rules_.malformed);
}

Result<> appendBounded(std::string& text, std::string_view piece, std::size_t limit, Error tooLarge) {
  if (piece.size() > limit - std::min(limit, text.size())) return fail(tooLarge);
  text += piece;
  return {};
}

std::string keptFinishText(std::string_view word) {
  std::string kept(word.substr(0, 48));
  for (char& c : kept) {
    if (c < '!' || c > '~') c = '?';
  }
  return kept;
}

std::string markIfSameName(std::string_view requested, std::string_view reported) {
  if (text::startsWithIgnoreCase(reported, requested)) {
    const std::string_view rest = reported.substr(requested.size());
    if (rest.empty()) return {};
    const bool dated =
        rest.size() > 1 && rest[0] == '-' && rest.find_first_not_of("0123456789-", 1) == rest.npos;
    if (dated) return {};
  }
  return text::truncateWithEllipsis(reported, 256);
}

}  // namespace tarv::providers
