/*
 * Turns catalog JSON into model entries and takes a model call from credential check to streamed
 * answer. readModels skips elements it can't use, so one odd entry costs only itself. A call keeps
 * a fixed order of credential, target, body, admission and exchange, and a failure at one step
 * ends it before the next. The check, target and decoder come from the derived backend.
 */
#include "engine/providers/subscription_backend.h"

#include <algorithm>

#include "engine/providers/responses.h"

namespace tarv::providers {
namespace {

constexpr std::size_t maxModels = 128;
constexpr std::size_t maxEfforts = 16;
constexpr net::Milliseconds stallLimit{600000};

}  // namespace

bool isSubscriptionModel(std::string_view id) {
  // The unsigned parameter matters: as a signed char, a UTF-8 byte from 128 up would be negative
  // and fail the c < 33 test.
  return !id.empty() && id.size() <= 1024 &&
         std::ranges::none_of(id, [](unsigned char c) { return c < 33 || c == 127; });
}

Result<std::vector<ModelEntry>> readModels(
    std::string_view body, std::string_view name,
    const std::function<std::optional<ModelEntry>(const json::Value&)>& read, Error invalid) {
  const auto root = json::parse(body);
  const json::Value* list = root ? root->find(name) : nullptr;
  if (!list || !list->array()) return fail(invalid);
  std::vector<ModelEntry> models;
  for (const json::Value& element : *list->array()) {
    // Counts the entries kept, not the elements seen, so skipped ones use up none of the 128
    // places.
    if (models.size() == maxModels) break;
    auto entry = read(element);
    if (!entry || !isSubscriptionModel(entry->id)) continue;
    entry->type = "language";
    entry->supports.toolUse = entry->supports.implicitCaching = true;
    entry->supports.reasoning = !entry->reasoningEfforts.empty();
    models.push_back(std::move(*entry));
  }
  return models;
}

std::vector<ReasoningEffort> readEfforts(const json::Value* levels, std::string_view member) {
  std::vector<ReasoningEffort> efforts;
  if (!levels || !levels->array()) return efforts;
  for (const json::Value& level : *levels->array()) {
    const auto effort = base::parseAutoOrName(json::textMember(level, member));
    // Automatic is no level of its own here, and a repeated effort keeps its first place: low,
    // high, low gives low, high.
    const bool isNew = effort && !effort->automatic() && std::ranges::find(efforts, *effort) == efforts.end();
    if (isNew && efforts.size() < maxEfforts) efforts.push_back(*effort);
  }
  return efforts;
}

bool holdsText(const json::Value* array, std::string_view text) {
  return array && array->array() && std::ranges::any_of(*array->array(), [text](const json::Value& value) {
           return value.string() && *value.string() == text;
         });
}

Result<std::optional<std::string>> SubscriptionBackend::filterReplay(const ProviderReplay& replay,
                                                                     const std::vector<ToolCall>& calls,
                                                                     bool keepText,
                                                                     bool keepReasoning) const {
  return openaiResponses::filterReplay(replay, calls, keepText, keepReasoning);
}

ModelCallOutcome SubscriptionBackend::call(const ModelCallRequest& request, CallFailureNote& note) {
  const Credential* credential = request.credential ? &*request.credential : nullptr;
  const bool byHost = request.hostManaged || (credential && credential->kind == CredentialKind::hostManaged);
  if (!byHost) TRY(check(credential));
  StreamTarget where = TRY(target(request, byHost ? nullptr : credential));
  // Points into the request, which therefore has to outlive the exchange.
  if (!byHost) where.credential = &credential->secret;
  // A call with a deadline is bounded already; one without gives up after a stall of 600000 ms,
  // ten minutes.
  if (!request.control.deadline) where.stallLimit = stallLimit;
  std::string encoded;
  if (!request.readyBody) encoded = TRY(encode(request));
  // Asked last, so a call that fails on its credential, target or body never asks for admission.
  TRY(askAdmission(request));
  return streamingExchange(where, request.readyBody ? *request.readyBody : encoded, decoder(), request, note);
}

}  // namespace tarv::providers
