#include "native/library.h"

#include <dlfcn.h>

namespace tarv::native {

void* loadLibrary(const char* name) {
  return dlopen(name, RTLD_LAZY | RTLD_LOCAL);
}
void* findSymbol(void* library, const char* name) {
  return dlsym(library, name);
}

}  // namespace tarv::native
