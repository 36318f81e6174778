/*
 * Keeps the list of Gemini models on offer and says which thinking levels they accept. A fixed
 * table describes the known models; addListedModels reads pages of Google's model list and adds
 * the usable ones that the caller's list lacks. The table wins over the page for limits and
 * efforts of a known model. The same table backs resolveThinkingLevel, so a model known only from
 * a page accepts no explicit effort.
 */
#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/providers/gemini.h"

namespace tarv::gemini {
namespace {

constexpr std::uint32_t contextWindow = 1048576;
constexpr std::uint32_t maxOutput = 65536;
constexpr std::string_view liteAlias = "gemini-flash-lite-latest";

// Gives the shared limits and full support flags; readModel then overwrites some of them for
// models outside the table.
ModelEntry builtin(std::string_view id, std::string_view name, std::initializer_list<const char*> levels) {
  ModelEntry entry{.id = std::string(id), .name = std::string(name), .type = "language"};
  for (const char* level : levels) entry.reasoningEfforts.push_back({level});
  entry.contextWindow = contextWindow;
  entry.maxOutputTokens = maxOutput;
  entry.supports = {.toolUse = true, .reasoning = true, .vision = true};
  return entry;
}

const std::vector<ModelEntry>& known() {
  // Built once, on first use. findBuiltinModel hands out pointers into it, so it must not change
  // afterwards.
  static const std::vector<ModelEntry> models = {
      builtin("gemini-4-neon", "Gemini 4 Neon", {"low", "medium", "high", "xhigh"}),
      builtin("gemini-4-carbon", "Gemini 4 Carbon", {"low", "medium", "high"}),
      builtin("gemini-4-hydrogen", "Gemini 4 Hydrogen", {"low", "medium", "high", "xhigh"}),
      builtin("gemini-3.5-flash-lite", "Gemini 3.5 Flash-Lite", {"minimal", "low", "medium", "high"}),
  };
  return models;
}

// Models that answer with something else than text, or that need another way to be talked to.
bool isSpecial(std::string_view id) {
  // Matched anywhere in the id. The leading dashes matter: "-live" does not hit a name that merely
  // contains "live".
  constexpr std::string_view words[] = {
      "-tts",         "-image",       "nano-banana", "lyria",         "transcribe",  "embedding", "-live",
      "native-audio", "computer-use", "robotics",    "deep-research", "antigravity", "genie"};
  return id.starts_with("gemini-2.5-") ||
         std::ranges::any_of(words, [id](std::string_view word) { return id.contains(word); });
}

bool isModelId(std::string_view id) {
  return !id.empty() && id.size() <= 1024 && std::ranges::all_of(id, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '_';
  });
}

// A count that is missing, zero or not an unsigned integer gives the usual one. Larger counts are
// capped: 4294967296 becomes 4294967295, where a bare cast would give 0.
std::uint32_t tokens(const json::Value& model, std::string_view name, std::uint32_t usual) {
  const json::Value* value = model.find(name);
  const std::uint64_t count = value ? value->unsignedInteger().value_or(0) : 0;
  return count == 0 ? usual : static_cast<std::uint32_t>(std::min<std::uint64_t>(count, 0xffffffff));
}

// Returns nullopt for a model to skip, which is no error. "models/gemini-4-neon" is stripped to
// "gemini-4-neon" before the id is checked.
std::optional<ModelEntry> readModel(const json::Value& model) {
  std::string_view id = json::textMember(model, "name");
  if (!id.starts_with("models/")) return std::nullopt;
  id.remove_prefix(std::string_view("models/").size());
  const json::Value* methods = model.find("supportedGenerationMethods");
  const bool talks =
      methods && methods->array() && std::ranges::any_of(*methods->array(), [](const json::Value& method) {
        return method.string() && *method.string() == "generateContent";
      });
  if (!talks || !isModelId(id) || isSpecial(id)) return std::nullopt;

  const std::string_view name = text::trim(json::textMember(model, "displayName"));
  // Only printable ASCII is shown as a name; bytes of other characters fall outside the range
  // whether char is signed or not. Otherwise the table's name or the id is used.
  const bool plain = !name.empty() && name.size() <= 128 &&
                     std::ranges::all_of(name, [](char c) { return c >= 0x20 && c <= 0x7e; });
  if (const ModelEntry* builtin = findBuiltinModel(id)) {
    ModelEntry entry = *builtin;
    // The ids differ only for the alias: its entry copies the table's data but keeps the alias as
    // id and, if plain, the page's name.
    if (entry.id != id && plain) entry.name = name;
    entry.id = id;
    return entry;
  }
  // The variable above hides the function builtin only within its if. No efforts are listed, as
  // the page's levels are not read.
  ModelEntry entry = builtin(id, plain ? name : id, {});
  entry.contextWindow = tokens(model, "inputTokenLimit", contextWindow);
  entry.maxOutputTokens = tokens(model, "outputTokenLimit", maxOutput);
  const json::Value* thinks = model.find("thinking");
  entry.supports.reasoning = thinks && thinks->boolean() == true;
  return entry;
}

}  // namespace

// Null for an unknown id. The alias yields the entry of the model it stands for, whose id then
// differs from the one asked for.
const ModelEntry* findBuiltinModel(std::string_view id) {
  if (id == liteAlias) id = "gemini-3.5-flash-lite";
  const auto found = std::ranges::find(known(), id, &ModelEntry::id);
  return found == known().end() ? nullptr : &*found;
}

std::vector<ModelEntry> builtinModels() {
  std::vector<ModelEntry> models = known();
  sortModels(models);
  return models;
}

void sortModels(std::vector<ModelEntry>& models) {
  // An id outside `order` gets index 3, so it goes after the three named ones, and the stable sort
  // keeps such models in their given order. Lite, neon, hydrogen becomes hydrogen, neon, lite.
  std::ranges::stable_sort(models, {}, [](const ModelEntry& entry) {
    constexpr std::string_view order[] = {"gemini-4-hydrogen", "gemini-4-neon", "gemini-4-carbon"};
    return std::ranges::find(order, entry.id) - std::begin(order);
  });
}

// Handles one page and returns the token of the next, empty if the page names none. A page without
// "models" is accepted, but one where it is not an array fails before `models` is touched.
Result<std::string> addListedModels(std::string_view page, std::vector<ModelEntry>& models) {
  const auto root = json::parseObject(page);
  const json::Value* list = root ? root->find("models") : nullptr;
  if (!root || (list && !list->array())) return fail(Error::GoogleModelListMalformed);
  if (list) {
    for (const json::Value& element : *list->array()) {
      auto entry = readModel(element);
      // The entry already there wins, so a model repeated within a page or across pages is added
      // once. New ones go to the end; sorting is left to the caller.
      const bool isNew = entry && std::ranges::find(models, entry->id, &ModelEntry::id) == models.end();
      if (isNew) models.push_back(std::move(*entry));
    }
  }
  return std::string(json::textMember(*root, "nextPageToken"));
}

Result<std::optional<std::string_view>> resolveThinkingLevel(std::string_view model,
                                                             const std::optional<ReasoningEffort>& effort) {
  // Nullopt makes the encoder leave thinking_level out. An effort the table does not list for this
  // model is refused rather than replaced by a near one. The returned view is made from the
  // caller's `effort`, which must outlive it.
  if (!effort || effort->automatic()) return std::nullopt;
  const ModelEntry* entry = findBuiltinModel(model);
  if (entry && std::ranges::find(entry->reasoningEfforts, *effort) != entry->reasoningEfforts.end())
    return std::string_view(effort->name);
  log::trace("gateway", "event=thinking_level_refused model={} effort={}", model, effort->name);
  return fail(Error::UnsupportedGoogleThinkingLevel);
}

}  // namespace tarv::gemini
