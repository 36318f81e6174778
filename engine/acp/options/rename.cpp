/*
 * Gives a session its title, from the user's words or, if those are blank, from a model that reads
 * an excerpt of the latest messages. Both ways pass through `cleanTitle` and end in `save`, which
 * stores the title before it tells the client. A title that the user typed wrongly and a failed
 * save end the prompt with an error. When no title can be generated, `keep` leaves the old one and
 * explains why in a warning, and the prompt ends normally.
 */
#include "engine/acp/options/rename.h"

#include <fmt/format.h>

#include "engine/acp/options/session_settings.h"
#include "engine/acp/updates/agent_text.h"
#include "engine/acp/updates/client_updates.h"
#include "engine/acp/updates/session_info.h"
#include "engine/agent/model/title.h"
#include "engine/base/error_text.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/title.h"

namespace tarv::acp {
namespace {

// The byte limit can bite before the number of parts. A full part counts 800 bytes, its label and
// 4 more: 813 for "Assistant", 808 for "User". Five of them, starting with an answer, make 4055; a
// sixth would exceed 4096. The 240 is repeated in the text of `titleRefusal`.
constexpr std::size_t mostParts = 12, mostExcerptBytes = 4096, mostPartBytes = 800, mostTitleBytes = 240;

RpcError titleRefusal(Error error) {
  switch (error) {
    case Error::TitleTooLong:
      return {rpc::invalidParams, "Title is too long (at most 240 bytes)"};
    case Error::InvalidTitle:
      return {rpc::invalidParams, "Title must be printable text"};
    case Error::MultilineTitle:
      return {rpc::invalidParams, "Title must be one line"};
    // Reached by a pair of quotes with nothing between them: not blank, but empty once cleaned.
    default:
      return {rpc::invalidParams, "usage: /rename [title]"};
  }
}

// Names the causes that a user can do something about; for others the bare sentence has to do.
RpcError saveFailure(Error error) {
  constexpr std::string_view failed = "Session title could not be saved";
  const auto because = [&](std::string_view reason) {
    return RpcError(rpc::internalError, fmt::format("{}: {}", failed, reason));
  };
  switch (error) {
    case Error::AccessDenied:
      return because("permission denied");
    case Error::ReadOnlyFileSystem:
      return because("the disk is read-only");
    case Error::NoSpaceLeft:
      return because("the disk is full");
    case Error::FileTooBig:
      return because("a file-size limit was reached");
    default:
      return {rpc::internalError, std::string(failed)};
  }
}

std::string_view reasonText(titles::Failure failure) {
  switch (failure) {
    case titles::Failure::notMade:
      return "tarv could not reach the title model";
    case titles::Failure::providerFailed:
      return "the title model refused the request";
    default:
      return "the title model gave no usable title";
  }
}

void tell(PromptContext& context, NoticeLevel level, std::string_view text) {
  ClientUpdates updates(context.server);
  AgentTextSink(updates, context.server.client.notices).tell(level, text);
}

PromptOutcome keep(PromptContext& context, std::string_view reason, std::string_view detail = {}) {
  // A session without a title is called by the general word for untitled ones.
  const std::string title = context.session.store->info().title.value_or(std::string(sessions::untitled));
  const std::string more = detail.empty() ? "" : fmt::format(" ({})", detail);
  tell(context, NoticeLevel::warning, fmt::format("Kept \"{}\": {}{}.", title, reason, more));
  return {};
}

PromptOutcome save(PromptContext& context, const std::string& title) {
  if (const auto saved = context.session.store->setTitle(title); !saved) {
    log::trace("acp", "title not saved: {}", errorName(saved.error()));
    return {.error = saveFailure(saved.error())};
  }
  (void)sendTitle(context.server);
  tell(context, NoticeLevel::info, fmt::format("Renamed to \"{}\".", title));
  return {};
}

// Checks what can be known beforehand, namely something to name, a title model and a sign-in,
// before it spends a request.
PromptOutcome nameFromMessages(PromptContext& context) {
  AcpSession& session = context.session;
  std::string excerpt = titleExcerpt(session.stored.history);
  if (excerpt.empty()) return keep(context, "nothing to name yet: send a message first");
  const std::string model = titleModel(session);
  if (model.empty()) return keep(context, "this provider has no title model");
  if (const auto ready = checkSignIn(session); !ready) {
    const auto& [code, message, data, error] = ready.error();
    // `keep` ends its sentence with a full stop, so one at the end of the message is cut off.
    return keep(context, text::trim(message.empty() ? errorMessage(error) : message, "."));
  }
  titles::Request request = titleRequest(context, model, std::move(excerpt));
  request.recent = true;
  const auto title = titles::generate(request);
  // The user stopped it, so there is no warning; this has to come before the general case, whose
  // words would blame the model.
  if (!title && title.error().reason == titles::Failure::cancelled) return {.stop = StopReason::cancelled};
  if (!title) return keep(context, reasonText(title.error().reason), title.error().detail);
  const auto clean = cleanTitle(*title);
  return clean ? save(context, *clean) : keep(context, reasonText(titles::Failure::unusable));
}

// Collects the excerpt from its end.
class Excerpt {
 public:
  // False when there is no room for it.
  bool add(std::string_view label, std::string_view text) {
    text = text::trim(text);
    // Blank or invalid text is skipped but still gives true, because false tells the caller to
    // stop collecting.
    if (text.empty() || !utf8::isValid(text)) return true;
    text = utf8::prefix(text, mostPartBytes);
    // The 4 are the ": " after the label and the blank line between parts. The first part has no
    // such line before it, so the count is never too low.
    const std::size_t size = label.size() + text.size() + 4;
    if (parts_.size() == mostParts || size_ + size > mostExcerptBytes) return false;
    size_ += size;
    parts_.push_back(fmt::format("{}: {}", label, text));
    return true;
  }

  bool empty() const { return parts_.empty(); }

  std::string text() const {
    std::string all;
    // Parts were added from the newest to the oldest; reading them backwards restores the order of
    // the conversation.
    for (auto part = parts_.rbegin(); part != parts_.rend(); ++part) {
      if (!all.empty()) all += "\n\n";
      all += *part;
    }
    return all;
  }

 private:
  std::vector<std::string> parts_;
  std::size_t size_ = 0;
};

std::string_view speaker(const UserInput& input) {
  switch (input.sender) {
    case Sender::child:
      return "Subagent";
    case Sender::parent:
      return "Parent agent";
    default:
      return "User";
  }
}

// "/compact" is one, "/rename The lamp" isn't, since it has a blank inside. Such a command says
// nothing about the subject, so `titleExcerpt` leaves it out.
bool isBareCommand(std::string_view text) {
  text = text::trim(text);
  return text.starts_with('/') && text.find_first_of(text::blanks) == text.npos;
}

// The frame must not be a summary, for which `std::get` would throw. An interrupted turn without
// an answer gives an empty text, which `add` skips.
std::string_view answerOf(const ConversationFrame& frame) {
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) return answered->assistant;
  const auto& interrupted = std::get<InterruptedTurn>(frame);
  return interrupted.assistant ? std::string_view(*interrupted.assistant) : std::string_view();
}

}  // namespace

std::string titleExcerpt(std::span<const ConversationFrame> history) {
  Excerpt excerpt;
  bool said = false;  // a summary alone has no subject of its own
  for (std::size_t i = history.size(); i-- > 0;) {
    if (const auto* summary = std::get_if<CompactedSummary>(&history[i])) {
      // A summary stands for what came before it, so the search ends here. If there's no room for
      // it, the excerpt goes without.
      excerpt.add("Summary of earlier messages", summary->summary);
      break;
    }
    const UserInput& input = *inputOf(history[i]);
    const std::string_view question = isBareCommand(input.text) ? std::string_view() : input.text;
    // The answer is added before the question because the order is turned round at the end. If
    // just the answer fits, it stays in the excerpt alone.
    if (!excerpt.add("Assistant", answerOf(history[i])) || !excerpt.add(speaker(input), question)) break;
    said = !excerpt.empty();
  }
  return said ? excerpt.text() : std::string();
}

Result<std::string> cleanTitle(std::string_view text) {
  text = text::trim(text);
  const char quote = text.empty() ? '\0' : text.front();
  // Strips one pair of quotes that encloses the whole text. `"The lamp"` loses them, while `"a" or
  // "b"` keeps them, because its second quote isn't at the end.
  if (text.size() >= 2 && (quote == '"' || quote == '\'') && text.find(quote, 1) == text.size() - 1)
    text = text.substr(1, text.size() - 2);
  // Trims spaces and tabs but no line breaks, so a break just inside the quotes is refused as a
  // second line below.
  text = text::trim(text, " \t");
  if (text.empty()) return fail(Error::EmptyTitle);
  if (text.size() > mostTitleBytes) return fail(Error::TitleTooLong);
  if (!utf8::isValid(text)) return fail(Error::InvalidTitle);
  // Comes before the general check so that a line break gets its own message.
  if (text.find_first_of("\r\n") != text.npos) return fail(Error::MultilineTitle);
  if (!text::isOneLine(text)) return fail(Error::InvalidTitle);
  return std::string(text);
}

PromptOutcome runRename(PromptContext& context, std::string_view title) {
  if (text::isBlank(title)) return nameFromMessages(context);
  const auto clean = cleanTitle(title);
  if (!clean) return {.error = titleRefusal(clean.error())};
  return save(context, *clean);
}

}  // namespace tarv::acp
