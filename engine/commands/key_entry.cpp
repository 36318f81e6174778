/*
 * Reads an API key from the terminal, tries it and stores it, then points new chats at its
 * provider. KeyEntry::run fixes the order: the key is checked for its form, used to list the
 * models, and written only after the provider had its chance to reject it. The list from that
 * trial is used again to choose a model. Refusals are printed and answered as false; cancellation,
 * a lost terminal and failed output come back as errors.
 */
#include "engine/commands/key_entry.h"

#include <fmt/format.h>

#include "engine/auth/store/stored_key.h"
#include "engine/base/system/system_error.h"
#include "engine/base/text/text.h"
#include "engine/commands/provider_switch.h"
#include "engine/config/connections/provider_names.h"
#include "engine/providers/catalog.h"
#include "engine/providers/gemini_backend.h"
#include "engine/providers/open_backend.h"
#include "native/terminal.h"

namespace tarv::login {
namespace {

// Keeps references to the call and the cancel token, so it must not outlive them; enterApiKey
// builds one and runs it in the same expression. A provider other than Google is treated as the
// gateway throughout.
class KeyEntry {
 public:
  KeyEntry(const CommandCall& call, ProviderKind provider, const CancelToken& cancel)
      : call_(call), google_(provider == ProviderKind::google), cancel_(cancel) {
    target_.kind = provider;
  }

  Result<bool> run() {
    if (!native::isTerminal(native::StandardStream::input))
      return refuse("an interactive terminal is required to paste an API key");
    const SecretString key = TRY(readKey());
    // Empty means that the person entered nothing or blanks, or that reading failed in a way
    // readKey has no error for.
    if (key.empty()) return refuse("API key was not saved");
    // Blanks around the key were trimmed by readKey, so " abc " passes as "abc", while "a bc" is
    // refused.
    if (!text::isOneLine(key.view()) || key.view().contains(' '))
      return refuse(
          "that is no API key: it holds a blank or a character that can't be sent. Nothing was stored.");
    const Credential credential{.kind = google_ ? CredentialKind::geminiApiKey : CredentialKind::storedKey,
                                .secret = key};
    const auto models = listModels(credential);
    // A cancelled listing looks like a failed one, and a failed one doesn't stop the key from
    // being stored. So cancellation must be checked before going on.
    TRY(checkCancelled(cancel_));
    // A 403 says that something around the key is not allowed yet.
    if (!models && models.error().status == 401) {
      // A 401 alone proves the key wrong. After other failures, such as no network, the key is
      // still saved and use tells that it could not be tried.
      return refuse(fmt::format("{} did not accept that API key. Nothing was stored.",
                                connections::accountLabel(target_.kind)));
    }
    if (!storedKey::write(google_ ? storedKey::Key::gemini : storedKey::Key::gateway, key))
      return refuse("API key was not saved");
    TRY(output::writeLine(call_.out,
                          fmt::format("Saved {}API key to profile file.", google_ ? "Gemini " : "")));
    return use(credential.kind, models);
  }

 private:
  using Models = std::expected<std::vector<ModelEntry>, ModelListFailure>;

  Result<bool> refuse(std::string_view message) {
    TRY(call_.err.write(fmt::format("tarv login{}: {}\n", google_ ? " google" : "", message)));
    return false;
  }

  Result<SecretString> readKey() {
    TRY(call_.err.write(fmt::format("Paste {} API key (input hidden): ", google_ ? "Gemini" : "AI Gateway")));
    auto line = native::readLine(true, cancel_);
    // Tells the ways to get no line apart: a terminal that is gone, a cancelled read, and an end
    // of input, which is a success without a value. The prompt left the cursor on its line, hence
    // the line break on cancellation.
    if (!line && line.error() == native::SystemError(EIO)) return fail(Error::TerminalHungUp);
    if (!line && line.error() == native::SystemError(ECANCELED)) {
      TRY(call_.err.write("\n"));
      return fail(Error::Cancelled);
    }
    if (line && !*line) return fail(Error::TerminalInputClosed);
    TRY(call_.err.write("\n"));  // the typed one was not shown
    if (!line) return SecretString();
    // The key must be taken over before the plain buffer is wiped, since the trimmed view points
    // into that buffer.
    SecretString key(text::trim(**line));
    SecretString::wipe(**line);
    return key;
  }

  Models listModels(const Credential& credential) {
    if (google_) return gemini::requestModels(credential, {.cancel = cancel_});
    const auto backend = providers::openBackend(target_);
    if (!backend) return std::unexpected(ModelListFailure{});
    return (*backend)->listModels({.credential = credential, .control = {.cancel = cancel_}});
  }

  // A key is of use only for the provider that it belongs to, so new chats go there.
  Result<bool> use(CredentialKind kind, const Models& models) {
    // The key is stored already, so this is still no refusal: the kind of credential is
    // remembered, but the provider isn't switched. An empty list counts as a malformed response.
    if (!models || models->empty()) {
      const auto reason = models ? CatalogFailureReason::malformedResponse : models.error().reason;
      TRY(call_.err.write(
          fmt::format("The key could not be tried: {}. Once that works, run tarv provider {}.\n",
                      providers::listingErrorText(reason, !google_), base::providerName(target_))));
      return commands::rememberCredential(call_, kind);
    }
    const auto settings = commands::loadForSwitch();
    // Without settings the switch is left out, yet the answer is true because the key was saved.
    if (!settings) return true;
    const SwitchRequest request{.target = target_, .signedInWith = kind, .cancel = cancel_};
    const SwitchOutcome outcome = TRY(commands::saveChoice(call_, request, *settings, *models));
    if (!outcome.notice.empty()) TRY(output::writeLine(call_.out, outcome.notice));
    return true;
  }

  const CommandCall& call_;
  const bool google_;
  const CancelToken& cancel_;
  ProviderRef target_;
};

}  // namespace

Result<bool> enterApiKey(const CommandCall& call, ProviderKind provider, const CancelToken& cancel) {
  return KeyEntry(call, provider, cancel).run();
}

}  // namespace tarv::login
