// Runs one hook: a program that reads its event and says something to it.
#pragma once

#include <variant>

#include "engine/base/cancel.h"
#include "engine/base/system/env.h"
#include "engine/hooks/answer.h"
#include "engine/hooks/hook_file.h"

namespace tarv::hooks {

struct ProcessRequest {
  const Hook& hook;
  std::string_view input;
  std::string folder;
  env::Map environment;
  std::int64_t timeoutMs = 0;
  CancelToken cancel;
  std::uint32_t owner = 0;  // whose children end together
};

// Takes no longer than the time limit, whatever the program does: when that is over, it ends with all that it
// started. What it leaves running in the background when it ends by itself goes on, and is not waited for.
std::variant<Finished, Failure> runProcess(const ProcessRequest& request);

}  // namespace tarv::hooks
