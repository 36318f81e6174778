/*
 * Reads the frames of a history without regard to how a turn ended, and finds the number for the
 * next image. Turns give their image ids directly; a summary has only its text, which is searched
 * for image tags.
 */
#include "engine/conversation/frame.h"

#include <charconv>

namespace tarv {

namespace {

std::uint64_t highestNamedImage(std::string_view text) {
  constexpr std::string_view opening = "[Image #";
  constexpr std::uint64_t sound = 1'000'000;  // a summary may say anything
  std::uint64_t highest = 0;
  for (std::size_t at = 0; (at = text.find(opening, at)) != text.npos;) {
    at += opening.size();
    std::uint64_t number = 0;
    // Without digits, or on overflow, number stays 0 and so changes nothing. A value of a million
    // or more is ignored, so that one odd tag can't push up later numbers.
    std::from_chars(text.data() + at, text.data() + text.size(), number);
    if (number < sound) highest = std::max(highest, number);
  }
  return highest;
}

}  // namespace

const UserInput* inputOf(const ConversationFrame& frame) {
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) return &answered->user;
  const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
  return interrupted ? &interrupted->user : nullptr;
}

UserInput* inputOf(ConversationFrame& frame) {
  // The cast is allowed because the caller's frame isn't const.
  return const_cast<UserInput*>(inputOf(std::as_const(frame)));
}

std::uint64_t nextImageNumber(std::span<const ConversationFrame> history) {
  std::uint64_t last = 0;
  for (const ConversationFrame& frame : history) {
    if (const UserInput* input = inputOf(frame)) {
      for (const ImageEntry& image : input->images) last = std::max(last, image.id);
    } else {
      // inputOf gives null for a summary alone, so this get can't throw.
      last = std::max(last, highestNamedImage(std::get<CompactedSummary>(frame).summary));
    }
  }
  return last + 1;
}

const TurnRecord* recordOf(const ConversationFrame& frame) {
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) return &answered->turn;
  const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
  return interrupted ? &interrupted->turn : nullptr;
}

TurnRecord* recordOf(ConversationFrame& frame) {
  return const_cast<TurnRecord*>(recordOf(std::as_const(frame)));
}

}  // namespace tarv
