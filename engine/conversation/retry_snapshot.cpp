// The state of a call's retries as the session keeps it, and the words for its failures.
#include <zlib.h>

#include "engine/conversation/retry.h"

namespace tarv {
namespace {

using Phase = RetryState::Phase;

// Covers bytes 0 to 27, so every other field must be in place before it is stored.
std::uint32_t checksum(const RetryStatusSnapshot& snapshot) {
  return static_cast<std::uint32_t>(crc32(0, snapshot.data(), 28));
}

template <class T>
void put(RetryStatusSnapshot& snapshot, std::size_t at, T value) {
  for (std::size_t i = 0; i < sizeof(T); ++i) snapshot[at + i] = static_cast<std::uint8_t>(value >> 8 * i);
}
template <class T>
T get(const RetryStatusSnapshot& snapshot, std::size_t at) {
  T value = 0;
  // The byte is widened to T before the shift; as a plain int, a high fourth byte shifted by 24
  // would reach the sign bit.
  for (std::size_t i = 0; i < sizeof(T); ++i) value = static_cast<T>(value | T{snapshot[at + i]} << 8 * i);
  return value;
}

template <class T>
std::uint8_t codeOf(const std::optional<T>& value) {
  return value ? static_cast<std::uint8_t>(*value) : 0;
}

// 6 and 7 have no enumerator; `restoreRetryState` deals with them first when the phase is
// needsUser.
bool isNeedUserReason(std::uint8_t code) {
  return (code >= 1 && code <= 5) || code == 8;
}

}  // namespace

std::string_view failureClassName(FailureClass failure) {
  constexpr std::array<std::string_view, 13> names = {
      "",        "offline", "dropped",     "server",         "rate_limited", "too_long", "rejected",
      "sign_in", "quota",   "daily_limit", "content_filter", "unreadable",   "refused"};
  // Indexed by the enum's number, so a new class needs its name at the same place; `at` throws for
  // a number past the end.
  return names.at(static_cast<std::size_t>(failure));
}

std::string_view needUserName(NeedUserReason reason) {
  constexpr std::array<std::string_view, 9> names = {
      "", "sign_in", "quota", "content_filter", "rejected", "too_long", "", "", "daily_limit"};
  return names.at(static_cast<std::size_t>(reason));
}

// Bytes: version, phase, flags, need, attempt (2), same failures, 0, backoff, failure, last failure, offline,
// elapsed (4), 0 (4), seed (4), 0 (4), CRC-32 of all before it (4). Numbers are little-endian.
RetryStatusSnapshot conversation::retryStatusSnapshot(const RetryState& state, std::uint64_t now) {
  // The zeroing also sets the bytes that are not written below; restoring refuses a snapshot whose
  // numbers at 16 or 24 are not 0.
  RetryStatusSnapshot snapshot{};
  snapshot[0] = 1;
  snapshot[1] = static_cast<std::uint8_t>(state.phase);
  // Each flag has its own bit: `closing` 1, `withoutFast` 2, `compacted` 4. All three give 7,
  // hence the refusal of 8 and more on restoring.
  snapshot[2] = static_cast<std::uint8_t>(state.closing | state.withoutFast << 1 | state.compacted << 2);
  snapshot[3] = codeOf(state.need);
  put(snapshot, 4, state.attempt);
  snapshot[6] = state.sameFailures;
  snapshot[8] = state.backoffStep;
  snapshot[9] = codeOf(state.failure);
  snapshot[10] = codeOf(state.lastFailure);
  snapshot[11] = state.offlineStep;
  // Adds the time from before a restart, so the sum goes on over several of them: 500 ms carried
  // and 2000 ms since this start are stored as 2500. The cap below keeps it from wrapping in 32
  // bits.
  const std::uint64_t elapsed = (now > state.startedAt ? now - state.startedAt : 0) + state.carriedElapsed;
  put(snapshot, 12, static_cast<std::uint32_t>(std::min<std::uint64_t>(elapsed, UINT32_MAX)));
  put(snapshot, 20, state.seed);
  put(snapshot, 28, checksum(snapshot));
  return snapshot;
}

std::optional<RetryState> conversation::restoreRetryState(const RetryStatusSnapshot& snapshot) {
  if (get<std::uint32_t>(snapshot, 28) != checksum(snapshot) || snapshot[0] != 1) return std::nullopt;
  if (get<std::uint32_t>(snapshot, 16) != 0 || get<std::uint32_t>(snapshot, 24) != 0) return std::nullopt;
  std::uint8_t phase = snapshot[1], need = snapshot[3];
  const bool needsUser = phase == static_cast<std::uint8_t>(Phase::needsUser);
  // Done before any cast to an enum. Phase 0 is idle, which leaves no call to go on with.
  if (phase < 1 || phase > 3 || snapshot[2] >= 8 || snapshot[9] > 12 || snapshot[10] > 12)
    return std::nullopt;
  if ((need == 6 || need == 7) && needsUser) {  // reasons of earlier versions: the call simply goes on
    phase = static_cast<std::uint8_t>(Phase::waiting);
    need = 0;
  } else if (isNeedUserReason(need) != needsUser || (need != 0 && !needsUser)) {
    // A known reason and the needsUser phase must come together: calling with need 2 is refused,
    // and so is needsUser with 0 or 9.
    return std::nullopt;
  }

  RetryState state;
  state.phase = static_cast<Phase>(phase);
  state.closing = snapshot[2] & 1;
  state.withoutFast = snapshot[2] & 2;
  state.compacted = snapshot[2] & 4;
  if (need) state.need = static_cast<NeedUserReason>(need);
  state.attempt = get<std::uint16_t>(snapshot, 4);
  state.sameFailures = snapshot[6];
  state.backoffStep = snapshot[8];
  if (snapshot[9]) state.failure = static_cast<FailureClass>(snapshot[9]);
  if (snapshot[10]) state.lastFailure = static_cast<FailureClass>(snapshot[10]);
  state.offlineStep = snapshot[11];
  state.carriedElapsed = get<std::uint32_t>(snapshot, 12);
  state.seed = std::max(get<std::uint32_t>(snapshot, 20), 1u);
  return state;
}

}  // namespace tarv
