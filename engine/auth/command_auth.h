// Keeps the tokens that sign-in helper commands print: one helper run serves all requests that wait for it.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/config/connections/command_tokens.h"

namespace tarv {

class CommandAuth final : public CommandTokens {
 public:
  CommandAuth();
  // Ends the helpers that run. Nobody may wait for a token any more.
  ~CommandAuth() override;

  Result<Token> obtain(const ConfiguredProvider& provider, const CallControl& control) override;
  void refuse(const ConnectionDigest& connection, std::uint32_t generation) override;

  // Why the connection's helper failed last; nothing when it did not.
  std::optional<std::string> failure(const ConfiguredProvider& provider) const;

 private:
  struct Run;
  struct Slot;

  Slot* find(const ConnectionDigest& connection) const;
  Result<Slot*> claim(const ConnectionDigest& connection);
  Result<std::shared_ptr<Run>> join(std::unique_lock<std::mutex>& lock, Slot& slot,
                                    const ConfiguredProvider& provider, const CallControl& control);
  Result<> await(std::unique_lock<std::mutex>& lock, Slot& slot, Run& run, const CallControl& control);
  void leave(Slot& slot, Run& run);
  void runHelper(Slot& slot, const std::shared_ptr<Run>& run, const std::vector<std::string>& command,
                 const std::string& folder);

  mutable std::mutex mutex_;
  std::condition_variable finished_;
  std::vector<std::unique_ptr<Slot>> slots_;  // kept: a session may come back to its connection
};

}  // namespace tarv
