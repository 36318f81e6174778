#include "engine/auth/sign_in/open_browser.h"

#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "native/process.h"

namespace tarv::signIn {

void openBrowser(const std::string& url) {
  const bool screen = env::get("DISPLAY") || env::get("WAYLAND_DISPLAY");
  if (!screen || env::get("TARV_NO_OPEN_BROWSER")) return;
  const auto program = native::findProgram("xdg-open", env::get("PATH").value_or(""));
  if (!program) return;
  // On its own, not as a child of ours: a browser that it starts stays when tarv ends.
  if (!native::spawn({.program = *program, .arguments = {"xdg-open", url}}))
    log::trace("auth", "xdg-open did not start");
}

}  // namespace tarv::signIn
