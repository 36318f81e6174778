/*
 * Writes the compactor's state as a marker line followed by one JSON object, and reads it back.
 * writeState and parseState have to agree on the name and type of each member, and so do the
 * helper pairs for tools and provider. While reading, all Readers share a single flag, so one bad
 * member at any depth makes parseState return nothing instead of half a state.
 */
#include "engine/compaction/state.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"

namespace tarv::compaction {
namespace {

using json::JsonWriter;
using json::Value;

// parseState cuts off exactly this many characters, newline included, and parses the rest as JSON.
// Text stored under a different marker is no longer recognised.
constexpr std::string_view marker = "tarv-compactor-v1\n";
// Text that begins like this counts as a hand-off but holds no state: parseState returns nothing
// for it.
constexpr std::string_view clearedHistory = "<context_handoff>";
// 2^30, the highest value that parseState accepts for the turn, tool and ledger counts.
constexpr std::uint64_t largestCount = 1'073'741'824;

// `write` must emit exactly one JSON value for each element. An empty list is written as an empty
// array, not left out.
template <class T, class Write>
void writeList(JsonWriter& writer, std::string_view name, const std::vector<T>& list, Write write) {
  writer.key(name).beginArray();
  for (const T& element : list) write(element);
  writer.endArray();
}

void writeTexts(JsonWriter& writer, std::string_view name, const std::vector<std::string>& texts) {
  writeList(writer, name, texts, [&](const std::string& text) { writer.value(text); });
}

// Also closes the object that the caller has opened, so it must come last among a turn's members.
template <class Turn>
void writeTools(JsonWriter& writer, const Turn& turn) {
  writer.member("first_tool", turn.firstTool).member("last_tool", turn.lastTool);
  writeList(writer, "tools", turn.tools, [&](const ToolLine& tool) {
    writer.beginObject()
        .member("number", tool.number)
        .member("line", tool.line)
        .member("why", tool.why)
        .endObject();
  });
  writer.endObject();
}

// `partsJson` goes out as a string that contains JSON, not as nested JSON, and readProvider
// expects a string again.
void writeProvider(JsonWriter& writer, const ProviderBlock& block) {
  writer.beginObject()
      .member("provider", block.provider)
      .member("model", block.model)
      .member("text", block.text);
  writer.member("parts_json", block.partsJson).member("kept_turns", block.keptTurns);
  writeTexts(writer, "runtime_context", block.runtimeContext);
  writer.member("reasoning_anchor", block.reasoningAnchor).endObject();
}

// Reads members of an object. A missing one has its default; a wrong or a missing required one spoils the
// whole.
class Reader {
 public:
  // The flag belongs to parseState and is only ever combined with "and": once false, it stays
  // false for this Reader and those made after it.
  Reader(const Value& object, bool& good) : object_(object), good_(good) { good_ = good_ && object.object(); }

  void read(std::string_view name, std::string& to, bool required = false) const {
    if (const Value* value = find(name, required)) take(value->string(), to);
  }
  // A negative number, a fraction or a string yields no unsigned integer; the null pointer then
  // makes `take` spoil the result. The pointer to the local value is fine because `take` copies at
  // once.
  void read(std::string_view name, std::uint64_t& to, bool required = false) const {
    if (const Value* value = find(name, required)) {
      auto number = value->unsignedInteger();
      take(number ? &*number : nullptr, to);
    }
  }
  void read(std::string_view name, bool& to) const {
    if (const Value* value = find(name, false)) {
      auto flag = value->boolean();
      take(flag ? &*flag : nullptr, to);
    }
  }
  void read(std::string_view name, std::vector<std::string>& to) const {
    list(name, to, [&](const Value& value, std::string& text) { take(value.string(), text); });
  }
  // A missing list leaves `to` as it was, while any other type than an array is refused. After an
  // earlier failure nothing more is read, since the state will be thrown away. Each element is
  // created with its defaults first and then filled in place.
  template <class T, class Read>
  void list(std::string_view name, std::vector<T>& to, Read readOne) const {
    const Value* value = find(name, false);
    if (!value) return;
    good_ = good_ && value->array();
    if (!good_) return;
    for (const Value& element : *value->array()) readOne(element, to.emplace_back());
  }
  // Absent and null both leave the optional empty, which matches the null that writeState puts
  // there. Any other value creates the object first, and the Reader's constructor refuses it if it
  // isn't a JSON object.
  template <class T, class Read>
  void optional(std::string_view name, std::optional<T>& to, Read readOne) const {
    const Value* value = find(name, false);
    if (value && !value->isNull()) readOne(Reader(*value, good_), to.emplace());
  }
  template <class T, class Read>
  void objects(std::string_view name, std::vector<T>& to, Read readOne) const {
    list(name, to, [&](const Value& value, T& element) { readOne(Reader(value, good_), element); });
  }
  const Value* find(std::string_view name, bool required) const {
    const Value* value = object_.find(name);
    if (!value && required) good_ = false;
    return value;
  }
  void refuse() const { good_ = false; }

 private:
  // The one place where a wrong type turns into a failure: null means that the value didn't have
  // the type asked for, and `to` keeps its default.
  template <class T>
  void take(const T* value, T& to) const {
    if (value)
      to = *value;
    else
      good_ = false;
  }

  const Value& object_;
  bool& good_;
};

// Mirrors writeTools. A tool line needs its number and text, while a missing `why` keeps its
// default.
template <class Turn>
void readTools(const Reader& from, Turn& turn) {
  from.read("first_tool", turn.firstTool);
  from.read("last_tool", turn.lastTool);
  from.objects("tools", turn.tools, [](const Reader& tool, ToolLine& to) {
    tool.read("number", to.number, true);
    tool.read("line", to.line, true);
    tool.read("why", to.why);
  });
}

void readUsed(const Reader& from, UsedCapability& to) {
  const Value* kind = from.find("kind", true);
  if (!kind) return;
  auto number = kind->unsignedInteger();
  // The kind may be a word or a number: "mcp" or 1, "skill" or 0. A 2 is refused, and so is any
  // other word, because its empty `number` also compares unequal to 0.
  to.mcp = kind->string() ? *kind->string() == "mcp" : number == 1;
  if (!to.mcp && !(kind->string() && *kind->string() == "skill") && number != 0) from.refuse();
  from.read("name", to.name, true);
  from.read("calls", to.calls);
  from.read("first_tool", to.firstTool);
  from.read("last_tool", to.lastTool);
}

void readProvider(const Reader& from, ProviderBlock& to) {
  from.read("provider", to.provider, true);
  from.read("model", to.model, true);
  from.read("text", to.text);
  from.read("parts_json", to.partsJson, true);
  from.read("kept_turns", to.keptTurns);
  from.read("runtime_context", to.runtimeContext);
  // Checked by hand since no `read` takes an optional string. Creating it only for a value that
  // isn't null keeps "no anchor" apart from an empty one.
  if (const Value* anchor = from.find("reasoning_anchor", false); anchor && !anchor->isNull())
    from.read("reasoning_anchor", to.reasoningAnchor.emplace());
}

}  // namespace

bool hasMarker(std::string_view text) {
  return text.starts_with(marker);
}

// Looks at the beginning only, so a summary whose JSON is damaged still counts as a hand-off
// although parseState refuses it.
bool isHandOff(const ConversationFrame& frame) {
  const auto* summary = std::get_if<CompactedSummary>(&frame);
  return summary && (hasMarker(summary->summary) || summary->summary.starts_with(clearedHistory));
}

std::string writeState(const State& state) {
  // The writer appends to `out`, which already holds the marker, so the object starts on the
  // second line.
  std::string out(marker);
  JsonWriter writer(out);
  writer.beginObject();
  writeList(writer, "entries", state.entries, [&](const NoteEntry& entry) {
    writer.beginObject().member("id", entry.id).member("text", entry.text).endObject();
  });
  writeList(writer, "used", state.used, [&](const UsedCapability& used) {
    writer.beginObject().member("kind", used.mcp ? "mcp" : "skill").member("name", used.name);
    writer.member("calls", used.calls)
        .member("first_tool", used.firstTool)
        .member("last_tool", used.lastTool);
    writer.endObject();
  });
  writer.member("earlier", state.earlier);
  writeList(writer, "turns", state.turns, [&](const SavedTurn& turn) {
    // This object is closed by writeTools below, not here.
    writer.beginObject().member("number", turn.number);
    writeTexts(writer, "users", turn.users);
    writer.member("work", turn.work).member("final", turn.final);
    writeTools(writer, turn);
  });
  writer.key("open");
  if (state.open) {
    writer.beginObject();
    writeTexts(writer, "users", state.open->users);
    writer.member("work", state.open->work)
        .member("text", state.open->text)
        .member("last_part", state.open->lastPart);
    writeTools(writer, *state.open);
  } else {
    writer.null();
  }
  writer.member("turn_count", state.turnCount).member("tool_count", state.toolCount);
  writer.member("ledger_count", state.ledgerCount).key("highest").beginArray();
  for (std::uint64_t number : state.highest) writer.value(number);
  writer.endArray().member("saved", state.saved).key("provider");
  // Both branches must have the same type, hence the cast of the writer's result to void.
  state.provider ? writeProvider(writer, *state.provider) : void(writer.null());
  writeTexts(writer, "runtime_context", state.runtimeContext);
  writer.key("toolbox_menu");
  if (state.toolboxMenu)
    writer.beginObject()
        .member("text", state.toolboxMenu->text)
        .member("entries_hash", state.toolboxMenu->entriesHash)
        .endObject();
  else
    writer.null();
  writer.endObject();
  return out;
}

std::optional<State> parseState(std::string_view text) {
  // Text without the marker is an ordinary case and leaves no trace entry, unlike marked text that
  // can't be read.
  if (!hasMarker(text)) return std::nullopt;
  auto value = json::parse(text.substr(marker.size()));
  bool good = value.has_value();
  State state;
  if (good) {
    // From here on `good` is changed through the Reader's reference as well as directly.
    Reader from(*value, good);
    from.objects("entries", state.entries, [](const Reader& entry, NoteEntry& to) {
      entry.read("id", to.id, true);
      entry.read("text", to.text, true);
    });
    from.objects("used", state.used, readUsed);
    from.read("earlier", state.earlier);
    // No member of a saved turn is required except those of its tool lines, so a turn without
    // `work` or `final` still loads with the defaults.
    from.objects("turns", state.turns, [](const Reader& turn, SavedTurn& to) {
      turn.read("number", to.number);
      turn.read("users", to.users);
      turn.read("work", to.work);
      turn.read("final", to.final);
      readTools(turn, to);
    });
    from.optional("open", state.open, [](const Reader& turn, OpenTurn& to) {
      turn.read("users", to.users);
      turn.read("work", to.work);
      turn.read("text", to.text);
      turn.read("last_part", to.lastPart);
      readTools(turn, to);
    });
    from.read("turn_count", state.turnCount);
    from.read("tool_count", state.toolCount);
    from.read("ledger_count", state.ledgerCount);
    // Read into a vector first, because the state's own array has a fixed length and can't grow
    // with the input.
    std::vector<std::uint64_t> highest;
    from.list("highest", highest, [&](const Value& number, std::uint64_t& to) {
      // The 0 for a bad number never gets out, as the flag already condemns the whole state.
      good = good && number.unsignedInteger();
      to = number.unsignedInteger().value_or(0);
    });
    // A list of exactly the right length is copied. Otherwise only a missing member passes, and
    // the defaults stay; a list that is too short or too long spoils the state.
    if (highest.size() == state.highest.size())
      std::ranges::copy(highest, state.highest.begin());
    else
      good = good && !from.find("highest", false);
    from.read("saved", state.saved);
    from.optional("provider", state.provider, readProvider);
    from.read("runtime_context", state.runtimeContext);
    from.optional("toolbox_menu", state.toolboxMenu, [](const Reader& menu, ToolboxMenu& to) {
      menu.read("text", to.text, true);
      menu.read("entries_hash", to.entriesHash, true);
    });
  }
  // The largest of the three counts is compared, so one above the limit is enough to refuse the
  // state.
  if (good && std::max({state.turnCount, state.toolCount, state.ledgerCount}) <= largestCount) return state;
  // Only the size of the text is logged, which keeps the conversation's content out of the trace.
  log::trace("context_compaction", "event=compactor_text_unreadable bytes={}", text.size());
  return std::nullopt;
}

}  // namespace tarv::compaction
