/*
 * Runs a command of the user's that prints an access token as JSON, and turns the result into a
 * HelperToken or a failure with a short text for people. Output counts only when the command
 * succeeded, and it is parsed strictly: one bad field refuses the whole answer. Failures come from
 * three places, namely the start or the limits of the run, its exit status, and the parsing.
 */
#include "engine/auth/sign_in_helper.h"

#include <fmt/format.h>

#include "engine/base/json/json_document.h"
#include "engine/base/secrets/redact.h"
#include "engine/base/system/process.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/config/connections/provider_definition.h"

namespace tarv::auth {
namespace {

constexpr std::int64_t helperLimitMs = 30000;

// `first` decides about blanks: header values allow them with ' ', tokens do not with '!'. Line
// ends and other control characters are refused in both, so a value can't break out of its header
// line.
bool isPrintable(std::string_view text, char first) {
  return std::ranges::all_of(text, [first](char c) { return c >= first && c <= '~'; });
}

// No field means no headers. Otherwise up to 16 are taken, and names are compared without regard
// to case: "X-Team" after "x-team" is a repeat and refuses them all.
Result<std::vector<net::Header>> readHeaders(json::Field field) {
  const auto broken = fail(Error::BadHeaders);
  std::vector<net::Header> headers;
  if (!field.exists()) return headers;
  if (!field.is(json::Kind::object) || field.size() > 16) return broken;
  for (const auto [name, member] : field.members()) {
    const bool named = text::isName(name, 64, "-") && !connections::isReservedHeaderName(name);
    const bool repeated = std::ranges::any_of(
        headers, [name](const net::Header& header) { return text::equalsIgnoreCase(header.name, name); });
    const auto value = member.text();
    if (!named || repeated || !value || value->size() > 4096 || !isPrintable(*value, ' ')) return broken;
    headers.emplace_back(name, *value);
  }
  return headers;
}

// For runs that gave no result at all; the first word is the kind, the second the text.
HelperFailure failureOf(Error error) {
  switch (error) {
    case Error::Cancelled:
      return {"cancelled", "the helper was cancelled"};
    case Error::Timeout:
      return {"timed_out", fmt::format("the helper did not finish within {} ms", helperLimitMs)};
    case Error::StreamTooLong:
      return {"output_too_large", "the helper printed more output than tarv reads"};
    default:
      return {"spawn_failed", fmt::format("the helper could not be run: {}", errorName(error))};
  }
}

// Only the first line of the error output is quoted, as in "the helper exited with status 1: no
// login". Secrets are redacted before the text is sanitized and put into the message.
HelperFailure failureOf(const process::ProcessResult& run) {
  using Kind = process::ExitStatus::Kind;
  if (run.end.kind == Kind::signalled)
    return {"exited", fmt::format("the helper was stopped by signal {}", run.end.value)};
  if (run.end.kind != Kind::exited) return {"exited", "the helper ended abnormally"};
  std::string text = fmt::format("the helper exited with status {}", run.end.value);
  const std::string_view said = run.errorOutput;
  const std::string_view line = text::trim(said.substr(0, said.find('\n')), " \t\r");
  if (!line.empty()) text += ": " + text::sanitized(redact::redactSecrets(line));
  return {"exited", std::move(text)};
}

}  // namespace

Result<HelperToken> readHelperToken(std::string_view output) {
  json::Document document;
  const auto root = document.parse(output);
  if (!root) return fail(Error::NotJson);
  if (!root->is(json::Kind::object)) return fail(Error::NotAnObject);

  const auto token = (*root)["token"].text();
  if (!token) return fail(Error::MissingToken);
  if (token->empty() || token->size() > 16384 || !isPrintable(*token, '!')) return fail(Error::BadToken);
  HelperToken read{.secret = SecretString(*token)};
  if (const json::Field expiry = (*root)["expires_at"]; expiry.exists()) {
    const auto seconds = expiry.count();
    // The limit is 2^40, or 1099511627776, so a time given in milliseconds such as 1700000000000
    // is refused, and what passes fits the signed type below.
    if (!seconds || *seconds == 0 || *seconds >= std::uint64_t{1} << 40) return fail(Error::BadExpiry);
    read.expiresAt = static_cast<std::int64_t>(*seconds);
  }
  read.headers = TRY(readHeaders((*root)["headers"]));
  return read;
}

std::expected<HelperToken, HelperFailure> runSignInHelper(const std::vector<std::string>& command,
                                                          const std::string& folder,
                                                          const CancelToken& cancel) {
  process::RunOptions options;
  options.arguments = command;
  options.folder = folder;
  options.outputLimit = 16384;
  options.errorLimit = 4096;
  options.timeoutMs = helperLimitMs;
  options.cancel = cancel;
  options.secret = true;
  auto run = process::run(options);

  HelperFailure failure;
  if (!run) {
    failure = failureOf(run.error());
  } else {
    // After a failed exit the output is not parsed, even if a token was printed.
    auto token = run->succeeded() ? readHelperToken(run->output) : fail(Error::HelperFailed);
    if (token) {
      // The token has its own copy in a SecretString by now, so the raw output can be wiped.
      SecretString::wipe(run->output);
      return std::move(*token);
    }
    failure = run->succeeded() ? HelperFailure{"unreadable_output",
                                               fmt::format("the helper did not print a valid token: {}",
                                                           errorName(token.error()))}
                               : failureOf(*run);
    // Wiped only after the failure is built, since failureOf reads the error output.
    SecretString::wipe(run->output);
    SecretString::wipe(run->errorOutput);
  }
  // Cuts the text to 300 bytes at a character boundary, so that no UTF-8 character is split.
  failure.text.resize(utf8::prefixLenAtBoundary(failure.text, 300));
  return std::unexpected(std::move(failure));
}

}  // namespace tarv::auth
