// What a JSON text looks like without a word of it: for traces of texts that may hold anything.
#pragma once

#include <string>
#include <string_view>

namespace tarv::json {

// "<object_fields=2 values=[<string_bytes=5>,<number>]>", or "<invalid-json bytes=17>"
std::string previewShape(std::string_view text);

}  // namespace tarv::json
