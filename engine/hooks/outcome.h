// What all hooks of an event together have said.
#pragma once

#include <span>
#include <vector>

#include "engine/hooks/answer.h"

namespace tarv::hooks {

// Something that the user is told about a hook.
struct Notice {
  enum class Kind : std::uint8_t { message, failed, cut, refused, changed };
  std::string hook;  // its id
  std::string text;
  Kind kind{};

  bool isWarning() const { return kind != Kind::message && kind != Kind::cut; }
};
// One line, fit to be shown.
std::string noticeLine(const Notice& notice);

struct Outcome {
  Decision decision = Decision::none;
  std::string decidedBy;  // a hook's id
  std::optional<std::string> reason, input, context, goOn, stop, output;
  bool retry = false;
  bool cancelled = false;
  std::vector<Notice> notices;
  std::size_t ran = 0, notRun = 0;

  // Who decided has not even run: its file is no longer what the user has agreed to.
  bool decidedByChange() const;
  std::string reasonOr(std::string_view otherwise) const { return reason.value_or(std::string(otherwise)); }
};

// The file of the hook has changed since the user trusted it.
struct Changed {};

struct HookResult {
  std::string hook;  // its id
  bool blockOnFailure = false;
  std::variant<Answer, Failure, Changed> said;
};

// By the order of the results. What the event does not take of an answer is dropped, and told.
Outcome mergeResults(HookEvent event, std::vector<HookResult> results);

}  // namespace tarv::hooks
