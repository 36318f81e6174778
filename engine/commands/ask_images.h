// The image files that a one-shot run sends along with its prompt.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/conversation/image.h"

namespace tarv::ask {

struct ImageFailure {
  Error error;
  std::string reason;  // for the user
};

// `text` as the user gave it: quotes and blanks around the path are dropped. A picture that is too large for
// model servers is replaced by a smaller copy.
std::expected<ImageEntry, ImageFailure> attachImage(std::string_view text, std::uint64_t number,
                                                    const CancelToken& cancel);

}  // namespace tarv::ask
