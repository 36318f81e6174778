// While the browser is out for a sign-in, the user may paste what it shows.
#pragma once

#include <functional>
#include <string>
#include <thread>

#include "engine/base/cancel.h"
#include "engine/base/secret_string.h"
#include "engine/base/system/output.h"
#include "native/terminal.h"

namespace tarv::login {

// Hands on each line that the user types, until one is taken. For any other there is the advice.
class PasteReader {
 public:
  PasteReader(output::Sink& err, std::function<bool(std::string_view)> paste, std::string advice) {
    if (!native::isTerminal(native::StandardStream::input)) return;
    thread_ =
        std::jthread([&err, paste = std::move(paste), advice = std::move(advice), stop = stop_.token()] {
          while (auto line = native::readLine(false, stop)) {
            if (!*line) return;
            const bool taken = paste(**line);
            SecretString::wipe(**line);
            if (taken || !output::writeLine(err, advice)) return;
          }
        });
  }
  ~PasteReader() { stop_.cancel(); }
  PasteReader(const PasteReader&) = delete;

 private:
  CancelSource stop_;
  std::jthread thread_;  // last: it uses the rest
};

}  // namespace tarv::login
