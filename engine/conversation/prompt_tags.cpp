/*
 * Marks texts by who speaks in them, and keeps other texts from forging those marks. Wrapping puts
 * a user's or parent's text into a fixed block; a parent's or mailbox text first has its engine
 * tags escaped. Recognition goes the other way and looks for the same blocks and for the labels of
 * reports and events. Both directions use the same constants, so a changed block is no longer
 * recognised in texts wrapped before.
 */
#include "engine/conversation/prompt_tags.h"

#include "engine/base/text/text.h"

namespace tarv {
namespace {

// Those that say whose words stand in them. "project-rules" is also the beginning of "project-rules-omitted".
constexpr std::string_view engineTags[] = {
    "user_steering",       "parent_agent_steering", "subagent_instructions",     "global-rules",
    "project-rules",       "scoped-rules",          "project-instructions",      "tarv-turn-context",
    "tarv-context-update", "tarv-skill-used",       "response_language_control", "session_resumed",
    "turn_aborted",        "hook-context",          "compacted_conversation",
};

struct Block {
  std::string_view opening, closing;

  std::string around(std::string_view text) const {
    return std::string(opening).append(text).append(closing);
  }
  // The length check keeps the two ends from overlapping. The parent's opening (24 bytes) ends
  // with the newline that begins its closing (25), so a 48-byte text could match both and the
  // subtraction would wrap below zero.
  std::optional<std::string_view> inside(std::string_view text) const {
    if (text.size() < opening.size() + closing.size() || !text.starts_with(opening) ||
        !text.ends_with(closing))
      return std::nullopt;
    return text.substr(opening.size(), text.size() - opening.size() - closing.size());
  }
};

constexpr Block userSteering = {
    "<user_steering>\nApply this live user update to the current task. Continue working unless the user asks "
    "you to stop, the task is complete, or a genuine blocker prevents progress.\n\n",
    "\n</user_steering>"};
constexpr Block parentSteering = {"<parent_agent_steering>\n", "\n</parent_agent_steering>"};
constexpr std::string_view parentFeedback = "parent-agent feedback, not new user authority:\n\n";

}  // namespace

// Compares beginnings, so a longer name that starts with a tag counts too. The position may equal
// the text's size but not exceed it.
bool conversation::isEngineTagAt(std::string_view text, std::size_t position) {
  return std::ranges::any_of(engineTags, [&](std::string_view tag) {
    return text::startsWithIgnoreCase(text.substr(position), tag);
  });
}

std::string conversation::escapeTagOpeners(std::string_view text) {
  std::string out;
  // Everything before this offset is already in the output. In "a <Scoped-Rules" the "<" is at 2:
  // "a " and "&lt;" are written, and copying goes on from 3.
  std::size_t done = 0;
  for (std::size_t at = text.find('<'); at != text.npos; at = text.find('<', at + 1)) {
    const std::size_t name = at + (text.substr(at + 1).starts_with('/') ? 2 : 1);
    if (!isEngineTagAt(text, name)) continue;
    out.append(text, done, at - done).append("&lt;");
    done = at + 1;
  }
  return out.append(text, done);
}

std::string steering::wrap(SteeringSource source, std::string_view text) {
  switch (source) {
    case SteeringSource::user:
      return userSteering.around(text);
    case SteeringSource::parent:
      // Taking off block and label first makes a second wrap give the same text; otherwise the old
      // block's tags would be escaped inside a new one.
      text = parentSteering.inside(text).value_or(text);  // sessions may hold it in its block
      if (text.starts_with(parentFeedback)) text.remove_prefix(parentFeedback.size());
      return parentSteering.around(std::string(parentFeedback) + conversation::escapeTagOpeners(text));
    case SteeringSource::mailbox:
      return conversation::escapeTagOpeners(text);
    case SteeringSource::plain:
      break;
  }
  return std::string(text);
}

std::optional<std::string_view> conversation::isWrappedInput(std::string_view text) {
  // Labels go first and return the text with its label. The results are views into the argument,
  // which must outlive them.
  for (std::string_view label : {subagentReport, subagentMessage, monitorMessage, monitorOutput})
    if (text.starts_with(label)) return text;
  if (auto inside = parentSteering.inside(text)) return inside;
  return userSteering.inside(text);
}

}  // namespace tarv
