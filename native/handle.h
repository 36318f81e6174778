// An open file, folder, pipe or socket that closes itself. No child process inherits one.
#pragma once

#include <utility>

namespace tarv::native {

class Handle {
 public:
  constexpr Handle() = default;
  constexpr explicit Handle(int fd) : fd_(fd) {}
  constexpr Handle(Handle&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  constexpr Handle& operator=(Handle&& other) noexcept {
    if (this != &other) {
      close();
      fd_ = std::exchange(other.fd_, -1);
    }
    return *this;
  }
  constexpr ~Handle() { close(); }

  constexpr int fd() const { return fd_; }
  constexpr explicit operator bool() const { return fd_ >= 0; }
  constexpr int release() { return std::exchange(fd_, -1); }
  constexpr void close() {
    if (fd_ >= 0) closeFd(std::exchange(fd_, -1));
  }

 private:
  static void closeFd(int fd);

  int fd_ = -1;
};

}  // namespace tarv::native
