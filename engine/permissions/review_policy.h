// What every safety reviewer is told to judge by.
#pragma once

#include <string_view>

namespace tarv::permissions {

std::string_view reviewPolicy();

}  // namespace tarv::permissions
