/*
 * Reads lines from standard input and tells what the terminal is like. For a hidden line the
 * terminal's echo, line editing and signal keys are off, so readKeys handles erasing, Ctrl-D and
 * Ctrl-C itself. Both kinds of line get their bytes from Input::next, which waits for input and
 * for cancellation at once.
 */
#include "native/terminal.h"

#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

namespace tarv::native {

namespace {

// Keys come one by one and unseen until the end of the scope, however it is left.
class HiddenInput {
 public:
  // Fails when standard input is no terminal; then nothing is changed and nothing restored.
  HiddenInput() : changed_(::tcgetattr(STDIN_FILENO, &before_) == 0) {
    if (!changed_) return;
    termios hidden = before_;
    // Without ICANON keys arrive before Enter is pressed, and without ISIG Ctrl-C arrives as byte
    // 3 instead of a signal.
    hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO | ICANON | ISIG);
    ::tcsetattr(STDIN_FILENO, TCSADRAIN, &hidden);
  }
  ~HiddenInput() {
    if (changed_) ::tcsetattr(STDIN_FILENO, TCSADRAIN, &before_);
  }
  HiddenInput(const HiddenInput&) = delete;
  HiddenInput& operator=(const HiddenInput&) = delete;

 private:
  // Must stay ahead of changed_, whose initializer fills it.
  termios before_;
  bool changed_;
};

enum Key : char { interrupt = 3, endOfInput = 4, backspace = 8, eraseLine = 21, erase = 127 };

class Input {
 public:
  explicit Input(const CancelToken& cancel) : cancel_(cancel) {}

  // The next byte of standard input, or nothing at its end.
  Result<std::optional<char>> next() {
    for (;;) {
      pollfd events[] = {{STDIN_FILENO, POLLIN, 0}, {cancel_.fd(), POLLIN, 0}};
      if (::poll(events, 2, -1) < 0) continue;
      // Looked at before the input, so a cancelled token wins even when keys are waiting.
      if (events[1].revents) return failure(ECANCELED);
      char byte;
      // One byte at a time, so that what follows the line stays there for the next reader.
      auto got = ::read(STDIN_FILENO, &byte, 1);
      if (got == 1) return byte;
      // A terminal that hung up reads like a closed input, and is no terminal any more.
      if (got == 0 && isTerminal_ && (events[0].revents & POLLHUP)) return failure(EIO);
      if (got == 0) return std::nullopt;
      if (errno != EINTR && errno != EAGAIN) return lastFailure();
    }
  }

 private:
  const CancelToken& cancel_;
  const bool isTerminal_ = ::isatty(STDIN_FILENO);
};

// Were the string left to grow by itself, it would free its old buffer with the typed text still
// in it. Here the text is copied to a larger buffer and the old one wiped before it is freed.
void grow(std::string& text) {
  std::string larger;
  larger.reserve(text.capacity() * 2);
  larger = text;
  ::explicit_bzero(text.data(), text.size());
  text.swap(larger);
}

Result<std::optional<std::string>> readKeys(Input& input, bool& interrupted) {
  HiddenInput hidden;
  std::string line;
  // Long enough to be on the heap, so that returning the line hands over this buffer instead of
  // copying its characters.
  line.reserve(1024);
  for (;;) {
    auto key = input.next();
    // Ctrl-D closes the input only on an empty line. A real end of input counts as closed even
    // after some keys, and those are wiped.
    bool closed = key && (!*key || (**key == endOfInput && line.empty()));
    if (!key || closed || **key == interrupt) {
      ::explicit_bzero(line.data(), line.size());
      if (!key) return std::unexpected(key.error());
      if (closed) return std::nullopt;
      interrupted = true;
      return failure(ECANCELED);
    }
    switch (**key) {
      case '\n':
      case '\r':
        return line;
      case backspace:
      case erase:
        if (!line.empty()) line.pop_back();
        break;
      case eraseLine:
        line.clear();
        break;
      default:
        if (line.size() == line.capacity()) grow(line);
        line += **key;
    }
  }
}

}  // namespace

bool isTerminal(StandardStream stream) {
  return ::isatty(static_cast<int>(stream));
}

TerminalSize terminalSize() {
  winsize size{};
  // Some terminals report a size of zero; they get the default of 80 by 24, as does an output that
  // is no terminal.
  if (::ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0 || size.ws_col == 0 || size.ws_row == 0) return {};
  return {size.ws_col, size.ws_row};
}

bool outputsMeet() {
  // Two terminals are taken for one without comparing them. Otherwise both must be the same file,
  // by device and inode.
  if (::isatty(STDOUT_FILENO) && ::isatty(STDERR_FILENO)) return true;
  struct stat out, err;
  return ::fstat(STDOUT_FILENO, &out) == 0 && ::fstat(STDERR_FILENO, &err) == 0 && out.st_dev == err.st_dev &&
         out.st_ino == err.st_ino;
}

Result<std::optional<std::string>> readLine(bool hidden, const CancelToken& cancel) {
  Input input(cancel);
  if (hidden) {
    bool interrupted = false;
    auto line = readKeys(input, interrupted);
    // The terminal is as before now, so Ctrl-C can do what it always does.
    if (interrupted) ::raise(SIGINT);
    return line;
  }
  std::string line;
  for (;;) {
    auto byte = input.next();
    if (!byte) return std::unexpected(byte.error());
    // A last line without a line end still counts: "abc" and then the end gives "abc", and the
    // next call gives nothing.
    if (!*byte) return line.empty() ? std::nullopt : std::optional(line);
    if (**byte == '\n') break;
    line += **byte;
  }
  if (line.ends_with('\r')) line.pop_back();
  return line;
}

void dropTypedKeys() {
  ::tcflush(STDIN_FILENO, TCIFLUSH);
}

}  // namespace tarv::native
