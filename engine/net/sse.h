// Server-sent events: one reader for model streams and MCP.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/cancel.h"
#include "engine/net/byte_source.h"

namespace tarv::net {

struct SseOptions {
  std::size_t maxEventBytes = 1 << 20;  // of one line, and of the joined data of one event
  std::uint64_t maxStreamBytes = std::numeric_limits<std::uint64_t>::max();  // of the whole body
  // For streams that can be resumed: events that only set an id or a retry time are returned too, and so is a
  // last event whose lines are whole though no empty line follows.
  bool resumable = false;
  // Returns a last event too whose end never came: some proxies drop it. Whoever asks for it checks the data.
  bool unfinished = false;
};

// All texts are valid until the next call.
struct SseEvent {
  std::string_view data;
  std::string_view type;                 // the "event" field; empty for none
  std::optional<std::string_view> id;    // present when this event set one
  std::optional<std::uint32_t> retryMs;  // present when this event set one
  bool unfinished = false;
};

class SseReader {
 public:
  explicit SseReader(ByteSource& source, SseOptions options = {}, CancelToken cancel = {});
  SseReader(const SseReader&) = delete;
  SseReader& operator=(const SseReader&) = delete;

  // The next event that has data; nothing at the end of the stream, where an unfinished event is dropped
  // unless the options say otherwise.
  // Errors: EventTooLarge, StreamTooLarge, and of the source Cancelled, Timeout and StreamStalled; any other
  // failure of the source is ReadFailed.
  Result<std::optional<SseEvent>> next();

  std::uint64_t streamBytes() const { return streamBytes_; }  // read so far, line ends included
  SseOptions& options() { return options_; }                  // may change between events

 private:
  void beginEvent();
  Result<bool> fill();
  std::optional<std::size_t> findLineEnd();
  Result<> count(std::size_t bytes);
  Result<> takeField(std::string_view line);
  Result<> takeData(std::string_view value);
  void keepData();
  bool isComplete() const;
  SseEvent finishEvent();
  Result<std::optional<SseEvent>> lastEvent();

  ByteSource& source_;
  SseOptions options_;
  CancelToken cancel_;
  std::uint64_t streamBytes_ = 0;

  std::string_view rest_;                  // of the piece that the source gave last
  const char* lineFeed_ = nullptr;         // the next one in rest_, once looked for
  std::string line_;                       // the beginning of a line that spans pieces
  std::string data_;                       // of the event so far, unless it lies in `place_`
  std::optional<std::string_view> place_;  // the only data line so far, where it stands in the source's piece
  std::string type_, id_;
  std::optional<std::uint32_t> retryMs_;
  bool hasData_ = false, hasId_ = false;
  bool atStart_ = true, afterCr_ = false, atEnd_ = false;
};

}  // namespace tarv::net
