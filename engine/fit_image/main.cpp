// tarv-fit-image LONGEST-SIDE MOST-BYTES: a picture in, a smaller JPEG out. The exit code is a fit::Problem.
#include <cstdio>
#include <cstdlib>

#include "engine/fit_image/decode.h"
#include "native/process.h"

int main(int argumentCount, char** arguments) {
  using namespace tarv;
  constexpr std::size_t chunk = 1 << 20;
  if (argumentCount != 3) return EXIT_FAILURE;
  native::limitOwnResources(2u << 30, 20);  // bytes of memory, seconds of work
  std::string bytes;
  for (std::size_t read = 1; read > 0; bytes.resize(bytes.size() - chunk + read)) {
    bytes.resize(bytes.size() + chunk);
    read = std::fread(bytes.data() + bytes.size() - chunk, 1, chunk, stdin);
  }
  const auto picture =
      fit::decode(bytes, static_cast<std::uint32_t>(std::strtoul(arguments[1], nullptr, 10)));
  if (!picture) return static_cast<int>(picture.error());
  const std::string jpeg = fit::encodeJpeg(*picture, std::strtoul(arguments[2], nullptr, 10));
  const bool written =
      std::fwrite(jpeg.data(), 1, jpeg.size(), stdout) == jpeg.size() && std::fflush(stdout) == 0;
  return written && !jpeg.empty() ? EXIT_SUCCESS : EXIT_FAILURE;
}
