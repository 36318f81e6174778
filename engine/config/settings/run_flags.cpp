/*
 * Turns one argument at a time into a field of AgentRunFlags. Arguments must come in the order of
 * the command line, since each flag overwrites its field. The answer false means that the argument
 * is none of these flags, and an error leaves the fields as they were. For some of the errors
 * runFlagAdvice then gives the accepted form.
 */
#include "engine/config/settings/run_flags.h"

#include "engine/base/text/text.h"
#include "engine/config/connections/provider_order.h"
#include "engine/config/values/value_words.h"

namespace tarv {
namespace {

// Stores the value, or fails when the text could not be read.
template <class T, class Parsed>
Result<bool> store(std::optional<T>& field, Parsed&& parsed, Error refusal) {
  // The caller's error replaces the parser's own reason, and the check comes before the write, so
  // an earlier value survives a refused one.
  if (!parsed) return fail(refusal);
  field = std::move(*parsed);
  return true;
}

// Returns true in every case, so that a flag can return it as "taken" and chain two of them with
// &&.
template <class T>
bool set(std::optional<T>& field, T value) {
  field = value;
  return true;
}

}  // namespace

Result<bool> applyAgentRunFlag(AgentRunFlags& flags, const args::Arg& arg) {
  if (arg.is("--permission-mode")) {
    return store(flags.permissionMode, values::parseMode(arg.text), Error::InvalidPermissionModeValue);
  }
  if (arg.is("--ask")) return set(flags.permissionMode, PermissionMode::ask);
  if (arg.is("--auto")) return set(flags.permissionMode, PermissionMode::automatic);
  if (arg.is("--full-access") || arg.is("--yolo"))
    return set(flags.permissionMode, PermissionMode::fullAccess);
  if (arg.is("--provider")) {
    return store(flags.provider, base::parseProviderName(arg.text), Error::InvalidProviderValue);
  }
  if (arg.is("--model")) {
    const std::string_view model = text::trim(arg.text);
    // Checked after trimming, so a model of blanks counts as missing.
    if (model.empty()) return fail(Error::MissingModelValue);
    return set(flags.model, std::string(model));
  }
  if (arg.is("--effort")) {
    return store(flags.effort, base::parseAutoOrName(arg.text), Error::InvalidEffortValue);
  }
  if (arg.is("--provider-order")) {
    return store(flags.providerOrder, connections::parseOrder(arg.text), Error::InvalidProviderOrderValue);
  }
  if (arg.is("--profile")) {
    if (arg.text.empty()) return fail(Error::MissingProfileValue);
    // Empty text has its own error above and must be caught before this check, or it would be told
    // as a bad name.
    if (!values::isProfileName(arg.text)) return fail(Error::InvalidProfileName);
    return set(flags.profile, std::string(arg.text));
  }
  if (arg.is("--provider-strict")) return set(flags.providerStrict, true);
  if (arg.is("--no-provider-strict")) return set(flags.providerStrict, false);
  // Asking for one speed takes the other back.
  if (arg.is("--fast")) return set(flags.ultrafastMode, false) && set(flags.fastMode, true);
  // Leaves ultrafastMode alone: after --ultrafast --no-fast the ultrafast choice still stands.
  if (arg.is("--no-fast")) return set(flags.fastMode, false);
  // The other speed becomes false and not unset, so --fast --ultrafast ends with fastMode false
  // and ultrafastMode true.
  if (arg.is("--ultrafast")) return set(flags.fastMode, false) && set(flags.ultrafastMode, true);
  if (arg.is("--no-ultrafast")) return set(flags.ultrafastMode, false);
  return false;
}

std::string_view runFlagAdvice(Error error) {
  switch (error) {
    case Error::InvalidPermissionModeValue:
      return "--permission-mode accepts ask, auto, or full-access";
    case Error::InvalidProviderValue:
      return "--provider accepts gateway, google, codex, grok, or a configured provider name";
    case Error::InvalidProviderOrderValue:
      return "--provider-order accepts comma-separated provider slugs (letters, digits, '-'), at most 8, "
             "with no repeats";
    case Error::MissingProfileValue:
      return "--profile requires a profile name";
    case Error::InvalidProfileName:
      return "--profile names use lowercase letters, digits, '-', or '_'";
    // MissingModelValue and InvalidEffortValue end here too, so a caller must be ready for empty
    // text.
    default:
      return {};
  }
}

}  // namespace tarv
