// Pipes to and from running programs, read and fed at the same time so that no side waits for the other.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "native/cancel.h"
#include "native/errors.h"
#include "native/handle.h"

namespace tarv::native {

// From now on a write to a pipe or socket whose reader is gone fails with EPIPE instead of ending this
// process. A child's own writes are not affected.
void ignoreBrokenPipes();

// The first thing in a process, before any file is opened: a standard stream that came closed keeps its
// number, and still fails when used. Else the next file or socket would take the number, and the output with
// it.
void holdClosedStreams();

struct Pipe {
  Handle read;
  Handle write;
};
// From the first one on, a write to a pipe whose reader is gone fails with EPIPE instead of ending this
// process.
Result<Pipe> makePipe();

// Waits until the handle can be read (below zero: without limit). False when the time is up or on a cancel.
bool waitReadable(const Handle& handle, std::int64_t milliseconds, const CancelToken& cancel = {});

// Waits until the handle takes bytes again, or has lost its reader.
void waitWritable(const Handle& handle);

// Waits until one of them can be read or has ended; -1 stands for none. Bit 0 of the answer is the first one.
// A negative time waits without limit.
std::uint32_t waitAny(std::initializer_list<int> handles, std::int64_t milliseconds);
// What is there, as far as the buffer holds it; 0 bytes at the end.
Result<std::size_t> readSome(const Handle& pipe, std::span<char> buffer);
// Room for 1 MiB, so that a fast writer seldom waits for its reader.
void widenPipe(const Handle& pipe);

class PipeSet {
 public:
  enum class Event : std::uint8_t { bytes, timeout, cancelled, end };

  // Reads from the pipe from now on; its number counts from 0. With room for all that comes, the text never
  // moves and leaves no copy behind.
  void add(Handle pipe, std::size_t room = 0);
  // Writes the text and closes the pipe. A reader that stops listening is no error.
  void feed(Handle pipe, std::string text);

  // Waits until something arrived. `end`: all pipes that are read have ended. A negative time waits without
  // limit.
  Event wait(std::int64_t milliseconds, const CancelToken& cancel = {});

  // What arrived and was not taken out yet.
  std::string& text(std::size_t pipe) { return readers_[pipe].text; }
  bool ended(std::size_t pipe) const { return !readers_[pipe].pipe; }
  // The error that ended a pipe before its end.
  std::optional<SystemError> error(std::size_t pipe) const { return readers_[pipe].error; }

 private:
  struct Reader {
    Handle pipe;
    std::string text;
    std::optional<SystemError> error;

    void read();
  };
  void write();

  std::vector<Reader> readers_;
  Handle fed_;
  std::string unwritten_;
  std::size_t written_ = 0;
};

}  // namespace tarv::native
