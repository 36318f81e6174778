// What is known about models before their provider is asked.
#include "engine/base/text/text.h"
#include "src/config/providers.h"

namespace tarv::config {
namespace {

using json::Object;
using json::Value;

// Request fields for each effort that a model takes.
Value openai_efforts(bool with_xhigh) {
  // Keys are effort names and values are the request fields to send, so "low" maps to
  // {"reasoning_effort":"low"}.
  Object efforts;
  for (const char* effort : {"low", "medium", "high", "xhigh"}) {
    // The loop may stop here because "xhigh" stands last; an effort listed after it would be lost
    // as well when with_xhigh is false.
    if (effort == std::string_view("xhigh") && !with_xhigh) break;
    efforts.push_back({effort, Object{{"reasoning_effort", effort}}});
  }
  return efforts;
}

// Here the effort has an object of its own, output_config, beside a thinking object that is the
// same for every name. The efforts keep the order in which the caller names them.
Value adaptive_efforts(std::initializer_list<const char*> names) {
  Object efforts;
  for (const char* effort : names) {
    efforts.push_back({effort, Object{{"thinking", Object{{"type", "adaptive"}, {"display", "summarized"}}},
                                      {"output_config", Object{{"effort", effort}}}}});
  }
  return efforts;
}
Value adaptive_five() {
  return adaptive_efforts({"low", "medium", "high", "xhigh", "max"});
}
// Lacks "xhigh", for the models that don't take it.
Value adaptive_four() {
  return adaptive_efforts({"low", "medium", "high", "max"});
}

// For models whose thinking is steered by a token count: the effort's name isn't sent, just its
// budget. So "medium" gives {"thinking":{"type":"enabled","budget_tokens":8192}}.
Value budget_efforts() {
  Object efforts;
  for (const auto& [effort, tokens] : {std::pair("low", 2048), std::pair("medium", 8192),
                                       std::pair("high", 16384), std::pair("max", 32768)}) {
    efforts.push_back({effort, Object{{"thinking", Object{{"type", "enabled"}, {"budget_tokens", tokens}}}}});
  }
  return efforts;
}

// The three efforts carry the same fields, which turn thinking on and name no level.
Value deepseek_efforts() {
  Object efforts;
  for (const char* effort : {"low", "medium", "high"}) {
    efforts.push_back({effort, Object{{"thinking", Object{{"type", "enabled"}}}}});
  }
  return efforts;
}

Value metadata(int context_window, int max_output_tokens, bool vision, Value efforts = {}) {
  Value value = Object{{"context_window", context_window},
                       {"max_output_tokens", max_output_tokens},
                       {"supports_tool_use", true},
                       {"supports_vision", vision}};
  // Without efforts the member is left out altogether instead of being stored as null.
  if (!efforts.isNull()) value.set("reasoning_efforts", std::move(efforts));
  return value;
}

Value claude(int context_window, Value efforts) {
  return metadata(context_window, 64000, true, std::move(efforts));
}

// Grouped by the efforts that the ids take. An id belongs in one group, since push_back appends
// without looking for an earlier entry.
Value claude_models() {
  Object models;
  for (const char* id :
       {"claude-fable-5-2", "claude-opus-5-6", "claude-opus-5-5", "claude-opus-5", "claude-opus-4-8",
        "claude-opus-4-7", "claude-sonnet-5-6", "claude-sonnet-5-5", "claude-sonnet-5", "claude-haiku-5-5"}) {
    models.push_back({id, claude(1000000, adaptive_five())});
  }
  for (const char* id : {"claude-opus-4-6", "claude-sonnet-4-6"}) {
    models.push_back({id, claude(1000000, adaptive_four())});
  }
  for (const char* id : {"claude-haiku-4-5", "claude-haiku-4-5-20251001"}) {
    models.push_back({id, claude(200000, budget_efforts())});
  }
  return models;
}

Value deepseek_models() {
  return Object{{"deepseek-flash", metadata(1000000, 65536, false, deepseek_efforts())},
                {"deepseek-v4-pro", metadata(1000000, 65536, false, deepseek_efforts())},
                {"deepseek-chat", metadata(131072, 8192, false, deepseek_efforts())},
                {"deepseek-reasoner", metadata(131072, 65536, false, deepseek_efforts())}};
}

}  // namespace

// The name is tried first and the protocol only helps where no earlier name matched. A provider
// "my-llm" with "anthropic-messages" gets a window of 200000 and thinking budgets, and the same
// provider with another protocol falls to the last line.
ModelCatalog builtin_model_catalog(std::string_view name, std::string_view protocol) {
  const auto is = [&](std::initializer_list<std::string_view> names) { return text::isOneOf(name, names); };
  // The second member is an empty object, not null, because definition() looks up and sets models
  // in it.
  const auto all = [](Value defaults) { return ModelCatalog{std::move(defaults), Object()}; };
  if (is({"xai"})) return all(metadata(256000, 16384, true, openai_efforts(false)));
  if (is({"gemini"})) return all(metadata(1000000, 65536, true, openai_efforts(false)));
  if (is({"openai", "copilot", "openrouter"}))
    return all(metadata(128000, 16384, true, openai_efforts(true)));
  if (is({"qwen", "kimi-code", "moonshot"})) return all(metadata(131072, 16384, true, openai_efforts(false)));
  if (is({"ollama-local", "ollama-cloud", "lmstudio"}))
    return all(metadata(131072, 8192, true, openai_efforts(false)));
  // The defaults serve ids that the list lacks: these get a window of 200000, while
  // "claude-opus-5" has its own entry with 1000000.
  if (is({"anthropic"})) return {claude(200000, adaptive_five()), claude_models()};
  if (is({"deepseek"})) return {metadata(131072, 8192, false, deepseek_efforts()), deepseek_models()};
  if (protocol == "anthropic-messages") return all(metadata(200000, 16384, true, budget_efforts()));
  if (is({"claude-code", "antigravity"})) return all(metadata(200000, 16384, true, openai_efforts(true)));
  // For an unknown provider no efforts are claimed.
  return all(metadata(128000, 8192, false));
}

}  // namespace tarv::config
