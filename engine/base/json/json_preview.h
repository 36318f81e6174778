// The beginning of a value as indented text, which may be many times as long as the value itself.
#pragma once

#include "engine/base/json/json.h"

namespace tarv::json {

struct Preview {
  std::string text;      // the first bytes of toIndentedText(value)
  std::size_t size = 0;  // of all of it
};
Preview preview(const Value& value, std::size_t most);

}  // namespace tarv::json
