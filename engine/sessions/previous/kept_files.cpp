/*
 * Fills a session's images and tool outputs with the bytes of files in its folder. Each path or
 * handle is reduced to a plain name within a fixed subfolder, then the content is compared with
 * the recorded digest or size. What can't be used is noted in the session's list of unavailable
 * files, and the session itself stays usable.
 */
#include "engine/sessions/previous/kept_files.h"

#include <algorithm>

#include "engine/base/digest/digest.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/conversation/result_text.h"
#include "engine/sessions/saved_result.h"

namespace tarv::sessions {
namespace {

constexpr std::size_t largestImage = 64u << 20;
constexpr std::size_t largestOutput = 8u << 20;

// The dot is an allowed character, so the two names that stand for folders have to be excluded by
// hand.
bool isFileName(std::string_view name) {
  return text::isName(name, 255, "_-.") && name != "." && name != "..";
}

class KeptFiles {
 public:
  KeptFiles(const fs::Folder& folder, std::vector<UnavailableFile>& unavailable)
      : folder_(folder), unavailable_(unavailable) {}

  void restore(ImageEntry& image);
  void restore(ToolResult& result);

 private:
  std::optional<std::string> read(std::string file, std::size_t limit,
                                  std::optional<std::uint64_t> size = {});
  void noteUnavailable(std::string file, bool missing);

  const fs::Folder& folder_;
  std::vector<UnavailableFile>& unavailable_;
};

void KeptFiles::noteUnavailable(std::string file, bool missing) {
  log::trace("convert", "event=file_unavailable file={} missing={}", file, missing);
  UnavailableFile entry{std::move(file), missing};
  // Several entries can refer to the same file, but an equal note is stored once.
  if (std::ranges::find(unavailable_, entry) == unavailable_.end()) unavailable_.push_back(std::move(entry));
}

std::optional<std::string> KeptFiles::read(std::string file, std::size_t limit,
                                           std::optional<std::uint64_t> size) {
  auto bytes = fs::readFile(folder_, file, {.limit = limit, .followLinks = false});
  if (bytes && (!size || bytes->size() == *size)) return std::move(*bytes);
  // A file of the wrong size counts as missing, like one not found. Other errors, such as one over
  // the limit, are noted with missing as false.
  noteUnavailable(std::move(file), bytes || bytes.error() == Error::FileNotFound);
  return std::nullopt;
}

// Only names directly in the folder of images: a path that leads elsewhere is not the session's. Without its
// bytes the image is known by its digest.
void KeptFiles::restore(ImageEntry& image) {
  // Bytes that came with the log win over the file. Below, the path is cleared whether or not the
  // file can be read.
  if (image.data || image.snapshotPath.empty()) return;
  const std::string path = std::exchange(image.snapshotPath, "");
  const std::size_t slash = path.rfind('/');
  if (slash == path.npos || !std::string_view(path).substr(0, slash).ends_with("images") ||
      !isFileName(path.substr(slash + 1)))
    return;
  // From /x/images/ab.png only /ab.png is kept and put behind images, so the read stays in the
  // session's own folder wherever the path once pointed.
  const std::string file = "images" + path.substr(slash);
  auto bytes = read(file, largestImage);
  if (bytes && digest::sha256Hex(*bytes) == image.snapshotSha256)
    image.data = std::move(*bytes);
  else if (bytes)
    noteUnavailable(file, true);
}

void KeptFiles::restore(ToolResult& result) {
  if (result.outputHandle.empty()) return;
  if (result.truncated) {  // the model has its name, to read more of it
    if (result.preview)
      result.output = toolResults::previewBlock(result.outputHandle, result.storedBytes, *result.preview);
    return;
  }
  // A result that wasn't truncated gives up its handle, as the output is to stand in the result
  // itself.
  const std::string handle = std::exchange(result.outputHandle, "");
  // The sizes agree, so the output is already whole and no file is needed.
  if (result.output.size() == result.storedBytes) return;
  auto output =
      isFileName(handle) ? read("tool-results/" + handle, largestOutput, result.storedBytes) : std::nullopt;
  // Without the file a fixed text takes the output's place, and a preview is dropped with it.
  if (!output) result.preview.reset();
  result.output = output ? std::move(*output) : std::string(unavailableOutput);
}

}  // namespace

void restoreKeptFiles(const fs::Folder& folder, PreviousSession& session) {
  KeptFiles files(folder, session.unavailable);
  for (PreviousEntry& entry : session.entries) {
    TurnRecord* turn = recordOf(entry.frame);
    if (!turn) continue;
    for (ModelStep& step : turn->steps)
      for (ToolResult& result : step.results) files.restore(result);
    for (ImageEntry& image : inputOf(entry.frame)->images) files.restore(image);
  }
}

}  // namespace tarv::sessions
