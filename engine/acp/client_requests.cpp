/*
 * Matches questions sent to the client with answers that arrive on another thread. The asking
 * thread files an entry under a new id, sends the question and sleeps; settle fills the entry and
 * wakes it, and close wakes all. Only the asking thread removes its entry.
 */
#include "engine/acp/client_requests.h"

namespace tarv {

Result<std::optional<json::Value>> ClientRequests::ask(std::string_view method, std::string_view params,
                                                       const CancelToken& cancel,
                                                       std::optional<Time> deadline) {
  constexpr std::size_t most = 32;
  std::int64_t id = 0;
  {
    const std::lock_guard lock(mutex_);
    if (closed_ || cancel.cancelled()) return fail(Error::Cancelled);
    if (pending_.size() >= most) return fail(Error::PermissionRequestAlreadyPending);
    id = next_++;
    // Filed before sending, since the answer may come before the write returns.
    pending_[id];
  }
  const auto sent = acp::writeRpcMessage(output_, RpcCall{id, method, params});

  const auto late = [&] { return deadline && std::chrono::steady_clock::now() >= *deadline; };
  std::unique_lock lock(mutex_);
  const auto pending = pending_.find(id);
  // Wakes every 20 ms, because neither a cancel nor the deadline signals the condition.
  while (sent && !pending->second.done && !closed_ && !cancel.cancelled() && !late())
    settled_.wait_for(lock, std::chrono::milliseconds(20));
  const Pending answer = std::move(pending->second);
  pending_.erase(pending);
  const bool closed = closed_;
  lock.unlock();
  if (!sent) return fail(sent.error());
  // An answer that came in time wins over a cancel or close.
  if (answer.done) return answer.result;
  if (!closed) {
    std::string about;
    json::JsonWriter(about).beginObject().member("requestId", id).endObject();
    (void)acp::writeRpcMessage(output_, RpcNotification{"$/cancel_request", about});
  }
  return fail(closed || cancel.cancelled() ? Error::Cancelled : Error::TimedOut);
}

void ClientRequests::settle(const RpcId& id, std::optional<json::Value> result) {
  const auto* number = std::get_if<std::int64_t>(&id);
  const std::lock_guard lock(mutex_);
  // Our ids are numbers, so other kinds match nothing.
  const auto pending = number ? pending_.find(*number) : pending_.end();
  if (pending == pending_.end() || pending->second.done) return;
  pending->second = {.done = true, .result = std::move(result)};
  settled_.notify_all();
}

void ClientRequests::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  settled_.notify_all();
}

}  // namespace tarv
