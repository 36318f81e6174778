/*
 * Keeps a prompt cache alive by sending the last request again shortly before the cache would run
 * out. onRequest ends the old warming and says whether the new request is worth it; start then
 * stores a copy and wakes the worker in run, which waits, sends and judges the reply. The shared
 * state is guarded by mutex_, which is released during a send. generation_ rises with every stop
 * and start, so the worker can tell that its work has been overtaken.
 */
#include "engine/agent/model/cache_warmer.h"

#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/config/values/value_words.h"
#include "engine/providers/build_call.h"
#include "native/threads.h"

namespace tarv {
namespace {

constexpr std::int64_t usualLifetimeMs = 300'000;
constexpr std::int64_t sendLimitMs = 60'000;

std::int64_t lifetime() {
  const auto test = values::parseWholeNumber(env::get("TARV_TEST_CACHE_WARMING_TTL_MS").value_or(""),
                                             static_cast<std::uint64_t>(usualLifetimeMs));
  // A value that does not parse or is below 500 leaves the usual five minutes.
  return test && *test >= 500 ? static_cast<std::int64_t>(*test) : usualLifetimeMs;
}

bool isWorthWarming(const ModelCallRequest& request) {
  return request.model.provider.kind == ProviderKind::gateway &&
         request.model.model.starts_with("anthropic/") && request.options.promptCaching &&
         env::flagDefaultOn("TARV_CACHE_WARMING");
}

}  // namespace

CacheWarmer::CacheWarmer() : lifetimeMs_(lifetime()) {}

CacheWarmer::~CacheWarmer() {
  stop();
  worker_.request_stop();
}

void CacheWarmer::stop() {
  const std::lock_guard lock(mutex_);
  ++generation_;
  warming_.reset();
  // This does not wait for the request to end; run() sees the new generation afterwards and drops
  // the outcome.
  if (sending_) sending_->cancel();
  changed_.notify_all();
}

void CacheWarmer::use(std::shared_ptr<ProviderBackend> provider) {
  // stop() takes mutex_ itself, so it has to come before the lock here.
  stop();
  const std::lock_guard lock(mutex_);
  provider_ = std::move(provider);
}

bool CacheWarmer::onRequest(const ModelCallRequest& request) {
  stop();
  return isWorthWarming(request);
}

void CacheWarmer::start(ModelCallRequest request, std::int64_t sentAtMs) {
  request.readyBody.reset();
  request.options.maxOutputTokens = 1;
  // The repeat must not report to those who follow the real request.
  request.onEvent = nullptr;
  request.observer = nullptr;
  request.admit = nullptr;
  const std::lock_guard lock(mutex_);
  ++generation_;
  // With the usual lifetime this is 30 minutes. Repeats fall due about every 270 seconds, so the
  // sixth comes at 1620 seconds and a seventh, at 1890, would be past the end.
  warming_ = Warming{provider_, std::move(request), sentAtMs, sentAtMs + 6 * lifetimeMs_};
  if (!worker_.joinable()) worker_ = native::tryThread([this](const std::stop_token& ended) { run(ended); });
  changed_.notify_all();
}

// The caller holds mutex_.
void CacheWarmer::end(std::string_view why) {
  log::trace("agent", "event=cache_warming_ended reason={}", why);
  warming_.reset();
}

void CacheWarmer::run(const std::stop_token& ended) {
  std::unique_lock lock(mutex_);
  while (!ended.stop_requested()) {
    if (!warming_) {
      changed_.wait(lock, ended, [this] { return warming_.has_value(); });
      continue;
    }
    const std::uint64_t generation = generation_;
    const std::int64_t due = warming_->lastReadMs + lifetimeMs_ * 9 / 10;
    const std::int64_t now = clock::nowMs();
    if (due > warming_->untilMs) {
      end("cap");
    } else if (now < due) {
      // A stop or start ends the wait early, and the loop then works out everything again, as
      // warming_ may be empty or another.
      changed_.wait_for(lock, ended, std::chrono::milliseconds(due - now),
                        [&] { return generation_ != generation; });
    } else if (now > due + lifetimeMs_ / 20) {  // the machine slept, say
      end("late");
    } else {
      // Copies, because stop() may clear warming_ while the lock is released.
      const auto provider = warming_->provider;
      ModelCallRequest request = warming_->request;
      sending_.emplace();
      request.control.cancel = sending_->token();
      request.control.deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(sendLimitMs);
      lock.unlock();
      const Outcome outcome = send(*provider, std::move(request));
      lock.lock();
      sending_.reset();
      // warming_ may now be empty or belong to a newer request, so this outcome must not touch it.
      if (generation_ != generation) continue;
      if (outcome == Outcome::read)
        warming_->lastReadMs = now;
      else
        end(outcome == Outcome::missed ? "missed" : "failed");
    }
  }
}

CacheWarmer::Outcome CacheWarmer::send(ProviderBackend& provider, ModelCallRequest request) {
  CallFailureNote note;
  const ModelCallOutcome outcome = providers::buildCallOutcome(provider, std::move(request), note);
  const auto* reply = outcome ? std::get_if<ModelReply>(&*outcome) : nullptr;
  if (!reply) return Outcome::failed;
  const std::uint64_t read = reply->usage.cacheRead.value_or(0);
  // Reading 5000 tokens and writing 200 is a hit. Reading 1000 and writing 5000 is a miss, since
  // most of the prompt had to be stored anew.
  return read == 0 || reply->usage.cacheWrite.value_or(0) > read ? Outcome::missed : Outcome::read;
}

}  // namespace tarv
