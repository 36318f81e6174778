// grep_files, regex_search and glob_files next to ripgrep, in a repository of 100,000 files (or in the folder
// given). Both run as programs and take turns; both must name the same files. Needs the package ripgrep.
//   tools/build release bench_search && build/release/tests/bench/bench_search [FOLDER [TEXT [PATTERN]]]
#include <fmt/core.h>

#include <random>

#include "native/std.h"

#include "engine/base/files/files.h"
#include "engine/base/system/process.h"
#include "engine/base/text/text.h"
#include "engine/code/regex_scan.h"
#include "engine/tools/file_index.h"
#include "engine/tools/grep_scan.h"
#include "native/folders.h"
#include "native/paths.h"

using namespace tarv;

namespace {

// The pattern finds the same line as the text: needle_, then in_the, then _hay at the line's end.
constexpr std::string_view needle = "needle_in_the_hay", needlePattern = "needle_\\w+_(hay|straw)$";

// What the tools do, as a program of its own: prints the files.
int searchAsChild(std::string_view kind, const std::string& folder, const std::string& text) {
  ToolContext context;
  context.workspaceRoot = folder;
  // The index is built in each child from nothing, as ripgrep also walks the folder anew each time
  // it starts.
  auto listing = fileIndex::build(context, folder, walk::HiddenFolders::includeInRepository);
  if (!listing) return 1;
  std::string out;
  if (kind == "list") {
    for (const walk::File& file : listing->files) {
      // ripgrep does not list symbolic links unless told to follow them, so they are left out here
      // too.
      if (!file.link) out.append(file.path()).append("\n");
    }
  } else if (kind == "regex") {
    const auto program = regex::compile(text, false, regex::Scope::line);
    std::vector<const walk::File*> files;
    // The scan takes pointers into the listing and answers with positions in this vector, which
    // are turned back into paths below.
    for (const walk::File& file : listing->files) files.push_back(&file);
    auto outcome = code_tools::scanFiles(
        {.program = *program}, files,
        {.folder = folder, .workspace = folder, .mayShow = context.maySearch, .control = {}});
    if (!outcome) return 1;
    for (const std::size_t file : outcome->files) out.append(files[file]->path()).append("\n");
  } else {
    // Serves both find and fold; fold alone ignores case.
    auto outcome =
        grepScan::scanTree(*listing, folder, folder, {.pattern = text, .ignoreCase = kind == "fold"});
    if (!outcome) return 1;
    std::string last;
    for (const grepScan::Match& match : outcome->matches) {
      // A file with several matches is named once, as long as its matches stand together. The
      // assignment inside append remembers the path for the next comparison.
      if (match.path != last) out.append(last = match.path).append("\n");
    }
  }
  return std::fwrite(out.data(), 1, out.size(), stdout) == out.size() ? 0 : 1;
}

void makeTree(const std::string& root) {
  // The fixed seed makes the generator give the same numbers on every run.
  std::mt19937 random(7);
  const auto word = [&] {
    std::string text(2 + random() % 9, ' ');
    // Words have 2 to 10 letters and no underscore, so the needle cannot turn up in them by
    // chance.
    for (char& c : text) c = "etaoinshrdlucmfwypvbgk"[random() % 22];
    return text;
  };
  std::string prose;
  while (prose.size() < (1u << 20)) prose.append(word()).append(random() % 9 ? " " : "\n");
  std::vector<std::string> folders{root};
  (void)fs::makePathRecursive(root + "/.git/objects");
  (void)fs::makePathRecursive(root + "/.git/refs");
  (void)fs::writeFile(fs::here, root + "/.git/HEAD", "ref: refs/heads/main\n");
  (void)fs::writeFile(fs::here, root + "/.gitignore",
                      "*.o\nnode_modules/\n/build\ndist/\n*.log\ndocs/**/*.tmp\n");
  // The middle file size is e to the power of 8, about 2,980 bytes, with a long tail of much
  // larger files.
  std::lognormal_distribution<> size(8, 1.2);
  constexpr std::string_view endings[] = {".c", ".h", ".py", ".ts", ".md", ".json", ".o", ".log"};
  // Of each eight files six are kept. 133,331 is 16,666 times eight and three more, which makes
  // 99,999 files, and .gitignore itself is the hundred thousandth.
  for (int i = 0; i < 133'331; ++i) {  // a quarter of them ignored
    if (i % 20 == 0) {
      // The parent is one of the latest 3,000 folders, so the tree grows deep as well as wide. The
      // reference may dangle once push_back has grown the vector, so it is not used after that.
      const std::string& above =
          folders[folders.size() - 1 - random() % std::min<std::size_t>(folders.size(), 3000)];
      folders.push_back(above + "/" + word());
      (void)fs::makePathRecursive(folders.back());
    }
    std::string text = prose.substr(random() % (prose.size() / 2), static_cast<std::size_t>(size(random)));
    // This puts the needle in 134 files. A multiple of 1000 is also one of eight, so they all end
    // in .c, an ending that is not ignored. The needle has a line to itself, as the pattern's end
    // anchor needs.
    if (i % 1000 == 0) text.append("\n").append(needle).append("\n");
    // The number keeps names apart when two files in a folder draw the same word.
    const std::string name =
        fmt::format("{}/{}{}{}", folders[random() % folders.size()], word(), i, endings[i % 8]);
    (void)fs::writeFile(fs::here, name, text);
  }
}

struct Run {
  double milliseconds;
  std::vector<std::string> files;
};

// The time covers starting the program and collecting its output, for both sides alike.
Run run(std::vector<std::string> arguments, const std::string& folder) {
  process::RunOptions options;
  options.arguments = std::move(arguments);
  options.folder = folder;
  const auto start = std::chrono::steady_clock::now();
  auto result = process::run(options);
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
  if (!result) {
    fmt::print("{} does not run\n", options.arguments[0]);
    std::exit(1);
  }
  Run done{taken.count(), {}};
  for (std::string_view rest = result->output; !rest.empty();)
    done.files.emplace_back(text::next(rest, '\n'));
  // Parallel searches may print in any order, so the names are sorted before they are compared.
  std::ranges::sort(done.files);
  return done;
}

double median(std::vector<double> times) {
  std::ranges::sort(times);
  return times[times.size() / 2];
}

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string> words(argv + 1, argv + argc);
  // The program starts itself in this form for its own side of a contest, so this comes before any
  // folder is chosen or made.
  if (words.size() == 4 && words[0] == "child") return searchAsChild(words[1], words[2], words[3]);

  std::string folder = words.empty() ? paths::join({native::tempFolder(), "tarv-bench-search"}) : words[0];
  const std::string text = words.size() > 1 ? words[1] : std::string(needle);
  const std::string pattern = words.size() > 2 ? words[2] : std::string(needlePattern);
  // A folder given by the user is never filled. The default one is made once and used again by
  // later runs.
  if (words.empty() && !fs::exists(fs::here, folder)) makeTree(folder);

  // The same rules: git's ignore files alone, hidden files included.
  const std::vector<std::string> rg = {"rg", "--hidden", "--no-ignore-dot", "-g", "!.git", "--no-messages"};
  // The kind tells the child what to do, and the options tell ripgrep the same. The text is a
  // reference to a string in main, which outlives the contests.
  struct Contest {
    std::string_view name, kind;
    const std::string& text;
    std::vector<std::string> options;
  };
  // The two dashes end the options, so a text that begins with a dash is still searched for.
  const Contest contests[] = {{"list all files", "list", text, {"--files"}},
                              {"find a text", "find", text, {"-F", "-l", "--", text}},
                              {"in any case", "fold", text, {"-F", "-i", "-l", "--", text}},
                              {"find a pattern", "regex", pattern, {"-l", "--", pattern}}};
  for (const Contest& contest : contests) {
    std::vector<std::string> theirs = rg;
    theirs.insert(theirs.end(), contest.options.begin(), contest.options.end());
    std::vector<double> ours, others;
    for (int round = 0; round < 15; ++round) {
      const Run own =
          run({native::ownExecutable(), "child", std::string(contest.kind), folder, contest.text}, folder);
      const Run other = run(theirs, folder);
      // The names are compared, not just their number. A difference ends the program, since times
      // for unlike results mean nothing.
      if (own.files != other.files) {
        fmt::print("{}: {} files here, {} there\n", contest.name, own.files.size(), other.files.size());
        return 1;
      }
      ours.push_back(own.milliseconds);
      others.push_back(other.milliseconds);
      // Has no line end: the medians printed after the last round complete the line.
      if (round == 0) fmt::print("{:<16}{:>7} files", contest.name, own.files.size());
    }
    fmt::print("{:>8.1f} ms, ripgrep {:>6.1f} ms: {:.2f} times its time\n", median(ours), median(others),
               median(ours) / median(others));
  }
}
