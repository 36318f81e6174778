// The events of one answer as they come in, for the decoders of all wire forms.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json_document.h"
#include "engine/net/sse.h"
#include "engine/providers/call.h"
#include "engine/providers/failure.h"

namespace tarv::providers {

using json::Field;

// How much one answer may be, and what this wire form calls a breach.
struct StreamRules {
  std::uint64_t maxStreamBytes = 32 << 20;
  std::size_t maxEventBytes = 1 << 20;
  std::uint64_t maxEvents = 100000;
  Error eventTooLarge = Error::EventTooLarge;
  Error tooManyEvents = Error::TooManyEvents;
  Error tooDeep = Error::JsonTooDeep;
  Error invalid = Error::InvalidEvent;  // well-formed JSON that is no event
  Error malformed = Error::SyntaxError;
};

class EventStream {
 public:
  EventStream(net::ByteSource& body, const ModelCallRequest& request, const StreamRules& rules);

  // The next event's data, valid until the next call; nothing at the end of the body.
  Result<std::optional<std::string_view>> next();
  // Its JSON, valid as long as the data.
  Result<Field> parse(std::string_view data);

  // Hands a piece to whoever watches the call.
  void send(const StreamEvent& event) const {
    if (request_.onEvent) request_.onEvent(event);
  }

 private:
  std::string_view joinHalves(std::string_view data);

  const ModelCallRequest& request_;
  const StreamRules rules_;
  net::SseReader reader_;
  json::Document json_{json::Repeats::refused};
  std::uint64_t events_ = 0;
  std::string half_;    // an escape that waits for its other half
  std::string joined_;  // an event that was changed for it
};

// Turns the body of a 200 response into the answer, or into the failure that the provider told inside it.
using StreamDecoder = ModelCallOutcome (*)(net::ByteSource& body, const ModelCallRequest& request,
                                           const Secrets& secrets);

// An answer's text up to a limit, cut between two characters. Nothing follows the cut.
class LimitedText {
 public:
  explicit LimitedText(std::optional<std::uint64_t> limit)
      : limit_(limit.value_or(std::numeric_limits<std::uint64_t>::max())) {}

  // How much of the piece was kept.
  std::size_t append(std::string_view piece);
  std::string_view view() const { return text_; }
  std::string take() { return std::move(text_); }

 private:
  std::uint64_t limit_;
  std::string text_;
};

// Appends within a limit.
Result<> appendBounded(std::string& text, std::string_view piece, std::size_t limit, Error tooLarge);

// The provider's word for the end of an answer, as it may be shown: at most 48 printable bytes.
std::string keptFinishText(std::string_view word);

// The model that answered, unless it is the requested one or a dated snapshot of it: then empty.
std::string markIfSameName(std::string_view requested, std::string_view reported);

}  // namespace tarv::providers
