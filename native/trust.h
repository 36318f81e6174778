// The certificate authorities that this machine trusts.
#pragma once

#include <string>

#include "native/errors.h"

namespace tarv::native {

// All of them as one PEM text.
Result<std::string> readSystemRoots();

}  // namespace tarv::native
