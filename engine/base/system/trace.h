// The trace log: diagnostic lines that users switch on with TARV_TRACE=1. Off, a call costs one test.
//   log::trace("session", "opened {} with {} items", id, count);
#pragma once

#include <fmt/core.h>

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::log {

namespace detail {
extern constinit std::atomic<bool> active;
void write(std::string_view scope, fmt::string_view format, fmt::format_args arguments);
}  // namespace detail

inline bool enabled() {
  return detail::active.load(std::memory_order_relaxed);
}

// One line, time and scope first. Never pass a secret: what may hold one goes through redact.h before.
template <class... T>
void trace(std::string_view scope, fmt::format_string<T...> format, T&&... arguments) {
  if (enabled()) detail::write(scope, format, fmt::make_format_args(arguments...));
}

// Whether lines of this scope are written now: for traces that are costly to prepare.
bool scopeEnabled(std::string_view scope);

// Who a session event belongs to; 0 is absent.
struct EventContext {
  std::uint64_t turn = 0;
  std::uint64_t step = 0;
  std::uint64_t subagent = 0;
};

namespace detail {
void writeEvent(const EventContext& context, std::string_view scope, std::string_view event,
                fmt::string_view format, fmt::format_args arguments);
}  // namespace detail

// "event=tool_started turn_id=7 ..." and the text, if any.
template <class... T>
void event(const EventContext& context, std::string_view scope, std::string_view event,
           fmt::format_string<T...> format, T&&... arguments) {
  if (enabled()) detail::writeEvent(context, scope, event, format, fmt::make_format_args(arguments...));
}
inline void event(const EventContext& context, std::string_view scope, std::string_view event) {
  if (enabled()) detail::writeEvent(context, scope, event, {}, {});
}

// Reads TARV_TRACE_LOG, TARV_TRACE, TARV_TRACE_STDERR and TARV_TRACE_SCOPES; a relative path is taken from
// `baseFolder`. Once configured, further calls change nothing until reset().
void initFromEnvironment(std::string_view baseFolder = ".");
void configure(std::optional<std::string_view> path, std::optional<std::string_view> scopes,
               bool toStandardError);
void reset();

// Where the lines go; empty when to no file.
std::string filePath();

}  // namespace tarv::log
