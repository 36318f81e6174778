// The two orders of the gateway's catalogue, read from the model ids.
#include "engine/base/text/text.h"
#include "engine/providers/gateway_catalog.h"
#include "engine/providers/model_ids.h"

namespace tarv::gateway {
namespace {

using Models = std::vector<const ModelEntry*>;

// The order is the ranking. modelTier compares geminiRank with the literal 3, the length of this
// list, so both must change together.
constexpr std::string_view geminis[] = {"gemini-4-neon", "gemini-4-carbon", "gemini-4-hydrogen"};

// Text that is not in the list gets the list's size, which ranks it behind all entries.
template <std::size_t size>
int placeIn(const std::string_view (&list)[size], std::string_view text) {
  return static_cast<int>(std::ranges::find(list, text) - std::begin(list));
}

// An id without a slash is its own route, as substr takes everything when find fails. The result
// is a view into the id and lives no longer than it.
std::string_view routeOf(std::string_view id) {
  return id.substr(0, id.find('/'));
}

int providerRank(std::string_view id) {
  constexpr std::string_view routes[] = {"anthropic", "openai", "google",  "xai",
                                         "deepseek",  "meta",   "mistral", "alibaba"};
  // The eight routes rank 0 to 7; an unknown route gets 8 from placeIn, the same as an id with no
  // route.
  return id.contains('/') ? placeIn(routes, routeOf(id)) : 8;
}

int geminiRank(std::string_view id) {
  // Seven is the length of "google/", so an id ranks the same with or without its route:
  // "google/gemini-4-carbon" gives 1.
  if (id.starts_with("google/")) id.remove_prefix(7);
  return placeIn(geminis, id);
}

// Small, old-fashioned and derived models are never recommended.
bool isFeatureCandidate(const ModelEntry& entry) {
  const std::string_view id = entry.id;
  if (text::containsIgnoreCase(id, "claude-sonnet") || entry.fastVariantOf) return false;
  if (id.starts_with("zai/glm-") && id.ends_with("-fast")) return false;
  // Matching by token matters: "gemini" contains "mini", and a plain substring search would drop
  // every Gemini model.
  for (const std::string_view word : {"mini", "nano", "oss", "safeguard"}) {
    if (modelIds::containsToken(id, word)) return false;
  }
  return true;
}

// Lower is better. The first match decides, so an id with both "-flash" and "-thinking" ranks 1
// and not 3.
int variantRank(std::string_view id) {
  if (id.ends_with("-pro")) return 0;
  if (text::containsIgnoreCase(id, "-thinking") || text::containsIgnoreCase(id, "-reasoning")) return 1;
  return text::containsIgnoreCase(id, "-flash") ? 3 : 2;
}

// Newest first, then the plainest name.
bool isBetter(const ModelEntry* a, const ModelEntry* b, bool byVariant = false) {
  if (a->released != b->released) return a->released > b->released;
  // Comes before the length test, which would otherwise prefer the plain name to the longer "-pro"
  // one of the same release.
  if (byVariant && variantRank(a->id) != variantRank(b->id)) return variantRank(a->id) < variantRank(b->id);
  if (a->id.size() != b->id.size()) return a->id.size() < b->id.size();
  // Settles the last ties, so that the choice among different ids does not depend on the order of
  // the input.
  return a->id < b->id;
}

// Builds the recommended order in passes, each skipping ids already placed. Candidates are
// pointers into the caller's vector, which must stay alive and unchanged meanwhile; arranged_
// holds copies. arrange moves its result out, so it is for one call only.
class Arranger {
 public:
  explicit Arranger(const std::vector<ModelEntry>& models) : models_(models) {
    for (const ModelEntry& model : models) {
      if (isFeatureCandidate(model)) candidates_.push_back(&model);
    }
  }

  std::vector<ModelEntry> arrange() {
    // One model of each family takes the top places, in this order. A family without a candidate
    // leaves no gap.
    for (const std::string_view family :
         {"anthropic/claude-fable", "openai/gpt", "xai/grok-build", "anthropic/claude-opus", "zai/glm",
          "deepseek/deepseek", "minimax/minimax"}) {
      takeBest([family](const ModelEntry* model) { return modelFamily(model->id) == family; },
               family == "deepseek/deepseek");
    }
    // These are views into the ids of models_, not of arranged_, whose strings may move as it
    // grows.
    std::vector<std::string_view> routes;
    for (const ModelEntry* model : candidates_) routes.push_back(routeOf(model->id));
    // Sorted first because unique removes only neighbouring duplicates; it also makes the routes
    // follow each other alphabetically.
    std::ranges::sort(routes);
    routes.erase(std::unique(routes.begin(), routes.end()), routes.end());
    for (const std::string_view route : routes) takeOfRoute(route);
    // Everything left over, including models that were no candidates, follows in the order given.
    // Each id thus appears exactly once.
    for (const ModelEntry& model : models_) take(model);
    return std::move(arranged_);
  }

 private:
  bool taken(std::string_view id) const {
    return std::ranges::find(arranged_, id, &ModelEntry::id) != arranged_.end();
  }
  void take(const ModelEntry& model) {
    if (!taken(model.id)) arranged_.push_back(model);
  }

  // Returns whether a model was added; takeOfRoute relies on that to end its loop when nothing
  // eligible is left.
  template <class Eligible>
  bool takeBest(Eligible eligible, bool byVariant = false) {
    const ModelEntry* best = nullptr;
    for (const ModelEntry* model : candidates_) {
      if (!taken(model->id) && eligible(model) && (!best || isBetter(model, best, byVariant))) best = model;
    }
    if (best) arranged_.push_back(*best);
    return best;
  }

  void takeOfRoute(std::string_view route) {
    if (route == "google") {
      // The named Geminis go ahead of any newer Google model, and they count towards the limit
      // below.
      for (const std::string_view gemini : geminis) {
        for (const ModelEntry* model : candidates_) {
          if (model->id == "google/" + std::string(gemini)) take(*model);
        }
      }
    }
    const bool large = route == "anthropic" || route == "openai" || route == "google";
    // Includes what the family pass has placed. With a fable and an opus already there, anthropic
    // gets one more model, not three.
    const auto count = [&] {
      return std::ranges::count(arranged_, route, [](const ModelEntry& model) { return routeOf(model.id); });
    };
    while (count() < (large ? 3 : 2) && takeBest([&](const ModelEntry* model) {
             return routeOf(model->id) == route && isAmongBestOfFamily(model, route);
           })) {
    }
  }

  bool isAmongBestOfFamily(const ModelEntry* model, std::string_view route) const {
    const std::string_view family = modelFamily(model->id);
    // How many of a family's best may be featured. Anthropic is filled up from opus only, OpenAI
    // from two gpt and one codex model, other routes without limit; zero shuts a family out.
    const int places = route == "anthropic" ? (family == "anthropic/claude-opus" ? 3 : 0)
                       : route == "openai"  ? (family == "openai/gpt"         ? 2
                                               : family == "openai/gpt-codex" ? 1
                                                                              : 0)
                                            : std::numeric_limits<int>::max();
    // Compares with all candidates, even those already placed. For openai/gpt with two places, a
    // model passes if at most one of its family is better.
    return std::ranges::count_if(candidates_, [&](const ModelEntry* other) {
             return modelFamily(other->id) == family && isBetter(other, model);
           }) < places;
  }

  const std::vector<ModelEntry>& models_;
  Models candidates_;
  std::vector<ModelEntry> arranged_;
};

}  // namespace

// Lower tiers sort first, and the order of the tests decides: "anthropic/claude-opus-5-preview" is
// 4 for its preview before opus could make it 0. An id that matches nothing gets 1.
int modelTier(std::string_view id) {
  const auto has = [id](std::string_view part) { return text::containsIgnoreCase(id, part); };
  const auto word = [id](std::string_view part) { return modelIds::containsToken(id, part); };
  if (geminiRank(id) < 3) return 0;
  if (has("preview") || word("beta")) return 4;
  if (has("haiku") || word("mini") || word("lite")) return 3;
  if (has("flash")) return 2;
  if (has("opus") || has("sonnet") || modelIds::familyNumberAtLeast(id, "gpt-", 5)) return 0;
  if (word("o1") || word("o3") || word("o4") || word("pro")) return 0;
  return modelIds::familyNumberAtLeast(id, "grok-", 4) ? 0 : 1;
}

// Cuts the id before the first hyphen followed by a digit: "anthropic/claude-opus-4.5" becomes
// "anthropic/claude-opus". The codex test must come first, or those models would fall into
// "openai/gpt".
std::string_view modelFamily(std::string_view id) {
  if (id.starts_with("openai/gpt-") && text::containsIgnoreCase(id, "-codex")) return "openai/gpt-codex";
  if (id.starts_with("deepseek/deepseek-")) return "deepseek/deepseek";
  if (id.starts_with("minimax/minimax-")) return "minimax/minimax";
  const std::size_t slash = id.find('/');
  // Without a route, or with a name of at most one character, there is nothing to cut.
  if (slash == id.npos || slash + 2 >= id.size()) return id;
  for (std::size_t at = slash + 1; at + 1 < id.size(); ++at) {
    if (id[at] == '-' && text::isDigit(id[at + 1])) return id.substr(0, at);
  }
  return id;
}

bool catalogueLessThan(const ModelEntry& a, const ModelEntry& b) {
  const auto key = [](const ModelEntry& model) {
    // False sorts before true, so the negation puts models that can use tools in front, whatever
    // their tier.
    return std::tuple(!model.supports.toolUse, modelTier(model.id), providerRank(model.id),
                      geminiRank(model.id));
  };
  const auto left = key(a), right = key(b);
  if (left != right) return left < right;
  if (a.released != b.released) return a.released > b.released;
  return a.id < b.id;
}

std::vector<ModelEntry> arrangeModels(const std::vector<ModelEntry>& models) {
  return Arranger(models).arrange();
}

}  // namespace tarv::gateway
