// vision: what is on images, for a model that can't see them itself.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"
#include "engine/providers/call.h"

namespace tarv {

// The run's model with eyes, and what there is to see.
class VisionService {
 public:
  virtual ~VisionService() = default;

  // That the user has attached to the session.
  virtual const std::vector<ImageEntry>& images() const = 0;
  // Bytes that the model may answer with.
  virtual std::uint64_t answerLimit() const = 0;
  // Adds the model and how it is reached.
  virtual ModelCallOutcome ask(ModelCallRequest request) = 0;
};

namespace vision {

ParsedCall parseCall(ToolContext& context, std::string_view arguments);

inline constexpr ToolDef toolRow{
    .text = &toolTexts::vision,
    .subjectLabel = "images",
    .present = "Inspecting",
    .past = "Inspected",
    .kind = ToolKind::vision,
    .asksOutsideAuto = true,
    .needsReview = true,
    .parse = parseCall,
};

}  // namespace vision
}  // namespace tarv
