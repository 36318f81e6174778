/*
 * Renders a SessionResult as a single JSON object that is kept within a byte limit. resultText
 * first tries the output unshortened, then bisects for the longest shortened one that still fits.
 * It measures each try as finished JSON, so escapes and the other members count towards the limit.
 * isError judges the same result from its state and exit status, and addMember extends an answer
 * that is already closed.
 */
#include "engine/shell/session_result.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/shell/retry_guidance.h"

namespace tarv::shell {

namespace {

using Kind = process::ExitStatus::Kind;
using State = SessionResult::State;

constexpr std::string_view omitted = "\n... bytes omitted ...\n";
constexpr std::string_view omittedButSaved =
    "\n... bytes omitted; use full_output_handle for exact output ...\n";

std::string quietNotice(std::uint64_t quietMs) {
  // The division rounds down: 59'999 ms reads as "59 s" and 119'999 ms as "1 min".
  bool minutes = quietMs >= 60'000;
  return fmt::format(
      "No output for {} {}. Check whether this command is still working or has hung; a server or watcher can "
      "stay quiet while it works.",
      quietMs / (minutes ? 60'000 : 1000), minutes ? "min" : "s");
}

std::string json(const SessionResult& result, std::string_view output, bool truncated, bool escaped) {
  // Indexed by the numeric value of State, so the order must follow that enum.
  constexpr std::string_view states[] = {"running", "completed", "stopped", "lost", "not_started"};
  std::string text;
  json::JsonWriter out(text);
  out.beginObject();
  if (result.addressable) out.member("session_id", result.id);
  out.member("state", states[static_cast<int>(result.state)]);
  if (result.addressable) out.member("backend", "captured").member("persistence", "process");
  if (truncated) out.member("output_truncated", true);
  if (result.incomplete) out.member("output_incomplete", true);
  if (escaped) out.member("output_terminal_safe", true);
  if (result.saved) out.member("full_output_handle", result.saved->handle);
  if (result.end && result.end->kind == Kind::exited) out.member("exit_code", result.end->value);
  if (result.end && result.end->kind == Kind::signalled) out.member("signal", result.end->value);
  if (result.state == State::lost || (result.end && result.end->kind == Kind::indeterminate))
    out.member("termination_indeterminate", true);
  out.member("duration_ms", result.durationMs);
  if (result.running()) out.member("running_ms", result.runningMs).member("quiet_ms", result.quietMs);
  if (result.running() && result.quiet) out.member("quiet_notice", quietNotice(result.quietMs));
  if (!result.error.empty()) out.member("error", result.error);
  if (auto guidance = retryGuidance(result); !guidance.empty()) out.member("retry_guidance", guidance);
  // The object is closed here, so the text ends in '}', which addMember relies on.
  out.member("output_delta", output).endObject();
  return text;
}

// The answer with this output, or nothing when it has no room. Bytes that are no text are written as escapes.
std::optional<ResultText> fitting(const SessionResult& result, std::string_view output, bool truncated,
                                  std::size_t limit) {
  ResultText text{.cut = truncated};
  if (utf8::isValid(output)) {
    text.json = json(result, output, truncated, false);
  } else {
    // One byte more than the limit is enough to see that the text is too long, so a huge output is
    // not converted as a whole.
    std::string safe = text::toValidUtf8(output.substr(0, limit + 1));
    if (output.size() > limit || safe.size() > limit) return std::nullopt;
    text.json = json(result, safe, truncated, true);
    text.escaped = true;
  }
  if (text.json.size() > limit) return std::nullopt;
  return text;
}

}  // namespace

bool SessionResult::isError() const {
  // The comparison relies on the order of State: it covers lost and notStarted.
  if (incomplete || state == State::stopped || state >= State::lost) return true;
  // While the command runs, or when nothing is known about how it ended, there is no error to
  // report yet.
  if (state == State::running || !end) return false;
  return end->kind == Kind::signalled || end->kind == Kind::indeterminate ||
         (end->kind == Kind::exited && end->value != 0);
}

ResultText resultText(const SessionResult& result, std::size_t limit) {
  if (auto text = fitting(result, result.output, result.truncated, limit)) return std::move(*text);
  // Stands when not even the shortest excerpt fits.
  ResultText best{.json = json(result, "", true, false), .cut = true};
  std::size_t low = 0;
  // The upper bound is exclusive. With 100'000 bytes of output and a limit of 16384, the sizes 0
  // to 16384 are candidates and the first try is 8192.
  std::size_t high = std::min(result.output.size(), limit) + 1;
  while (low < high) {
    std::size_t middle = low + (high - low) / 2;
    std::string shorter;
    // The marker may point to full_output_handle just when the answer has that member.
    text::writeMiddleElided(shorter, result.output, middle, result.saved ? omittedButSaved : omitted, true);
    if (auto text = fitting(result, shorter, true, limit)) {
      best = std::move(*text);
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return best;
}

void addMember(std::string& json, std::string_view name, std::string_view text) {
  if (!json.ends_with('}')) return;
  // The closing brace becomes the comma, so the object must already have a member: {"a":1} turns
  // into {"a":1,"b":"x"}.
  json.back() = ',';
  json::writeString(json, name);
  json += ':';
  json::writeString(json, text);
  json += '}';
}

}  // namespace tarv::shell
