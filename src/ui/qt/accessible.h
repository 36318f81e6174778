// What screen readers see of a window. For the files of this folder.
#pragma once

namespace tarv::ui {

class NativeView;

// Once, before the first window opens.
void install_accessibility();
// After each frame: where the focus is now.
void tell_screen_reader(NativeView& view);

}  // namespace tarv::ui
