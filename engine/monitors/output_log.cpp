/*
 * Appends a monitor's output to its own session file and cuts that file back to the newest 4 MiB
 * when the next piece would take it past 8.
 */
#include "engine/monitors/output_log.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"

namespace tarv {
namespace {

constexpr std::size_t keptBytes = 4u << 20;

}  // namespace

Result<OutputLog> OutputLog::create(std::string_view sessionFolder, std::string_view monitor) {
  const std::string name = std::string(monitor) + ".log";
  const fs::Folder folder = TRY(durable::openPrivatePath(paths::join({sessionFolder, "logs/monitors"})));
  OutputLog log;
  log.file_ = TRY(fs::open(
      folder, name, {.access = native::Access::readWrite, .create = native::Create::newOnly, .mode = 0600}));
  log.path_ = paths::join({sessionFolder, "logs/monitors", name});
  return log;
}

// Clearing the path turns later appends into no-ops and tells path() callers that there is no
// file.
void OutputLog::append(std::string_view bytes) {
  if (!path_.empty() && !write(bytes)) path_.clear();  // a full disk must not end the monitor
}

Result<> OutputLog::write(std::string_view bytes) {
  // With 7 MiB stored and 2 MiB arriving, the last 4 move to the front and the file grows to 6.
  // The second condition keeps the subtraction below from wrapping.
  if (size_ + bytes.size() > 2 * keptBytes && size_ > keptBytes) {
    std::string kept(keptBytes, '\0');
    kept.resize(TRY(fs::readAllAt(file_, kept, size_ - keptBytes)));
    TRY(fs::writeAllAt(file_, kept, 0));
    size_ = kept.size();
    TRY(runtime::io().setLength(file_, size_));
  }
  TRY(fs::writeAllAt(file_, bytes, size_));
  size_ += bytes.size();
  return {};
}

}  // namespace tarv
