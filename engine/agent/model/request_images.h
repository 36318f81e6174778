// Images of a conversation that a request can't carry: the model reads a note in their place that says why,
// and what it can do instead.
#pragma once

#include <vector>

#include "engine/agent/model/provider_memory.h"
#include "engine/config/connections/model_entry.h"
#include "engine/conversation/message.h"

namespace tarv::model {

bool hasImages(const Conversation& messages);
ImageDigest digestOf(const ImageEntry& image);
ImageDigest digestOf(const ToolImage& image);
// In the order of the request.
std::vector<ImageDigest> imageDigests(const Conversation& messages);

struct ImageRules {
  ImageSupport support = ImageSupport::native;
  bool visionTool = false;  // by which a model that can't see has them looked at
  std::vector<ImageDigest> refused;
};

// Leaves out what the session no longer has, what the model can't take and what the provider refuses.
void replaceImages(Conversation& messages, const ImageRules& rules);
// Leaves out the first `count`, to save space.
void withholdOldestImages(Conversation& messages, std::size_t count);

// Whether an image that the user attached has a form that no provider takes.
bool isUnfit(const ImageEntry& image);

}  // namespace tarv::model
