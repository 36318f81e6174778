/*
 * Serves the toolbox tool in two ways. The first part recognizes a call that runs another tool,
 * unwraps it into a plain call to that tool, replaces its inner arguments, and words the answers
 * for names that can't be run. The second part shortens descriptions to their first sentence and
 * ranks search results. parseCall decides for the others what counts as a run call.
 */
#include "engine/tools/toolbox.h"

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_arguments.h"

namespace tarv {
namespace {

// An "arguments" member: an object, or the text of one. Some models write "" for none.
std::optional<json::Value> objectArgumentValue(const json::Value& value) {
  // Null and blank text become an empty object. Other text must parse as an object within this
  // depth, and a number or a list gives nothing.
  constexpr std::size_t depth = 64;
  if (value.object()) return value;
  if (value.isNull() || (value.string() && text::isBlank(*value.string()))) return json::Object();
  return value.string() ? json::parseObject(*value.string(), depth) : std::nullopt;
}

}  // namespace

// Some models fill in every field: null and "" stand for nothing.
std::optional<toolbox::RunCall> toolbox::parseCall(std::string_view toolName, std::string_view arguments) {
  if (toolName != "toolbox") return std::nullopt;
  const auto parsed = json::parseObject(arguments);
  if (!parsed) return std::nullopt;
  // These fields belong to other uses of the toolbox, so one with a real value means that this is
  // no run call. "offset": 0 counts as a value; null and "" don't.
  for (const char* other : {"open", "search", "resource", "server", "offset", "kind", "limit", "cursor"}) {
    const json::Value* value = parsed->find(other);
    const bool filledIn = value && (value->isNull() || (value->string() && value->string()->empty()));
    if (value && !filledIn) return std::nullopt;
  }
  const std::string* target = json::stringMember(*parsed, "run");
  if (!target || text::trim(*target).empty()) return std::nullopt;
  RunCall call{*target, "{}"};
  if (const json::Value* inner = parsed->find("arguments"); inner) {
    const auto object = objectArgumentValue(*inner);
    if (!object) return std::nullopt;
    call.arguments = json::toText(*object);
    // Remembers that the arguments came as text, since call.arguments looks the same either way.
    call.argumentsWereText = inner->string() != nullptr;
  }
  return call;
}

// Any other call comes back unchanged. The name is trimmed here because parseCall checks for a
// blank target but hands it on as written.
ToolCall toolbox::unwrapRunCall(const ToolCall& call) {
  auto inner = parseCall(call.name, call.arguments);
  if (!inner) return call;
  ToolCall unwrapped = call;
  unwrapped.name = text::trim(inner->target);
  unwrapped.arguments = std::move(inner->arguments);
  return unwrapped;
}

// In a run call only the "arguments" member is replaced, so the target and the other fields stay;
// text that isn't JSON becomes an empty object there. Any other call takes the new text as it is.
void toolbox::setRunArguments(ToolCall& call, std::string_view arguments) {
  auto outer = parseCall(call.name, call.arguments) ? json::parseObject(call.arguments) : std::nullopt;
  if (outer) outer->set("arguments", json::parse(arguments).value_or(json::Object()));
  call.arguments = outer ? json::toText(*outer) : std::string(arguments);
}

TwoFormText toolbox::staleServersMessage(std::string_view name) {
  return TwoFormText::naming(
      "{} is not available to this work: the session's MCP servers changed after it began. Work that starts "
      "later sees the current servers.",
      name);
}

TwoFormText toolbox::hostToolMessage(std::string_view name) {
  return TwoFormText::naming("{} is one of this host's tools; call it directly.", name);
}

TwoFormText toolbox::notFoundMessage(std::string_view name) {
  TwoFormText message =
      TwoFormText::naming("No tool named {} is in the toolbox. Use toolbox search to find it.", name);
  // The user sees the title if the name yields one, otherwise the name itself, sanitized because
  // it comes from outside.
  const auto title = mcpTitles::titleFromToolName(name);
  message.displayText =
      title ? "tarv can't find " + *title + "." : "tarv has no tool named " + text::sanitized(name) + ".";
  return message;
}

TwoFormText toolbox::notInMenuMessage(std::string_view name) {
  return TwoFormText::naming("Nothing named {} is in the toolbox menu. Use toolbox search to find it.", name);
}

namespace {

// Whether the dot at `dot` ends a sentence: not within "v1.2", nor after "e.g." and the like.
bool endsSentence(std::string_view text, std::size_t dot) {
  constexpr std::string_view shortened[] = {"e.g", "i.e", "etc", "vs", "incl", "approx", "no"};
  if (dot + 1 < text.size() && !text::isSpace(text[dot + 1])) return false;
  const std::size_t next = text.find_first_not_of(text::wideBlanks, dot + 1);
  // A small letter after the blank means that the sentence goes on.
  if (next != text.npos && text::isLower(text[next])) return false;
  // Without a separator this is npos, and npos + 1 wraps to 0, the start of the text.
  const std::size_t before = text.substr(0, dot).find_last_of(" \t\n(,;");
  // A dot at the very end counts even after "etc"; elsewhere the word before it must not be a
  // known short form.
  return next == text.npos || !text::isOneOf(text.substr(before + 1, dot - before - 1), shortened);
}

// Turns a limit in characters into bytes without splitting a UTF-8 sequence. Shorter text gives
// its full size.
std::size_t bytesOfCharacters(std::string_view text, std::size_t count) {
  std::size_t at = 0;
  for (; count > 0 && at < text.size(); --count) at += utf8::decodeAt(text, at).length;
  return at;
}

}  // namespace

toolSearch::Sentence toolSearch::firstSentence(std::string_view text, std::size_t limit) {
  constexpr std::string_view fullStop = "。";
  text = text::trim(text, text::wideBlanks);
  for (std::size_t dot = 0; (dot = text.find('.', dot)) != text.npos; ++dot) {
    if (!endsSentence(text, dot)) continue;
    text = text.substr(0, dot + 1);
    break;
  }
  // This stop needs no blank after it. The search runs on what the dot has left, so whichever
  // comes first ends the sentence.
  if (const std::size_t stop = text.find(fullStop); stop != text.npos)
    text = text.substr(0, stop + fullStop.size());
  std::size_t cut = bytesOfCharacters(text, limit);
  // False means that the limit cut nothing, even if further sentences were dropped.
  if (cut == text.size()) return {text, false};
  // The cut fell inside a word or right after it, so go back to the last blank, but not past the
  // middle: with a cut at 40 and the blank at 10, the word is split instead of losing most of the
  // text.
  if (!text::isSpace(text[cut])) {
    const std::size_t blank = text.substr(0, cut).find_last_of(text::wideBlanks);
    if (blank != text.npos && blank >= cut / 2) cut = blank;
  }
  text = text.substr(0, cut);
  text = text.substr(0, text.find_last_not_of(" \t\n\v\f\r,;:") + 1);
  return {text, true};
}

// Better entries come first: by match, then by all hits, then by hits in the name. At equal match,
// 2 name and 1 description hits beat 1 and 2. The strict comparison gives false for equals, as
// std::sort demands.
bool toolSearch::resultOrder(const Ranked& a, const Ranked& b) {
  const auto key = [](const Ranked& entry) {
    return std::tuple(entry.match, entry.nameHits + entry.descriptionHits, entry.nameHits);
  };
  return key(a) > key(b);
}

}  // namespace tarv
