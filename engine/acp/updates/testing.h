// Updates as a client would get them, for tests.
#pragma once

#include <fmt/format.h>

#include "engine/acp/testing.h"
#include "engine/acp/updates/update_sink.h"
#include "engine/base/json/json.h"

namespace tarv::acp::test {

// Stands in for a client by keeping the updates in memory, and renders them as short lines that a
// test can compare. Setting `broken` makes send() fail with WriteFailed and record nothing. The
// mutex guards the list, so updates may be sent from several threads; the message numbers are not
// under it.
class RecordedUpdates final : public UpdateSink {
 public:
  Result<> send(std::string_view update, std::string_view) override {
    const std::lock_guard lock(mutex_);
    if (broken) return fail(Error::WriteFailed);
    updates_.emplace_back(update);
    return {};
  }

  // Leaves the list empty: the next call gives just what came after this one.
  std::vector<std::string> take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(updates_, {});
  }

  // One line for each: "agent #1: text", messages numbered as they begin; line feeds as "\n".
  std::string lines() {
    std::string lines;
    for (const std::string& text : take()) {
      const auto update = json::parse(text);
      if (!update) return "no JSON: " + text;
      lines += line(*update) + "\n";
    }
    return lines;
  }

  bool broken = false;

 private:
  std::string line(const json::Value& update) {
    const std::string_view kind = json::textMember(update, "sessionUpdate");
    if (kind == "notice")
      return fmt::format("{}: {}", json::textMember(update, "severity"), json::textMember(update, "title"));
    // Kinds without a short form are shown as their whole JSON.
    if (!kind.ends_with("_chunk")) return json::toText(update);
    std::string who(kind.substr(0, kind.find('_')));
    const json::Value* content = update.find("content");
    if (const std::string* id = json::stringMember(update, "messageId")) {
      // The first id gets 1, the next new one 2, and a known id keeps its number, also across
      // calls of lines().
      const auto [known, added] = messages_.try_emplace(*id, messages_.size() + 1);
      who += fmt::format(" #{}", known->second);
    }
    if (const json::Value* meta = update.find("_meta")) who += " " + json::toText(*meta);
    std::string text(json::textMember(*content, "text"));
    // Each line feed grows to two characters; the step lands on the "n", so the search goes on
    // behind the backslash.
    for (std::size_t at = 0; (at = text.find('\n', at)) != text.npos; ++at) text.replace(at, 1, "\\n");
    if (json::textMember(*content, "type") != "text") text = json::toText(*content);
    return who + ": " + text;
  }

  std::mutex mutex_;
  std::vector<std::string> updates_;
  std::map<std::string, std::size_t> messages_;
};

}  // namespace tarv::acp::test
