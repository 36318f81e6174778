// What the gateway objected to in a request, told without a word of the request's own texts.
#pragma once

#include <string>
#include <string_view>

namespace tarv::gateway {

// "path=prompt.3.content expected=array received=string"; empty when the error says nothing of the kind.
std::string validationSummary(std::string_view errorBody);
// "bytes=5120 prompt_count=2 prompt.0 role=system content=string ... toolChoice=auto"
std::string requestSummary(std::string_view requestBody);

}  // namespace tarv::gateway
