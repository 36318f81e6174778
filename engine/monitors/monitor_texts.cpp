#include "engine/monitors/monitor_texts.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::monitors {
namespace {

constexpr std::size_t mostLines = 20, mostBytes = 2048;

std::string_view withoutEnd(std::string_view text, std::string_view dropped) {
  const std::size_t last = text.find_last_not_of(dropped);
  return last == text.npos ? std::string_view() : text.substr(0, last + 1);
}

// The leading lines, and how many more there are.
std::string excerpt(std::string_view output) {
  std::string kept;
  std::size_t lines = 0;
  while (!output.empty() && lines < mostLines) {
    std::string_view rest = output;
    const std::string_view line = withoutEnd(text::next(rest, '\n'), "\r");
    if (lines > 0 && kept.size() + 1 + line.size() > mostBytes) break;
    kept += (lines++ > 0 ? "\n" : "") + text::truncateWithEllipsis(line, mostBytes);
    output = rest;
  }
  if (output.empty()) return kept;
  const auto more = std::ranges::count(output, '\n') + 1;
  return kept + fmt::format("\n+{} more line{}", more, more == 1 ? "" : "s");
}

}  // namespace

std::string eventText(const Event& event) {
  std::string json;
  json::JsonWriter out(json);
  out.beginObject().member("monitor", event.id).member("label", event.label);
  const auto add = [&](std::string_view name, std::string_view text) {
    if (!text.empty()) out.member(name, text);
  };
  add("reminder", event.reminder);
  add("output", redact::redactSecrets(event.output));
  add("status", event.status);
  add("file", event.file);
  add("ended", event.ended);
  out.endObject();
  const std::string_view firstLine =
      event.output.empty() ? conversation::monitorMessage : conversation::monitorOutput;
  return std::string(firstLine) + conversation::escapeTagOpeners(json) + "\n";
}

std::string endText(const std::optional<process::ExitStatus>& end) {
  using Kind = process::ExitStatus::Kind;
  if (end && end->kind == Kind::exited) return fmt::format("it exited with code {}", end->value);
  if (end && end->kind == Kind::signalled) return fmt::format("it was killed by signal {}", end->value);
  return "it is no longer running";
}

std::string notStartedText(std::string_view output, std::string_view reason) {
  output = withoutEnd(output, "\r\n");
  if (output.empty())
    return fmt::format(
        "monitor not started: the command ended within 2 seconds and printed nothing; {}. Fix the command, "
        "or "
        "run it with the shell tool to see why.",
        reason);
  return fmt::format("monitor not started: the command ended within 2 seconds; {}. Its output:\n{}", reason,
                     excerpt(output));
}

}  // namespace tarv::monitors
