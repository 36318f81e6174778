#include "engine/auth/sign_in/open_browser.h"

#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "native/process.h"

namespace tarv::signIn {

bool openBrowser(const std::string& url) {
  const bool screen = env::get("DISPLAY") || env::get("WAYLAND_DISPLAY");
  if (!screen || env::get("TARV_NO_OPEN_BROWSER")) return false;
  const auto program = native::findProgram("xdg-open", env::get("PATH").value_or(""));
  if (!program) return false;
  // On its own, not as a child of ours: a browser that it starts stays when tarv ends.
  const bool started = native::spawn({.program = *program, .arguments = {"xdg-open", url}}).has_value();
  if (!started) log::trace("auth", "xdg-open did not start");
  return started;
}

}  // namespace tarv::signIn
