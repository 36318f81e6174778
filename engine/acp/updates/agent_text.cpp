/*
 * Streams the words of model and engine to the client as messages. Each piece passes
 * linksToMarkdown(), then TextFlow::next() adds or trims line breaks, the result is sent, and only
 * then does TextFlow::sent() record how the shown text ends. AgentTextSink holds its mutex over
 * these steps, so pieces from several threads can't mix up the speaker, the message id or the
 * flow.
 */
#include "engine/acp/updates/agent_text.h"

#include <algorithm>

#include "engine/acp/updates/update_texts.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/text_width.h"

namespace tarv::acp {
namespace {

constexpr std::string_view lineBreaks = "\r\n";

std::size_t countLineFeeds(std::string_view text) {
  return static_cast<std::size_t>(std::ranges::count(text, '\n'));
}

// Without the engine's own label, as long as something is left.
std::string_view withoutLabel(std::string_view text) {
  constexpr std::string_view label = "[context]";
  const std::string_view rest = text::trim(text.starts_with(label) ? text.substr(label.size()) : text);
  // A text that is nothing but the label keeps it: "[context]  " gives "[context]".
  return rest.empty() ? text::trim(text) : rest;
}

}  // namespace

std::string linksToMarkdown(std::string_view text) {
  constexpr std::string_view linkStart = "\x1b]8;";
  std::string out, target;
  // `target` is the address of the link that is open, empty when none is. Closing without an open
  // link adds nothing.
  const auto close = [&] {
    if (!target.empty()) out.append("](").append(target) += ')';
    target.clear();
  };
  while (!text.empty()) {
    const std::size_t plain = std::min(text.find('\x1b'), text.size());
    out += text.substr(0, plain);
    text.remove_prefix(plain);
    const std::size_t length = text::skipEscapeSequence(text, 0);
    std::string_view link = text.substr(0, length);
    text.remove_prefix(length);
    if (!link.starts_with(linkStart)) continue;
    link.remove_prefix(linkStart.size());
    // The sequence may end in BEL or in ESC and a backslash; neither belongs to the address.
    for (const std::string_view end : {"\a", "\x1b\\"}) {
      if (link.ends_with(end)) link.remove_suffix(end.size());
    }
    const std::size_t address = link.find(';');
    if (address == link.npos) continue;
    link.remove_prefix(address + 1);
    if (link.empty()) {
      // A link that starts while another is open is ignored: its text stays within the first one.
      close();
    } else if (target.empty()) {
      out += '[';
      target = link;
    }
  }
  // A link that the text never ends is closed here, or its bracket would stay open.
  close();
  return out;
}

std::string_view TextFlow::missingBreak() const {
  return end_ == End::text ? "\n\n" : end_ == End::line ? "\n" : "";
}

std::string TextFlow::next(std::string_view piece, bool lead) const {
  const std::size_t start = piece.find_first_not_of(lineBreaks);
  // A lead of mere breaks gives no more than is missing: "\n\n\n" after text sends two, after a
  // paragraph none.
  if (start == piece.npos) return std::string(lead ? piece.substr(0, missingBreak().size()) : piece);
  if (lead) {
    // The lead's own breaks in front are replaced by the missing ones, and those behind it end
    // with the second line feed: after text, "\nlead\n\n\n\n" becomes "\n\nlead\n\n".
    const std::size_t end = piece.find_last_not_of(lineBreaks) + 1;
    std::string_view breaks = piece.substr(end);
    const std::size_t first = breaks.find('\n');
    const std::size_t second = first == breaks.npos ? first : breaks.find('\n', first + 1);
    if (second != breaks.npos) breaks = breaks.substr(0, second + 1);
    return std::string(missingBreak()).append(piece.substr(start, end - start)).append(breaks);
  }
  if (!afterLead_) return std::string(piece);
  // The first text after a lead needs a paragraph break as well. Breaks it brings are counted:
  // after "lead", "\nanswer" gets one more line feed.
  const std::size_t given = countLineFeeds(piece.substr(0, start));
  if (given == 0) return std::string(missingBreak()).append(piece);
  return (given == 1 && end_ == End::text ? "\n" : "") + std::string(piece);
}

void TextFlow::sent(std::string_view text, std::string_view piece, bool lead) {
  // `text` is what the client got and decides how the stream ends; `piece` is what came in and
  // decides whether a lead was last.
  const std::size_t last = text.find_last_not_of(lineBreaks);
  const std::size_t breaks = countLineFeeds(text.substr(last == text.npos ? 0 : last + 1));
  if (last != text.npos) {
    // Breaks alone add to the end before them: one line feed after text makes a line, anything
    // more a paragraph. At the very start they count for nothing.
    end_ = breaks == 0 ? End::text : breaks == 1 ? End::line : End::paragraph;
  } else if (breaks > 0 && end_ != End::nothing) {
    end_ = end_ == End::text && breaks == 1 ? End::line : End::paragraph;
  }
  if (piece.find_first_not_of(lineBreaks) != piece.npos) afterLead_ = lead;
}

void AgentTextSink::newAnswer() {
  const std::lock_guard lock(mutex_);
  // With nobody as the last speaker, the next chunk gets a new message id even if the model spoke
  // last.
  speaker_ = Speaker::nobody;
}

void AgentTextSink::answer(std::string_view piece) {
  const std::lock_guard lock(mutex_);
  sendChunk(Speaker::model, piece, false);
}

void AgentTextSink::say(std::string_view text) {
  const std::lock_guard lock(mutex_);
  if (text.empty()) return;
  // The break goes out as a chunk of its own, and only if neither the stream nor the text has one
  // at this point.
  if (flow_.withinLine() && !lineBreaks.contains(text.front())) sendChunk(Speaker::engine, "\n", false);
  sendChunk(Speaker::engine, text, false);
}

void AgentTextSink::tell(NoticeLevel level, std::string_view text) {
  const std::lock_guard lock(mutex_);
  if (takesNotices_)
    sendNotice(level, withoutLabel(linksToMarkdown(text)));
  else
    sendChunk(Speaker::engine, text, true);
}

void AgentTextSink::notice(NoticeLevel level, std::string_view text) {
  // Must come before the lock, as tell() takes the same mutex. takesNotices_ is const and needs
  // none.
  if (!takesNotices_) return tell(level, text);
  const std::lock_guard lock(mutex_);
  sendNotice(level, linksToMarkdown(text));
}

void AgentTextSink::sendChunk(Speaker speaker, std::string_view text, bool lead) {
  const std::string piece = linksToMarkdown(text);
  const std::string shown = flow_.next(piece, lead);
  if (shown.empty()) return;
  if (std::exchange(speaker_, speaker) != speaker) messageId_ = newMessageId();
  // The flow hears only of text that was sent, so after a failure the next breaks still fit what
  // the client has.
  if (const auto sent = updates_.send(updates::agentText(messageId_, shown), messageId_); !sent)
    log::trace("acp", "event=text_not_sent error={}", errorName(sent.error()));
  else
    flow_.sent(shown, piece, lead);
}

void AgentTextSink::sendNotice(NoticeLevel level, std::string_view text) {
  if (text.empty()) return;
  if (const auto sent = updates_.send(updates::notice(level, text)); !sent)
    log::trace("acp", "event=notice_not_sent error={}", errorName(sent.error()));
}

}  // namespace tarv::acp
