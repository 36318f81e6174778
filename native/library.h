// Shared libraries that are loaded when they are first needed, and stay.
#pragma once

namespace tarv::native {

// Null when it is not there.
void* loadLibrary(const char* name);
// Looks in the library and in those that it has brought along; null when there is none.
void* findSymbol(void* library, const char* name);

}  // namespace tarv::native
