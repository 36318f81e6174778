// A command's whole output, recorded in the order in which it came and read back by its handle.
// The file is described in docs/formats/command-output.md.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/files/files.h"
#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_result.h"
#include "engine/shell/file_digest.h"

namespace tarv::shell {

// Recording. Up to 64 KiB stay in memory, the rest goes to a file in the session's folder. A tape that can't
// be written is given up; the command goes on.
class ReplayTape {
 public:
  // With an empty folder nothing is recorded.
  explicit ReplayTape(std::string sessionFolder) : sessionFolder_(std::move(sessionFolder)) {}
  ~ReplayTape();  // a tape that nobody kept is gone

  void record(OutputStream stream, std::string_view bytes);
  // Ends the recording and keeps it under its name. Nothing when there was no output or it could not be
  // saved.
  const std::optional<OutputHandle>& keep();

 private:
  Result<> write(std::string_view bytes);
  Result<> openFile();
  Result<> seal();
  void removeFile();
  void giveUp(Error error);

  std::string sessionFolder_;
  fs::Folder folder_;
  fs::File file_;
  std::string name_;  // of the file, where it needs one from the start; else it gets one when it is kept
  std::string memory_;
  std::unique_ptr<FileDigest> digest_;
  std::uint64_t size_ = 0;
  bool ended_ = false;
  std::optional<OutputHandle> kept_;
};

// Reading. Errors: ResultHandleNotFound, SessionPathUnsafe, InvalidReplayHeader, TruncatedReplayFrame,
// InvalidReplayStream, EmptyReplayFrame, ReplayFrameTooLarge.
class ReplayReader {
 public:
  static Result<ReplayReader> open(std::string_view sessionFolder, std::string_view handle);

  struct Piece {
    OutputStream stream;
    std::string_view bytes;  // until the next call
  };
  // Nothing at the end. Long pieces come in parts.
  Result<std::optional<Piece>> next();

 private:
  ReplayReader(fs::File file, std::uint64_t size) : file_(std::move(file)), size_(size) {}

  fs::File file_;
  std::uint64_t size_;
  std::uint64_t position_ = 8;
  OutputStream stream_ = OutputStream::standardOutput;
  std::uint64_t left_ = 0;  // of the current piece
  std::string buffer_;
};

}  // namespace tarv::shell
