/*
 * Sends the revocations still waiting in one queue and tells the user about sign-outs that were
 * dropped before they could be revoked. The overload for a provider only picks the queue; the
 * other does the work, in a fixed order: send, check for cancellation, print the notice, then note
 * that it was given.
 */
#include "engine/commands/earlier_sign_outs.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "native/terminal.h"

namespace tarv::login {
namespace {

struct Words {
  revocation::Queue queue;
  std::string_view label;
  std::string_view announcement;
};

const Words& wordsOf(revocation::Queue queue) {
  // The result of the search is dereferenced as it is, so a new queue needs a row here before it
  // is used. Being static, the table outlives the reference that is returned.
  static constexpr Words words[] = {
      {revocation::Queue::codex, "Codex",
       "revoking earlier Codex sign-outs at OpenAI (up to 15 s each)...\n"},
      {revocation::Queue::grok, "Grok", "revoking earlier Grok sign-outs at xAI (up to 15 s each)...\n"},
      {revocation::Queue::google, "Google", "revoking earlier Google sign-outs (up to 15 s each)...\n"},
      {revocation::Queue::tarvLogin, "Quorvel",
       "revoking earlier tarv sign-outs at Quorvel (up to 45 s each)...\n"},
      {revocation::Queue::mcp, "MCP",
       "revoking earlier MCP sign-outs at their servers (up to 15 s each)...\n"},
  };
  return *std::ranges::find(words, queue, &Words::queue);
}

}  // namespace

Result<> revokeEarlierSignOuts(const CommandCall& call, ProviderKind provider, const CancelToken& cancel) {
  using enum revocation::Queue;
  // Indexed by the numeric value of provider, so the order here must follow that of the
  // enumerators. The custom kind has no queue in this list and must return before the lookup.
  constexpr revocation::Queue queues[] = {tarvLogin, codex, grok, google};
  if (provider == ProviderKind::custom) return {};
  return revokeEarlierSignOuts(call.err, queues[static_cast<std::size_t>(provider)], cancel);
}

Result<> revokeEarlierSignOuts(output::Sink& err, revocation::Queue queue, const CancelToken& cancel) {
  const Words& words = wordsOf(queue);
  const auto announce = [&] {
    // Progress for a person at a terminal only, so a redirected error output stays free of it. A
    // failed write is ignored, as it should not stop the revocations.
    if (native::isTerminal(native::StandardStream::errorOutput)) (void)err.write(words.announcement);
  };
  const auto [dropped] = revocation::sendEarlier(words.queue, announce, cancel);
  // A cancelled call ends here, before dropped sign-outs are reported or noted as told.
  TRY(checkCancelled(cancel));
  if (dropped == 0) return {};
  TRY(err.write(fmt::format("tarv: {} earlier {} {}\n", dropped, words.label,
                            dropped == 1 ? "sign-out was dropped before tarv could revoke it; it may stay "
                                           "active until it expires."
                                         : "sign-outs were dropped before tarv could revoke them; they may "
                                           "stay active until they expire.")));
  // Noted only after the message was written, since a failed write has already returned. If the
  // note itself fails, the command still succeeds and just leaves a trace.
  if (const auto noted = keptSignOuts::noteTold(words.queue, dropped); !noted)
    log::trace("auth", "notice of dropped sign-outs not noted err={}", errorName(noted.error()));
  return {};
}

}  // namespace tarv::login
