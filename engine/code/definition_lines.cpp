/*
 * Decides from the text of single lines, without parsing, whether a line defines something and
 * whether it defines a given name. languageOfPath picks the language, withParameters joins a head
 * that runs over several lines, and isDefinitionLine sends the line to the rules of its language.
 * definesName then looks for the name in front of its parameters, type or value. The small text
 * helpers at the end carry all of this and are shared with the rules for constants.
 */
#include "engine/code/definition_lines.h"

#include "engine/base/text/text.h"
#include "native/paths.h"

namespace tarv::code_tools {
namespace {

// Each entry is a list separated by spaces, in lower case, because languageOfPath lowers the
// extension before it looks here.
constexpr std::pair<std::string_view, SourceLanguage> extensions[] = {
    {".zig .zon", SourceLanguage::zig},
    {".rs", SourceLanguage::rust},
    {".ts .tsx .mts .cts .js .jsx .mjs .cjs", SourceLanguage::javascript},
    {".py .pyi", SourceLanguage::python},
    {".go", SourceLanguage::go},
    {".md .mdx .markdown", SourceLanguage::markdown},
    {".c .h .cc .cpp .cxx .hpp .hh .m .mm .java .kt .kts .cs .swift .scala .dart .php",
     SourceLanguage::cFamily},
    {".rb", SourceLanguage::ruby},
    {".sh .bash .zsh", SourceLanguage::shell},
    {".lua", SourceLanguage::lua},
};

// A word from this list in front of a parenthesis, or at the start of the line, makes it a
// statement and no function head.
constexpr std::string_view controlWords =
    "if for while switch catch return else do with new await typeof super this throw case using lock foreach "
    "synchronized sizeof defer try when guard elif";
constexpr std::string_view cModifiers =
    "public private protected internal static final abstract override open virtual async suspend inline "
    "native sealed data partial readonly extern unsafe export const constexpr explicit fileprivate mutating "
    "required convenience operator infix tailrec synchronized template typedef";
constexpr std::string_view scriptModifiers =
    "export default declare abstract async public private protected static readonly override get set";
// These stand right before the name that they define.
constexpr std::string_view definingWords =
    "fn func function def class struct enum union trait interface type const let var val mod module object "
    "record protocol namespace typedef function* macro actor define";

std::string_view skipSpaces(std::string_view text) {
  // Text of nothing but spaces gives npos, which the minimum turns into an empty result.
  return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

// Whether the text begins with one of the words and a space.
bool beginsWithWord(std::string_view text, std::string_view words) {
  const std::size_t space = text.find(' ');
  return space != text.npos && text::holdsWord(words, text.substr(0, space));
}

// Takes words off the front for as long as they are in the list, in whatever order they come:
// "public static final int x" becomes "int x". A word with no space after it stays.
std::string_view withoutModifiers(std::string_view text, std::string_view words) {
  while (beginsWithWord(text, words)) text = skipSpaces(text.substr(text.find(' ')));
  return text;
}

// "pub(crate) fn f" and "func (s *Server) f" without what stands in parentheses before the name.
std::string_view withoutFirstParentheses(std::string_view text, std::string_view lead) {
  // Text with another beginning comes back unchanged, so callers need not check first. A
  // parenthesis that never closes gives empty text, which matches no definition.
  if (!text.starts_with(lead)) return text;
  const std::size_t end = text.find(')');
  return end == text.npos ? std::string_view() : skipSpaces(text.substr(end + 1));
}

std::size_t leadingNameLength(std::string_view text) {
  if (text.empty() || !startsName(text[0])) return 0;
  return static_cast<std::size_t>(std::ranges::find_if_not(text, continuesName) - text.begin());
}

// "int main(void)", and neither "if (x)" nor "a = f(x)" nor "f(x);" nor "run([](int x)", a call that goes on.
bool looksLikeFunctionHead(std::string_view text) {
  text = text.substr(0, text.find_last_not_of(' ') + 1);
  const std::size_t open = text.find('(');
  // An equals sign before the parenthesis marks an assignment. When there is none, npos is larger
  // than any position and the test passes.
  if (open == text.npos || text.find('=') < open) return false;
  if (std::ranges::count(text, '(') != std::ranges::count(text, ')')) return false;
  if (text.ends_with(',') || text.ends_with(';')) return false;
  // Drops the spaces between name and parenthesis, so "int main (void)" is read like "int
  // main(void)".
  const std::string_view before = text.substr(0, text.find_last_not_of(' ', open - 1) + 1);
  if (open == 0 || before.empty()) return false;
  // The tilde and the colon keep a name such as Foo::~Foo in one piece.
  const auto isNamePart = [](char c) { return continuesName(c) || c == '~' || c == ':'; };
  std::size_t start = before.size();
  while (start > 0 && isNamePart(before[start - 1])) --start;
  // Both the word at the parenthesis and the first word of the line are checked. In "return f(x)"
  // the name f would pass, but return gives the statement away.
  return start < before.size() && !text::holdsWord(controlWords, before.substr(start)) &&
         !text::holdsWord(controlWords, text.substr(0, leadingNameLength(text)));
}

bool isZigDefinition(std::string_view text) {
  text = withoutModifiers(text, "pub export extern inline noinline");
  if (text.starts_with("fn ") || text.starts_with("test {") || text.starts_with("test \"")) return true;
  // A const or var counts only when its value is a type: "const Foo = extern struct {" leaves
  // "struct {" after the modifiers, while "const n = 5" is refused.
  const std::size_t equals = text.find(" = ");
  if (!beginsWithWord(text, "const var") || equals == text.npos) return false;
  const std::string_view value = withoutModifiers(text.substr(equals + 3), "extern packed");
  constexpr std::string_view types[] = {"struct", "enum", "union", "opaque", "error{", "error {"};
  return std::ranges::any_of(types, [&](std::string_view type) { return value.starts_with(type); });
}

bool isRustDefinition(std::string_view text) {
  text = withoutFirstParentheses(text, "pub(");
  // The list also peels const, so "const fn f" is left with "fn f", while a plain constant is left
  // without a defining word and is refused.
  text = withoutModifiers(text, "pub async const unsafe default extern \"C\"");
  return beginsWithWord(text, "fn struct enum union trait impl type mod") || text.starts_with("impl<") ||
         text.starts_with("macro_rules!");
}

// "name(x) {" in a class or an object.
bool isScriptMethod(std::string_view text) {
  if (!text.ends_with('{')) return false;
  // The mark of a private method or a generator is not part of the name.
  if (text.starts_with('#') || text.starts_with('*')) text.remove_prefix(1);
  const std::size_t length = leadingNameLength(text);
  if (length == 0 || text::holdsWord(controlWords, text.substr(0, length))) return false;
  text = skipSpaces(text.substr(length));
  // Without type parameters the parenthesis must follow at once. With them, the first closing
  // angle bracket must stand right before it, as in "get<T>(key) {".
  if (!text.starts_with('<')) return text.starts_with('(');
  const std::size_t end = text.find('>');
  return end != text.npos && text.substr(end + 1).starts_with('(');
}

bool isScriptDefinition(std::string_view text, bool indented) {
  text = withoutModifiers(text, scriptModifiers);
  // "const enum" has to be caught here, or the branch for const below would look for a function
  // value and refuse it.
  if (beginsWithWord(text, "function class interface enum namespace module") ||
      text.starts_with("function*") || text.starts_with("const enum "))
    return true;
  if (text.starts_with("type ")) return text.contains('=');
  // A variable counts only when its value looks like a function: "const add = (a, b) => a + b"
  // does, "const n = 5" does not.
  if (beginsWithWord(text, "const let var")) {
    const std::size_t equals = text.find("= ");
    if (equals == text.npos) return false;
    const std::string_view value = skipSpaces(text.substr(equals + 1));
    return value.starts_with("function") || value.starts_with("async") ||
           (value.contains("=>") && (value[0] == '(' || startsName(value[0])));
  }
  // A bare "name(x) {" is taken for a method only when indented, that is, inside a class or an
  // object.
  return indented && isScriptMethod(text);
}

bool isCDefinition(std::string_view text, bool indented, std::string_view next) {
  if (text.starts_with('#')) return false;
  // Kept with its modifiers, since the check on indented lines below needs the very words that the
  // next step strips.
  const std::string_view whole = text;
  text = withoutModifiers(text, cModifiers);
  if (beginsWithWord(text,
                     "class interface enum struct union record object trait extension namespace impl "
                     "protocol def function func fun") ||
      text.starts_with("const enum "))
    return !text.ends_with(';');
  // Lines such as "} else if (x) {" carry on a statement.
  if (text.starts_with('}')) return false;
  if (text.ends_with('{') && looksLikeFunctionHead(text.substr(0, text.size() - 1))) return true;
  // A method with its brace on a line of its own could be a statement, but for such words.
  const bool declares = !indented || beginsWithWord(whole,
                                                    "public private protected internal static "
                                                    "override virtual abstract async");
  // The brace on the next line is required: "public void run()" inside a class, with "{" below it,
  // counts, while "run(x)" there has no modifier and does not.
  return declares && next == "{" && looksLikeFunctionHead(text);
}

bool isShellDefinition(std::string_view text) {
  if (text.starts_with("function ")) return true;
  // Shell function names may hold these signs too, as in "git-sync() {".
  const auto isNamePart = [](char c) { return continuesName(c) || c == '-' || c == '.' || c == ':'; };
  const auto end = std::ranges::find_if_not(text, isNamePart);
  return end != text.begin() && skipSpaces({end, text.end()}).starts_with("()");
}

bool isHeading(std::string_view line) {
  // A line of number signs alone gives npos and fails the upper limit, so the character after the
  // marks is only read when it exists. Seven marks are too many for a heading.
  const std::size_t marks = line.find_first_not_of('#');
  return marks >= 1 && marks <= 6 && line[marks] == ' ';
}

}  // namespace

SourceLanguage languageOfPath(std::string_view path) {
  const std::string_view name = paths::name(path);
  const std::size_t dot = name.rfind('.');
  // A dot in front starts a hidden file's name and no extension, so .zshrc is generic.
  if (dot == name.npos || dot == 0) return SourceLanguage::generic;
  const std::string extension = text::lowered(name.substr(dot));
  for (const auto& [list, language] : extensions) {
    if (text::holdsWord(list, extension)) return language;
  }
  return SourceLanguage::generic;
}

std::string_view languageName(SourceLanguage language) {
  // Indexed by the value of the enumerator: a new language needs its name at the same position
  // here.
  constexpr std::string_view names[] = {"zig",      "rust", "js/ts", "python", "go",     "markdown",
                                        "c-family", "ruby", "shell", "lua",    "generic"};
  return names[static_cast<std::size_t>(language)];
}

bool isDefinitionLine(SourceLanguage language, const SourceLine& line) {
  const std::string_view text = line.trimmed;
  // Comes before the comment check and takes the whole line, so a heading must start in the first
  // column.
  if (language == SourceLanguage::markdown) return isHeading(line.whole);
  // The star needs a space after it, so a generator method such as "*items() {" is not taken for a
  // line of a comment.
  if (text.starts_with("//") || text.starts_with("/*") || text.starts_with("* ") || text.starts_with("*/") ||
      text == "*")
    return false;
  const bool indented = line.whole.starts_with(' ') || line.whole.starts_with('\t');
  switch (language) {
    case SourceLanguage::zig:
      return isZigDefinition(text);
    case SourceLanguage::rust:
      return isRustDefinition(text);
    case SourceLanguage::javascript:
      return isScriptDefinition(text, indented);
    case SourceLanguage::python:
      return beginsWithWord(withoutModifiers(text, "async"), "def class");
    case SourceLanguage::go:
      // "type (" opens a group and names nothing itself.
      return text.starts_with("func(") || beginsWithWord(text, "func") ||
             (text.starts_with("type ") && !text.starts_with("type ("));
    case SourceLanguage::cFamily:
      return isCDefinition(text, indented, line.next);
    case SourceLanguage::ruby:
      return beginsWithWord(text, "def class module");
    case SourceLanguage::shell:
      return isShellDefinition(text);
    case SourceLanguage::lua:
      return text.starts_with("function ") || text.starts_with("local function ");
    default:
      return beginsWithWord(withoutModifiers(withoutModifiers(text, scriptModifiers), "pub"),
                            "def class module function fn func fun interface struct enum trait impl type "
                            "protocol");
  }
}

// Joins a head whose parameters go on over further lines: "int add(int a," and "int b) {" become
// "int add(int a, int b) {", and next is then the first filled line after them. The text is built
// in the caller's string, so keep that string alive and unchanged while the returned line is in
// use. The caller's own rest does not move.
SourceLine withParameters(SourceLanguage language, SourceLine line, std::string_view rest,
                          std::string& joined) {
  constexpr int mostLines = 30;
  line.next = firstFilledLine(rest);
  const auto open = [](std::string_view text) {
    return std::ranges::count(text, '(') - std::ranges::count(text, ')');
  };
  const bool mayGoOn = language == SourceLanguage::cFamily || language == SourceLanguage::javascript;
  std::ptrdiff_t depth = mayGoOn ? open(line.trimmed) : 0;
  if (depth <= 0) return line;
  joined = line.trimmed;
  for (int count = 0; count < mostLines && depth > 0 && !rest.empty(); ++count) {
    const std::string_view next = trimLine(nextLine(rest));
    // A semicolon at the end means a call or a declaration, so the line is answered unjoined.
    if (next.ends_with(';')) return line;
    joined.append(" ").append(next);
    depth += open(next);
  }
  // Parentheses still open after 30 more lines or at the end of the text, or closed once too
  // often, also leave the line as it was.
  return depth == 0 ? SourceLine{line.whole, joined, firstFilledLine(rest)} : line;
}

bool definesName(SourceLanguage language, std::string_view text, std::string_view name) {
  text = withoutFirstParentheses(withoutFirstParentheses(text, "func ("), "pub(");
  // The name stands before its parameters, type or value. "a::b" and, in Lua, "a:b" are one name.
  const auto isJoint = [&](std::size_t at) {
    return text[at] == ':' && (language == SourceLanguage::lua || text.substr(at).starts_with("::") ||
                               (at > 0 && text[at - 1] == ':'));
  };
  // The head ends at the first parenthesis, equals sign or colon that is no joint. In "void
  // Foo::bar(int x)" both colons are passed over and the head is "void Foo::bar".
  std::size_t end = text.find_first_of("(:=");
  while (end != text.npos && isJoint(end)) end = text.find_first_of("(:=", end + 1);
  const std::string_view head = text.substr(0, end);
  const char follows = end == text.npos ? '\0' : text[end];

  // Every place where the name stands is tried, since the first may only be a qualifier or a type.
  for (std::size_t at = 0; (at = findWholeWord(head, name, at)) != head.npos; ++at) {
    std::string_view after = head.substr(at + name.size());
    if (after.starts_with('.') || after.starts_with(':')) continue;  // it only says where the name belongs
    after = trimLine(after);
    // Type parameters or array bounds may stand between the name and what follows, as in
    // "make<T>(" or "sizes[4] =".
    const bool typed =
        (after.starts_with('<') && after.ends_with('>')) || (after.starts_with('[') && after.ends_with(']'));
    // Goes back to the start of the qualified name, so that the word looked at below is the one
    // before all of "Foo::bar" and not the "Foo::" itself.
    std::size_t start = at;
    while (start > 0 && (continuesName(head[start - 1]) || head[start - 1] == '.' || head[start - 1] == ':'))
      --start;
    const std::string_view before = trimLine(head.substr(0, start));
    // Here the name reaches right up to the sign that ends the head, and no defining word is
    // needed. Without such a sign only a word like class or struct before the name can prove it.
    if (follows && (after.empty() || typed)) return true;
    const std::string_view word = before.substr(before.find_last_of(" \t") + 1);
    // "struct Foo *make(" and "struct Foo foo = {" define no Foo.
    const bool isType = language == SourceLanguage::cFamily && (follows == '(' || follows == '=') &&
                        text::isOneOf(word, {"struct", "enum", "union", "const"});
    if (!isType && !word.empty() && text::holdsWord(definingWords, word)) return true;
  }
  return false;
}

bool startsName(char c) {
  // The high bit marks the bytes of letters outside ASCII in UTF-8, so such names are not cut in
  // the middle.
  return text::isLetter(c) || c == '_' || c == '$' || (c & 0x80) != 0;
}

bool continuesName(char c) {
  return startsName(c) || text::isDigit(c);
}

// Goes on one byte after each match that is only part of a longer name: in "maxLen max" the word
// max is found at 7, not at 0. The answer is npos when there is none.
std::size_t findWholeWord(std::string_view text, std::string_view word, std::size_t from) {
  for (std::size_t at = from; (at = text.find(word, at)) != text.npos; ++at) {
    const std::size_t end = at + word.size();
    if ((at == 0 || !continuesName(text[at - 1])) && (end == text.size() || !continuesName(text[end])))
      return at;
  }
  return text.npos;
}

std::string_view trimLine(std::string_view line) {
  const std::size_t start = std::min(line.find_first_not_of(" \t"), line.size());
  // For a blank line the start is the size and the length wraps to a huge number, which substr
  // cuts back to nothing.
  return line.substr(start, line.find_last_not_of(" \t") + 1 - start);
}

// Moves rest past the line it answers, and drops the carriage return of a Windows line end.
std::string_view nextLine(std::string_view& rest) {
  std::string_view line = text::next(rest, '\n');
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// Works on its own copy of rest, so the caller's position stays. The answer is empty when only
// blank lines are left.
std::string_view firstFilledLine(std::string_view rest) {
  std::string_view line;
  while (line.empty() && !rest.empty()) line = trimLine(nextLine(rest));
  return line;
}

}  // namespace tarv::code_tools
