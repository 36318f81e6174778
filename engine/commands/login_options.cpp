/*
 * Turns the words after the login and logout commands into their option structs. readWords does
 * the shared scan, and parseLogin and parseLogout each give its single flag their own meaning and
 * check which providers may go with it.
 */
#include "engine/commands/login_options.h"

#include "engine/base/text/text.h"

namespace tarv::login {
namespace {

struct Words {
  std::optional<ProviderKind> provider;
  bool flag = false;
};

// One provider's name at most, and the one flag that the command takes.
Result<Words> readWords(const CommandCall& call, Error invalid) {
  // Positional words and the flag may come in either order. A second provider is refused even if
  // it repeats the first, so "codex codex" fails just as "codex grok" does.
  Words words;
  args::ArgCursor cursor(call.command.flags, call.args);
  while (true) {
    const auto arg = cursor.next();
    if (!arg) return fail(invalid);
    if (!*arg) return words;
    if (!(*arg)->positional()) {
      // Which flag it was is not looked at: the cursor is given the command's own flags, and the
      // caller knows what its flag means.
      words.flag = true;
      continue;
    }
    const auto provider = providerFromWord((*arg)->text);
    if (!provider || words.provider) return fail(invalid);
    words.provider = provider;
  }
}

}  // namespace

std::optional<ProviderKind> providerFromWord(std::string_view word) {
  constexpr std::pair<std::string_view, ProviderKind> known[] = {
      {"quorvel", ProviderKind::gateway},    {"gateway", ProviderKind::gateway},
      {"ai-gateway", ProviderKind::gateway}, {"codex", ProviderKind::codex},
      {"grok", ProviderKind::grok},          {"google", ProviderKind::google},
  };
  for (const auto& [name, kind] : known) {
    if (text::equalsIgnoreCase(word, name)) return kind;
  }
  return {};
}

std::string_view wordOf(ProviderKind kind) {
  return kind == ProviderKind::gateway ? "quorvel" : base::providerName({kind, {}, {}});
}

Result<LoginOptions> parseLogin(const CommandCall& call) {
  const Words words = TRY(readWords(call, Error::InvalidLoginProviderArgs));
  // The default serves only this check. The result keeps the empty optional, so that the login
  // command can still tell that no provider was named and ask.
  const ProviderKind provider = words.provider.value_or(ProviderKind::gateway);
  if (words.flag && provider != ProviderKind::gateway && provider != ProviderKind::google)
    return fail(Error::ApiKeyNeedsQuorvelOrGoogle);
  return LoginOptions{words.provider, words.flag};
}

Result<LogoutOptions> parseLogout(const CommandCall& call) {
  const Words words = TRY(readWords(call, Error::InvalidLogoutArgs));
  const ProviderKind provider = words.provider.value_or(ProviderKind::gateway);
  // The default is the gateway, so the flag without a provider fails here as well.
  if (words.flag && provider != ProviderKind::google) return fail(Error::DisconnectNeedsGoogle);
  return LogoutOptions{provider, words.flag};
}

}  // namespace tarv::login
