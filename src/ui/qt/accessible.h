// What screen readers see of a window. For the files of this folder.
#pragma once

namespace tarv::ui {

// Once, before the first window opens.
void install_accessibility();

}  // namespace tarv::ui
