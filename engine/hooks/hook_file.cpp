/*
 * Turns the JSON text of a hook configuration into the hooks it accepts and a list of problems.
 * The parser goes down from the top object to event tables, groups and single entries; each level
 * notes its own mistake and leaves, so what stands beside it is still read. An entry passes the
 * checks of its command, timeout and failure mode before it gets a digest and an id and joins the
 * result. Digests of single hooks feed the digest of a whole source, so a change to what is hashed
 * changes both.
 */
#include "engine/hooks/hook_file.h"

#include <fmt/format.h>

#include <cmath>

#include "engine/base/json/json.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"

namespace tarv::hooks {
namespace {

using json::Value;

// The message in readHook spells out 256, and the one in readTimeout 600 seconds, so change them
// together with these limits.
constexpr std::size_t mostHooks = 256;
constexpr std::uint32_t longestMs = 600'000;

// Keys that raise no "unknown key" problem in an entry. Standing here gives a key no effect:
// "model" or "once" is accepted and then passed over.
constexpr std::string_view knownKeys[] = {
    "type",   "command",        "args",  "timeout", "on_failure",    "onFailure",      "async",  "id",
    "shell",  "asyncRewake",    "once",  "headers", "url",           "model",          "prompt", "tool",
    "server", "allowedEnvVars", "input", "if",      "statusMessage", "continueOnBlock"};

// Covers event, matcher text, command, timeout and failure mode. Id, path and source stay out, so
// renaming or moving an entry keeps its digest, while sourceDigest adds the id itself.
digest::Bytes32 digestOf(const Hook& hook) {
  digest::Sha256 sum;
  // The one-character view of "" is a single zero byte. It closes each part, so the words "a", "b"
  // hash differently from "ab".
  const auto add = [&sum](std::string_view text) { sum.update(text).update(std::string_view("", 1)); };
  add(eventName(hook.event));
  add(hook.matcherText);
  // Without this word, the string "a b" and the list ["a b"] would hash alike, though only the
  // first goes to a shell.
  add(hook.shell ? "shell" : "argv");
  for (const std::string& word : hook.command) add(word);
  add(std::to_string(hook.timeoutMs));
  sum.update(hook.blockOnFailure ? "block" : "proceed");
  return sum.finish();
}

// Six bytes with two hex digits each give 12 characters; the padding turns a byte of 7 into "07".
std::string shortId(const digest::Bytes32& digest) {
  std::string id;
  for (std::size_t at = 0; at < 6; ++at) id += fmt::format("{:02x}", digest[at]);
  return id;
}

class Parser {
 public:
  Parser(Source source, std::string_view workspace) : source_(source), workspace_(workspace) {}

  HookFile parse(std::string_view text) {
    auto document = json::parse(text);
    if (!document) {
      problem("", fmt::format("not valid JSON: {}", errorName(document.error())));
    } else if (!document->object()) {
      problem("", "the file must hold a JSON object");
    } else {
      readTop(*document);
    }
    // Moves the result out, so one Parser serves one call.
    return std::move(file_);
  }

 private:
  bool isProfile() const { return source_ == Source::profile; }
  // The files of other agents hold much that is not ours to judge.
  bool isStrict() const { return !usesOutsideNames(source_); }

  // Returns nothing, so that callers can write "return problem(...)" to note a mistake and leave
  // in one step.
  void problem(std::string path, std::string message) {
    file_.problems.push_back({std::move(path), std::move(message)});
  }

  // Only reports: the object with the unknown key stays in use. The caller must have checked that
  // the value is an object, as it is dereferenced here.
  void refuseUnknown(const Value& object, std::string_view path, std::span<const std::string_view> known) {
    if (!isStrict()) return;
    for (const auto& [key, value] : *object.object()) {
      if (!text::isOneOf(key, known))
        problem(path.empty() ? key : fmt::format("{}.{}", path, key), fmt::format("unknown key \"{}\"", key));
    }
  }

  void readTop(const Value& top) {
    // Read before the workspaces, so the file's general hooks come first when the limit is reached
    // or an id repeats.
    if (const Value* hooks = top.find("hooks")) readTable(*hooks, "hooks", source_);
    const Value* workspaces = top.find("workspaces");
    const Value* claude = top.find("claude_settings");
    if (isProfile()) {
      if (workspaces) readWorkspaces(*workspaces);
      if (claude && !claude->boolean()) problem("claude_settings", "claude_settings must be true or false");
      file_.claudeSettings = claude && claude->boolean().value_or(false);
    } else if (isStrict()) {
      for (const auto& [value, name] : {std::pair(workspaces, "workspaces"), {claude, "claude_settings"}}) {
        if (value) problem(name, fmt::format("{} is read only from the profile hook file", name));
      }
    }
    // The two profile keys are listed for project files as well; otherwise each would be reported
    // a second time as unknown.
    constexpr std::string_view known[] = {"hooks", "workspaces", "claude_settings", "$schema"};
    refuseUnknown(top, "", known);
  }

  // Looks only at the entry whose key equals the workspace path; mistakes in other entries go
  // unreported. Its hooks get a source of their own, and so a digest apart from the profile's.
  void readWorkspaces(const Value& all) {
    if (!all.object()) return problem("workspaces", "workspaces must be an object");
    const Value* entry = workspace_.empty() ? nullptr : all.find(workspace_);
    if (!entry) return;
    if (!entry->object()) return problem("workspaces", "a workspace must be an object");
    const std::string path = fmt::format("workspaces[\"{}\"]", workspace_);
    if (const Value* hooks = entry->find("hooks")) readTable(*hooks, path + ".hooks", Source::workspace);
    constexpr std::string_view known[] = {"hooks"};
    refuseUnknown(*entry, path, known);
  }

  void readTable(const Value& table, const std::string& path, Source source) {
    if (!table.object()) return problem(path, "hooks must be an object");
    for (const auto& [name, groups] : *table.object()) {
      const std::string eventPath = fmt::format("{}.{}", path, name);
      const auto event = parseEventName(name);
      if (!event) {
        problem(eventPath, fmt::format("unknown event \"{}\"", name));
      } else if (!groups.array()) {
        problem(eventPath, name + " must be a list");
      } else {
        for (std::size_t at = 0; at < groups.array()->size(); ++at)
          readGroup((*groups.array())[at], fmt::format("{}[{}]", eventPath, at), *event, source);
      }
    }
  }

  // A bad matcher or a missing list costs the whole group. After that, each entry is judged by
  // itself.
  void readGroup(const Value& group, const std::string& path, HookEvent event, Source source) {
    if (!group.object()) return problem(path, "a hook group must be an object");
    const Value* given = group.find("matcher");
    if (given && !given->string()) return problem(path, "matcher must be a string");
    std::string matcher = given ? *given->string() : "";
    // The hooks are kept and run without the matcher. "*" passes without a note but stays in
    // matcherText, so its digest differs from that of an empty matcher.
    if (traits(event).matching == Matching::nothing && !matcher.empty() && matcher != "*") {
      problem(path, fmt::format("{} has no matcher; this matcher is ignored", eventName(event)));
      matcher.clear();
    }
    auto compiled = Matcher::compile(matcher);
    if (!compiled) {
      return problem(path, compiled.error() == Error::MatcherTooLong
                               ? "matcher is longer than 1024 bytes"
                               : fmt::format("matcher \"{}\" is not valid", matcher));
    }
    const Value* entries = group.find("hooks");
    if (!entries || !entries->array()) return problem(path, "a hook group needs a \"hooks\" list");
    constexpr std::string_view known[] = {"matcher", "hooks"};
    refuseUnknown(group, path, known);
    for (std::size_t at = 0; at < entries->array()->size(); ++at) {
      Hook hook{.event = event,
                .matcherText = matcher,
                .matcher = *compiled,
                .source = source,
                .path = fmt::format("{}.hooks[{}]", path, at)};
      if (auto refusal = readHook((*entries->array())[at], hook); !refusal.empty())
        problem(hook.path, std::move(refusal));
    }
  }

  // Why the hook is left out; empty when it is not.
  std::string readHook(const Value& entry, Hook& hook) {
    // Counts accepted hooks only, so refused entries use up no place.
    if (file_.hooks.size() == mostHooks) {
      // The first surplus entry reports the limit. Later ones return an empty text and are left
      // out without a further note.
      if (std::exchange(tooMany_, true)) return {};
      return "this file has more than 256 hooks; tarv reads the first 256";
    }
    if (!entry.object()) return "a hook must be an object";
    const std::string_view type = json::textMember(entry, "type");
    if (text::isOneOf(type, {"http", "prompt", "agent", "mcp_tool"}))
      return fmt::format("type \"{}\" is not supported yet", type);
    if (type != "command") return "type must be \"command\"";
    // It would run at calls that it is not meant for.
    if (entry.find("if")) return "\"if\" is not supported yet; this hook is skipped";
    // These fill in what the digest covers, so they must run before addHook. The first refusal
    // ends the entry.
    for (auto read : {&Parser::readCommand, &Parser::readTimeout, &Parser::readFailure}) {
      if (auto refusal = (this->*read)(entry, hook); !refusal.empty()) return refusal;
    }
    if (const Value* async = entry.find("async"); async && async->boolean() == true)
      problem(hook.path, "async hooks are not supported yet; this hook runs and tarv waits for it");
    return addHook(entry, std::move(hook));
  }

  // A string is text for the shell and a list is a program with its arguments. "args" turns the
  // string into a program name: "a b" with ["c"] becomes the two words "a b" and "c", with no
  // shell. Even an empty "args" list makes this switch.
  std::string readCommand(const Value& entry, Hook& hook) {
    const Value* command = entry.find("command");
    const std::string* line = command ? command->string() : nullptr;
    const auto words = command ? texts(*command) : std::nullopt;
    const bool holdsEmpty = words && std::ranges::find(*words, "") != words->end();
    // For a string only emptiness matters. A list is refused when it is empty, holds something
    // other than strings, or has an empty word, as in ["a", ""].
    if (line ? line->empty() : !words || words->empty() || holdsEmpty)
      return "command must be a non-empty string or a list of strings";
    hook.shell = line != nullptr;
    hook.command = line ? std::vector{*line} : *words;

    const Value* args = entry.find("args");
    if (!args) return {};
    const auto more = texts(*args);
    if (!more) return "args must be a list of strings";
    if (!hook.shell) return "args needs a command string";
    hook.shell = false;
    hook.command.insert(hook.command.end(), more->begin(), more->end());
    return {};
  }

  // One element that is not a string spoils the whole list. An empty list gives an empty vector,
  // not nullopt, so callers must check for that themselves.
  static std::optional<std::vector<std::string>> texts(const Value& list) {
    if (!list.array()) return std::nullopt;
    std::vector<std::string> all;
    for (const Value& one : *list.array()) {
      if (!one.string()) return std::nullopt;
      all.push_back(*one.string());
    }
    return all;
  }

  std::string readTimeout(const Value& entry, Hook& hook) {
    const Value* timeout = entry.find("timeout");
    if (!timeout) return {};
    const double seconds = timeout->real().value_or(0);
    // Written as a negation so that NaN is refused too. A value that is not a number has become 0
    // above and ends here as well.
    if (!(seconds > 0)) return "timeout must be a number of seconds above 0";
    const double ms = std::round(seconds * 1000);
    if (ms > longestMs) problem(hook.path, "timeout is above 600 seconds; tarv uses 600");
    // Clamped before the cast, since a double outside the range of the integer must not be
    // converted. 1.5 seconds give 1500, 0.0001 rounds to 0 and becomes 1, and 601 becomes 600000.
    hook.timeoutMs = static_cast<std::uint32_t>(std::clamp<double>(ms, 1, longestMs));
    return {};
  }

  // Both spellings may appear if they mean the same: "continue" and "proceed" agree, "block" and
  // "continue" do not. With neither, a failure does not block.
  std::string readFailure(const Value& entry, Hook& hook) {
    std::optional<bool> block;
    for (const char* name : {"on_failure", "onFailure"}) {
      const Value* value = entry.find(name);
      if (!value) continue;
      const std::string_view word = json::textMember(entry, name);
      if (!text::isOneOf(word, {"block", "continue", "proceed"}))
        return "on_failure must be \"block\" or \"continue\"";
      const bool blocks = word == "block";
      // For the first spelling found, value_or returns its own meaning, so it can't disagree with
      // itself.
      if (block.value_or(blocks) != blocks) return "on_failure and onFailure disagree";
      block = blocks;
    }
    hook.blockOnFailure = block.value_or(false);
    return {};
  }

  std::string addHook(const Value& entry, Hook hook) {
    if (const Value* id = entry.find("id")) {
      if (!id->string() || !isValidHookId(*id->string()))
        return "id must be 1 to 128 letters, digits, dots, dashes, or underscores";
      hook.id = *id->string();
    }
    refuseUnknown(entry, hook.path, knownKeys);
    // Comes after all readers have filled the hook, and before the short id that is cut from it.
    hook.digest = digestOf(hook);
    if (hook.id.empty()) hook.id = shortId(hook.digest);
    // The first holder keeps the id. Two equal entries without ids get the same short id, so the
    // second is refused.
    if (std::ranges::find(file_.hooks, hook.id, &Hook::id) != file_.hooks.end())
      return fmt::format("id \"{}\" is used twice; this hook is skipped", hook.id);
    file_.hooks.push_back(std::move(hook));
    return {};
  }

  const Source source_;
  const std::string_view workspace_;
  HookFile file_;
  bool tooMany_ = false;
};

}  // namespace

// Indexed by the enum's value, so the names must keep the order of Source.
std::string_view sourceName(Source source) {
  constexpr std::string_view names[] = {"profile", "workspace", "project", "claude_user", "claude_project"};
  return names[static_cast<std::size_t>(source)];
}

std::string commandText(const Hook& hook) {
  // readCommand lets no empty command through, which front() relies on.
  if (hook.shell) return hook.command.front();
  std::string text;
  for (const std::string& word : hook.command) {
    if (!text.empty()) text += ' ';
    text += text::quoteArgument(word);
  }
  return text;
}

bool isValidHookId(std::string_view id) {
  return text::isName(id, 128, ".-_");
}

// Depends on the order of the hooks: swapping two of them changes the result, as does a new id.
digest::Bytes32 HookFile::sourceDigest(Source source) const {
  digest::Sha256 sum;
  for (const Hook& hook : hooks) {
    if (hook.source != source) continue;
    std::string size;
    // Writes the id's length as eight bytes, lowest first: 12 gives 0c and seven zeros. The length
    // marks where the id ends and the digest begins.
    for (std::size_t length = hook.id.size(), at = 0; at < 8; ++at, length >>= 8)
      size += static_cast<char>(length & 0xff);
    sum.update(size).update(hook.id);
    sum.update({reinterpret_cast<const char*>(hook.digest.data()), hook.digest.size()});
  }
  return sum.finish();
}

HookFile parseHookFile(std::string_view text, Source source, std::string_view workspace) {
  return Parser(source, workspace).parse(text);
}

}  // namespace tarv::hooks
