// Telling running work to stop. The owner keeps a CancelSource, the work gets its token.
#pragma once

#include <cstdint>
#include <memory>

namespace tarv {

class CancelToken {
 public:
  CancelToken() = default;  // never cancelled

  bool cancelled() const noexcept;
  // For poll: readable from the moment of the cancel; -1 for a token that is never cancelled.
  int fd() const;
  // Sleeps; true when it was cut short, or over before it began, by a cancel.
  bool waitFor(std::int64_t milliseconds) const;

 private:
  friend class CancelSource;
  struct State;
  explicit CancelToken(std::shared_ptr<State> state) : state_(std::move(state)) {}

  std::shared_ptr<State> state_;
};

// Any thread may cancel, any number of times. A source made below a token is cancelled with it.
class CancelSource {
 public:
  CancelSource() : CancelSource(CancelToken()) {}
  explicit CancelSource(const CancelToken& above);

  void cancel() noexcept;
  CancelToken token() const { return token_; }
  bool cancelled() const noexcept { return token_.cancelled(); }

 private:
  CancelToken token_;
};

}  // namespace tarv
