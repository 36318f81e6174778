/*
 * Joins names and values into one text, encoding both so that an & or = inside a value can't be
 * taken for a separator.
 */
#include "engine/auth/oauth/form.h"

#include "engine/base/text/url.h"

namespace tarv::oauth {

Form& Form::add(std::string_view name, std::string_view value) {
  if (!text_.empty()) text_ += '&';
  url::percentEncode(text_, name);
  text_ += '=';
  url::percentEncode(text_, value);
  return *this;
}

}  // namespace tarv::oauth
