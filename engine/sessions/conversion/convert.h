// Brings a session of the previous format, with its subagents, into the store of today.
#pragma once

#include <functional>

#include "engine/sessions/conversion/left_out.h"
#include "engine/sessions/store.h"

namespace tarv::sessions {

struct ConversionOptions {
  std::int64_t lockWaitMs = 0;  // for an older tarv that has the session open
  // Told once, when it takes long enough to be noticed.
  std::function<void(std::string_view)> tell;
};

struct Conversion {
  std::uint64_t members = 0;  // the session and its subagents; 0: the store had it already
  std::uint64_t turns = 0;
  std::uint64_t files = 0;
  std::vector<LeftOutFile> leftOut;
};

// The earlier folders are deleted once the store holds all that was in them, and only then; a crash at any
// point leaves them whole, and the next call begins anew. SessionNotFound, SessionBusy, file errors;
// InvalidSessionFormat with the reason as a clause: "events.jsonl line 7 is not valid JSON".
Result<Conversion> convertSession(const std::shared_ptr<SessionStore>& store, const std::string& id,
                                  const ConversionOptions& options, std::string& reason);

// Deletes the earlier folders of a converted session that a crash or another tarv has kept from it, if
// nothing was left out of the session and nobody changed them since. Does nothing for a session that was
// never converted.
void sweepEarlierFolders(SessionStore& store, const std::string& id);

// What a user who opens the session reads about a file that was left out.
std::string describeLeftOut(const LeftOutFile& file, std::string_view opened);

}  // namespace tarv::sessions
