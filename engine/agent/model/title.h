// Has a model name a conversation.
#pragma once

#include <chrono>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <thread>

#include "engine/providers/backend.h"

namespace tarv::titles {

enum class Failure : std::uint8_t { cancelled, notMade, providerFailed, noText, unusable };

struct Refused {
  Failure reason;
  std::string detail;  // the error's or the provider failure's name; may be empty
};

struct Request {
  std::shared_ptr<ProviderBackend> provider;
  std::string model;
  std::string source;   // what to name
  bool recent = false;  // the source is a conversation, not its first prompt
  std::optional<Credential> credential;
  // Another secret of the same account, after the provider has refused this one. May be empty.
  std::function<std::optional<Credential>()> renewCredential;
  CancelToken cancel;
  ModelCallObserver* observer = nullptr;  // null: nobody watches
};

// What of a prompt says what it is about: without the blocks that editors put in front, at most 2048 bytes.
// Nothing for a command such as "/status".
std::optional<std::string_view> sourceText(std::string_view prompt);

// The gateway's quick model where its list has both that one and the session's own.
std::string pickModel(std::string_view sessionModel, std::string_view usual,
                      std::span<const ModelEntry> gatewayModels);

// Takes 15 seconds at most. The title has 60 bytes at most.
std::expected<std::string, Refused> generate(const Request& request);

// The first line of a model's answer as a title; nothing when it gives none.
std::optional<std::string> cleanAnswer(std::string_view answer);

// Makes a title while the conversation goes on.
class Task {
 public:
  explicit Task(Request request);
  ~Task() { cancel_.cancel(); }

  // Whether it is over.
  bool done() const { return done_.token().cancelled(); }
  // Nothing when there is none after this time, or once `cancel` is set. The task is over then.
  std::optional<std::string> take(std::chrono::milliseconds longest, const CancelToken& cancel);

 private:
  CancelSource cancel_;
  CancelSource done_;  // cancelled when the title is there, so that it can be waited for
  std::optional<std::string> title_;
  std::jthread thread_;  // last: it uses the rest
};

}  // namespace tarv::titles
