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

// What this wire form calls a breach of the limits. No answer that a model gives meets them: a long one comes
// in hundreds of thousands of events, and its last event may repeat it whole.
struct StreamRules {
  Error eventTooLarge = Error::EventTooLarge;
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

// What a provider's word for the end of an answer means. New ones come up all the time: those that tell of no
// trouble end the answer well.
FinishReason finishOf(std::string_view word);
// Many servers say "stop" behind a tool call. Error: InconsistentFinishReason, when calls are announced and
// none came.
Result<FinishReason> fittingFinish(FinishReason told, bool calls);

// The name of a tool without the marks that some models leave behind it: "read_file<|channel|>commentary".
std::string_view toolNameOf(std::string_view told);

// The provider's word for the end of an answer, as it may be shown: at most 48 printable bytes.
std::string keptFinishText(std::string_view word);

// The model that answered, unless it is the requested one or a dated snapshot of it: then empty.
std::string markIfSameName(std::string_view requested, std::string_view reported);

}  // namespace tarv::providers
