// Files that are gone with this process unless they get a name.
#pragma once

#include <string_view>

#include "native/errors.h"
#include "native/handle.h"

namespace tarv::native {

// For its owner alone. Some file systems have none.
Result<Handle> openUnnamed(const Handle& folder);
// EEXIST when the name is in use.
Result<> nameFile(const Handle& file, const Handle& folder, std::string_view name);

}  // namespace tarv::native
