#include "engine/shell/command_record.h"

#include "engine/base/json/json.h"
#include "engine/base/secrets/redact.h"

namespace tarv::shell {

using Kind = process::ExitStatus::Kind;

std::string commandRecord(const SessionResult& result) {
  std::string text;
  json::JsonWriter out(text);
  auto ended = [&](Kind kind) {
    return result.end && result.end->kind == kind ? std::optional(result.end->value) : std::nullopt;
  };
  out.beginObject();
  out.member("kind", "command")
      .member("command", redact::redactSecrets(result.command))
      .member("cwd", result.folder);
  out.memberOrNull("exit_code", ended(Kind::exited)).memberOrNull("signal", ended(Kind::signalled));
  out.member("timed_out", result.error == errorName(Error::TimeoutExpired));
  if (result.state == SessionResult::State::lost || ended(Kind::indeterminate))
    out.member("termination_indeterminate", true);
  if (result.incomplete) out.member("output_incomplete", true);
  out.memberOrNull("duration_ms", result.durationMs);
  out.member("stdout_bytes", result.standardOutputBytes).member("stderr_bytes", result.standardErrorBytes);
  out.member("truncated", result.truncated);
  out.memberOrNull("output_file", result.saved ? std::optional(result.saved->handle) : std::nullopt);
  out.key("stdout_file").null().key("stderr_file").null().endObject();
  return text;
}

std::optional<ProcessOutcome> processOutcome(const SessionResult& result) {
  if (result.error == errorName(Error::TimeoutExpired))
    return ProcessOutcome{.kind = ProcessOutcome::Kind::timedOut};
  if (result.state != SessionResult::State::completed || !result.end) return std::nullopt;
  if (result.end->kind == Kind::signalled)
    return ProcessOutcome{.kind = ProcessOutcome::Kind::signal, .value = result.end->value};
  if (result.end->kind == Kind::exited && result.end->value != 0)
    return ProcessOutcome{.kind = ProcessOutcome::Kind::exitCode, .value = result.end->value};
  return std::nullopt;
}

}  // namespace tarv::shell
