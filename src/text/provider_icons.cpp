/*
 * Picks the icon for a provider and its model from words found in their names. provider_icon folds
 * both names and decides which one is asked first: the provider's as a rule, but the model's when
 * the provider is one of the hosts. brand_icon then goes through marks from the top, and an empty
 * result sends the search on to the other name. If that is empty too, neither name is known.
 */
#include "engine/base/text/text.h"
#include "src/text/display.h"
#include "src/text/words.h"

namespace tarv::brand {
namespace {

// The first word that a name holds decides, so hosts stand before makers and makers before families.
struct Mark {
  // A leading '^' ties the word to the name's beginning: without it, o3 would also be found in
  // "solo3". Never empty, as brand_icon reads its first character.
  std::string_view word;
  // Left out, it is the word itself, so an entry with '^' has to name its icon.
  std::string_view icon = word;
};
// Where one word is part of another, the longer must go first: ollama stands above llama, or it
// would get the icon meta. Order also settles names that hold two words: "github-copilot" has to
// meet copilot before github.
constexpr Mark marks[] = {{"volcengine"},
                          {"byteplus", "bytedance"},
                          {"tencent"},
                          {"baidu"},
                          {"hyperbolic"},
                          {"upstage"},
                          {"replicate"},
                          {"cloudflare"},
                          {"bytedance"},
                          {"alibaba"},
                          {"ai21"},
                          {"siliconflow", "siliconcloud"},
                          {"baseten"},
                          {"chutes"},
                          {"novita"},
                          {"venice"},
                          {"inception"},
                          {"codex", "openai"},
                          {"chatgpt", "openai"},
                          {"openai"},
                          {"^gpt", "openai"},  // at the beginning only
                          {"^o3", "openai"},
                          {"^o4", "openai"},
                          {"grok"},
                          {"xai", "grok"},
                          {"claude"},
                          {"anthropic", "claude"},
                          {"gemini"},
                          {"google", "gemini"},
                          {"deepseek"},
                          {"ollama"},
                          {"openrouter"},
                          {"qwen"},
                          {"llama", "meta"},
                          {"meta"},
                          {"mistral"},
                          {"codestral", "mistral"},
                          {"groq"},
                          {"opencode"},
                          {"kimi"},
                          {"moonshot", "kimi"},
                          {"glm", "zai"},
                          {"zai"},
                          {"zhipu", "zai"},
                          {"cerebras"},
                          {"together"},
                          {"fireworks"},
                          {"copilot", "githubcopilot"},
                          {"github"},
                          {"lmstudio"},
                          {"lm-studio", "lmstudio"},
                          {"minimax"},
                          {"perplexity"},
                          {"sonar", "perplexity"},
                          {"cohere"},
                          {"command-", "cohere"},
                          {"huggingface"},
                          {"apple"},
                          {"mimo", "xiaomimimo"},
                          {"xiaomi", "xiaomimimo"},
                          {"nebius"},
                          {"sambanova"},
                          {"deepinfra"},
                          {"nvidia"},
                          {"nemotron", "nvidia"}};

// Some of these have a mark of their own, such as groq; it is used when the model's name gives
// none.
constexpr std::string_view hosts[] = {
    "gateway",  "requesty",  "kilo",     "poe",         "nano-gpt",    "wandb",         "digitalocean",
    "scaleway", "ovhcloud",  "friendli", "featherless", "parasail",    "nvidia",        "hyperbolic",
    "vllm",     "llama-cpp", "jan",      "ollama",      "openrouter",  "together",      "fireworks",
    "groq",     "cerebras",  "lmstudio", "github",      "huggingface", "deepseek-proxy"};

std::string_view brand_icon(std::string_view name) {
  // Both spellings contain llama and would get the icon meta; the empty result lets the other name
  // decide.
  if (name.contains("llama-cpp") || name.contains("llama.cpp")) return {};
  for (const Mark& mark : marks) {
    if (mark.word[0] == '^' ? name.starts_with(mark.word.substr(1)) : name.contains(mark.word))
      return mark.icon;
  }
  return {};
}

}  // namespace

std::string_view provider_icon(std::string_view provider, std::string_view model) {
  std::string first = words::folded(provider), second = words::folded(model);
  const bool is_host =
      std::ranges::any_of(hosts, [&](std::string_view host) { return first.contains(host); });
  // With provider "groq" and model "llama-3" the model is asked first and gives meta; with a model
  // that no mark knows, groq gives its own icon.
  if (is_host) std::swap(first, second);
  const std::string_view icon = brand_icon(first);
  return icon.empty() ? brand_icon(second) : icon;
}

}  // namespace tarv::brand
