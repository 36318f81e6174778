// GitHub's command line program `gh`, which publishes what tarv has drafted.
#pragma once

#include <expected>
#include <string>

#include "engine/base/cancel.h"
#include "engine/commands/pr_draft.h"
#include "engine/commands/pr_prompt.h"

namespace tarv::github {

// Why nothing could be published now, and what to do about it; empty when all is well.
std::string checkReady(Kind kind, const Repository& repository, const CancelToken& cancel);

// What gh says: on success mostly the address of the new page. It must be ready.
std::expected<std::string, std::string> publish(Kind kind, const Draft& draft, const CancelToken& cancel);

}  // namespace tarv::github
