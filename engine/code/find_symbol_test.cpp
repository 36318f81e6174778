/*
 * Runs the find_symbol tool over small files written to a test folder and compares its answers,
 * then checks the language lookup and the line classifier beneath it directly. The fixture turns a
 * name and a path into the tool's JSON arguments and hands back the answer as text. The big table
 * goes through real files, so a row there also depends on the file's extension being mapped to a
 * language. The last table skips files and passes the language, the line and the line after it by
 * hand.
 */
#include <fmt/format.h>

#include "engine/code/definition_lines.h"
#include "engine/code/testing.h"

namespace tarv::code_tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

struct FindSymbol : ToolTest {
  // Both texts go into the JSON unescaped, so a test must not pass a quote or a backslash in them.
  std::string find(std::string_view name, std::string_view path = ".") {
    return run(parseFindSymbol, fmt::format(R"({{"name":"{}","path":"{}"}})", name, path));
  }
};

TEST_F(FindSymbol, TellsDefinitionsFromUses) {
  folder.write("a.ts", "import { parse } from './b';\n\nconst x = parse(1);\nconst parser = 2;\n");
  // The lines end in \r\n, yet the expected answer shows the definition without the \r.
  folder.write("b.ts", "export function parse(text: string) {\r\n  return text;\r\n}\r\n");
  folder.write("c.md", "# parse\n");
  // The length of 6 keeps the zero byte, which a std::string built from the literal alone would
  // drop. That byte is what moves this file from the searched ones to the skipped one.
  folder.write("d.bin", std::string("parse\0", 6));
  // Spaces, the qualifier and the call brackets are taken off first, so this looks for parse. The
  // 3 other lines are two in a.ts and one in c.md; with b.ts that makes 3 files.
  EXPECT_EQ(find(" Config::parse() "),
            "[symbol] parse: 1 definition, 3 other lines in 3 files (3 searched)\n"
            "definitions:\n - b.ts:1: export function parse(text: string) {\n"
            "references:\n - a.ts:1: import { parse } from './b';\n - a.ts:3: const x = parse(1);\n"
            " - c.md:1: # parse\n"
            "... skipped 1 large, binary or unreadable file\n");
  // The word text stands in b.ts alone. A search narrowed to a.ts therefore finds nothing but
  // still counts one file as searched.
  EXPECT_EQ(find("text", "a.ts"), "[symbol] text: 0 definitions, 0 other lines in 0 files (1 searched)\n");
}

// A row passes when the lines listed as definitions are exactly those in defined, in that order.
// The other lines of its text are near misses: calls, prototypes, uses as a type, or constants
// inside a body.
TEST_F(FindSymbol, FindsDefinitionsInCommonLanguages) {
  struct Case {
    std::string_view file, name, text;
    std::vector<int> defined;  // on these lines
  };
  const Case cases[] = {
      {"a.c", "load", "int load(int x);\nstatic int load(int x)\n{\n  return load(x - 1);\n}\n", {2}},
      {"a.c", "node", "struct node {\n};\nstruct node *next(int x) {\nstatic struct node first = {\n", {1}},
      {"a.cpp",
       "load",
       "std::string Foo::load() const {\n  Foo load() override {\n  if (load()) {\n",
       {1, 2}},
      {"a.cpp",
       "Foo",
       "class Foo : public Bar {\nvoid Foo::bar() {\nconst Foo& get() {\nrun([](Foo x) {\n",
       {1}},
      {"a.cc",
       "load",
       "int load(const char* a,\n         int b) {\n  if (load(a,\n           b)) {\nint load(int a,\n       "
       "  int "
       "b)\n{\n  x = load(a,\n           b);\n",
       {1, 5}},
      {"B.java",
       "load",
       "  public int load(\n      String a,\n      int b) throws X {\n    load(\n      a);\n",
       {1}},
      {"A.java", "load", "  public static <T> List<T> load(String a) {\n    x = load(a);\n", {1}},
      {"a.cs", "Load", "    public async Task<int> Load(int a)\n    {\n        Load(a)\n        {\n", {1}},
      {"a.js", "load", "const load = async (a) => {\nclass A {\n  load(a) {\n  x.load(a) {\n", {1, 3}},
      {"a.ts", "Shape", "export interface Shape {\ntype Shape<T> = {\nconst x: Shape = (a) => 1;\n", {1, 2}},
      {"a.py", "load", "async def load(\n    a):\n  load(a)\nclass A(load):\n", {1}},
      {"a.go",
       "Start",
       "func (s *Server) Start() {\nfunc (s *Start) Stop() {\nfunc Start[K any](k K) {\n",
       {1, 3}},
      {"a.rs", "load", "pub(crate) fn load<T>(x: T) {\nmod load {\nimpl load {\nlet x = load(y);\n", {1, 2}},
      {"a.rb", "load", "  def self.load\n  def load(a)\n    load a\n", {1, 2}},
      {"a.php", "load", "    public function load($a): int\n    {\n        return load($a);\n", {1}},
      {"a.kt",
       "load",
       "    override suspend fun load(a: Int): Int {\ndata class load(\n  val a = load(1)\n",
       {1, 2}},
      {"a.swift", "load", "  func load(_ a: Int) -> Int {\n    load(1)\n", {1}},
      {"a.sh", "load", "load() {\nfunction load {\nload x\n", {1, 2}},
      {"a.lua", "load", "function M:load(a)\nlocal function load(a)\nload(a)\n", {1, 2}},
      {"a.js", "MAX", "const MAX = 5;\nexport const MAX = {\n  const MAX = 6;\nconst x = MAX;\n", {1, 2}},
      {"a.py", "MAX", "MAX = 5\nMAX: int = 5\nif MAX == 5:\n  MAX = 6\nMAX == 6\n", {1, 2}},
      {"a.go", "Max", "const Max int = 5\nvar x = Max\n", {1}},
      {"a.rs", "MAX", "pub(crate) const MAX: u8 = 5;\nstatic MAX: u8 = 5;\nlet x = MAX;\n", {1, 2}},
      {"a.h",
       "Max",
       "#define Max 5\n# define Max(a) a\n#define X Max\nstatic const char* const Max[] = {\nconst Max x = "
       "1;\n"
       "  const int Max = 5;\nconst int x = Max;\nconst Max::X y;\n",
       {1, 2, 4}},
      {"A.java", "MAX", "  private static final int MAX = 5;\n  final int x = MAX;\n", {1}},
      {"a.zig", "load", "pub fn load(a: u8) void {\nconst load = struct {\nconst x = load();\n", {1, 2}},
  };
  for (const Case& c : cases) {
    // Rows share file names such as a.c, so the text has to be written anew just before its
    // search.
    folder.write(c.file, c.text);
    const std::string answer = find(c.name, c.file);
    // Reference lines look the same as definition lines, so they are cut off first. With no
    // references the search gives npos, and substr then keeps the whole answer.
    const std::string definitions = answer.substr(0, answer.find("references:"));
    std::vector<int> lines;
    const std::string place = fmt::format(" - {}:", c.file);
    // Moves at past the place just found before reading the number, so the next search starts
    // behind it. For " - a.c:2: static int" atoi starts at the 2 and stops at the colon. When
    // nothing more is found, at becomes npos and the loop ends.
    for (std::size_t at = 0; (at = definitions.find(place, at)) != definitions.npos;)
      lines.push_back(std::atoi(definitions.c_str() + (at += place.size())));
    EXPECT_EQ(lines, c.defined) << answer;
  }
}

TEST_F(FindSymbol, ListsTheFirstLinesOfManyFiles) {
  // With 300 letters the line is too long to be shown whole, so the expected entries end in three
  // dots.
  const std::string line = "def load(): " + std::string(300, 'x') + "\n";
  // Starting at 100 gives all names three digits, so their order as text is also their order as
  // numbers.
  for (int i = 100; i < 200; ++i) folder.write(fmt::format("{}.py", i), line);
  const std::string answer = find("load");
  EXPECT_THAT(answer,
              StartsWith("[symbol] load: 100 definitions, 0 other lines in 100 files (100 searched)\n"));
  EXPECT_THAT(answer, HasSubstr(" - 100.py:1: def load(): xxx"));
  EXPECT_THAT(answer, HasSubstr("xxx...\n - 139.py:1: "));
  // 40 of the 100 files are listed, 100.py to 139.py, which leaves 60. The counts in the first
  // line still cover all 100.
  EXPECT_THAT(answer, EndsWith("xxx...\n... 60 more; pass a narrower path to see them\n"));
}

TEST_F(FindSymbol, KeepsWhatRulesKeepFromBeingRead) {
  folder.write("secret.py", "def load():\n");
  // Stands in for a permission rule that refuses this one file.
  context.maySearch = [](std::string_view path) { return !path.ends_with("secret.py"); };
  const std::string answer =
      "[symbol] load: 0 definitions, 0 other lines in 0 files (0 searched)\n"
      "... left out files that permission rules keep from being read\n";
  // The answer must be the same whether the file is met in a folder or named outright, and it
  // tells neither the file's name nor its match.
  EXPECT_EQ(find("load"), answer);
  EXPECT_EQ(find("load", "secret.py"), answer);
}

TEST_F(FindSymbol, WantsOneName) {
  // One name for each way to fail: nothing after the last dot, a digit in front, a character that
  // no identifier has, and nothing left once the brackets are gone.
  for (const char* name : {"a.b.", "2fast", "foo-bar", "()"}) {
    EXPECT_EQ(find(name),
              "find_symbol field \"name\" must be one identifier, such as parseConfig. Use grep_files "
              "or regex_search for other text.");
  }
  // The name is valid here, so the missing folder is what gets reported.
  EXPECT_EQ(find("a", "none"), "find_symbol: no file or folder at none. Check the path with glob_files.");
}

TEST(DefinitionLines, KnowsLanguagesByTheirExtensions) {
  // Upper case extensions count like lower case ones, and a folder called x.rs has no say over the
  // file in it. A leading dot alone makes no extension, as .bashrc shows, while .a.py still has
  // one.
  const std::pair<const char*, const char*> cases[] = {{".bashrc", "generic"},    {"Makefile", "generic"},
                                                       {"README.MD", "markdown"}, {"/x.rs/y.TSX", "js/ts"},
                                                       {"a.tar.gz", "generic"},   {".a.py", "python"}};
  for (const auto& [path, language] : cases) EXPECT_EQ(languageName(languageOfPath(path)), language) << path;
}

TEST(DefinitionLines, AreToldByTheirLanguage) {
  using enum SourceLanguage;
  struct Case {
    SourceLanguage language;
    std::string_view line;
    bool defines;
    // The line that follows, for languages where a body may open there; empty when a row leaves it
    // out.
    std::string_view next = {};
  };
  // The two main(void) rows differ just in the next line: a brace makes a definition, a
  // declaration does not. Plain constants such as the Rust static are refused here, although
  // find_symbol lists them in the table further up, so a change to one table need not carry over
  // to the other.
  const Case cases[] = {
      {markdown, "###### six", true},
      {markdown, "####### seven", false},
      {markdown, "#tag", false},
      {markdown, "  # Title", false},
      {go, "// func foo() {", false},
      {go, "type (", false},
      {zig, "const P = packed struct {", true},
      {zig, "const x = 5;", false},
      {zig, "test \"it works\" {", true},
      {rust, "pub unsafe extern \"C\" fn x() {", true},
      {rust, "static X: u8 = 1;", false},
      {javascript, "let f = (a, b) =>", true},
      {javascript, "const f = 9 => 1", false},
      {javascript, "  #secret() {", true},
      {javascript, "  foo<T>(a: T): T {", true},
      {javascript, "  if (x) {", false},
      {javascript, "foo(x) {", false},
      {cFamily, "int main(void)", true, "{"},
      {cFamily, "  lock_it(x)", false, "{"},
      {cFamily, "int main(void)", false, "int x;"},
      {cFamily, "typedef struct Foo {", true},
      {cFamily, "class Foo;", false},
      {cFamily, "} else if (y) {", false},
      {cFamily, "int x = f(y) {", false},
      {shell, "my-func () {", true},
      {shell, "echo hi", false},
      {generic, "pub fn x", true},
      {generic, "# def x", false},
  };
  // The line goes in both as written and trimmed because its indent can matter: "  # Title" is no
  // Markdown heading here, though "# Title" would look like one once trimmed.
  for (const Case& c : cases)
    EXPECT_EQ(isDefinitionLine(c.language, {c.line, trimLine(c.line), c.next}), c.defines) << c.line;
}

}  // namespace
}  // namespace tarv::code_tools
