// Pictures and videos: beside a prompt, in a reply, and over the whole window.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

// Fills its parent with the picture, or with a video's still and a play sign of that size.
ui::Element media_face(const std::string& path, float sign, app::TarvApp::Cx& cx);

// What the user sent with a message: a click opens it large.
ui::Element message_media(const std::vector<std::string>& paths, std::size_t message, app::TarvApp::Cx& cx);

// A file that a reply shows; nothing when the folder has no such picture or video.
std::optional<ui::Element> reply_media(const std::string& target, const std::string& folder,
                                       app::TarvApp::Cx& cx);

// Over everything else, while there is one.
std::optional<ui::Element> media_viewer(const app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);

}  // namespace tarv::views
