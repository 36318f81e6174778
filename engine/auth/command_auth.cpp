#include "engine/auth/command_auth.h"

#include <fmt/format.h>

#include <thread>

#include "engine/auth/sign_in_helper.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/config/connections/provider_definition.h"
#include "native/threads.h"

namespace tarv {
namespace {

constexpr std::int64_t expiryMargin = 60;  // seconds

Result<> checkControl(const CallControl& control) {
  const auto checked = control.check();
  return checked || checked.error() == Error::Cancelled ? checked : fail(Error::Timeout);
}

}  // namespace

// One run of a helper, shared by those who wait for it.
struct CommandAuth::Run {
  CancelSource stop;
  std::size_t waiting = 0;
  bool done = false;
  bool failed = false;
};

struct CommandAuth::Slot {
  ConnectionDigest connection;
  std::optional<Token> token;
  std::optional<std::int64_t> expiresAt;
  std::uint32_t delivered = 0;
  std::optional<std::string> failure;
  std::shared_ptr<Run> run;  // while a result is wanted
  std::jthread thread;       // of the latest run

  void trace(std::string_view event, std::string_view more = "") const {
    log::trace("command_auth", "event={} conn={:02x}{:02x}{:02x}{:02x}{}", event, connection[0],
               connection[1], connection[2], connection[3], more);
  }
};

CommandAuth::CommandAuth() = default;

CommandAuth::~CommandAuth() {
  std::unique_lock lock(mutex_);
  for (const auto& slot : slots_) {
    if (slot->run) slot->run->stop.cancel();
    slot->run.reset();
  }
  lock.unlock();
  slots_.clear();
}

CommandAuth::Slot* CommandAuth::find(const ConnectionDigest& connection) const {
  const auto slot = std::ranges::find(slots_, connection, [](auto& s) { return s->connection; });
  return slot == slots_.end() ? nullptr : slot->get();
}

Result<CommandAuth::Slot*> CommandAuth::claim(const ConnectionDigest& connection) {
  if (Slot* slot = find(connection)) return slot;
  if (slots_.size() == mostConfiguredProviders) return fail(Error::TooManyConnections);
  slots_.push_back(std::make_unique<Slot>());
  slots_.back()->connection = connection;
  return slots_.back().get();
}

Result<CommandTokens::Token> CommandAuth::obtain(const ConfiguredProvider& provider,
                                                 const CallControl& control) {
  std::unique_lock lock(mutex_);
  Slot& slot = *TRY(claim(connections::configuredProviderDigest(provider)));
  if (slot.token && slot.expiresAt && clock::nowMs() / 1000 >= *slot.expiresAt - expiryMargin) {
    slot.trace("token_expired", fmt::format(" gen={}", slot.token->generation));
    slot.token.reset();
  }
  // A new token counts whatever its time: a helper may give only short ones. It may be refused before we get
  // to it.
  while (!slot.token) {
    const std::shared_ptr<Run> run = TRY(join(lock, slot, provider, control));
    TRY(await(lock, slot, *run, control));
    if (run->failed) return fail(Error::HelperFailed);
  }
  return *slot.token;
}

Result<std::shared_ptr<CommandAuth::Run>> CommandAuth::join(std::unique_lock<std::mutex>& lock, Slot& slot,
                                                            const ConfiguredProvider& provider,
                                                            const CallControl& control) {
  if (slot.run) {
    ++slot.run->waiting;
    return slot.run;
  }
  TRY(checkControl(control));
  const auto run = slot.run = std::make_shared<Run>();
  ++run->waiting;
  // Two helpers of one connection never run at once: a stopped one may still be ending.
  std::jthread before = std::move(slot.thread);
  lock.unlock();
  if (before.joinable()) before.join();
  lock.lock();
  slot.trace("run_started");
  const std::string folder = provider.modFolder ? *provider.modFolder : env::homeDir().value_or("");
  slot.thread = native::tryThread(
      [this, &slot, run, command = provider.authCommand, folder] { runHelper(slot, run, command, folder); });
  if (!slot.thread.joinable()) {
    slot.run.reset();
    return fail(Error::SystemResources);
  }
  return run;
}

Result<> CommandAuth::await(std::unique_lock<std::mutex>& lock, Slot& slot, Run& run,
                            const CallControl& control) {
  while (!run.done) {
    if (const auto checked = checkControl(control); !checked) {
      leave(slot, run);
      return checked;
    }
    finished_.wait_for(lock, std::chrono::milliseconds(25));
  }
  return {};
}

// The last to give up ends the helper.
void CommandAuth::leave(Slot& slot, Run& run) {
  if (--run.waiting > 0 || slot.run.get() != &run) return;
  run.stop.cancel();
  slot.run.reset();
  slot.trace("run_stopped");
}

void CommandAuth::runHelper(Slot& slot, const std::shared_ptr<Run>& run,
                            const std::vector<std::string>& command, const std::string& folder) {
  auto result = auth::runSignInHelper(command, folder, run->stop.token());
  const std::lock_guard guard(mutex_);
  if (slot.run != run) return;  // nobody wanted it any more
  slot.run.reset();
  run->done = true;
  run->failed = !result;
  if (result) {
    slot.token = Token{std::move(result->secret), std::move(result->headers), ++slot.delivered};
    slot.expiresAt = result->expiresAt;
    slot.failure.reset();
    slot.trace("token_delivered", fmt::format(" gen={}", slot.delivered));
  } else {
    slot.trace("run_failed", fmt::format(" kind={}", result.error().kind));
    slot.failure = std::move(result.error().text);
  }
  finished_.notify_all();
}

void CommandAuth::refuse(const ConnectionDigest& connection, std::uint32_t generation) {
  const std::lock_guard guard(mutex_);
  Slot* slot = find(connection);
  if (!slot) return;
  const bool current = slot->token && slot->token->generation == generation;
  if (current) slot->token.reset();
  slot->trace("token_refused", fmt::format(" gen={} cleared={}", generation, current));
}

std::optional<std::string> CommandAuth::failure(const ConfiguredProvider& provider) const {
  const std::lock_guard guard(mutex_);
  const Slot* slot = find(connections::configuredProviderDigest(provider));
  return slot ? slot->failure : std::nullopt;
}

}  // namespace tarv
