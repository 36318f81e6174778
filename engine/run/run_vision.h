// The model with eyes of a run, and the pictures that it may be asked about.
#pragma once

#include "engine/conversation/frame.h"
#include "engine/run/run_base.h"
#include "engine/vision/vision_tool.h"

namespace tarv {

class RunVision final : public VisionService {
 public:
  explicit RunVision(const RunBase& base) : base_(base) {}  // lent

  void beginTurn(std::span<const ConversationFrame> history, const UserInput& prompt);
  void useObserver(ModelCallObserver* observer) { observer_ = observer; }
  // False where neither the provider nor the settings have such a model.
  bool available() const { return !model_.empty(); }

  const std::vector<ImageEntry>& images() const override { return images_; }
  std::uint64_t answerLimit() const override;
  ModelCallOutcome ask(ModelCallRequest request) override;

 private:
  const RunBase& base_;
  ModelCallObserver* observer_ = nullptr;
  std::string model_;
  std::vector<ImageEntry> images_;
};

}  // namespace tarv
