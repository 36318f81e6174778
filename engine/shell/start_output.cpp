/*
 * Holds back each stream's bytes until the mark has passed, then hands everything through.
 */
#include "engine/shell/start_output.h"

namespace tarv::shell {

std::string_view StartOutput::commandsPart(OutputStream stream, std::string_view bytes) {
  const auto number = static_cast<std::size_t>(stream);
  if (begun_[number]) return bytes;
  std::string& held = held_[number];
  held += bytes;
  const std::size_t at = held.find(mark_);
  if (at == held.npos) {
    // Only the last mark-size-minus-one bytes can still begin a split mark.
    held.erase(0, held.size() - std::min(held.size(), mark_.size() - 1));
    return {};
  }
  begun_[number] = true;
  return std::string_view(held).substr(at + mark_.size());
}

}  // namespace tarv::shell
