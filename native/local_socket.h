// Sockets with a path: programs of one user on this machine speak to each other through them.
#pragma once

#include <string>

#include "native/errors.h"
#include "native/handle.h"

namespace tarv::native {

// Listens at a path that nothing stands at yet; nobody else may connect. The file stays when the socket is
// closed. net.h accepts, receives and sends. ENAMETOOLONG: a path has at most 107 bytes.
Result<Handle> listenAtPath(const std::string& path);
Result<Handle> connectToPath(const std::string& path);

// Whether a process of our own user is at the other end.
bool peerIsOurs(const Handle& socket);

}  // namespace tarv::native
