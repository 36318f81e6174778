/*
 * Picks a team by itself when there is no real choice or nobody to ask, and otherwise repeats a
 * numbered question until it gets a usable answer or the input ends. The returned pointer leads
 * into the caller's `teams`, which must stay alive and unchanged while it is used.
 */
#include "engine/commands/team_prompt.h"

#include <fmt/format.h>

#include "engine/base/system/system_error.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "native/terminal.h"

namespace tarv {
namespace {

std::string_view labelOf(const GatewayTeam& team) {
  return !team.limited ? "" : team.singleSignOn ? " (needs SSO sign-in)" : " (needs sign-in)";
}

}  // namespace

Result<const GatewayTeam*> promptForTeam(const CommandCall& call, const std::vector<GatewayTeam>& teams,
                                         const CancelToken& cancel, const GatewayTeam* present) {
  // A sole team is returned even if it is limited, so callers have to check for that.
  if (teams.size() < 2) return teams.empty() ? nullptr : &teams.front();
  const auto open = std::ranges::find(teams, false, &GatewayTeam::limited);
  // `present` must point into `teams`, since its index is found by subtraction. Without it the
  // default is the first team that isn't limited, or the first of all if every one is: with only
  // the second open, the prompt says `Team [2]`.
  const std::size_t usual = present               ? static_cast<std::size_t>(present - teams.data())
                            : open == teams.end() ? 0
                                                  : static_cast<std::size_t>(open - teams.begin());
  if (!native::isTerminal(native::StandardStream::input)) return &teams[usual];
  std::string text =
      "\nSelect a Quorvel team for AI Gateway:\nModel requests will use the selected team; Gateway access "
      "may "
      "still require billing or API setup.\n\n";
  for (std::size_t i = 0; i < teams.size(); ++i) {
    text += fmt::format("  {}. {} ({}){}{}\n", i + 1, text::sanitized(teams[i].name), teams[i].slug,
                        labelOf(teams[i]), i == usual ? " (default)" : "");
  }
  TRY(call.out.write(text));
  while (true) {
    TRY(call.out.write(fmt::format("Team [{}]: ", usual + 1)));
    const auto line = native::readLine(false, cancel);
    // Cancelling is kept apart from other read errors and the end of input, which count as no
    // selection.
    if (!line && line.error() == native::SystemError(ECANCELED)) return fail(Error::Cancelled);
    if (!line || !*line) return fail(Error::InvalidTeamSelection);
    const std::string_view answer = text::trim(**line);
    if (answer.empty()) return &teams[usual];
    const auto number = text::parseNumber<std::size_t>(answer);
    // The range is tested before one is subtracted, as 0 would wrap around. Zero, a number too
    // large and plain words lead to the hint and another question.
    if (number && *number >= 1 && *number <= teams.size()) return &teams[*number - 1];
    TRY(output::writeLine(call.out, "Enter a team number from the list."));
  }
}

}  // namespace tarv
