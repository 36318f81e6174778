// Where commands write: the process's standard output and error, or a text in their place.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::output {

class Sink {
 public:
  // All of the bytes or an error; a reader that has gone away is OutputReaderGone.
  virtual Result<> write(std::string_view bytes) = 0;

 protected:
  ~Sink() = default;
};

Sink& standardOutput();  // other failures are OutputWriteFailed
Sink& standardError();

class TextSink final : public Sink {
 public:
  explicit TextSink(std::string& text) : text_(text) {}
  Result<> write(std::string_view bytes) override {
    text_ += bytes;
    return {};
  }

 private:
  std::string& text_;
};

// The text and a line feed, in one write.
Result<> writeLine(Sink& sink, std::string_view line);

// {"kind":"usage","error":"...","code":"InvalidUsageArgs"}: how commands fail when asked for JSON.
Result<> printErrorLine(Sink& sink, std::string_view kind, std::string_view code, std::string_view message);
inline Result<> printErrorLine(Sink& sink, std::string_view kind, Error code, std::string_view message) {
  return printErrorLine(sink, kind, errorName(code), message);
}

}  // namespace tarv::output
