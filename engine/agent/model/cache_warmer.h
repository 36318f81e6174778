// Keeps a provider's prompt cache alive while the user thinks: the next turn then doesn't pay for the whole
// conversation again. Repeats the last request, with an answer of one token, shortly before the cache would
// expire.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "engine/providers/backend.h"

namespace tarv {

// Lives as long as its session. May be used from several threads.
class CacheWarmer {
 public:
  CacheWarmer();
  ~CacheWarmer();

  // A turn begins: its requests go there.
  void use(std::shared_ptr<ProviderBackend> provider);
  // Before a request: what was sent last is worth nothing any more. Whether this one can be kept warm; only
  // Anthropic's models behind the gateway charge for a cache that has expired.
  bool onRequest(const ModelCallRequest& request);
  // It was answered.
  void start(ModelCallRequest request, std::int64_t sentAtMs);

 private:
  enum class Outcome : std::uint8_t { read, missed, failed };
  struct Warming {
    std::shared_ptr<ProviderBackend> provider;
    ModelCallRequest request;
    std::int64_t lastReadMs = 0;  // of the cache
    std::int64_t untilMs = 0;     // then it is given up
  };

  void stop();
  void run(const std::stop_token& ended);
  void end(std::string_view why);
  static Outcome send(ProviderBackend& provider, ModelCallRequest request);

  const std::int64_t lifetimeMs_;  // of the cache
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::shared_ptr<ProviderBackend> provider_;
  std::optional<Warming> warming_;
  std::uint64_t generation_ = 0;  // another one for each start and stop
  std::optional<CancelSource> sending_;
  std::jthread worker_;  // from the first start on
};

}  // namespace tarv
