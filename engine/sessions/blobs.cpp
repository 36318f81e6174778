/*
 * Keeps byte strings in files named by their SHA-256 and checks that digest on every read. New
 * content goes into a temporary file, is synced and then renamed to its id, so equal content ends
 * in one file. A caller that passes `unflushed` takes over the waiting: it must hand the collected
 * files to flush, which syncs them and then the folder. References in records are turned back into
 * content by resolve.
 */
#include "engine/sessions/blobs.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "engine/base/digest/digest.h"
#include "engine/base/files/io.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/sessions/store_error.h"
#include "native/random.h"
#include "native/threads.h"

namespace tarv::sessions::blobs {
namespace {

constexpr std::string_view refStart = R"({"$blob":")";
constexpr std::string_view refEnd = R"("})";

std::string toHex(std::span<const std::uint8_t> bytes) {
  // Two digits for each byte, with leading zeros: a digest of 32 bytes gives the 64 characters
  // that isId wants.
  return fmt::format("{:02x}", fmt::join(bytes, ""));
}

// A power failure can leave a file without its content.
bool isWhole(const fs::Folder& folder, const std::string& id, std::uint64_t size) {
  // Compares the size alone, which is cheap; damage that keeps the size is found by read. A failed
  // stat counts as not whole, so the content is written again.
  auto info = fs::statPath(folder, id);
  return info && info->size == size;
}

// Writes through a temporary file, which `write` fills and names.
template <class Write>
Result<std::string> storeNew(const fs::Folder& folder, std::uint64_t size, std::vector<fs::File>* unflushed,
                             Write write) {
  // A random name keeps simultaneous writers apart, and newOnly makes a clash fail instead of
  // overwriting. Since the name is no id, copyAll skips such a file if one is left behind.
  std::array<unsigned char, 8> random;
  native::randomBytes(random);
  std::string name = fmt::format(".pending.{}.tmp", toHex(random));
  // Each TRY leaves just this lambda, so a failure at any step reaches the deletion of the
  // temporary file below.
  auto stored = [&]() -> Result<std::string> {
    fs::File file = TRY(fs::open(
        folder, name, {.access = native::Access::write, .create = native::Create::newOnly, .mode = 0600}));
    std::string id = TRY(write(file));
    // For storeFile the id is known only now, after writing. If the content is there already, the
    // temporary file is dropped.
    if (isWhole(folder, id, size)) {
      (void)fs::deleteFile(folder, name);
      return id;
    }
    // The sync must come before the rename, or a power failure could leave the id on a file
    // without its content. Syncing the folder afterwards makes the new name itself last.
    if (!unflushed) TRY(fs::sync(file));
    TRY(fs::renameEntry(folder, name, folder, id));
    if (unflushed)
      unflushed->push_back(std::move(file));
    else
      TRY(fs::sync(folder));
    return id;
  }();
  if (stored) return stored;
  (void)fs::deleteFile(folder, name);
  return fail(fileFailure(stored.error()));
}

}  // namespace

bool isId(std::string_view id) {
  return id.size() == 64 &&
         std::ranges::all_of(id, [](char c) { return text::isHexDigit(c) && !text::isUpper(c); });
}

Result<std::string> store(const fs::Folder& folder, std::string_view bytes,
                          std::vector<fs::File>* unflushed) {
  if (bytes.size() > maxBytes) return fail(Error::TooLarge);
  std::string id = digest::sha256Hex(bytes);
  if (isWhole(folder, id, bytes.size())) return id;
  return storeNew(folder, bytes.size(), unflushed, [&](const fs::File& file) -> Result<std::string> {
    TRY(fs::writeAllAt(file, bytes, 0));
    return id;
  });
}

Result<std::string> storeFile(const fs::Folder& folder, const fs::File& source, std::uint64_t size,
                              std::vector<fs::File>* unflushed) {
  if (size > maxBytes) return fail(Error::TooLarge);
  return storeNew(folder, size, unflushed, [&](const fs::File& file) -> Result<std::string> {
    digest::Sha256 digest;
    std::string chunk;
    // Reads in pieces of at most maxInlineBytes: 600,000 bytes take two of 262,144 and one of
    // 75,712. A source that ends before `size` fails with Io.
    for (std::uint64_t at = 0; at < size; at += chunk.size()) {
      chunk.resize(static_cast<std::size_t>(std::min<std::uint64_t>(size - at, maxInlineBytes)));
      if (TRY(fs::readAllAt(source, chunk, at)) < chunk.size()) return fail(Error::Io);
      digest.update(chunk);
      TRY(fs::writeAllAt(file, chunk, at));
    }
    return toHex(digest.finish());
  });
}

// Several at a time, which the disk takes together: each alone would wait for a turn of its own.
Result<> flush(const fs::Folder& folder, std::vector<fs::File> files) {
  if (files.empty()) return {};
  // Each thread draws the next index from here, so no file is synced twice. A failure doesn't stop
  // the others, and the last one stored is reported.
  std::atomic<std::size_t> next = 0;
  std::atomic<Error> failure = Error::None;
  auto work = [&] {
    for (std::size_t i; (i = next++) < files.size();)
      if (auto synced = fs::sync(files[i]); !synced) failure = synced.error();
  };
  {
    std::vector<std::jthread> others;
    // Half as many threads as files, from 1 to 8, this one included: 5 files ask for one helper,
    // 16 or more for seven. The block's end joins them before `failure` is read.
    native::addHelpers(others, std::clamp<std::size_t>(files.size() / 2, 1, 8) - 1, work);
    work();
  }
  if (failure != Error::None) return fail(fileFailure(failure));
  return named(fs::sync(folder));
}

Result<> copyAll(const fs::Folder& from, const fs::Folder& to) {
  // Every unflushed blob holds an open file, so they are flushed in batches: 150 new blobs go as
  // 64, 64 and 22.
  constexpr std::size_t mostOpenFiles = 64;
  std::vector<fs::File> unflushed;
  for (const fs::Entry& blob : TRY(named(fs::list(from)))) {
    if (!isId(blob.name)) continue;
    const auto bytes = read(from, blob.name);
    if (!bytes) {
      log::trace("session", "event=blob_left_out id={} error={}", blob.name, errorName(bytes.error()));
      continue;
    }
    TRY(store(to, *bytes, &unflushed));
    if (unflushed.size() == mostOpenFiles) TRY(flush(to, std::exchange(unflushed, {})));
  }
  return flush(to, std::move(unflushed));
}

Result<std::string> read(const fs::Folder& folder, std::string_view id) {
  // The id becomes a file name, so anything but 64 hexadecimal digits is refused before the folder
  // is touched.
  if (!isId(id)) return fail(Error::InvalidArgument);
  auto file = fs::openRegularFile(folder, id, {.severalLinks = true});
  if (!file) return fail(file.error() == Error::FileNotFound ? Error::NotFound : Error::Io);
  auto bytes = fs::readWhole(*file, maxBytes);
  if (!bytes)
    return fail(bytes.error() == Error::StreamTooLong ? Error::Corrupt : fileFailure(bytes.error()));
  if (digest::sha256Hex(*bytes) != id) return fail(Error::Corrupt);
  return bytes;
}

std::string reference(std::string_view id) {
  return fmt::format("{}{}{}", refStart, id, refEnd);
}

Result<std::string> resolve(const fs::Folder& folder, std::string data,
                            const std::vector<std::string>& blobs) {
  if (data.size() != refStart.size() + 64 + refEnd.size() || !data.starts_with(refStart) ||
      !data.ends_with(refEnd))
    return data;
  std::string id = data.substr(refStart.size(), 64);
  // Data may merely look like a reference. Unless the record lists the id among its blobs, the
  // text is returned as it is.
  if (std::ranges::find(blobs, id) == blobs.end()) return data;
  auto bytes = read(folder, id);
  if (bytes) return bytes;
  log::trace("session", "event=blob_unreadable id={} error={}", id, errorName(bytes.error()));
  return fail(Error::InvalidSessionFormat);
}

}  // namespace tarv::sessions::blobs
