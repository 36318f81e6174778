/*
 * Probes the current folder for a git repository once, on construction, and then runs reading
 * commands in it. If the folder can't be resolved or the probe fails, probe_ stays empty and each
 * question gets an empty answer.
 */
#include "engine/commands/pr_repository.h"

#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::github {

Repository::Repository(const CancelToken& cancel) {
  constexpr std::int64_t longestMs = 20'000;
  const auto folder = fs::realPath(".");
  if (!folder) return;
  folder_ = *folder;
  // The deadline is a fixed point in time, so the probe and all later questions share these 20
  // seconds.
  options_.deadlineMs = clock::monotonicMs() + longestMs;
  options_.cancel = cancel;
  if (auto probe = git::probeRepository(folder_, options_)) probe_ = std::move(*probe);
}

std::string Repository::ask(std::initializer_list<std::string> command) const {
  constexpr std::size_t mostBytes = 16384;  // thousands of files may have changed
  if (!probe_) return {};
  const std::vector<std::string> words(command);
  const auto answer =
      git::runChecked(git::readingArguments(*probe_, words), folder_, git::childEnvironment(), options_);
  std::string out;
  // An answer that is too long loses its middle, so its beginning and end both remain.
  if (answer && !text::isBlank(answer->output))
    text::writeMiddleElided(out, text::withReplacedBytes(answer->output), mostBytes, "\n...\n");
  return out;
}

}  // namespace tarv::github
