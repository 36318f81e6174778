/*
 * Turns LaTeX source into readable plain text with Unicode signs. math_to_text makes a Formula,
 * which eats its source from the front: read copies characters, command replaces what follows a
 * backslash, and argument cuts out a group in braces. Fractions, roots, powers and indices send
 * their arguments back through math_to_text, each into a Formula of its own. superscript and
 * subscript offer the same tables of forms to callers without a formula.
 */
#include "src/views/markdown/math.h"

#include "native/std.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::markdown {

namespace {

struct Name {
  std::string_view name, text;
};

// "left" and "right" become nothing, so only the bracket after them remains.
constexpr Name commands[] = {
    {"alpha", "α"},      {"beta", "β"},       {"gamma", "γ"},     {"delta", "δ"},      {"epsilon", "ε"},
    {"varepsilon", "ε"}, {"zeta", "ζ"},       {"eta", "η"},       {"theta", "θ"},      {"iota", "ι"},
    {"kappa", "κ"},      {"lambda", "λ"},     {"mu", "μ"},        {"nu", "ν"},         {"xi", "ξ"},
    {"pi", "π"},         {"rho", "ρ"},        {"sigma", "σ"},     {"tau", "τ"},        {"upsilon", "υ"},
    {"phi", "φ"},        {"varphi", "φ"},     {"chi", "χ"},       {"psi", "ψ"},        {"omega", "ω"},
    {"Gamma", "Γ"},      {"Delta", "Δ"},      {"Theta", "Θ"},     {"Lambda", "Λ"},     {"Xi", "Ξ"},
    {"Pi", "Π"},         {"Sigma", "Σ"},      {"Phi", "Φ"},       {"Psi", "Ψ"},        {"Omega", "Ω"},
    {"times", "×"},      {"cdot", "·"},       {"div", "÷"},       {"pm", "±"},         {"mp", "∓"},
    {"leq", "≤"},        {"le", "≤"},         {"geq", "≥"},       {"ge", "≥"},         {"neq", "≠"},
    {"ne", "≠"},         {"approx", "≈"},     {"equiv", "≡"},     {"sim", "∼"},        {"propto", "∝"},
    {"infty", "∞"},      {"partial", "∂"},    {"nabla", "∇"},     {"sum", "∑"},        {"prod", "∏"},
    {"int", "∫"},        {"oint", "∮"},       {"in", "∈"},        {"notin", "∉"},      {"subset", "⊂"},
    {"subseteq", "⊆"},   {"supset", "⊃"},     {"cup", "∪"},       {"cap", "∩"},        {"emptyset", "∅"},
    {"forall", "∀"},     {"exists", "∃"},     {"neg", "¬"},       {"land", "∧"},       {"lor", "∨"},
    {"to", "→"},         {"rightarrow", "→"}, {"leftarrow", "←"}, {"Rightarrow", "⇒"}, {"Leftarrow", "⇐"},
    {"iff", "⇔"},        {"mapsto", "↦"},     {"ldots", "…"},     {"cdots", "⋯"},      {"dots", "…"},
    {"circ", "∘"},       {"degree", "°"},     {"quad", "  "},     {"qquad", "    "},   {"left", ""},
    {"right", ""}};

constexpr Name number_sets[] = {{"R", "ℝ"}, {"N", "ℕ"}, {"Z", "ℤ"}, {"Q", "ℚ"}, {"C", "ℂ"}};

// Names are single bytes, as moved and superscript look up one byte at a time. The two tables
// differ: "T" can only be raised, "j" only lowered.
constexpr Name raised[] = {{"(", "⁽"}, {")", "⁾"}, {"+", "⁺"}, {"-", "⁻"}, {"=", "⁼"}, {"0", "⁰"},
                           {"1", "¹"}, {"2", "²"}, {"3", "³"}, {"4", "⁴"}, {"5", "⁵"}, {"6", "⁶"},
                           {"7", "⁷"}, {"8", "⁸"}, {"9", "⁹"}, {"T", "ᵀ"}, {"a", "ᵃ"}, {"b", "ᵇ"},
                           {"i", "ⁱ"}, {"k", "ᵏ"}, {"n", "ⁿ"}, {"x", "ˣ"}};
constexpr Name lowered[] = {{"(", "₍"}, {")", "₎"}, {"+", "₊"}, {"-", "₋"}, {"=", "₌"}, {"0", "₀"},
                            {"1", "₁"}, {"2", "₂"}, {"3", "₃"}, {"4", "₄"}, {"5", "₅"}, {"6", "₆"},
                            {"7", "₇"}, {"8", "₈"}, {"9", "₉"}, {"a", "ₐ"}, {"e", "ₑ"}, {"i", "ᵢ"},
                            {"j", "ⱼ"}, {"k", "ₖ"}, {"n", "ₙ"}, {"x", "ₓ"}};

std::optional<std::string_view> find(std::span<const Name> names, std::string_view name) {
  const auto found = std::ranges::find(names, name, &Name::name);
  if (found == names.end()) return std::nullopt;
  return found->text;
}

// Nothing when a character has no such form.
std::optional<std::string> moved(std::string_view text, std::span<const Name> forms) {
  std::string out;
  // All or nothing: "i+1" is lowered to "ᵢ₊₁", while "xy" cannot be, as y has no such form. Blanks
  // stay, and a byte of a non-ASCII character finds no form.
  for (std::size_t i = 0; i < text.size(); i++) {
    const auto form = find(forms, text.substr(i, 1));
    if (!form && text[i] != ' ') return std::nullopt;
    out += form.value_or(" ");
  }
  return out;
}

// Works on a view, so the source must live as long as the object.
class Formula {
 public:
  explicit Formula(std::string_view source) : rest_(source) {}

  std::string read() {
    std::string out;
    while (!rest_.empty()) {
      const char c = rest_[0];
      if (c == '\\') {
        rest_.remove_prefix(1);
        out += command();
      } else if (c == '^' || c == '_') {
        rest_.remove_prefix(1);
        // Converted first, so that a command in it counts as its sign: "x^{\alpha}" gives "x^(α)".
        const std::string text = math_to_text(argument());
        const auto form = moved(text, c == '^' ? std::span<const Name>(raised) : lowered);
        // An empty argument drops the sign as well. The brackets around the sum matter: c + "("
        // alone would be arithmetic on a pointer.
        if (!text.empty()) out += form ? *form : c + ("(" + text + ")");
      } else {
        if (c != '{' && c != '}') out += c;
        rest_.remove_prefix(1);
      }
    }
    return out;
  }

 private:
  // A group in braces, or one character.
  std::string_view argument() {
    while (rest_.starts_with(' ')) rest_.remove_prefix(1);
    // Without braces one character is the argument: "\frac12" reads as 1 over 2.
    if (!rest_.starts_with('{')) return take(words::first_chars(rest_, 1).size());
    rest_.remove_prefix(1);
    int depth = 1;
    std::size_t end = 0;
    // Braces inside are counted, so the group ends at its own closing one. If that is absent, the
    // group runs to the end and take(1) below finds nothing to drop.
    for (; end < rest_.size(); end++) {
      if (rest_[end] == '{') depth++;
      if (rest_[end] == '}' && --depth == 0) break;
    }
    const std::string_view out = take(end);
    take(1);
    return out;
  }
  std::string_view take(std::size_t length) {
    const std::string_view out = rest_.substr(0, length);
    rest_.remove_prefix(out.size());
    return out;
  }
  // Two or more characters get brackets, so "a+b" over "2" reads "(a+b)/2".
  std::string grouped() {
    std::string text = math_to_text(argument());
    return words::count_chars(text) > 1 ? "(" + text + ")" : text;
  }

  std::string command() {
    std::size_t length = 0;
    while (length < rest_.size() && std::isalpha(static_cast<unsigned char>(rest_[length]))) length++;
    // A sign after the backslash: "\%" gives "%", "\," a blank, and a backslash at the very end
    // nothing.
    if (length == 0) {
      const std::string_view sign = take(1);
      return sign == "," || sign == ";" || sign == "\\" ? " " : std::string(sign);
    }
    const std::string_view name = take(length);
    if (name == "frac") {
      // A statement of its own, because both calls consume rest_ and the order in which +
      // evaluates its operands is not fixed.
      const std::string above = grouped();
      return above + "/" + grouped();
    }
    if (name == "sqrt") return "√" + grouped();
    if (name == "text" || name == "mathrm" || name == "mathbf" || name == "operatorname")
      return std::string(argument());
    if (name == "mathbb") {
      const std::string_view set = argument();
      return std::string(find(number_sets, set).value_or(set));
    }
    return std::string(find(commands, name).value_or(name));
  }

  std::string_view rest_;
};

}  // namespace

std::string math_to_text(std::string_view source) {
  return Formula(ui::trim_white_space(source)).read();
}

// Goes byte by byte; the bytes of a character without a form are copied in order, so it stays
// whole.
std::string superscript(std::string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); i++)
    out += find(raised, text.substr(i, 1)).value_or(text.substr(i, 1));
  return out;
}

std::optional<std::string> subscript(std::string_view text) {
  return moved(text, lowered);
}

}  // namespace tarv::markdown
