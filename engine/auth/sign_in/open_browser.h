// Shows the user a web page.
#pragma once

#include <string>

namespace tarv::signIn {

// In their browser, unless there is no screen, or TARV_NO_OPEN_BROWSER is set; false when it does not open.
// The address was printed before, so that nothing is lost then.
bool openBrowser(const std::string& url);

}  // namespace tarv::signIn
