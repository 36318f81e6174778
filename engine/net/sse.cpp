/*
 * Cuts a byte stream into server-sent events and copies text only where it must. next() takes
 * pieces through fill(), splits them at the ends that findLineEnd() reports and passes each line
 * to takeField(); an empty line closes the event, and lastEvent() settles what is left when the
 * stream ends. The views held here point into the source's last piece or into the reader's own
 * strings, so data has to be copied before either is replaced.
 */
#include "engine/net/sse.h"

namespace tarv::net {
namespace {

std::optional<std::uint32_t> parseRetry(std::string_view value) {
  if (value.empty()) return std::nullopt;
  std::uint64_t number = 0;
  for (const char c : value) {
    if (c < '0' || c > '9') return std::nullopt;
    // Capped after each digit, so a value of any length cannot overflow: 99999999999 gives
    // 4294967295.
    number = std::min<std::uint64_t>(number * 10 + (c - '0'), std::numeric_limits<std::uint32_t>::max());
  }
  return static_cast<std::uint32_t>(number);
}

}  // namespace

SseReader::SseReader(ByteSource& source, SseOptions options, CancelToken cancel)
    : source_(source), options_(options), cancel_(std::move(cancel)) {}

void SseReader::beginEvent() {
  data_.clear();
  place_.reset();
  type_.clear();
  retryMs_.reset();
  hasData_ = hasId_ = false;
}

Result<std::optional<SseEvent>> SseReader::next() {
  beginEvent();
  TRY(checkCancelled(cancel_));

  for (;;) {
    if (rest_.empty() && !TRY(fill())) return lastEvent();
    // The two bytes of "\r\n" may come in different pieces. Without the flag the line feed would
    // pass for an empty line and end the event too early.
    if (std::exchange(afterCr_, false) && rest_.front() == '\n') {
      TRY(count(1));
      rest_.remove_prefix(1);
      continue;
    }

    const auto end = findLineEnd();
    const std::size_t size = end.value_or(rest_.size());
    // Resumable streams count the data gathered so far together with the new line.
    const std::size_t held = !options_.resumable ? 0 : place_ ? place_->size() : data_.size();
    const std::size_t taken = line_.size() + held;
    // The first test keeps the subtraction in the second from wrapping.
    if (taken > options_.maxEventBytes || size > options_.maxEventBytes - taken)
      return fail(Error::EventTooLarge);
    TRY(count(size + (end ? 1 : 0)));
    const auto piece = rest_.substr(0, size);
    rest_.remove_prefix(size);
    if (!end) {
      line_ += piece;
      continue;
    }
    afterCr_ = rest_.front() == '\r';
    rest_.remove_prefix(1);

    const bool spans = !line_.empty();
    if (spans) line_ += piece;
    std::string_view line = spans ? std::string_view(line_) : piece;
    if (std::exchange(atStart_, false) && line.starts_with("\xEF\xBB\xBF")) line.remove_prefix(3);
    if (line.empty()) {
      if (isComplete()) return finishEvent();
      // Drops what was gathered, so that "event: lost" without data does not name the event after
      // it.
      beginEvent();
    } else {
      TRY(takeField(line));
      // Here the data stands in line_, which is cleared next.
      if (spans && place_) keepData();
    }
    line_.clear();
  }
}

Result<std::optional<SseEvent>> SseReader::lastEvent() {
  // The last line counts as ended here, so an event is whole when that line is the empty one.
  if (options_.resumable && line_.empty() && isComplete()) return finishEvent();
  if (!options_.unfinished) return std::nullopt;
  TRY(takeField(line_));
  keepData();
  line_.clear();
  if (!hasData_) return std::nullopt;
  SseEvent event = finishEvent();
  event.unfinished = true;
  return event;
}

// False at the end of the stream.
Result<bool> SseReader::fill() {
  if (atEnd_) return false;
  // Must come before the read, which may replace the piece that place_ points into.
  keepData();
  lineFeed_ = nullptr;
  const auto piece = source_.read();
  TRY(checkCancelled(cancel_));
  if (!piece) {
    const Error error = piece.error();
    const bool telling =
        error == Error::Cancelled || error == Error::Timeout || error == Error::StreamStalled;
    return fail(telling ? error : Error::ReadFailed);
  }
  rest_ = *piece;
  atEnd_ = rest_.empty();
  return !atEnd_;
}

// The line feed found is remembered: text whose lines end in carriage returns is not searched anew for each.
std::optional<std::size_t> SseReader::findLineEnd() {
  const char* begin = rest_.data();
  const char* end = begin + rest_.size();
  if (!lineFeed_ || lineFeed_ < begin) {
    const void* found = std::memchr(begin, '\n', rest_.size());
    lineFeed_ = found ? static_cast<const char*>(found) : end;
  }
  // Searching only up to the line feed finds the nearer end: in "a\r\nb" the carriage return at 1.
  if (const void* found = std::memchr(begin, '\r', static_cast<std::size_t>(lineFeed_ - begin))) {
    return static_cast<const char*>(found) - begin;
  }
  if (lineFeed_ == end) return std::nullopt;
  return lineFeed_ - begin;
}

Result<> SseReader::count(std::size_t bytes) {
  // The limit may be lowered between events, hence the first test; without it the difference could
  // wrap.
  if (streamBytes_ > options_.maxStreamBytes || bytes > options_.maxStreamBytes - streamBytes_) {
    return fail(Error::StreamTooLarge);
  }
  streamBytes_ += bytes;
  return {};
}

// A line without a colon is a name with an empty value. A comment line has an empty name and so
// matches no field.
Result<> SseReader::takeField(std::string_view line) {
  const auto colon = std::min(line.find(':'), line.size());
  const auto name = line.substr(0, colon);
  auto value = line.substr(std::min(colon + 1, line.size()));
  if (value.starts_with(' ')) value.remove_prefix(1);

  if (name == "data") return takeData(value);
  if (name == "event") {
    type_ = value;
  } else if (name == "id" && !value.contains('\0')) {
    id_ = value;
    hasId_ = true;
  } else if (name == "retry") {
    if (const auto time = parseRetry(value)) retryMs_ = time;
  }
  return {};
}

Result<> SseReader::takeData(std::string_view value) {
  if (!std::exchange(hasData_, true)) {
    place_ = value;
    return {};
  }
  keepData();
  // One byte is for the line feed between: with a limit of 10 and 5 bytes held, 4 more fit.
  if (data_.size() >= options_.maxEventBytes || value.size() > options_.maxEventBytes - data_.size() - 1) {
    return fail(Error::EventTooLarge);
  }
  data_ += '\n';
  data_ += value;
  return {};
}

// Copies the data line that still stands in the source's piece.
void SseReader::keepData() {
  if (place_) data_ = *place_;
  place_.reset();
}

// In a resumable stream empty data alone does not make an event, but an id or a retry time does.
bool SseReader::isComplete() const {
  if (!options_.resumable) return hasData_;
  return hasId_ || retryMs_ || !data_.empty() || (place_ && !place_->empty());
}

SseEvent SseReader::finishEvent() {
  source_.noteProgress();
  SseEvent event{.data = place_ ? *place_ : std::string_view(data_), .type = type_};
  if (hasId_) event.id = id_;
  event.retryMs = retryMs_;
  return event;
}

}  // namespace tarv::net
