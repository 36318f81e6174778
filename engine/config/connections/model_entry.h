// A model of a provider's catalogue, and what the engine knows about a model when it calls it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/provider_ref.h"

namespace tarv {

struct ModelSupport {
  bool toolUse = false;
  bool reasoning = false;
  bool fast = false;
  bool ultrafast = false;
  bool vision = false;
  bool fileInput = false;
  bool webSearch = false;
  bool explicitCaching = false;
  bool implicitCaching = false;
};

struct ModelEntry {
  std::string id;
  std::optional<std::string> name;
  std::string type;  // "language" in every list that the engine reads for itself
  std::int64_t released = 0;
  std::vector<ReasoningEffort> reasoningEfforts;  // in the catalogue's order
  std::optional<std::string> webSearchPrice;
  std::optional<std::string> fastVariantOf;
  std::uint32_t contextWindow = 0;    // tokens, 0 when the catalogue gives none
  std::uint32_t maxOutputTokens = 0;  // likewise
  ModelSupport supports;
  bool ombrelPass = false;
};

// Whether a model reads images itself.
enum class ImageSupport : std::uint8_t { unknown, nonNative, native };

struct ModelCapabilities {
  std::vector<ReasoningEffort> efforts;  // at most 16
  std::optional<std::uint32_t> contextWindow;
  std::optional<std::uint32_t> maxOutputTokens;
  bool known = false;  // a description of the model was found
  ModelSupport supports;
  ImageSupport images = ImageSupport::unknown;
};

namespace connections {

// What the catalogue says of a model, with the fallback's limits where it gives none; the fallback itself
// when the list doesn't hold the model.
ModelCapabilities capabilitiesFor(const std::vector<ModelEntry>& list, std::string_view id,
                                  const ModelCapabilities& fallback);

}  // namespace connections
}  // namespace tarv
