#include "engine/permissions/review_background.h"

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/permissions/review_evidence.h"

namespace tarv::permissions {
namespace {

constexpr std::size_t requestBytes = 1024, countBytes = 64, resultBytes = 1024, resultsBytes = 8192;

void writeRequest(std::string& out, std::string_view key, std::string_view text, std::size_t budget) {
  out += key;
  text::writeMiddleElided(out, text, budget, " [... omitted ...] ", true);
  out += '\n';
}

}  // namespace

std::string trustedRequests(std::span<const std::string> requests, std::uint64_t forgotten) {
  if (requests.empty()) return {};
  constexpr std::string_view current = "current_request: ", first = "first_root_user_request: ",
                             recent = "recent_root_user_request: ";
  const std::string now = text::sanitized(requests.back());
  const std::size_t count = requests.size();
  const bool showsFirst = forgotten == 0 && count > 1;

  // The current request matters most, the first one says what the session is about.
  std::string out;
  const std::size_t room = requestBytes - countBytes - current.size() - 1;
  const std::string start = showsFirst ? text::sanitized(requests.front()) : "";
  const std::size_t forFirst = showsFirst ? std::min(start.size(), room / 3) + first.size() + 1 : 0;
  writeRequest(out, current, now, room - forFirst);
  if (showsFirst) writeRequest(out, first, start, forFirst - first.size() - 1);

  std::size_t at = count - 1;
  const std::size_t end = showsFirst ? 1 : 0;
  for (; at > end; --at) {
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
  // Only its beginning and its end are ever shown.
  std::string shown(result.substr(0, resultBytes));
  if (result.size() > resultBytes) shown += result.substr(std::max(resultBytes, result.size() - resultBytes));
  std::lock_guard lock(mutex_);
  if (entries_.size() == most) {
    entries_.pop_front();
    dropped_ = true;
  }
  entries_.push_back({std::string(callId), std::string(tool), std::move(shown)});
}

std::string RecentResults::text() const {
  std::lock_guard lock(mutex_);
  std::vector<std::string> blocks;
  std::size_t used = 0;
  bool complete = !dropped_;
  for (std::size_t i = entries_.size(); i-- > 0;) {
    const std::string name = "prior_tool_result[" + std::to_string(i) + "].";
    ReviewEvidence block;
    block.line(name + "tool_call_id", entries_[i].callId, 512);
    block.line(name + "tool", entries_[i].tool, 512);
    block.line(name + "content_untrusted", entries_[i].result, resultBytes);
    complete = complete && block.complete();
    if (block.text().size() > resultsBytes - used) {
      complete = false;
      continue;
    }
    used += block.text().size();
    blocks.push_back(block.text());
  }
  std::string out;
  for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) out += *block;
  out += "prior_tool_results_serialized: " + std::to_string(blocks.size());
  out += "\nprior_tool_results_selected_not_serialized: " + std::to_string(entries_.size() - blocks.size());
  out += std::string("\nprior_tool_results_older_omitted: ") + (dropped_ ? "true" : "false");
  out += std::string("\nprior_tool_result_evidence_incomplete: ") + (complete ? "false" : "true") + "\n";
  return out;
}

}  // namespace tarv::permissions
