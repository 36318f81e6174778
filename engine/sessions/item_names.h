// The words by which items of the log hold enumerations, in the order of their values.
#pragma once

#include <string_view>

namespace tarv::sessions {

// In these lists the position of a word is the value of its enumerator, because the readers cast
// the index they find. A new word goes where its enumerator stands; inserting it elsewhere would
// change the meaning of the words after it. Where a member may be missing, the first word is what
// it is read as, here "context".
inline constexpr std::string_view diffLineNames[] = {"context", "addition", "deletion", "elision", "notice"};
inline constexpr std::string_view fileActionNames[] = {"read", "write",  "edit", "delete", "rename",
                                                       "copy", "search", "list", "unknown"};
inline constexpr std::string_view argumentsStateNames[] = {"valid", "malformed_json", "non_object_json"};
inline constexpr std::string_view callIdStateNames[] = {"valid", "absent", "empty", "wrong_type"};
inline constexpr std::string_view openedRecordNames[] = {"read", "search", "run", "fetch",
                                                         "edit", "write",  "mcp"};
// A model call stored without an outcome is read as "completed".
inline constexpr std::string_view callOutcomeNames[] = {"completed", "failed", "cancelled"};
// These are member names, not values: an exit code of 1 is stored as {"exit_code":1}.
inline constexpr std::string_view processOutcomeNames[] = {"exit_code", "signal", "timed_out",
                                                           "output_capture_failed"};
// The words of the "returned" member. Failures stand under "failed" with a list of their own, so
// "cancelled" can be in both, and the member tells which is meant.
inline constexpr std::string_view terminalOutcomeNames[] = {"started",   "condition_met", "safety_ceiling",
                                                            "cancelled", "exited",        "signal"};
inline constexpr std::string_view terminalFailureNames[] = {"invalid_request",
                                                            "path_outside_workspace",
                                                            "unsupported_host",
                                                            "shell_unavailable",
                                                            "pty_unavailable",
                                                            "startup_failed",
                                                            "process_identity_unavailable",
                                                            "session_lost",
                                                            "session_not_found",
                                                            "invalid_lifecycle",
                                                            "authority_denied",
                                                            "authority_retired",
                                                            "lease_conflict",
                                                            "cursor_gap",
                                                            "screen_unavailable",
                                                            "protocol_incompatible",
                                                            "capacity_exceeded",
                                                            "cancelled"};

// The way back from value to word: 2 in diffLineNames gives "deletion". The index is not checked,
// so each enumerator needs its word in the list.
template <class T>
std::string_view nameOf(const auto& names, T value) {
  return names[static_cast<std::size_t>(value)];
}

}  // namespace tarv::sessions
