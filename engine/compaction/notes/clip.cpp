/*
 * Shortens long texts by cutting out their middle. fitBlock renders the state, and while the block
 * takes too many tokens it clips all turns at a limit that halves each round, using clipText for
 * the single texts. Texts under the limit stay whole, so the longest give way first.
 */
#include "engine/compaction/notes/clip.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/tokens.h"
#include "engine/base/text/utf8.h"
#include "engine/compaction/block.h"

namespace tarv::compaction {
namespace {

constexpr std::size_t shortestClip = 512;

SavedTurn clipTurn(SavedTurn turn, std::size_t limit, bool saved) {
  // The turn in progress has number 0 and no saved name, so its clips only tell how much is gone.
  const std::string name = saved && turn.number != 0 ? fmt::format("M{}", turn.number) : "";
  for (std::string& user : turn.users) user = clipText(user, limit, name);
  turn.work = clipText(turn.work, limit, name);
  turn.final = clipText(turn.final, limit, name);
  return turn;
}

State clipped(const State& state, std::size_t limit) {
  State shorter = state;
  for (SavedTurn& turn : shorter.turns) turn = clipTurn(std::move(turn), limit, state.saved);
  return shorter;
}

std::size_t longestText(const State& state) {
  std::size_t longest = 0;
  for (const SavedTurn& turn : state.turns) {
    for (const std::string& user : turn.users) longest = std::max(longest, user.size());
    longest = std::max({longest, turn.work.size(), turn.final.size()});
  }
  return longest;
}

}  // namespace

std::string clipText(std::string_view text, std::uint64_t limit, std::string_view savedAs) {
  if (text.size() <= limit) return std::string(text);
  const std::size_t half = limit / 2;
  const std::string_view head = utf8::prefix(text, half);
  // Moves on to the start of a character, so none is split. For 5000 bytes and a limit of 1000,
  // about 500 stay at each end and 4000 go.
  std::size_t tail = text.size() - half;
  while (tail < text.size() && utf8::isContinuation(text[tail])) ++tail;
  const std::size_t left = tail - head.size();
  const std::string note =
      savedAs.empty() ? fmt::format("[{} bytes left out here]", left)
                      : fmt::format("[{} bytes left out here; the whole text is saved in {}]", left, savedAs);
  // The 2 are the line breaks around the note. If these together aren't shorter than what they
  // replace, the text stays whole.
  if (note.size() + 2 >= left) return std::string(text);
  return fmt::format("{}\n{}\n{}", head, note, text.substr(tail));
}

void fitBlock(State& state, std::uint64_t limit) {
  const std::uint64_t tokens = text::estimateTokens(renderBlock(state));
  if (tokens <= limit) return;
  std::size_t longest = longestText(state);
  if (longest < shortestClip) {
    log::trace("context_compaction",
               "compacted text over its room with no text long enough to clip tokens={} limit={}", tokens,
               limit);
    return;
  }
  State shorter;
  std::uint64_t left = tokens;
  // Each round clips the original state again, so no clip is clipped twice. A longest text of 4000
  // bytes gives limits of 2000, 1000 and 500, then stops even if the block is still too large.
  for (; longest >= shortestClip && left > limit; left = text::estimateTokens(renderBlock(shorter)))
    shorter = clipped(state, longest /= 2);
  log::trace("context_compaction",
             "compacted text over its room; its longest texts were clipped, whole in their saved turns "
             "tokens={} clipped_tokens={} limit={} clip_bytes={}",
             tokens, left, limit, longest);
  state = std::move(shorter);
}

}  // namespace tarv::compaction
