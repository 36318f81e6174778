/*
 * Fills a pattern with a name twice, escaped for the model and sanitized for the user, and drops
 * the second text when both come out equal.
 */
#include "engine/conversation/two_form_text.h"

#include "engine/base/text/display_text.h"
#include "engine/base/text/escape.h"

namespace tarv {
namespace {

std::string filled(std::string_view pattern, std::string_view name) {
  std::string text;
  // Only the pattern is searched, so a "{}" within the name stays as it is.
  for (std::size_t at = 0; (at = pattern.find("{}")) != pattern.npos; pattern.remove_prefix(at + 2))
    text.append(pattern, 0, at).append(name);
  return text.append(pattern);
}

}  // namespace

TwoFormText TwoFormText::naming(std::string_view pattern, std::string_view name) {
  TwoFormText message{filled(pattern, xml::escaped(name)), filled(pattern, text::sanitized(name))};
  if (message.displayText == message.text) message.displayText.clear();
  return message;
}

}  // namespace tarv
