#include "native/std.h"
