// What the backends of Codex and Grok have in common.
#pragma once

#include <functional>
#include <string_view>

#include "engine/base/json/json.h"
#include "engine/providers/backend.h"
#include "engine/providers/exchange.h"

namespace tarv::providers {

// 1 to 1024 bytes, no blanks or control characters.
bool isSubscriptionModel(std::string_view id);

// What `read` makes of the elements of the array `name`. Those that it can't read are left out: one new kind
// of model hides no other. Fails with `invalid` when there is no such array.
Result<std::vector<ModelEntry>> readModels(
    std::string_view body, std::string_view name,
    const std::function<std::optional<ModelEntry>(const json::Value&)>& read, Error invalid);
// The efforts that stand as `member` in the objects of a list.
std::vector<ReasoningEffort> readEfforts(const json::Value* levels, std::string_view member);
bool holdsText(const json::Value* array, std::string_view text);

class SubscriptionBackend : public ProviderBackend {
 public:
  explicit SubscriptionBackend(ProviderKind kind) : ref_{kind, {}, {}} {}

  const ProviderRef& provider() const override { return ref_; }
  ModelCallOutcome call(const ModelCallRequest& request, CallFailureNote& note) override;
  Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                  const std::vector<ToolCall>& calls, bool keepText,
                                                  bool keepReasoning) const override;
  std::optional<std::chrono::milliseconds> listAge() const override { return std::chrono::minutes(1); }
  ModelCapabilities capabilities(std::string_view) const override { return {}; }

 private:
  // Fails when the credential is not this subscription's.
  virtual Result<> check(const Credential* credential) const = 0;
  // Where a call goes and with which headers; `credential` is null when the host adds it on the way.
  virtual Result<StreamTarget> target(const ModelCallRequest& request,
                                      const Credential* credential) const = 0;
  virtual StreamDecoder decoder() const = 0;

  const ProviderRef ref_;
};

}  // namespace tarv::providers
