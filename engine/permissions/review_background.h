// What the safety reviewer learns beside the action itself: what the user has asked for and answered, which
// it may trust, and what tools have given, which it may not.
#pragma once

#include <deque>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/permissions/review_evidence.h"
#include "engine/permissions/stored_answers.h"

namespace tarv::permissions {

// The user's own requests, oldest first, in at most 1024 bytes. `forgotten` counts the turns that a summary
// has replaced. Empty without a request.
std::string trustedRequests(std::span<const std::string> requests, std::uint64_t forgotten);

// The last results of tools. From any thread.
class RecentResults {
 public:
  void add(std::string_view callId, std::string_view tool, std::string_view result);
  // In at most some 8 KiB, newer ones first, and all of the user's answers.
  std::string text() const;
  // Those of the answers that are too long for the text.
  std::vector<StoredAnswers> storedAnswers() const;

 private:
  static constexpr std::size_t most = 16;
  struct Entry {
    std::string callId;
    std::string tool;
    std::string result;       // cut to what is shown of it, but for the user's answers
    bool answered = false;    // by the user
    std::string handle = {};  // of answers that are too long

    void write(ReviewEvidence& block, const std::string& name) const;
  };

  mutable std::mutex mutex_;
  std::deque<Entry> entries_;
  bool dropped_ = false;
  std::size_t stored_ = 0;
};

}  // namespace tarv::permissions
