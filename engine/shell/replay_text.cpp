#include "engine/shell/replay_text.h"

#include <fmt/format.h>

#include "engine/base/display_text.h"
#include "engine/base/json.h"
#include "engine/base/text.h"
#include "engine/base/utf8.h"
#include "engine/shell/replay.h"

namespace tarv::commandReplay {

namespace {

constexpr std::size_t maxRunBytes = 1 << 20;
constexpr std::size_t maxFoundBytes = 65536;
constexpr int maxFoundRuns = 50;

// Hands each run's text to `take` until that answers false.
template <class Take>
Result<> forEachRun(std::string_view sessionFolder, std::string_view handle, Take take) {
  shell::ReplayReader tape = TRY(shell::ReplayReader::open(sessionFolder, handle));
  std::string bytes;
  std::string text;
  OutputStream stream{};
  auto finish = [&] {
    std::string_view label = stream == OutputStream::standardOutput ? "stdout" : "stderr";
    text.assign("[").append(label).append("]\n");
    terminal::writeSanitized(text, bytes);
    text.append("\n[/").append(label).append("]\n");
    bytes.clear();
    return take(std::string_view(text));
  };
  while (auto piece = TRY(tape.next())) {
    if (!bytes.empty() && piece->stream != stream && !finish()) return {};
    stream = piece->stream;
    for (std::string_view rest = piece->bytes; !rest.empty();) {
      std::size_t line = std::min(rest.find('\n'), rest.size() - 1) + 1;
      std::size_t taken = std::min(line, maxRunBytes - bytes.size());
      bytes += rest.substr(0, taken);
      rest.remove_prefix(taken);
      if ((bytes.back() == '\n' || bytes.size() == maxRunBytes) && !finish()) return {};
    }
  }
  if (!bytes.empty()) finish();
  return {};
}

bool isInsideCharacter(std::string_view text, std::size_t position) {
  return position < text.size() && (text[position] & 0xC0) == 0x80;
}

}  // namespace

bool isHandle(std::string_view handle) {
  return handle.starts_with("tarv-command-replay-") && handle.ends_with(".bin");
}

Result<std::string> window(std::string_view sessionFolder, std::string_view handle, std::uint64_t startByte,
                           std::uint64_t byteCount) {
  const std::uint64_t skip = startByte > 0 ? startByte - 1 : 0;
  std::string found;
  std::uint64_t seen = 0;
  std::optional<std::uint64_t> start;
  bool full = byteCount == 0;
  TRY(forEachRun(sessionFolder, handle, [&](std::string_view run) {
    if (!full && skip < seen + run.size()) {
      std::size_t from = skip > seen ? skip - seen : 0;
      while (isInsideCharacter(run, from)) ++from;
      if (!start) start = seen + from;
      std::size_t to = from + std::min<std::uint64_t>(run.size() - from, byteCount - found.size());
      const std::size_t wanted = to;
      while (to > from && isInsideCharacter(run, to)) --to;
      found += run.substr(from, to - from);
      full = to < wanted || found.size() == byteCount;
    }
    seen += run.size();
    return true;
  }));
  const std::uint64_t first = start.value_or(std::min(skip, seen));
  return fmt::format(
      "<command_output handle=\"{}\" start_byte=\"{}\" end_byte=\"{}\" "
      "total_bytes=\"{}\">\n{}</command_output>",
      handle, first + 1, first + found.size(), seen, found);
}

Result<std::string> query(std::string_view sessionFolder, std::string_view handle, std::string_view text) {
  text = text::trim(text);
  if (text.empty()) return fail(Error::InvalidQuery);
  std::string found;
  int runs = 0;
  TRY(forEachRun(sessionFolder, handle, [&](std::string_view run) {
    if (!run.contains(text)) return true;
    found += run.substr(0, utf8::prefixLenAtBoundary(run, maxFoundBytes - found.size()));
    return ++runs < maxFoundRuns && found.size() < maxFoundBytes;
  }));
  std::string answer = fmt::format("<command_output_query handle=\"{}\">\nquery: ", handle);
  json::writeString(answer, text);
  return answer.append("\n").append(runs == 0 ? "(no matches)\n" : found).append("</command_output_query>");
}

}  // namespace tarv::commandReplay
