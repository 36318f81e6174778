#include "engine/commands/earlier_sign_outs.h"

#include <fmt/format.h>

#include "engine/auth/oauth/revocation.h"
#include "engine/base/system/trace.h"
#include "native/terminal.h"

namespace tarv::login {
namespace {

struct Words {
  revocation::Queue queue;
  std::string_view label;
  std::string_view announcement;
};

const Words& wordsOf(ProviderKind provider) {
  static constexpr Words words[] = {
      {revocation::Queue::tarvLogin, "Quorvel",
       "revoking earlier tarv sign-outs at Quorvel (up to 45 s each)...\n"},
      {revocation::Queue::codex, "Codex",
       "revoking earlier Codex sign-outs at OpenAI (up to 15 s each)...\n"},
      {revocation::Queue::grok, "Grok", "revoking earlier Grok sign-outs at xAI (up to 15 s each)...\n"},
      {revocation::Queue::google, "Google", "revoking earlier Google sign-outs (up to 15 s each)...\n"},
  };
  return words[static_cast<std::size_t>(provider)];
}

}  // namespace

Result<> revokeEarlierSignOuts(const CommandCall& call, ProviderKind provider, const CancelToken& cancel) {
  if (provider == ProviderKind::custom) return {};
  const Words& words = wordsOf(provider);
  const auto announce = [&] {
    if (native::isTerminal(native::StandardStream::errorOutput)) (void)call.err.write(words.announcement);
  };
  const auto [dropped] = revocation::sendEarlier(words.queue, announce, cancel);
  TRY(checkCancelled(cancel));
  if (dropped == 0) return {};
  TRY(call.err.write(fmt::format("tarv: {} earlier {} {}\n", dropped, words.label,
                                 dropped == 1
                                     ? "sign-out was dropped before tarv could revoke it; it may stay "
                                       "active until it expires."
                                     : "sign-outs were dropped before tarv could revoke them; they may "
                                       "stay active until they expire.")));
  if (const auto noted = keptSignOuts::noteTold(words.queue, dropped); !noted)
    log::trace("auth", "notice of dropped sign-outs not noted err={}", errorName(noted.error()));
  return {};
}

}  // namespace tarv::login
