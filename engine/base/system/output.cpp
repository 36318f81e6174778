#include "engine/base/system/output.h"

#include "engine/base/files/io.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "native/pipes.h"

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
    bytes.remove_prefix(*written);
  }
  return {};
}

class StandardOutput final : public Sink {
 public:
  Result<> write(std::string_view bytes) override {
    auto result = writeAll(handle_, bytes);
    if (result || result.error() == Error::OutputReaderGone) return result;
    log::trace("cli", "standard output failed: {}", errorName(result.error()));
    return fail(Error::OutputWriteFailed);
  }

 private:
  native::Handle handle_{1};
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
