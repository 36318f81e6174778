/*
 * Adds up tokens and costs from the log of each session in the store. read_usage_stats splits a
 * log into lines, read_call turns a line into a Call or rejects it, and count books an accepted
 * call under its task, its model, its day, the week and the total. A set shared by all logs lets
 * each distinct call through once. Costs come from the log where it has them, else from the price
 * table in price_of. Sorting waits until all logs are read.
 */
#include "src/tasks/usage.h"

#include <set>

#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "src/tasks/threads.h"

namespace tarv::threads {
namespace {

constexpr std::uint64_t day_ms = 86'400'000;

// A missing member and one that isn't an unsigned integer both count as 0, so an incomplete record
// still adds what it has.
std::uint64_t number(const json::Value& data, std::string_view name) {
  const json::Value* value = data.find(name);
  return value ? value->unsignedInteger().value_or(0) : 0;
}

struct Call {
  std::string provider, model, id;
  std::uint64_t input, output, at_ms;
  double cost;
};

// The first name that holds a string wins, so the order of the names is their priority:
// "served_model" goes before "model".
std::string text_or(const json::Value& data, std::initializer_list<std::string_view> names) {
  for (const std::string_view name : names) {
    if (const std::string* text = json::stringMember(data, name)) return *text;
  }
  return "unknown";
}

std::optional<Call> read_call(std::string_view line) {
  // A cheap search that spares most other lines the JSON parser. It only shows that the text
  // occurs somewhere; the members are checked below.
  if (!line.contains("\"model_call\"")) return {};
  const auto record = json::parseObject(line);
  const json::Value* data = record ? record->find("data") : nullptr;
  if (!data) return {};
  const std::string* purpose = json::stringMember(*data, "purpose");
  // A record without a purpose is counted; one with a purpose other than "turn" is not.
  if ((purpose && *purpose != "turn") || json::textMember(*data, "outcome") == "failed") return {};
  Call call{.provider = text_or(*data, {"provider"}),
            .model = text_or(*data, {"served_model", "model"}),
            .id = std::string(json::textMember(*data, "generation_id")),
            .input = number(*data, "input_tokens"),
            .output = number(*data, "output_tokens"),
            .at_ms = number(*data, "at_ms"),
            .cost = 0};
  // Makes "openai/x" from provider "openai" the same model as plain "x", so both land in one row
  // of by_model.
  if (call.model.starts_with(call.provider + "/")) call.model.erase(0, call.provider.size() + 1);
  const json::Value* cost = data->find("cost_usd");
  // A logged cost is taken as it is, even 0; the estimate below is only for records without a
  // number there.
  if (cost && cost->real()) {
    call.cost = *cost->real();
    return call;
  }
  const Price price = price_of(call.provider, call.model);
  // The cached tokens are part of the input. Capping them keeps the unsigned subtraction below
  // from wrapping when a record claims more cached tokens than input.
  const std::uint64_t cached = std::min(number(*data, "cache_read_tokens"), call.input);
  // Cached input costs a tenth. At prices 15 and 75, an input of 1'000'000 with 900'000 cached and
  // an output of 10'000 give 1.50 + 1.35 + 0.75 = 3.60 dollars.
  call.cost =
      (static_cast<double>(call.input - cached) * price.input +
       static_cast<double>(cached) * price.input * 0.1 + static_cast<double>(call.output) * price.output) /
      1e6;
  return call;
}

void add(Amount& amount, const Call& call) {
  amount.calls++;
  amount.input += call.input;
  amount.output += call.output;
  amount.cost += call.cost;
}

void count(UsageStats& stats, TaskUsage& task, const Call& call, std::uint64_t now) {
  add(task, call);
  task.last_ms = std::max(task.last_ms, call.at_ms);
  add(stats.total, call);
  // Written as a sum because now and at_ms are unsigned: a difference would wrap for a call dated
  // after now.
  if (call.at_ms + 7 * day_ms >= now) add(stats.week, call);
  const std::uint64_t today = now / day_ms, day = call.at_ms / day_ms;
  // Today goes to index 279, two days ago to 277, and 279 days ago to 0. Checking day <= today
  // first keeps today - day from wrapping; older, undated and future calls are left out of the
  // daily row but not out of the total.
  if (call.at_ms > 0 && day <= today && today - day < UsageStats::days)
    stats.daily[UsageStats::days - 1 - (today - day)] += call.input + call.output;
  const auto is_same = [&](const ModelUsage& each) {
    return each.provider == call.provider && each.model == call.model;
  };
  auto model = std::ranges::find_if(stats.by_model, is_same);
  if (model == stats.by_model.end()) {
    stats.by_model.emplace_back();
    // Adding an element may move the vector's storage, so the iterator is taken anew.
    model = stats.by_model.end() - 1;
    model->provider = call.provider;
    model->model = call.model;
  }
  add(*model, call);
}

// Maps ids to titles for tasks and their direct children, so that a child's session is shown by
// its title too.
std::map<std::string, std::string> read_titles() {
  std::map<std::string, std::string> titles;
  for (const ProjectGroup& group : parse_index_records()) {
    for (const ThreadEntry& task : group.threads) {
      titles[task.id] = task.title;
      for (const ThreadEntry& child : task.children) titles[child.id] = child.title;
    }
  }
  return titles;
}

}  // namespace

// The first match decides, so the order matters: local providers and ":free" models cost nothing
// whatever the model's name says. Names are matched by parts in lower case, with cheaper variants
// told by words like "mini" or "flash". An unknown model gets a middling guess, not zero.
Price price_of(std::string_view provider, std::string_view name) {
  const std::string model = text::lowered(name), from = text::lowered(provider);
  const auto has = [&](std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return model.contains(word); });
  };
  if (text::isOneOf(from, {"jan", "vllm", "apple", "local", "lmstudio", "lm-studio", "llama-cpp",
                           "apple-intelligence"}) ||
      from.starts_with("ollama") || model.ends_with(":free") || has({"apple"}))
    return {0, 0};
  if (has({"opus"})) return {15, 75};
  if (has({"sonnet"})) return {3, 15};
  if (has({"haiku"})) return {0.8, 4};
  if (has({"deepseek"})) return has({"r1", "reasoner"}) ? Price{0.55, 2.19} : Price{0.27, 1.1};
  if (has({"grok"})) return has({"mini", "fast"}) ? Price{0.3, 0.5} : Price{3, 15};
  if (has({"gemini"})) return has({"flash", "lite"}) ? Price{0.15, 0.6} : Price{1.25, 10};
  if (has({"kimi", "moonshot"})) return {0.6, 2.5};
  if (has({"gpt-", "codex"}) || model.starts_with("o1") || model.starts_with("o3") || model.starts_with("o4"))
    return has({"mini", "nano"}) ? Price{0.25, 1} : Price{2.5, 10};
  return {0.5, 1.5};
}

UsageStats read_usage_stats() {
  UsageStats stats;
  const auto now = static_cast<std::uint64_t>(clock::nowMs());
  const std::string store = resolveHomeFolder(env::homeDir().value_or(""), {"sessions", "v2"});
  const auto folder = fs::openDir(fs::here, store);
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  if (!entries) return stats;
  const std::map<std::string, std::string> titles = read_titles();
  std::set<std::tuple<std::uint64_t, std::string, std::string, std::uint64_t>> counted;
  for (const fs::Entry& entry : *entries) {
    constexpr std::size_t longest = 1 << 30;
    const auto log =
        fs::readFile(*folder, entry.name + "/log.jsonl", {.limit = longest, .followLinks = false});
    if (!log) continue;
    // Counts each log that could be read, even one whose calls were all seen before; such a
    // session gets no row in by_task.
    stats.sessions++;
    TaskUsage task;
    for (std::string_view rest = *log; !rest.empty();) {
      const auto call = read_call(text::next(rest, '\n'));
      // A fork has the calls of the task that it came from.
      if (call && counted.insert({call->at_ms, call->model, call->id, call->output}).second)
        count(stats, task, *call, now);
    }
    if (task.calls == 0) continue;
    const auto title = titles.find(entry.name);
    task.title = title == titles.end() ? entry.name.substr(0, 8) : title->second;
    stats.by_task.push_back(std::move(task));
  }
  const auto tokens = [](const ModelUsage& each) { return each.input + each.output; };
  // Stable, so models with equal token counts stay in the order in which they were first met.
  std::ranges::stable_sort(stats.by_model, std::greater(), tokens);
  std::ranges::stable_sort(stats.by_task, std::greater(), &TaskUsage::last_ms);
  return stats;
}

}  // namespace tarv::threads
