#include "containers/text/SFormulaParts.h"

#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace {

using Expr = SFormulaExpr;
using Node = std::shared_ptr<SFormulaExpr>;
using Kind = SFormulaExpr::Kind;
using enum SFormulaType;

constexpr std::size_t mostArguments = 4;
constexpr std::size_t deepest = 1000; // brackets and expressions inside each other
constexpr std::uint8_t loosestLevel = 12;

enum class Error : std::uint8_t {
    None = 0,
    Unknown = 1,
    Unexpected = 2,
    Exponent = 3,
    Parenthesis = 4,
    Types = 5,
    TooMany = 6,
    ResultType = 7,
    NeedsArguments = 8,
    Semicolon = 9
};

std::string Message(std::uint32_t code) {
    std::string text;
    Messages_GetMsg("SFormula", code, text);
    return text;
}

// ---- Symbols ---------------------------------------------------------------------------------------

struct Symbol {
    enum class Kind : std::uint8_t { End, Name, Operator, Mark, Integer, Real, Bad };
    Kind kind = Kind::End;
    std::size_t position = 0;
    std::string text{};
    SFormulaCell value{};
    Error error = Error::None; // of a bad one

    bool is(std::string_view wanted) const {
        return text == wanted && (kind == Kind::Mark || kind == Kind::Operator);
    }
};

bool IsMark(char c) {
    return c == '(' || c == ')' || c == ',' || c == ';';
}
bool InName(char c) {
    return StringOp_IsAlpha(c) || StringOp_IsDecimalNum(c) || c == '_';
}

// The whole text in upper case.
class Symbols {
public:
    explicit Symbols(std::string_view text) : text_(UpToNul(text)) { StringOp_UpShift(text_); }

    std::vector<Symbol> read() {
        std::vector<Symbol> symbols;
        do {
            symbols.push_back(next());
        } while (symbols.back().kind != Symbol::Kind::End);
        return symbols;
    }

private:
    template <class Condition> std::size_t endOf(std::size_t at, Condition belongs) const {
        while (at < text_.size() && belongs(text_[at])) ++at;
        return at;
    }

    Symbol next() {
        const std::size_t start = at_ = endOf(at_, [](char c) { return c <= ' '; });
        if (start == text_.size()) return {Symbol::Kind::End, start};
        const char c = text_[start];
        if (StringOp_IsDecimalNum(c)) return number(start);
        Symbol::Kind kind = Symbol::Kind::Operator;
        if (StringOp_IsAlpha(c)) {
            kind = Symbol::Kind::Name;
            at_ = endOf(start, InName);
        } else if (IsMark(c)) {
            kind = Symbol::Kind::Mark;
            ++at_;
        } else {
            at_ =
                endOf(start + 1, [](char other) { return other > ' ' && !InName(other) && !IsMark(other); });
        }
        return {kind, start, text_.substr(start, at_ - start)};
    }

    Symbol number(std::size_t start) {
        at_ = endOf(start, StringOp_IsDecimalNum);
        bool real = false;
        if (at_ < text_.size() && text_[at_] == '.') {
            real = true;
            at_ = endOf(at_ + 1, StringOp_IsDecimalNum);
        }
        if (at_ < text_.size() && text_[at_] == 'E') {
            real = true;
            const std::size_t digits = at_ + (at_ + 1 < text_.size() && text_[at_ + 1] == '-' ? 2 : 1);
            at_ = endOf(digits, StringOp_IsDecimalNum);
            if (at_ == digits) return {Symbol::Kind::Bad, start, "", {}, Error::Exponent};
        }
        std::string_view text = std::string_view(text_).substr(start, at_ - start);
        double value = 0;
        std::int32_t integer = 0;
        if (real ? BConvert_StrToReal(text, value) : BConvert_StrToInt(text, integer))
            return {real ? Symbol::Kind::Real : Symbol::Kind::Integer, start, "",
                    real ? SFormulaCell(value) : SFormulaCell(integer)};
        return {Symbol::Kind::Bad, start, "", {}, Error::Unexpected}; // too large
    }

    std::string text_;
    std::size_t at_ = 0;
};

// ---- Expressions -----------------------------------------------------------------------------------

Node MakeOperation(const SFormulaFunc& function, std::vector<Node> arguments) {
    auto node = std::make_shared<Expr>(Expr{Kind::Operation, function.result});
    node->callback = function.callback;
    node->order = function.order;
    node->usesContext = function.usesContext;
    for (const Node& argument : arguments) node->depth = std::max(node->depth, argument->depth + 1);
    node->arguments = std::move(arguments);
    return node;
}

Node ToReal(Node node) {
    return MakeOperation({"REAL", SFormulaToReal, Real, {Int}}, {std::move(node)});
}

bool Accepts(SFormulaType wanted, SFormulaType type) {
    return wanted == type || (wanted == Real && type == Int);
}

// Every operation answers null after an error.
class Parser {
public:
    Parser(std::string_view text, const SFormulaFunctions& functions, const SFormulaAssigns& assigns)
        : symbols_(Symbols(text).read()), functions_(functions), assigns_(assigns) {}

    Node formula(SFormulaType type) {
        while (current().kind == Symbol::Kind::Name && symbols_[at_ + 1].is(":=")) {
            const std::string name = current().text;
            at_ += 2;
            const Node node = expression(loosestLevel);
            if (!node) return nullptr;
            if (!current().is(";")) return fail(Error::Semicolon);
            ++at_;
            SFormula_AddAssignment(assigns_, name, SFormula{node});
        }
        Node node = expression(loosestLevel);
        if (!node) return nullptr;
        if (current().kind != Symbol::Kind::End) return fail(Error::Unexpected);
        if (!Accepts(type, node->type)) return fail(Error::ResultType);
        return type == node->type ? node : ToReal(std::move(node));
    }

    std::size_t position() const { return position_; }
    std::string errorText() const {
        const std::string text = Message(20 + static_cast<std::uint32_t>(error_));
        return error_ == Error::Unknown ? SPrintf_Format(text, name_) : text;
    }

private:
    const Symbol& current() const { return symbols_[at_]; }

    Node failAt(Error error, std::size_t position) {
        error_ = current().kind == Symbol::Kind::Bad ? current().error : error;
        name_ = current().text;
        position_ = position;
        return nullptr;
    }
    Node fail(Error error) { return failAt(error, current().position); }

    const Node* findAssigned(std::string_view name) const {
        const auto found = std::find_if(assigns_.rbegin(), assigns_.rend(),
                                        [&](const SFormulaAssign& assign) { return assign.name == name; });
        return found == assigns_.rend() ? nullptr : &found->expression;
    }

    template <class Condition> const SFormulaFunc* findFunction(std::string_view name, Condition fits) const {
        const auto found =
            std::find_if(functions_.rbegin(), functions_.rend(), [&](const SFormulaFunc& function) {
                return function.name == name && fits(function);
            });
        return found == functions_.rend() ? nullptr : &*found;
    }

    // The current symbol as an operator of so many operands.
    const SFormulaFunc* currentOperator(std::size_t operands) const {
        const Symbol& symbol = current();
        if (symbol.kind != Symbol::Kind::Name && symbol.kind != Symbol::Kind::Operator) return nullptr;
        if (findAssigned(symbol.text)) return nullptr;
        return findFunction(symbol.text, [&](const SFormulaFunc& function) {
            return function.level > 0 && function.arguments.size() == operands;
        });
    }

    // The newest function that takes these arguments; whole numbers become reals where it wants them.
    Node apply(std::string_view name, std::vector<Node> arguments, std::size_t position) {
        const SFormulaFunc* function = findFunction(name, [&](const SFormulaFunc& candidate) {
            return std::equal(
                candidate.arguments.begin(), candidate.arguments.end(), arguments.begin(), arguments.end(),
                [](SFormulaType wanted, const Node& node) { return Accepts(wanted, node->type); });
        });
        if (!function) return failAt(Error::Types, position);
        for (std::size_t i = 0; i < arguments.size(); ++i)
            if (arguments[i]->type != function->arguments[i]) arguments[i] = ToReal(std::move(arguments[i]));
        Node node = MakeOperation(*function, std::move(arguments));
        return node->depth > deepest ? failAt(Error::Unexpected, position) : node;
    }

    Node expression(std::uint8_t level) {
        if (level == 0) return operand();
        if (const SFormulaFunc* unary = currentOperator(1)) {
            const std::string name = current().text;
            ++at_;
            const std::size_t position = current().position;
            if (++nesting_ > deepest) return fail(Error::Unexpected);
            const Node node = expression(unary->level);
            --nesting_;
            return node ? apply(name, {node}, position) : nullptr;
        }
        Node left = expression(static_cast<std::uint8_t>(level - 1));
        while (left) {
            const SFormulaFunc* binary = currentOperator(2);
            if (!binary || binary->level > level) break;
            const Symbol symbol = current();
            ++at_;
            const Node right = expression(static_cast<std::uint8_t>(level - 1));
            left = right ? apply(symbol.text, {left, right}, symbol.position) : nullptr;
        }
        return left;
    }

    Node operand() {
        const Symbol symbol = current();
        if (symbol.is("(")) {
            ++at_;
            if (++nesting_ > deepest / 10) return fail(Error::Unexpected);
            Node node = expression(loosestLevel);
            --nesting_;
            if (!node) return nullptr;
            if (!current().is(")")) return fail(Error::Parenthesis);
            ++at_;
            return node;
        }
        if (symbol.kind == Symbol::Kind::Integer || symbol.kind == Symbol::Kind::Real) {
            ++at_;
            return std::make_shared<Expr>(
                Expr{Kind::Constant, symbol.kind == Symbol::Kind::Real ? Real : Int, symbol.value});
        }
        if (symbol.kind != Symbol::Kind::Name) return fail(Error::Unexpected);
        if (const Node* assigned = findAssigned(symbol.text)) {
            ++at_;
            return *assigned;
        }
        return call(symbol.text);
    }

    Node call(const std::string& name) {
        if (!findFunction(name, [](const SFormulaFunc&) { return true; })) return fail(Error::Unknown);
        ++at_;
        if (!current().is("(")) {
            const bool alone = findFunction(name, [](const SFormulaFunc& f) { return f.arguments.empty(); });
            return alone ? apply(name, {}, 0) : fail(Error::NeedsArguments);
        }
        const std::size_t position = current().position;
        if (++nesting_ > deepest / 10) return fail(Error::Unexpected);
        std::vector<Node> arguments;
        do {
            if (arguments.size() == mostArguments) return fail(Error::TooMany);
            ++at_;
            arguments.push_back(expression(loosestLevel));
            if (!arguments.back()) return nullptr;
        } while (current().is(","));
        --nesting_;
        if (!current().is(")")) return fail(Error::Parenthesis);
        ++at_;
        return apply(name, std::move(arguments), position);
    }

    std::vector<Symbol> symbols_;
    std::size_t at_ = 0;
    std::size_t nesting_ = 0;
    const SFormulaFunctions& functions_;
    SFormulaAssigns assigns_;
    Error error_ = Error::None;
    std::string name_;
    std::size_t position_ = 0;
};

// ---- Formulas as text ------------------------------------------------------------------------------

class Printer {
public:
    explicit Printer(const SFormulaFunctions& functions) : functions_(functions) {}

    void define(const SFormulaAssign& assign) {
        names_[assign.expression.get()] = assign.name;
        addLine(assign.name, *assign.expression);
    }

    const std::string& lines() const { return lines_; }

    std::string print(const Expr& node, std::uint8_t place) {
        switch (node.kind) {
        case Kind::Constant:
            return constant(node);
        case Kind::BoolVar:
            return "[bool var]";
        case Kind::IntVar:
            return "[int var]";
        case Kind::RealVar:
            return "[real var]";
        case Kind::Assignment:
            return NameOf(node);
        case Kind::Operation:
            break;
        }
        const auto function =
            std::find_if(functions_.rbegin(), functions_.rend(), [&](const SFormulaFunc& f) {
                return f.callback == node.callback && f.arguments.size() == node.arguments.size();
            });
        if (function == functions_.rend()) return call("[???]", node);
        if (function->level == 0) return call(function->name, node);
        const bool word = StringOp_IsAlpha(function->name[0]);
        const std::string name = word ? " " + function->name + " " : function->name;
        std::string text = node.arguments.size() == 1 ? name.substr(word ? 1 : 0)
                                                      : print(*node.arguments[0], function->level) + name;
        text += print(*node.arguments.back(), function->level);
        return function->level < place ? text : "(" + text + ")";
    }

private:
    static std::string constant(const Expr& node) {
        if (node.type == Bool) return node.value.boolean ? "TRUE" : "FALSE";
        if (node.type == Int) return std::to_string(node.value.integer);
        std::string text;
        BConvert_RealToStr(text, 7, 5, node.value.real);
        return text;
    }

    std::string call(std::string text, const Expr& node) {
        for (std::size_t i = 0; i < node.arguments.size(); ++i)
            text += (i == 0 ? " (" : ", ") + print(*node.arguments[i], loosestLevel);
        return node.arguments.empty() ? text : text + ")";
    }

    std::string NameOf(const Expr& node) {
        if (const auto known = names_.find(&node); known != names_.end()) return known->second;
        std::string name = "var" + std::to_string(unnamed_++);
        names_[&node] = name;
        addLine(name, node);
        return name;
    }

    void addLine(const std::string& name, const Expr& node) {
        const std::string text = print(*node.arguments[0], loosestLevel); // may add lines in front
        lines_ += name + " := " + text + ";\n";
    }

    const SFormulaFunctions& functions_;
    std::unordered_map<const Expr*, std::string> names_;
    std::size_t unnamed_ = 0;
    std::string lines_;
};

constexpr std::string_view typeNames[] = {"bool", "int", "real"};
std::string NameOf(SFormulaType type) {
    return std::string(typeNames[static_cast<std::size_t>(type)]);
}

std::string Describe(const SFormulaFunc& function) {
    const std::vector<SFormulaType>& arguments = function.arguments;
    std::string text = function.name;
    if (function.level > 0) {
        text =
            (arguments.size() > 1 ? NameOf(arguments[0]) + " " : "") + text + " " + NameOf(arguments.back());
    } else {
        for (std::size_t i = 0; i < arguments.size(); ++i)
            text += (i == 0 ? " (" : ", ") + NameOf(arguments[i]);
        if (!arguments.empty()) text += ")";
    }
    return text + "  --> " + NameOf(function.result);
}

} // namespace

Owned<SFormula> SFormula_CreateFormula(std::string_view text, const SFormulaFunctions& functions,
                                       const SFormulaAssigns& assigns, SFormulaType result,
                                       std::size_t& errorPosition, TextOut error) {
    Parser parser(text, functions, assigns);
    const Node node = parser.formula(result);
    error.set(node ? "" : parser.errorText());
    if (node) return MakeOwned<SFormula>(node);
    errorPosition = parser.position();
    return nullptr;
}

void SFormula_ToString(const SFormula& formula, const SFormulaFunctions& functions,
                       const SFormulaAssigns& assigns, TextOut text) {
    Printer printer(functions);
    for (const SFormulaAssign& assign : assigns) printer.define(assign);
    const std::string main = printer.print(*formula.expression, loosestLevel);
    text.set(printer.lines() + main);
}

std::vector<std::string> SFormula_GetFunctionList(const SFormulaFunctions& functions) {
    std::vector<std::string> lines;
    for (const SFormulaType type : {Bool, Int, Real}) {
        const bool occurs =
            std::any_of(functions.begin(), functions.end(), [&](const SFormulaFunc& function) {
                return function.result == type ||
                       std::find(function.arguments.begin(), function.arguments.end(), type) !=
                           function.arguments.end();
            });
        if (occurs) lines.push_back(NameOf(type) + " = " + Message(2 + static_cast<std::uint32_t>(type)));
    }
    lines.emplace_back();
    for (const SFormulaFunc& function : functions) lines.push_back(Describe(function));
    return lines;
}
