// Prompts that the engine tells of when a task opens again, as the user wrote them.
#include "engine/base/digest/base64.h"
#include "engine/base/digest/digest.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/system/env.h"
#include "src/app/app.h"
#include "src/app/prompt.h"

namespace tarv::app {

namespace {

// The picture as a file of the cache; empty when it can't be one.
std::string keep_picture(const SentPicture& picture) {
  // Just these types are kept; a picture of any other type gives an empty path, as does data that
  // isn't valid base64.
  constexpr std::pair<std::string_view, std::string_view> endings[] = {
      {"image/png", ".png"}, {"image/jpeg", ".jpg"}, {"image/gif", ".gif"}, {"image/webp", ".webp"}};
  const auto* const ending =
      std::ranges::find(endings, picture.type, &std::pair<std::string_view, std::string_view>::first);
  const auto bytes = base64::decode(picture.data);
  if (ending == std::end(endings) || !bytes) return {};
  // Named by its content, so the same picture in two prompts, or in a task opened twice, is one
  // file, and the second time ends at the check below.
  const std::string name = digest::sha256Hex(*bytes) + std::string(ending->second);
  const std::string home = env::homeDir().value_or("");
  const std::string path = resolveHomeFolder(home, {"cache", "prompt-images", name});
  if (fs::exists(fs::here, path)) return path;
  const auto opened = HomeDir::open(home, HomeDir::Access::own);
  if (!opened) return {};
  // A folder that can't be opened ends the chain, and the path is given out only after the write
  // has succeeded.
  auto folder = durable::openPrivateDir(opened->folder, "cache");
  if (folder) folder = durable::openPrivateDir(*folder, "prompt-images");
  return folder && durable::writeFileAtomic(*folder, name, *bytes) ? path : std::string();
}

void read_again(UserMessage& prompt) {
  std::vector<std::string> pictures;
  // Takes the image data out of the prompt and leaves paths in the message. A picture that can't
  // be kept is passed over; the text is read all the same.
  for (const SentPicture& each : std::exchange(prompt.pictures, {})) {
    if (std::string path = keep_picture(each); !path.empty()) pictures.push_back(std::move(path));
  }
  prompt.message = read_prompt(prompt.text, pictures);
}

}  // namespace

void TarvApp::read_earlier_prompts(TaskState& task, Cx& cx) {
  using Prompts = std::vector<std::pair<std::size_t, UserMessage>>;
  // Shared by the background read and the step after it. co_await puts one after the other, so
  // they need no lock.
  const auto prompts = std::make_shared<Prompts>();
  for (std::size_t i = 0; i < task.items.size(); i++) {
    auto* prompt = std::get_if<UserMessage>(&task.items[i]);
    // A prompt that already has its message needs no second reading.
    if (!prompt || !prompt->message.is_empty()) continue;
    std::vector<SentPicture> pictures = std::exchange(prompt->pictures, {});  // large: never copied
    prompts->emplace_back(i, *prompt);
    prompts->back().second.pictures = std::move(pictures);
  }
  ui::start_task(
      cx,
      [&app = cx.app(), weak = cx.weak(), id = task.id, engine = task.engine->id(), prompts]() -> ui::Task<> {
        const auto read = [prompts] {
          for (auto& [index, prompt] : *prompts) read_again(prompt);
          return true;
        };
        co_await ui::run_in_background(app, read);
        weak.update(app, [&](TarvApp& self, Cx& cx) {
          TaskState* task = self.work.task(id);
          // The indexes belong to the items of that engine; after the task was loaded with another
          // they could point at something else.
          if (!task || task->engine->id() != engine) return;
          // Relies on items having been added only at the end meanwhile, so that each index still
          // means the same prompt.
          for (auto& [index, prompt] : *prompts) task->items[index] = std::move(prompt);
          cx.notify();
        });
      })
      .detach();
}

}  // namespace tarv::app
