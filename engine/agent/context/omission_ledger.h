// What was left out of the project instructions, or cut: told to the model in the text, to the user in
// notices, and to the trace.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/context/rule_file.h"
#include "engine/base/digest/digest.h"

namespace tarv::projectRules {

// Adds the blank line that stands between two elements.
void separate(std::string& text);

// One file's element in the text, from the blank line before it to the end of its truncation notice.
struct WrittenBlock {
  std::string path;
  std::size_t start = 0;
  std::size_t end = 0;
  bool global = false;
};

class OmissionLedger {
 public:
  explicit OmissionLedger(std::string_view workspace) : workspace_(workspace) {}

  void noteRepaired(std::string_view path);
  void record(std::string_view path, LeftOutReason reason);

  // The elements about files that were left out.
  void writeElements(std::string& text);
  // Says that a file was cut, when it was.
  void writeTruncationNotice(std::string& text, std::string_view path, std::uint64_t size,
                             const ContextLimitSetting& limit);
  // Drops whole files from a text that is longer than all instructions together may be.
  void cutToTotal(std::string& text, const std::vector<WrittenBlock>& blocks,
                  const ContextLimitSetting& limit);

  std::vector<std::string> takeNotices() { return std::move(notices_); }

 private:
  struct Record {
    std::string path;
    LeftOutReason reason;
  };
  void writeSummary(std::string& text);

  std::string_view workspace_;
  std::vector<Record> listed_;
  // Records beyond the listed ones are only counted, and remembered by their digest.
  std::uint64_t summarised_ = 0;
  std::array<std::uint64_t, 10> perReason_ = {};
  digest::Sha256 digest_;
  std::vector<std::string> notices_;
};

}  // namespace tarv::projectRules
