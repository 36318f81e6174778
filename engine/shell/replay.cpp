#include "engine/shell/replay.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/digest/random_hex.h"
#include "engine/base/files/durable.h"
#include "engine/base/system/system_error.h"
#include "engine/base/system/trace.h"
#include "native/paths.h"
#include "native/unnamed_file.h"

namespace tarv::shell {

namespace {

constexpr std::string_view magic = "FXRPLY01";
constexpr std::string_view ending = ".bin";
constexpr std::size_t memoryLimit = 65536;
constexpr std::uint64_t maxPiece = 1 << 20;
constexpr std::size_t headBytes = 9;
constexpr std::size_t readBytes = 65536;

std::string pieceHead(OutputStream stream, std::uint64_t length) {
  std::string head(headBytes, static_cast<char>(stream));
  for (std::size_t i = 1; i < headBytes; ++i) head[i] = static_cast<char>(length >> (8 * (i - 1)));
  return head;
}

std::string newName() {
  return fmt::format("tarv-command-replay-{}{}", digest::randomHex(16), ending);
}

bool isHandle(std::string_view name) {
  if (!paths::isEntryName(name) || !name.ends_with(ending)) return false;
  name.remove_suffix(ending.size());
  std::size_t dash = name.rfind('-');
  if (dash == name.npos) return false;
  std::string_view digits = name.substr(dash + 1);
  return (digits.size() == 16 || digits.size() == 64) &&
         digits.find_first_not_of("0123456789abcdef") == digits.npos;
}

}  // namespace

ReplayTape::~ReplayTape() {
  if (!kept_) removeFile();
}

void ReplayTape::removeFile() {
  if (!name_.empty()) (void)fs::deleteFile(folder_, std::exchange(name_, {}));
}

void ReplayTape::record(OutputStream stream, std::string_view bytes) {
  if (ended_ || sessionFolder_.empty()) return;
  auto recorded = [&]() -> Result<> {
    if (size_ == 0) TRY(write(magic));
    for (; !bytes.empty(); bytes.remove_prefix(std::min(bytes.size(), maxPiece))) {
      std::string_view piece = bytes.substr(0, maxPiece);
      TRY(write(pieceHead(stream, piece.size())));
      TRY(write(piece));
    }
    if (digest_) digest_->grown(size_);
    return {};
  }();
  if (!recorded) giveUp(recorded.error());
}

Result<> ReplayTape::write(std::string_view bytes) {
  if (!file_ && size_ + bytes.size() > memoryLimit) TRY(openFile());
  if (file_) {
    TRY(fs::writeAll(file_, bytes));
  } else {
    memory_ += bytes;
  }
  size_ += bytes.size();
  return {};
}

// What memory holds moves into the file.
Result<> ReplayTape::openFile() {
  folder_ = TRY(durable::openPrivatePath(paths::join({sessionFolder_, "logs/commands"})));
  if (auto unnamed = native::openUnnamed(folder_)) {
    file_ = std::move(*unnamed);
  } else {
    std::string name = newName();
    file_ =
        TRY(fs::open(folder_, name,
                     {.access = native::Access::readWrite, .create = native::Create::newOnly, .mode = 0600}));
    name_ = std::move(name);
  }
  TRY(fs::writeAll(file_, memory_));
  memory_ = {};
  try {
    digest_ = std::make_unique<FileDigest>(file_);
  } catch (const std::system_error&) {  // no thread to be had
    return fail(Error::SystemResources);
  }
  digest_->grown(size_);
  return {};
}

const std::optional<OutputHandle>& ReplayTape::keep() {
  if (!ended_ && size_ > 0) {
    if (auto sealed = seal(); !sealed) giveUp(sealed.error());
  }
  ended_ = true;
  return kept_;
}

Result<> ReplayTape::seal() {
  if (!file_) TRY(openFile());
  auto digest = TRY(digest_->finish());
  TRY(fs::sync(file_));  // the session's log refers to it, and reaches the disk at once
  std::string final = newName();
  final.insert(final.size() - ending.size(),
               fmt::format("-{:02x}", fmt::join(digest.begin(), digest.begin() + 8, "")));
  if (name_.empty()) {
    TRY(fromSystem(native::nameFile(file_, folder_, final)));
  } else {
    TRY(fs::renameEntry(folder_, name_, folder_, final));
  }
  kept_ = OutputHandle{.handle = std::move(final), .framedBytes = size_};
  digest_.reset();
  file_.close();
  return {};
}

void ReplayTape::giveUp(Error error) {
  log::trace("shell", "command output is not kept: {}", errorName(error));
  ended_ = true;
  if (!file_) return;
  digest_.reset();
  removeFile();
  file_.close();
}

Result<ReplayReader> ReplayReader::open(std::string_view sessionFolder, std::string_view handle) {
  if (sessionFolder.empty() || !isHandle(handle)) return fail(Error::ResultHandleNotFound);
  auto file = fs::openRegularFile(fs::here, paths::join({sessionFolder, "logs/commands", handle}));
  if (!file) {
    bool missing = file.error() == Error::FileNotFound;
    return fail(missing ? Error::ResultHandleNotFound : Error::SessionPathUnsafe);
  }
  auto info = TRY(fs::statFile(*file));
  if (!info.isPrivate()) return fail(Error::PrivateStatePermissionsUnsupported);
  char start[magic.size()];
  std::size_t got = TRY(fs::readAllAt(*file, start, 0));
  if (std::string_view(start, got) != magic) return fail(Error::InvalidReplayHeader);
  return ReplayReader(std::move(*file), info.size);
}

Result<std::optional<ReplayReader::Piece>> ReplayReader::next() {
  if (left_ == 0) {
    if (position_ == size_) return std::nullopt;
    char head[headBytes];
    if (TRY(fs::readAllAt(file_, head, position_)) < headBytes) return fail(Error::TruncatedReplayFrame);
    if (head[0] != 0 && head[0] != 1) return fail(Error::InvalidReplayStream);
    stream_ = static_cast<OutputStream>(head[0]);
    for (std::size_t i = headBytes - 1; i > 0; --i) left_ = left_ << 8 | static_cast<unsigned char>(head[i]);
    position_ += headBytes;
    if (left_ == 0) return fail(Error::EmptyReplayFrame);
    if (left_ > maxPiece) return fail(Error::ReplayFrameTooLarge);
    if (left_ > size_ - position_) return fail(Error::TruncatedReplayFrame);
  }
  buffer_.resize(std::min<std::uint64_t>(left_, readBytes));
  if (TRY(fs::readAllAt(file_, buffer_, position_)) < buffer_.size())
    return fail(Error::TruncatedReplayFrame);
  left_ -= buffer_.size();
  position_ += buffer_.size();
  return Piece{.stream = stream_, .bytes = buffer_};
}

}  // namespace tarv::shell
