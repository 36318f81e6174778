/*
 * Builds the background that a review of a tool call reads: what the user asked for, and what
 * earlier tools returned. trustedRequests() fits the requests into 1024 bytes, the current one
 * first. RecentResults collects results through add(), which cuts long ones, and text() writes
 * them out within a budget, newest first in choice but oldest first in print. What the user
 * answered to a question is treated apart: it is dropped last and doesn't count against the
 * budget. Both say what they had to leave out.
 */
#include "engine/permissions/review_background.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/permissions/review_evidence.h"

namespace tarv::permissions {
namespace {

// countBytes is held back for the line that counts omitted requests: 32 bytes of key, at most 20
// digits and a line feed make 53.
constexpr std::size_t requestBytes = 1024, countBytes = 64, resultBytes = 1024, resultsBytes = 8192;
constexpr std::size_t answerBytes = 32768;  // of answers that are shown whole

// The budget covers the text alone; callers take off the key and the line feed themselves.
void writeRequest(std::string& out, std::string_view key, std::string_view text, std::size_t budget) {
  out += key;
  text::writeMiddleElided(out, text, budget, " [... omitted ...] ", true);
  out += '\n';
}

struct Answers {
  std::string questions, answers;  // lists in JSON, in the same order
};

// The result of a question to the user; nothing for one that has no answer.
std::optional<Answers> readAnswers(std::string_view result) {
  const auto parsed = json::parse(result);
  const json::Array* pairs = parsed ? parsed->array() : nullptr;
  if (!pairs) return std::nullopt;
  json::Array questions, answers;
  for (const json::Value& pair : *pairs) {
    const std::string *question = json::stringMember(pair, "question"),
                      *answer = json::stringMember(pair, "answer");
    // One pair without a question or an answer makes the whole result count as an ordinary one.
    if (!question || !answer) return std::nullopt;
    questions.emplace_back(*question);
    answers.emplace_back(*answer);
  }
  return Answers{json::toText(std::move(questions)), json::toText(std::move(answers))};
}

}  // namespace

std::string trustedRequests(std::span<const std::string> requests, std::uint64_t forgotten) {
  if (requests.empty()) return {};
  constexpr std::string_view current = "current_request: ", first = "first_root_user_request: ",
                             recent = "recent_root_user_request: ";
  const std::string now = text::sanitized(requests.back());
  const std::size_t count = requests.size();
  // Once requests have been forgotten, the front one is no longer the session's first.
  const bool showsFirst = forgotten == 0 && count > 1;

  // The current request matters most, the first one says what the session is about.
  std::string out;
  const std::size_t room = requestBytes - countBytes - current.size() - 1;
  const std::string start = showsFirst ? text::sanitized(requests.front()) : "";
  // The first request gets at most a third. Of 1024 bytes, 942 are left after the count line, the
  // current key and its line feed; a long first request takes 314 and, with its key and line feed,
  // 340, which leaves 602 for the current one.
  const std::size_t forFirst = showsFirst ? std::min(start.size(), room / 3) + first.size() + 1 : 0;
  writeRequest(out, current, now, room - forFirst);
  if (showsFirst) writeRequest(out, first, start, forFirst - first.size() - 1);

  std::size_t at = count - 1;
  const std::size_t end = showsFirst ? 1 : 0;
  // Walks back from the request before the current one. With five requests of which two fit here,
  // it stops at 2, and 2 - 1 leaves one omitted.
  for (; at > end; --at) {
    // The key's 26 bytes, a line feed and 19 for text, the length of the omission mark. The check
    // also keeps the unsigned subtraction below from wrapping.
    constexpr std::size_t least = 46;
    if (out.size() + least + countBytes > requestBytes) break;
    writeRequest(out, recent, text::sanitized(requests[at - 1]),
                 requestBytes - countBytes - out.size() - recent.size() - 1);
  }
  if (const std::uint64_t omitted = forgotten + at - end)
    out += "omitted_proven_root_user_turns: " + std::to_string(omitted) + "\n";
  return out;
}

void RecentResults::add(std::string_view callId, std::string_view tool, std::string_view result) {
  Entry entry{.callId = std::string(callId), .tool = std::string(tool), .result = std::string(result)};
  entry.answered = tool == "ask_user_question" && readAnswers(result);
  if (!entry.answered && result.size() > resultBytes) {
    // Only its beginning and its end are ever shown.
    entry.result.resize(resultBytes);
    // Of 3000 bytes, the first and the last 1024 stay. At 1500 the two would overlap, so max()
    // starts the tail at 1024 and the result stays whole.
    entry.result += result.substr(std::max(resultBytes, result.size() - resultBytes));
  }
  std::lock_guard lock(mutex_);
  // Needs the mutex for `stored_`. Numbers aren't used again, so a handle keeps its meaning after
  // its entry is dropped.
  if (entry.answered && result.size() > answerBytes) entry.handle = "answers-" + std::to_string(++stored_);
  if (entries_.size() == most) {
    // What the user said counts for longer.
    const auto oldest = std::ranges::find(entries_, false, &Entry::answered);
    // An answer goes only when every entry is one.
    entries_.erase(oldest == entries_.end() ? entries_.begin() : oldest);
    dropped_ = true;
  }
  entries_.push_back(std::move(entry));
}

std::vector<StoredAnswers> RecentResults::storedAnswers() const {
  std::lock_guard lock(mutex_);
  std::vector<StoredAnswers> answers;
  for (const Entry& entry : entries_) {
    if (!entry.handle.empty()) answers.push_back({entry.handle, entry.result});
  }
  return answers;
}

void RecentResults::Entry::write(ReviewEvidence& block, const std::string& name) const {
  block.line(name + "tool_call_id", callId, 512);
  block.line(name + "tool", tool, 512);
  if (!answered) {
    block.line(name + "content_untrusted", result, resultBytes);
  } else if (handle.empty()) {
    // Parses again what add() has parsed already; answers are stored uncut, so there is a value
    // here.
    const auto [questions, answers] = *readAnswers(result);
    block.line(name + "user_answer", answers, SIZE_MAX);
    block.line(name + "questions_untrusted", questions, SIZE_MAX);
  } else {
    block.line(name + "stored_answers_untrusted", result, resultBytes);
    block.line(name + "stored_answers_handle", handle);
    block.line(name + "stored_answers_bytes", std::to_string(result.size()));
  }
}

std::string RecentResults::text() const {
  std::lock_guard lock(mutex_);
  std::vector<std::string> blocks;
  std::size_t used = 0;
  bool complete = !dropped_;
  // From the newest back, so that older results are the ones that run out of room.
  for (std::size_t i = entries_.size(); i-- > 0;) {
    ReviewEvidence block;
    entries_[i].write(block, "prior_tool_result[" + std::to_string(i) + "].");
    complete = complete && block.complete();
    if (!entries_[i].answered) {
      if (block.text().size() > resultsBytes - used) {
        complete = false;
        // Goes on, since an older but smaller block may still fit.
        continue;
      }
      used += block.text().size();
    }
    blocks.push_back(block.text());
  }
  std::string out;
  // Turned round again, so that the reader gets them in the order they came.
  for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) out += *block;
  out += "prior_tool_results_serialized: " + std::to_string(blocks.size());
  out += "\nprior_tool_results_selected_not_serialized: " + std::to_string(entries_.size() - blocks.size());
  out += std::string("\nprior_tool_results_older_omitted: ") + (dropped_ ? "true" : "false");
  out += std::string("\nprior_tool_result_evidence_incomplete: ") + (complete ? "false" : "true") + "\n";
  return out;
}

}  // namespace tarv::permissions
