// Markdown's source, changed where the parser would read it in another way than people mean it.
#pragma once

#include <set>

#include "native/std.h"

namespace tarv::markdown {

using Notes = std::set<std::string, std::less<>>;  // the labels of footnotes

struct Source {
  std::string text;
  Notes notes;
};
// Code stays as it is.
Source prepare(std::string_view text);

// "```js" or "~~~" and more, by its signs; 0 for another line. The blanks around it are gone.
std::size_t fence_length(std::string_view line);

}  // namespace tarv::markdown
