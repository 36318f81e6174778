// Writes the JSON text of one item.
#pragma once

#include "engine/base/json/json.h"
#include "engine/sessions/turn_items.h"

namespace tarv::sessions::items {

using json::JsonWriter;

// A body is written in one order, absent values as null unless they are left out on purpose.
class Body {
 public:
  Body() { writer_.beginObject(); }
  Body(const Body&) = delete;
  Body& operator=(const Body&) = delete;

  template <class T>
  Body& member(std::string_view name, const T& value) {
    writer_.member(name, value);
    return *this;
  }
  template <class T>
  Body& member(std::string_view name, const std::optional<T>& value) {
    writer_.memberOrNull(name, value);
    return *this;
  }
  Body& textOrNull(std::string_view name, std::string_view text) {
    writer_.textOrNull(name, text);
    return *this;
  }
  template <class List, class Write>
  Body& list(std::string_view name, const List& list, Write write) {
    writer_.key(name).beginArray();
    for (const auto& element : list) write(element);
    writer_.endArray();
    return *this;
  }
  // A value with a syntax of its own; nothing written is null.
  template <class Write>
  Body& value(std::string_view name, bool present, Write write) {
    writer_.key(name);
    present ? write(writer_) : void(writer_.null());
    return *this;
  }
  JsonWriter& writer() { return writer_; }

  // Ends the body, as an item of this type. Bytes that are no text become their escapes, "\xff", as the model
  // was shown them.
  void addTo(Records& to, std::string_view type);

 private:
  std::string text_;
  JsonWriter writer_{text_};
};

// Values that other JSON texts hold in the same form.
void writeFile(JsonWriter& writer, const FilePresentation& file);
void writeFileChange(JsonWriter& writer, const FileChange& file);

}  // namespace tarv::sessions::items
