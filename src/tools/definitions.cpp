#include "src/tools/definitions.h"

#include "engine/base/text/text.h"
#include "native/std.h"

namespace tarv::app_tools {
namespace {

constexpr std::string_view integer = "integer", number = "number", boolean = "boolean", array = "array",
                           string = "string", object = "object";
constexpr std::string_view of_texts = R"("items":{"type":"string"})",
                           of_objects = R"("items":{"type":"object"})";

constexpr Property todo[] = {
    {.name = "items",
     .type = array,
     .schema =
         R"("items":{"type":"object","properties":{"content":{"type":"string"},"status":{"type":"string",)"
         R"("enum":["pending","in_progress","completed"]}},"required":["content","status"]})"}};

constexpr Property bg_task[] = {{.name = "action", .values = "start status wait stop list"},
                                {.name = "command"},
                                {.name = "cwd"},
                                {.name = "task_id"},
                                {.name = "timeout_secs", .type = integer}};

constexpr Property browser_inspect[] = {
    {.name = "url", .description = "Optional URL to load in the built-in browser before inspecting."}};

constexpr Property preview_audit[] = {
    {.name = "url", .description = "URL to audit (defaults to the current built-in preview URL if omitted)."},
    {.name = "wait_ms",
     .type = integer,
     .description =
         "Optional milliseconds to wait after page load before measuring and snapshotting (default 600, "
         "max 5000)."}};

constexpr Property font_pair_search[] = {
    {.name = "mood",
     .description = "Optional mood keyword (editorial, minimal, luxury, poster, experimental, warm)."}};
constexpr Property motion_preset[] = {{.name = "name", .description = "Preset name or omit to list all."}};
constexpr Property generate_icon_svg[] = {{.name = "name"}, {.name = "size", .type = integer}};
constexpr Property reference_search[] = {{.name = "query"}, {.name = "limit", .type = integer}};

constexpr Property folio[] = {
    {.name = "action", .values = "create update list delete"},
    {.name = "id"},
    {.name = "title"},
    {.name = "kind",
     .values = "markdown mdx code html chart table spreadsheet presentation diagram diff 3d "
               "media terminal"},
    {.name = "content"}};

constexpr Property memory_manage[] = {{.name = "action", .values = "list search add update toggle delete"},
                                      {.name = "scope", .values = "global project all"},
                                      {.name = "category"},
                                      {.name = "content"},
                                      {.name = "tags"},
                                      {.name = "query"},
                                      {.name = "id", .type = integer},
                                      {.name = "enabled", .type = boolean},
                                      {.name = "limit", .type = integer}};

constexpr Property media_generate[] = {{.name = "modality", .values = "image image_search audio video"},
                                       {.name = "prompt"},
                                       {.name = "model"},
                                       {.name = "size"},
                                       {.name = "voice"}};

constexpr Property document_create[] = {
    {.name = "format", .values = "markdown html presentation spreadsheet csv chart svg 3d obj json"},
    {.name = "title"},
    {.name = "content"},
    {.name = "output_path"},
    {.name = "slides", .type = array, .schema = of_objects},
    {.name = "data", .type = array, .schema = of_objects}};

constexpr Property tides[] = {
    {.name = "action", .values = "list create run pause resume delete set_access"},
    {.name = "id"},
    {.name = "name"},
    {.name = "prompt"},
    {.name = "schedule",
     .description = "Schedule expression (e.g. 'daily 09:00', 'every 2h', 'weekdays 08:30', or cron)."},
    {.name = "cwd"},
    {.name = "access", .values = "workspace full readonly"},
    {.name = "model"}};

constexpr Property attention[] = {
    {.name = "action",
     .values =
         "summary list_tasks add_task update_task toggle_task delete_task list_pages create_page update_page "
         "delete_page list_dbs create_db add_row update_row delete_row"},
    {.name = "id", .type = integer},
    {.name = "db_id", .type = integer},
    {.name = "page_id", .type = integer},
    {.name = "parent_id", .type = integer},
    {.name = "title"},
    {.name = "name"},
    {.name = "status"},
    {.name = "priority", .values = "low medium high urgent"},
    {.name = "due_date"},
    {.name = "tags"},
    {.name = "notes"},
    {.name = "icon"},
    {.name = "content_md"},
    {.name = "pinned", .type = boolean},
    {.name = "view_mode", .values = "table board"},
    {.name = "columns", .type = array, .schema = of_texts},
    {.name = "cells", .type = array, .schema = of_texts}};

constexpr Property team_ask[] = {{.name = "prompt"}, {.name = "models", .type = array, .schema = of_texts}};

constexpr Property crew_delegate[] = {
    {.name = "action", .values = "list delegate"},
    {.name = "agent", .description = "Optional specific Crew agent name or id."},
    {.name = "agents",
     .type = array,
     .description = "Optional list of Crew agents to run concurrently in parallel.",
     .schema = of_texts},
    {.name = "task", .description = "Clear, self-contained subtask prompt with expected deliverable."}};

constexpr Property computer_use[] = {
    {.name = "action",
     .values = "batch inspect_state list_windows list_apps focus_window window_action read_ui read_screen "
               "click_text "
               "screenshot open_app open_url browser click double_click right_click middle_click move drag "
               "type key "
               "scroll clipboard_get clipboard_set pill callout highlight point circle wait hide_overlay "
               "applescript"},
    {.name = "continue_on_error", .type = boolean},
    {.name = "app",
     .description = "App or window name/class (e.g. 'firefox', 'chrome', 'konsole', 'files')."},
    {.name = "title"},
    {.name = "window_op", .values = "focus activate maximize minimize close move_resize"},
    {.name = "bounds",
     .type = object,
     .schema = R"("properties":{"x":{"type":"integer"},"y":{"type":"integer"},"width":{"type":"integer"},)"
               R"("height":{"type":"integer"}})"},
    {.name = "browser"},
    {.name = "browser_action",
     .values =
         "open_url new_tab close_tab next_tab prev_tab address_bar navigate back forward refresh reload find "
         "history scroll_down scroll_up zoom_in zoom_out devtools list_tabs"},
    {.name = "url"},
    {.name = "x", .type = number},
    {.name = "y", .type = number},
    {.name = "w", .type = number, .description = "Box width for callout or highlight."},
    {.name = "h", .type = number, .description = "Box height for callout or highlight."},
    {.name = "to_x", .type = number},
    {.name = "to_y", .type = number},
    {.name = "text",
     .description = "Text to type, search, copy, match in click_text, or show in pill/callout."},
    {.name = "combo", .description = "Such as 'return', 'ctrl+l', 'alt+left'."},
    {.name = "dx", .type = integer},
    {.name = "dy", .type = integer},
    {.name = "ms", .type = integer, .description = "10..10000"},
    {.name = "ttl", .type = number, .description = "Seconds a pill or callout stays (default 5.5)."},
    {.name = "max_width", .type = integer, .description = "Screenshot width (default 1280)."},
    {.name = "max_items",
     .type = integer,
     .description =
         "Max UI elements. Use a small value for a quick check; increase it when a control is missing. On "
         "Linux inspect_state accepts 0 for windows only."},
    {.name = "script"},
    {.name = "actions",
     .type = array,
     .schema =
         R"("description":"Ordered steps, each with an action and its arguments, e.g. )"
         R"([{\"action\":\"wait\",\"ms\":500}].","maxItems":32,"items":{"type":"object","required":["action"]})"}};

constexpr Definition all[] = {
    {"todo",
     "Keep a short visible checklist for multi-step work. Use for complex work only. Combine completed and "
     "newly started "
     "steps in one update. Skip unchanged lists. Send the whole list each time. Exactly one item is "
     "in_progress while "
     "working.",
     todo, "items"},
    {"bg_task",
     "Run a long-running shell command in the background so you can do other tasks concurrently, then check "
     "status or "
     "wait for it to finish. Actions: start (command, optional cwd), status (task_id), wait (task_id, "
     "optional "
     "timeout_secs), stop (task_id), list.",
     bg_task, "action", "start"},
    {"browser_inspect",
     "Inspect the app's built-in Browser preview. Returns the current URL, page title, headings, visible "
     "text summary, "
     "and captured browser console logs and JavaScript errors.",
     browser_inspect},
    {"browser_screenshot",
     "Capture a PNG screenshot of the app's built-in Browser preview and return the saved file path along "
     "with the "
     "current URL and console error count."},
    {"preview_audit",
     "Render a URL offscreen at desktop (1440x900) and mobile (390x844) viewports without disturbing the "
     "user's sidebar "
     "preview. Returns inline PNG screenshots plus DOM audit metrics (horizontal overflow, scroll height, "
     "broken images, "
     "loaded fonts, headings, and JS console errors) for visual self-review.",
     preview_audit},
    {"font_pair_search",
     "Return distinctive non-AI foundry font pairings (Fontshare / Uncut / rare Google gems) by mood.",
     font_pair_search},
    {"motion_preset", "Return verified 60fps GPU-safe motion primitives inspired by Tolvaris Vault.",
     motion_preset},
    {"generate_icon_svg",
     "Generate a bespoke geometric SVG icon with unified 1.5 stroke and zero Lucide dependency.",
     generate_icon_svg, "name"},
    {"reference_search",
     "Search the local 1,053-work Tolvaris design catalog by keyword for real visual inspiration.",
     reference_search, "query"},
    {"folio",
     "Create, update, list, or delete a Folio (a rich interactive side-panel document, MDX page, HTML app, "
     "chart, "
     "table/spreadsheet, presentation deck, diagram, code diff, 3D model, media preview, or terminal output) "
     "beside the "
     "chat.",
     folio, "action"},
    {"memory_manage",
     "Inspect, search, store, update, enable/disable, or delete persistent global and project-scoped "
     "memories across "
     "sessions. Never store API keys, tokens, or secrets.",
     memory_manage, "action"},
    {"media_generate",
     "Use image_search to find existing images on Wikimedia Commons. Generate images, audio/speech, or video "
     "via "
     "configured multimodal providers (routes automatically when the active chat model lacks native support; "
     "reports "
     "honestly if unconfigured).",
     media_generate, "modality prompt"},
    {"document_create",
     "Create real structured documents, interactive HTML presentations/slides, CSV spreadsheets, SVG charts, "
     "or 3D OBJ "
     "models on disk.",
     document_create, "format title"},
    {"tides",
     "Manage Tarv's native scheduled Tides automations. Actions: list, create (name, prompt, optional "
     "schedule/cwd/access/model), run (id or name), pause (id or name), resume (id or name), delete (id or "
     "name), "
     "set_access (id or name, access: 'workspace' | 'full' | 'readonly').",
     tides, "action"},
    {"attention",
     "Read and update Tarv's native My Attention workspace (tasks, Markdown pages, and structured "
     "table/kanban "
     "databases). Actions: summary, list_tasks, add_task, update_task, toggle_task, delete_task, list_pages, "
     "create_page, update_page, delete_page, list_dbs, create_db, add_row, update_row, delete_row.",
     attention, "action"},
    {"team_ask",
     "Consult up to 12 distinct models in parallel for architecture, review, or multi-perspective answers. "
     "Send minimal "
     "evidence, never the full transcript.",
     team_ask, "prompt"},
    {"crew_delegate",
     "Use only for independent work. Give each agent a distinct scope and verification target. Delegate a "
     "focused "
     "subtask to specialized Crew agents (or automatically select the best-matching Crew agent by role and "
     "specialty). "
     "Actions: list, delegate.",
     crew_delegate, "action"},
    {"computer_use",
     "Control the desktop: any app, window or browser. Start with inspect_state (active window, open "
     "windows, clickable "
     "elements); it is much cheaper than a screenshot. Put a known sequence of steps in one batch call. "
     "click_text "
     "clicks a visible label. screenshot returns an image path: open it with read_file only when layout "
     "matters. "
     "callout, highlight, point and pill show the user something on screen. applescript is macOS only. "
     "Coordinates are "
     "0..1 or screen pixels.",
     computer_use, "action"},
};

json::Array words(std::string_view text) {
  json::Array list;
  while (!text.empty()) list.push_back(text::next(text, ' '));
  return list;
}

json::Value to_json(const Property& property) {
  json::Value value = json::Object{{"type", property.type}};
  if (!property.values.empty()) value.set("enum", words(property.values));
  if (!property.schema.empty()) {
    const auto more = json::parseObject("{" + std::string(property.schema) + "}").value();
    for (const json::Member& member : *more.object()) value.set(member.key, member.value);
  }
  if (!property.description.empty()) value.set("description", property.description);
  return value;
}

}  // namespace

std::span<const Definition> definitions() {
  return all;
}

json::Value to_json(const Definition& definition) {
  json::Object properties;
  for (const Property& property : definition.properties)
    properties.push_back({std::string(property.name), to_json(property)});
  json::Value schema = json::Object{{"type", "object"}, {"properties", std::move(properties)}};
  if (!definition.required.empty()) schema.set("required", words(definition.required));
  json::Value tool = json::Object{
      {"name", definition.name}, {"description", definition.description}, {"inputSchema", std::move(schema)}};
  if (!definition.command_action.empty()) tool.set("commandAction", definition.command_action);
  return tool;
}

}  // namespace tarv::app_tools
