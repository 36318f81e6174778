// How much of a conversation stays word for word when the rest is summarised.
#pragma once

#include "engine/sessions/history_slice.h"

namespace tarv::compaction {

struct RetentionPlan {
  sessions::HistoryPosition cut;  // what comes before it is removed
  std::uint64_t budget = 0;       // tokens that the kept turns may take
  std::uint64_t used = 0;
};

struct RetentionInput {
  std::span<const ConversationFrame> history;  // oldest first
  const ConversationFrame* running = nullptr;  // the turn that the compaction interrupts; null: none
  ModelRef model;                              // which sees the replays of its own answers only
  std::optional<std::uint64_t> threshold;      // tokens at which a conversation is compacted
};

// Keeps the latest turns and tool steps that fit the budget, at most four turns. None when it is 0.
RetentionPlan planRetention(const RetentionInput& input, std::uint64_t budget);
// The plan with its cut between two turns, for a provider that can't keep part of one.
RetentionPlan widenPlan(const RetentionInput& input, RetentionPlan plan);

}  // namespace tarv::compaction
