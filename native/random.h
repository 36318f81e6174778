// Random bytes fit for keys and for names that nobody can guess.
#pragma once

#include <span>

namespace tarv::native {

void randomBytes(std::span<unsigned char> bytes);

}  // namespace tarv::native
