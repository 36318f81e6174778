// A turn that stopped in the middle, with all that is needed to go on with it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "engine/base/provider_ref.h"
#include "engine/conversation/turn.h"

namespace tarv {

enum class RecoveryCause : std::uint8_t {
  networkInterrupted,
  connectivityLost,
  responseInterrupted,
  providerStreamTimeout,
  providerUnavailable,
  rateLimited,
  authentication,
  requestLimitReached,
  compactionPrepared,
};

enum class RecoveryAction : std::uint8_t {
  retryingRequest,
  continuingResponse,
  regeneratingTool,
  continuingAfterTool,
  reconcilingTool,
  waitingForConnectivity,
  checkingLiveness,
  paused,
  deliveringResponse,
};

// What is known of the tool call that was open.
enum class RecoveryToolState : std::uint8_t { none, provenUnexecuted, confirmed, uncertain };

// Under whose credential the turn ran: it goes on only under the same one.
struct ModelAuthority {
  ModelRef model;
  std::optional<CredentialKind> credential;
  std::optional<std::array<std::uint8_t, 32>> credentialIdentity;

  bool operator==(const ModelAuthority&) const = default;
};

struct RecoveryCheckpoint {
  std::uint64_t turnId = 0;
  UserInput user;
  std::string assistant;  // the answer as far as it had come
  TurnRecord turn;
  ModelAuthority authority;
  std::uint64_t maxAttempts = 0;
  std::uint64_t usedAttempts = 0;
  RecoveryCause cause = RecoveryCause::networkInterrupted;
  RecoveryAction action = RecoveryAction::retryingRequest;
  RecoveryToolState toolState = RecoveryToolState::none;
  bool requestedFast = false;
  bool fast = false;
  bool requestedUltrafast = false;
  bool ultrafast = false;
  bool outstandingReservation = false;

  bool operator==(const RecoveryCheckpoint&) const = default;
};

// The state of a call's retries in 32 bytes, so that a restart goes on with them.
using RetryStatusSnapshot = std::array<std::uint8_t, 32>;

struct StatusRecord {
  RetryStatusSnapshot snapshot{};
  bool resent = false;  // the call is sent again now, for the `attempt`th time
  std::uint16_t attempt = 0;
  std::string label;  // why; at most 255 bytes

  bool operator==(const StatusRecord&) const = default;
};

}  // namespace tarv
