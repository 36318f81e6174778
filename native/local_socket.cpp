#include "native/local_socket.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>

namespace tarv::native {
namespace {

template <class Use>
Result<Handle> openAt(const std::string& path, int flags, Use use) {
  sockaddr_un address{};
  if (path.size() >= sizeof address.sun_path) return failure(ENAMETOOLONG);
  address.sun_family = AF_UNIX;
  std::memcpy(address.sun_path, path.data(), path.size());
  Handle socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
  if (!socket || use(socket.fd(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    return lastFailure();
  return socket;
}

}  // namespace

Result<Handle> listenAtPath(const std::string& path) {
  auto socket = openAt(path, SOCK_NONBLOCK, ::bind);
  if (!socket) return socket;
  if (chmod(path.c_str(), 0600) != 0 || listen(socket->fd(), 128) != 0) return lastFailure();
  return socket;
}

Result<Handle> connectToPath(const std::string& path) {
  return openAt(path, 0, ::connect);
}

bool peerIsOurs(const Handle& socket) {
  ucred peer{};
  socklen_t size = sizeof peer;
  return getsockopt(socket.fd(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid();
}

}  // namespace tarv::native
