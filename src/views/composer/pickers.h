// What stands beside and below the composer's text: where the task works, and what answers it.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

// The model's chip with its menu, which also has the thinking levels. Nothing while no session has told of
// models.
std::optional<ui::Element> model_picker(app::TarvApp& app, ui::Window& window, bool upwards,
                                        app::TarvApp::Cx& cx);
// The models that the engine offers, together with those that the user's providers have right now.
std::vector<app::ConfigChoice> offered_models(const app::ConfigOption& model,
                                              const std::map<std::string, std::vector<std::string>>& live);

// How full the model's context is. Nothing before the task has begun.
std::optional<ui::Element> context_pill(const app::TarvApp& app, app::TarvApp::Cx& cx);

// Pictures and files that go with the next message.
std::vector<ui::Element> attachment_tiles(const app::TarvApp& app, app::TarvApp::Cx& cx);

// How far the agent's list of steps has come; nothing when there is none at work.
std::optional<ui::Element> plan_strip(const app::TarvApp& app, app::TarvApp::Cx& cx);

// Below the composer: the project and its branch.
ui::Element context_chips(app::TarvApp& app, bool upwards, app::TarvApp::Cx& cx);
std::optional<ui::Element> branch_picker(app::TarvApp& app, bool upwards, app::TarvApp::Cx& cx);

}  // namespace tarv::views
