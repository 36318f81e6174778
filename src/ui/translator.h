// The texts that the toolkit shows by itself, in the language of the application that set a `Translator`.
#pragma once

#include <functional>
#include <string>

#include "src/ui/app.h"

namespace tarv::ui {

struct Translator {
  std::function<std::string(std::string_view)> translate;
};

inline std::string translated(const App& app, std::string_view text) {
  return app.has_global<Translator>() ? app.global<Translator>().translate(text) : std::string(text);
}

}  // namespace tarv::ui
