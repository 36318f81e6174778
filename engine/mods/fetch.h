// Gets a mod from its git repository.
#pragma once

#include "engine/base/cancel.h"
#include "engine/mods/change.h"
#include "engine/mods/source.h"

namespace tarv::mods {

struct GitFailure {
  enum class Kind : std::uint8_t {
    timedOut,
    cancelled,
    signalled,
    outputTooLarge,
    notStarted,
    failed,  // `message`: the first line of what git says
    invalidCommit,
  };
  Kind kind = Kind::failed;
  std::string message = {};
};

// Into an empty folder, without git's own files: the commit. Takes at most a minute and asks for nothing.
std::expected<std::string, GitFailure> fetchMod(const StagedMod& folder, const ModSource& source,
                                                const CancelToken& cancel = {});

// "git timed out while fetching 'docs'."
std::string describe(const GitFailure& failure, std::string_view subject);

}  // namespace tarv::mods
