// What the user has said to a running turn, from its arrival until the turn takes it in.
#include "engine/sessions/blobs.h"
#include "engine/sessions/log_reader.h"
#include "engine/sessions/session.h"
#include "engine/sessions/store_error.h"

namespace tarv::sessions {

Result<std::uint64_t> Session::acceptInput(std::string_view text) {
  Lock lock(mutex_);
  const std::uint64_t id = journal_->state().lastInputId + 1;
  Records records;
  records.push_back(InputAccepted{.id = id, .text = std::string(text)});
  TRY(journal_->commit(std::move(records)));
  return id;
}

Result<> Session::withdrawInput(std::uint64_t id) {
  Lock lock(mutex_);
  Records records;
  records.push_back(InputWithdrawn{id});
  TRY(journal_->commit(std::move(records)));
  return {};
}

Result<std::vector<std::pair<std::uint64_t, std::string>>> Session::openInputs() const {
  std::vector<std::pair<std::uint64_t, std::string>> inputs;
  const std::vector<OpenInput> open = journal_->state().openInputs;
  if (open.empty()) return inputs;
  const LogSource source = TRY(journal_->source());
  for (const OpenInput& input : open) {
    LogReader reader(source.log, {input.seq, input.offset}, source.end);
    const auto line = reader.next();
    if (!line) return fail(line.error());
    const auto record = *line ? parseRecord((*line)->head) : fail(Error::Corrupt);
    const auto* accepted = record ? std::get_if<InputAccepted>(&*record) : nullptr;
    if (!accepted || accepted->id != input.id) return fail(Error::Corrupt);
    // Without the blob that held it, nobody can say what it was.
    inputs.emplace_back(input.id, blobs::resolve(source.blobs, accepted->text, accepted->blobs).value_or(""));
  }
  return inputs;
}

}  // namespace tarv::sessions
