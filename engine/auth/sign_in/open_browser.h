// Shows the user a web page.
#pragma once

#include <string>

namespace tarv::signIn {

// In their browser, unless there is no screen, or TARV_NO_OPEN_BROWSER is set. The address was printed
// before, so nothing is lost when it does not open.
void openBrowser(const std::string& url);

}  // namespace tarv::signIn
