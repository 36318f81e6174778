/*
 * Writes command output to the process's two standard streams through the Sink interface. Both
 * sinks share writeAll, which repeats until the bytes are out or a real error comes. Standard
 * output also escapes control characters when it is a terminal and folds its errors into two,
 * while standard error passes bytes on unchanged.
 */
#include "engine/base/system/output.h"

#include <fmt/format.h>

#include "engine/base/files/io.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"
#include "native/pipes.h"
#include "native/terminal.h"

namespace tarv::output {

namespace {

Result<> writeAll(const native::Handle& handle, std::string_view bytes) {
  while (!bytes.empty()) {
    auto written = runtime::io().write(handle, bytes);
    if (!written && written.error() == Error::WouldBlock) {
      native::waitWritable(handle);  // whoever shares the pipe or terminal has set it not to wait
      continue;
    }
    if (!written)
      return fail(written.error() == Error::BrokenPipe ? Error::OutputReaderGone : written.error());
    // A write may take only part of the bytes, so the loop goes on with the rest.
    bytes.remove_prefix(*written);
  }
  return {};
}

// JSON may hold a few control characters as they are, and a terminal obeys them.
std::string withoutTerminalControls(std::string_view json) {
  std::string out;
  std::size_t done = 0;
  for (std::size_t at = 0; at < json.size(); ++at) {
    // U+0080 to U+009F are two bytes in UTF-8, the first of them C2. The same byte also leads
    // U+00A0 to U+00BF, which the check on the decoded point lets through.
    const std::size_t size = json[at] == '\x7f' ? 1 : json[at] == '\xc2' ? 2 : 0;
    const char32_t point = size ? utf8::decodeAt(json, at).point : 0;
    if (point < 0x7f || point > 0x9f) continue;
    out.append(json, done, at - done);
    fmt::format_to(std::back_inserter(out), "\\u{:04x}", static_cast<std::uint32_t>(point));
    done = at + size;
  }
  return out.append(json, done);
}

class StandardOutput final : public Sink {
 public:
  Result<> write(std::string_view bytes) override {
    // The escaped copy is a temporary that lives until writeAll has returned, so the view of it
    // stays valid.
    auto result = writeAll(handle_, isTerminal_ ? withoutTerminalControls(bytes) : bytes);
    if (result || result.error() == Error::OutputReaderGone) return result;
    // The caller sees only OutputWriteFailed, so the actual error is kept in the trace.
    log::trace("cli", "standard output failed: {}", errorName(result.error()));
    return fail(Error::OutputWriteFailed);
  }

 private:
  native::Handle handle_{1};
  const bool isTerminal_ = native::isTerminal(native::StandardStream::output);
};

class StandardError final : public Sink {
 public:
  Result<> write(std::string_view bytes) override { return writeAll(handle_, bytes); }

 private:
  native::Handle handle_{2};
};

}  // namespace

// Never destroyed: threads may write until the process ends, and both handles are the process's own.
Sink& standardOutput() {
  static Sink& sink = *new StandardOutput;
  return sink;
}

Sink& standardError() {
  static Sink& sink = *new StandardError;
  return sink;
}

Result<> writeLine(Sink& sink, std::string_view line) {
  std::string whole;
  whole.reserve(line.size() + 1);
  // Joined first, so that the line and its end reach the sink in a single call.
  return sink.write(whole.append(line).append("\n"));
}

Result<> printErrorLine(Sink& sink, std::string_view kind, std::string_view code, std::string_view message) {
  std::string line;
  json::JsonWriter(line)
      .beginObject()
      .member("kind", kind)
      .member("error", message)
      .member("code", code)
      .endObject();
  return writeLine(sink, line);
}

}  // namespace tarv::output
