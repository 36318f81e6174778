/*
 * Joins streamed pieces into one text and checks each against what came before, so that only new
 * text is added and passed on.
 */
#include "engine/providers/answer_text.h"

namespace tarv::openaiResponses {

Result<AnswerText::Added> AnswerText::add(Position at, std::string_view text, bool refusal, bool done) {
  if (parts_.size() == maxParts && !parts_.contains(at)) return fail(Error::ResourceLimitExceeded);
  Part& part = parts_.try_emplace(at, Part{.refusal = refusal}).first->second;
  const auto conflict = fail(Error::ResponsesTextConflict);
  if (part.refusal != refusal) return conflict;
  if (done) {
    // After Hel and lo, a final Hello! must start with Hello, and only ! is new. Where the limit
    // cut text off, only the kept bytes are compared.
    const std::string_view known = part.length > 0 ? text_.view().substr(part.offset, part.length) : "";
    if (part.done ? text.size() != part.length : text.size() < part.length) return conflict;
    if (!text.starts_with(known)) return conflict;
    text.remove_prefix(part.length);
    part.done = true;
  } else if (part.done && !text.empty()) {
    return conflict;
  }
  if (text.empty()) return Added();

  // Growing an earlier piece again would split it in text_, and one offset and length could no
  // longer describe it.
  if (last_ && at < *last_) return conflict;
  Added added{.separator = last_ && last_->first != at.first ? "\n\n" : "", .text = text};
  bytes_ += added.separator.size() + text.size();
  if (bytes_ > maxAnswer) return fail(Error::ResourceLimitExceeded);
  text_.append(added.separator);
  added.offset = text_.view().size();
  added.kept = text_.append(text);
  if (part.length == 0) part.offset = added.offset;
  part.length += text.size();
  last_ = at;
  return added;
}

}  // namespace tarv::openaiResponses
