// What the safety reviewer learns beside the action itself: what the user has asked for, which it may trust,
// and what tools have answered, which it may not.
#pragma once

#include <deque>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::permissions {

// The user's own requests, oldest first, in at most 1024 bytes. `forgotten` counts the turns that a summary
// has replaced. Empty without a request.
std::string trustedRequests(std::span<const std::string> requests, std::uint64_t forgotten);

// The last results of tools. From any thread.
class RecentResults {
 public:
  void add(std::string_view callId, std::string_view tool, std::string_view result);
  // In at most some 8 KiB; newer ones go first.
  std::string text() const;

 private:
  static constexpr std::size_t most = 16;
  struct Entry {
    std::string callId;
    std::string tool;
    std::string result;  // cut to what is shown of it
  };

  mutable std::mutex mutex_;
  std::deque<Entry> entries_;
  bool dropped_ = false;
};

}  // namespace tarv::permissions
