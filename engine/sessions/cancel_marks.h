// Cancel marks that are still owed: a session was busy just when its turn was cancelled. A thread of the
// process writes each as soon as the session is free. It starts with the first one owed.
#pragma once

#include <chrono>
#include <cstddef>

namespace tarv::sessions {

class Session;

namespace cancelMarks {

void owe(Session& session);
// The session is being closed and settles the matter itself.
void forget(Session& session);

// Tries each mark once, waiting for no session. How many were busy.
std::size_t sweepDeferred();
// Whether nothing is owed any more by then.
bool await(std::chrono::milliseconds limit);

}  // namespace cancelMarks
}  // namespace tarv::sessions
