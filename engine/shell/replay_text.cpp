/*
 * Turns a tape into text for the model, with a labelled block for each line of a stream.
 * forEachRun joins and splits the tape's pieces into runs and hands them to a callback until it
 * answers false. window goes through the whole tape to count it and renders the runs it needs;
 * query stops once it has found enough. Positions count bytes of the rendered text, labels and
 * escapes included.
 */
#include "engine/shell/replay_text.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/shell/replay.h"

namespace tarv::commandReplay {

namespace {

constexpr std::size_t maxRunBytes = 1 << 20;
constexpr std::size_t maxFoundBytes = 65536;
constexpr int maxFoundRuns = 50;

// A line of one stream.
struct Run {
  OutputStream stream{};
  std::string bytes;

  std::string_view label() const { return stream == OutputStream::standardOutput ? "stdout" : "stderr"; }

  std::string text() const { return fmt::format("[{0}]\n{1}\n[/{0}]\n", label(), text::sanitized(bytes)); }

  // Of the text. Long outputs are mostly counted and seldom shown.
  std::size_t size() const {
    constexpr std::string_view around = "[]\n\n[/]\n";
    // Has to equal text().size(), since window counts its positions with it. For "a\n" on stdout
    // that is 8 + 12 + 2, and 3 more because the line break becomes four characters: 25.
    std::size_t size = around.size() + 2 * label().size() + bytes.size();
    if (std::ranges::any_of(bytes, [](char c) { return (c & 0x80) != 0; })) return text().size();
    for (char c : bytes) size += c < ' ' || c == 0x7f ? 3 : 0;  // written as \x0a
    return size;
  }
};

// Until `take` answers false.
template <class Take>
Result<> forEachRun(std::string_view sessionFolder, std::string_view handle, Take take) {
  shell::ReplayReader tape = TRY(shell::ReplayReader::open(sessionFolder, handle));
  Run run;
  auto finish = [&] {
    bool more = take(std::as_const(run));
    run.bytes.clear();
    return more;
  };
  while (auto piece = TRY(tape.next())) {
    // A change of stream ends a run even in the middle of a line.
    if (!run.bytes.empty() && piece->stream != run.stream && !finish()) return {};
    run.stream = piece->stream;
    for (std::string_view rest = piece->bytes; !rest.empty();) {
      // Without a line break find gives npos, and the whole rest is taken.
      std::size_t line = std::min(rest.find('\n'), rest.size() - 1) + 1;
      // Never 0, because finish empties the run as soon as it is full; so the loop gets on.
      std::size_t taken = std::min(line, maxRunBytes - run.bytes.size());
      run.bytes += rest.substr(0, taken);
      rest.remove_prefix(taken);
      if ((run.bytes.back() == '\n' || run.bytes.size() == maxRunBytes) && !finish()) return {};
    }
  }
  if (!run.bytes.empty()) finish();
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
  TRY(forEachRun(sessionFolder, handle, [&](const Run& run) {
    const std::size_t size = run.size();
    if (!full && skip < seen + size) {
      const std::string text = run.text();
      std::size_t from = skip > seen ? skip - seen : 0;
      while (isInsideCharacter(text, from)) ++from;
      if (!start) start = seen + from;
      const std::size_t wanted = from + std::min<std::uint64_t>(size - from, byteCount - found.size());
      std::size_t to = wanted;
      while (to > from && isInsideCharacter(text, to)) --to;
      found.append(text, from, to - from);
      // A character cut off at the end also makes the window full; otherwise the next run would be
      // joined on with bytes missing between.
      full = to < wanted || found.size() == byteCount;
    }
    seen += size;
    // Goes on when full as well, since total_bytes needs the size of every run.
    return true;
  }));
  // Beyond the end of 100 bytes, start_byte is 101 and end_byte 100.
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
  bool stopped = false;
  TRY(forEachRun(sessionFolder, handle, [&](const Run& run) {
    // Searches the output as it was written, so labels and escapes don't match, nor does a text
    // that spans two lines.
    if (!run.bytes.contains(text)) return true;
    found.append(utf8::prefix(run.text(), maxFoundBytes - found.size()));
    stopped = ++runs == maxFoundRuns || found.size() + 3 >= maxFoundBytes;  // a cut may leave some bytes
    return !stopped;
  }));
  if (stopped) found += fmt::format("(stopped after {} matches; there may be more)\n", runs);
  std::string answer = fmt::format("<command_output_query handle=\"{}\">\nquery: ", handle);
  json::writeString(answer, text);
  return answer.append("\n").append(runs == 0 ? "(no matches)\n" : found).append("</command_output_query>");
}

}  // namespace tarv::commandReplay
