/*
 * Appends one JSON line for a reviewer call to the file of the current UTC day, if the environment
 * asks for it. record() builds the line and append() finds or makes the folder and writes it; an
 * error goes no further than the trace.
 */
#include "engine/permissions/review_record.h"

#include <mutex>

#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"

namespace tarv::permissions {
namespace {

Result<> append(std::string_view line) {
  const auto home = env::homeDir();
  if (!home) return fail(Error::HomeNotSet);
  const std::string path = resolveHomeFolder(*home);
  TRY(fs::makePathRecursive(path));
  fs::Folder folder = TRY(fs::openDir(fs::here, path));
  folder = TRY(durable::openPrivateDir(folder, "review-records"));
  static std::mutex mutex;  // reviews run side by side
  // Held from the opening to the end of the write, so that lines from threads of this process do
  // not mix.
  std::lock_guard guard(mutex);
  // Opened anew for each line, so a new day gets its file without any state. Only the owner may
  // read it, as it holds the whole payload.
  const fs::File file =
      TRY(fs::open(folder, clock::todayUtc() + ".jsonl",
                   {.access = native::Access::append, .create = native::Create::ifMissing, .mode = 0600}));
  return fs::writeAll(file, line);
}

}  // namespace

void record(const ReviewRecord& record) {
  // Just the value 1 turns it on; `true` does not.
  if (env::get("TARV_DEBUG_REVIEW_RECORD") != "1") return;
  std::string line;
  json::JsonWriter(line)
      .beginObject()
      .member("v", 1)
      .member("at_ms", clock::nowMs())
      .member("target_call_id", record.callId)
      .member("attempt", static_cast<std::uint64_t>(record.attempt))
      .member("review", record.pass)
      .member("model", record.model)
      .member("result", record.result)
      .member("elapsed_ms", record.elapsedMs)
      .member("answer", record.answer)
      .member("payload", record.payload)
      .endObject();
  if (const auto written = append(line + "\n"); !written)
    log::trace("permission", "event=review_record_failed error={}", errorName(written.error()));
}

}  // namespace tarv::permissions
