/*
 * Turns the JSON arguments of a vision call into a list of pictures, has a model that can see
 * answer about them, and hands the answer back as tool output. parseCall checks only the form of
 * the arguments and wraps them in a VisionCall. Its run then looks up the ids or paths and queues
 * one loader per picture, so that a wrong id or path ends the call before an image is read. The
 * loaders go to look in one Request, and the evidence it returns decides both the text and whether
 * the call counts as failed.
 */
#include "engine/vision/vision_tool.h"

#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "engine/conversation/fit_image.h"
#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_error.h"
#include "engine/tools/tool_paths.h"
#include "engine/vision/look.h"

namespace tarv::vision {
namespace {

constexpr std::string_view badForm = "Send focus and exactly one of paths or image_ids, each a list.";

// readArguments fills exactly one of the two lists. The other stays empty, so run can call
// findAttached and findFiles one after the other and one of them has nothing to do.
struct Arguments {
  std::vector<std::uint64_t> images;
  std::vector<std::string> paths;
  std::string focus;
};

// Some errors share one piece of advice. What has no case here, such as JSON that can't be parsed
// or a member too many, gets the reminder of the whole form.
std::string_view adviceOn(Error error) {
  switch (error) {
    case Error::EmptyFocus:
      return "Say what to look for in focus.";
    case Error::FocusTooLong:
      return "Shorten focus.";
    case Error::EmptyImageIds:
    case Error::EmptyPaths:
      return "List at least one image.";
    case Error::InvalidImageId:
      return "Image ids are positive integers.";
    case Error::DuplicateImageId:
    case Error::DuplicateImagePath:
      return "List each image once.";
    case Error::InvalidImagePath:
      return "Each path must be a non-empty file path.";
    default:
      return badForm;
  }
}

// Compares with == against what is already listed; `twice` is the error for a repeat. It serves
// ids, paths as written and resolved paths alike, which is why the caller names the error.
template <class Item>
Result<> addOnce(std::vector<Item>& list, Item item, Error twice) {
  if (std::ranges::find(list, item) != list.end()) return fail(twice);
  list.push_back(std::move(item));
  return {};
}

// Goes from form to content and stops at the first fault, so the model hears of one thing to mend
// at a time.
Result<Arguments> readArguments(std::string_view text) {
  auto object = json::parse(text);
  if (!object) return fail(Error::InvalidVisionJson);
  if (!object->object()) return fail(Error::InvalidVisionRequest);
  // Models like to fill in both; an empty one counts for nothing beside the other.
  for (const auto& [name, other] : {std::pair("image_ids", "paths"), std::pair("paths", "image_ids")}) {
    // {"image_ids": [], "paths": ["a.png"]} loses image_ids and passes. With both lists empty only
    // image_ids goes: in the second round paths has no other beside it, stays, and is reported as
    // EmptyPaths.
    const json::Value* list = object->find(name);
    if (list && object->find(other) && (list->isNull() || (list->array() && list->array()->empty())))
      object->remove(name);
  }
  const json::Value *ids = object->find("image_ids"), *paths = object->find("paths");
  const std::string* focus = json::stringMember(*object, "focus");
  // `!ids == !paths` holds when both or neither are there. With one list and focus present, a size
  // of 2 leaves no room for an unknown third member.
  if (!ids == !paths || object->object()->size() != 2 || !focus) return fail(Error::InvalidVisionRequest);
  if (text::isBlank(*focus)) return fail(Error::EmptyFocus);
  if (focus->size() > 4096) return fail(Error::FocusTooLong);
  const json::Array* list = (ids ? ids : paths)->array();
  if (!list) return fail(Error::InvalidVisionRequest);
  if (list->empty()) return fail(ids ? Error::EmptyImageIds : Error::EmptyPaths);
  Arguments arguments{.focus = *focus};
  for (const json::Value& item : *list) {
    if (ids) {
      // What doesn't read as an unsigned integer becomes 0 and is refused together with a real 0.
      const std::uint64_t id = item.unsignedInteger().value_or(0);
      if (id == 0) return fail(Error::InvalidImageId);
      TRY(addOnce(arguments.images, id, Error::DuplicateImageId));
    } else {
      // The path is kept as written. "a.png" and " a.png" both pass here; findFiles trims and
      // resolves them and finds the repeat.
      if (!item.string() || text::isBlank(*item.string())) return fail(Error::InvalidImagePath);
      TRY(addOnce(arguments.paths, *item.string(), Error::DuplicateImagePath));
    }
  }
  return arguments;
}

Result<LoadedImage> readFile(const std::string& path, const CancelToken& cancel) {
  const fs::File file = TRY(fs::openRegularFile(fs::here, path, {.severalLinks = true}));
  // The size is asked first, so that a file too large is refused without reading it. The read
  // below carries the same limit, as the file may grow in between.
  if (TRY(fs::statFile(file)).size > images::maxAttachedBytes) return fail(Error::ImageTooLarge);
  std::string bytes = TRY(fs::readWhole(file, images::maxAttachedBytes));
  // The bytes decide on the type, not the file's name.
  if (images::mediaTypeOf(bytes).empty()) return fail(Error::UnsupportedImageType);
  if (!images::fits(bytes)) bytes = TRY(images::fittedCopy(bytes, cancel));
  // Asked again rather than kept from above: the bytes may be a fitted copy by now, and the type
  // has to describe what is handed on.
  const std::string type(images::mediaTypeOf(bytes));
  return LoadedImage{std::move(bytes), type};
}

// Callers pass the path as the model wrote it, not the resolved one, so that the model recognizes
// it.
ToolOutput unreadablePath(std::string_view path, Error error) {
  return ToolOutput::failure(conversation::formatToolError(
      {.toolName = "vision",
       .message = "Vision could not load an image path.",
       .details = {{.key = "path", .value = path}, {.key = "error", .value = errorName(error)}},
       .suggestion = std::string(otherFile)}));
}

class VisionCall final : public ToolRequest {
 public:
  explicit VisionCall(Arguments arguments) : arguments_(std::move(arguments)) {}

  // A refusal the model can act on is returned as a failed ToolOutput; an Error from look leaves
  // through TRY instead.
  Result<ToolOutput> run(ToolContext& context) override {
    if (!context.vision) return ToolOutput::failure("Vision is unavailable in this runtime.");
    // Focus is moved out of arguments_, so a VisionCall is good for one run. The lambda refers to
    // context, so the request mustn't outlive this call. Of the two answer limits the smaller
    // counts: 8000 and 4000 give 4000.
    Request request{
        .focus = std::move(arguments_.focus),
        .answerLimit = std::min<std::uint64_t>(context.limits.resultBytes, context.vision->answerLimit()),
        .ask = [&](ModelCallRequest call) { return context.vision->ask(std::move(call)); },
        .cancel = context.control.cancel};
    if (auto refusal = findAttached(context, request.pictures)) return std::move(*refusal);
    if (auto refusal = findFiles(context, request.pictures)) return std::move(*refusal);
    const Answer answer = TRY(look(request));
    context.usage.add(answer.usage);
    ToolOutput output = ToolOutput::success(toText(answer.evidence));
    // One picture that could be read is enough for success; the failures of the others are then
    // told in the text only.
    output.failed =
        std::ranges::all_of(answer.evidence, [](const Evidence& one) { return one.failure.has_value(); });
    if (output.failed) tellFailure(context, answer.evidence);
    return output;
  }

 private:
  std::optional<ToolOutput> findAttached(ToolContext& context, std::vector<Picture>& pictures) const {
    for (const std::uint64_t id : arguments_.images) {
      const auto& attached = context.vision->images();
      const auto image = std::ranges::find(attached, id, &ImageEntry::id);
      if (image == attached.end())
        return ToolOutput::failure("Vision request rejected before image access: UnauthorizedImageId");
      // The loader keeps an iterator into the list that images() returned by reference. That list
      // mustn't change until look is done.
      pictures.push_back({id, [&context, image] { return images::loadImage(*image, context.control); }});
    }
    return std::nullopt;
  }

  std::optional<ToolOutput> findFiles(ToolContext& context, std::vector<Picture>& pictures) const {
    std::vector<std::string> found;
    for (const std::string& path : arguments_.paths) {
      auto real = toolPaths::resolveAnywhere(context, text::trim(path));
      // Carries on the error of resolving or that of the stat, so that one check covers both.
      const auto info = real ? fs::statTarget(fs::here, *real) : fail(real.error());
      if (!info) return unreadablePath(path, info.error());
      if (!info->isFile()) return unreadablePath(path, Error::NotRegularFile);
      // Compares resolved paths, which catches two spellings of one file that readArguments took
      // for different.
      if (!addOnce(found, *real, Error::DuplicateVisionPath))
        return unreadablePath(path, Error::DuplicateVisionPath);
      // The path was just added, so found.size() numbers the pictures 1, 2, 3. The loader gets its
      // own copy of the path, since `real` ends with this round of the loop.
      pictures.push_back(
          {found.size(), [&context, real = *real] { return readFile(real, context.control.cancel); }, true});
    }
    return std::nullopt;
  }

  // Called only when no picture could be read. The reason is shown in each such case; the note and
  // the tip follow only if each failure is `unavailable`, as switching the model wouldn't mend a
  // broken file.
  static void tellFailure(ToolContext& context, std::span<const Evidence> evidence) {
    context.displayText = reasonOf(evidence);
    if (!std::ranges::all_of(evidence,
                             [](const Evidence& one) { return one.failure == Failure::unavailable; }))
      return;
    context.modelNote =
        "None of the requested images were read by Vision. You may retry Vision, change strategy, or answer "
        "without "
        "making visual claims.";
    if (context.notice)
      context.notice(
          "Tip: This model doesn’t support OCR, and Vision is unavailable right now. Try switching to a "
          "vision-capable model.");
  }

  Arguments arguments_;
};

}  // namespace

// Bad arguments become a failed ToolOutput with the error's name and advice. Whether vision is
// there at all is first asked in run.
ParsedCall parseCall(ToolContext&, std::string_view text) {
  auto arguments = readArguments(text);
  if (arguments) return std::make_unique<VisionCall>(std::move(*arguments));
  return std::unexpected(ToolOutput::failure(fmt::format(
      "vision arguments are invalid: {}. {}", errorName(arguments.error()), adviceOn(arguments.error()))));
}

}  // namespace tarv::vision
