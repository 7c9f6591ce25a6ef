#include "containers/text/SFormulaParts.h"

#include "base/messages/Messages.h"
#include "base/numbers/SMath.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <unordered_map>
#include <utility>

constinit SFormulaError SFormula_error = SFormulaError::None;

namespace {

using Cell = SFormulaCell;
using Expr = SFormulaExpr;
using Kind = SFormulaExpr::Kind;
using Order = SFormulaFunc::Order;
using enum SFormulaType;

constexpr double smallestDivisor = 1e-8;

constinit std::uint64_t evaluations = 0;

// ---- Functions -------------------------------------------------------------------------------------

// Whole numbers wrap.
std::int32_t Wrapped(std::uint32_t value) {
    return static_cast<std::int32_t>(value);
}
std::uint32_t Bits(const Cell& cell) {
    return static_cast<std::uint32_t>(cell.integer);
}

std::int32_t Truncated(double value) {
    if (std::isnan(value)) return 0;
    return static_cast<std::int32_t>(std::clamp<double>(value, std::numeric_limits<std::int32_t>::min(),
                                                        std::numeric_limits<std::int32_t>::max()));
}

Cell Divide(const Cell* a, void*) {
    if (a[1].integer == 0) {
        SFormula_error = SFormulaError::DivisionByZero;
        return 0;
    }
    return a[1].integer == -1 ? Wrapped(0 - Bits(a[0])) : a[0].integer / a[1].integer;
}

Cell remainder(const Cell* a, void*) {
    if (a[1].integer == 0) SFormula_error = SFormulaError::DivisionByZero;
    return a[1].integer == 0 || a[1].integer == -1 ? 0 : a[0].integer % a[1].integer;
}

Cell DivideReals(const Cell* a, void*) {
    if (!(std::fabs(a[1].real) < smallestDivisor)) return a[0].real / a[1].real;
    SFormula_error = SFormulaError::DivisionByZero;
    return 0.0;
}

// By squaring.
Cell Power(const Cell* a, void*) {
    double result = 1, square = a[0].real;
    for (std::uint32_t rest = a[1].integer < 0 ? 0 - Bits(a[1]) : Bits(a[1]); rest > 0; rest /= 2) {
        if (rest % 2 == 1) result *= square;
        square *= square;
    }
    return a[1].integer < 0 ? 1 / result : result;
}

#define CALL(result) [](const Cell* a, void*) -> Cell { return result; }

// Both sets in the order of their definition; the last one that fits is taken.
SFormulaFunctions StandardFunctions() {
    return {
        {"-", CALL(-a[0].real), Real, {Real}, 5},
        {"-", CALL(Wrapped(0 - Bits(a[0]))), Int, {Int}, 5},
        {"+", CALL(a[0].real + a[1].real), Real, {Real, Real}, 6},
        {"+", CALL(Wrapped(Bits(a[0]) + Bits(a[1]))), Int, {Int, Int}, 6},
        {"-", CALL(a[0].real - a[1].real), Real, {Real, Real}, 6},
        {"-", CALL(Wrapped(Bits(a[0]) - Bits(a[1]))), Int, {Int, Int}, 6},
        {"*", CALL(a[0].real * a[1].real), Real, {Real, Real}, 4},
        {"*", CALL(Wrapped(Bits(a[0]) * Bits(a[1]))), Int, {Int, Int}, 4},
        {"/", DivideReals, Real, {Real, Real}, 4},
        {"DIV", Divide, Int, {Int, Int}, 4},
        {"MOD", remainder, Int, {Int, Int}, 4},
        {"^", CALL(std::exp(std::log(a[0].real) * a[1].real)), Real, {Real, Real}, 2},
        {"^", Power, Real, {Real, Int}, 2},
        {"AND", CALL(a[1].boolean), Bool, {Bool, Bool}, 8, Order::And},
        {"OR", CALL(a[1].boolean), Bool, {Bool, Bool}, 10, Order::Or},
        {"XOR", CALL(a[0].boolean != a[1].boolean), Bool, {Bool, Bool}, 12},
        {"NOT", CALL(!a[0].boolean), Bool, {Bool}, 7},
        {"<", CALL(a[0].real < a[1].real), Bool, {Real, Real}, 6},
        {"<", CALL(a[0].integer < a[1].integer), Bool, {Int, Int}, 6},
        {"<=", CALL(a[0].real <= a[1].real), Bool, {Real, Real}, 6},
        {"<=", CALL(a[0].integer <= a[1].integer), Bool, {Int, Int}, 6},
        {">", CALL(a[0].real > a[1].real), Bool, {Real, Real}, 6},
        {">", CALL(a[0].integer > a[1].integer), Bool, {Int, Int}, 6},
        {">=", CALL(a[0].real >= a[1].real), Bool, {Real, Real}, 6},
        {">=", CALL(a[0].integer >= a[1].integer), Bool, {Int, Int}, 6},
        {"=", CALL(a[0].real == a[1].real), Bool, {Real, Real}, 6},
        {"=", CALL(a[0].integer == a[1].integer), Bool, {Int, Int}, 6},
        {"=", CALL(a[0].boolean == a[1].boolean), Bool, {Bool, Bool}, 6},
        {"<>", CALL(a[0].real != a[1].real), Bool, {Real, Real}, 6},
        {"<>", CALL(a[0].integer != a[1].integer), Bool, {Int, Int}, 6},
        {"<>", CALL(a[0].boolean != a[1].boolean), Bool, {Bool, Bool}, 6},
        {"ODD", CALL(Bits(a[0]) % 2 == 1), Bool, {Int}},
        {"EVEN", CALL(Bits(a[0]) % 2 == 0), Bool, {Int}},
        {"REAL", SFormulaToReal, Real, {Int}},
        {"INT", CALL(Truncated(a[0].real)), Int, {Real}},
        {"TRUNC", CALL(static_cast<double>(Truncated(a[0].real))), Real, {Real}},
        {"ABS", CALL(std::fabs(a[0].real)), Real, {Real}},
        {"ABS", CALL(a[0].integer < 0 ? Wrapped(0 - Bits(a[0])) : a[0].integer), Int, {Int}},
        {"MIN", CALL(std::min(a[0].real, a[1].real)), Real, {Real, Real}},
        {"MIN", CALL(std::min(a[0].integer, a[1].integer)), Int, {Int, Int}},
        {"MAX", CALL(std::max(a[0].real, a[1].real)), Real, {Real, Real}},
        {"MAX", CALL(std::max(a[0].integer, a[1].integer)), Int, {Int, Int}},
        {"SIN", CALL(std::sin(a[0].real)), Real, {Real}},
        {"COS", CALL(std::cos(a[0].real)), Real, {Real}},
        {"TAN", CALL(SMath_Tan(a[0].real)), Real, {Real}},
        {"ATAN", CALL(std::atan(a[0].real)), Real, {Real}},
        {"LOG", CALL(std::log(a[0].real)), Real, {Real}},
        {"EXP", CALL(std::exp(a[0].real)), Real, {Real}},
        {"DEG", CALL(a[0].real * 180 / std::numbers::pi), Real, {Real}},
        {"RAD", CALL(a[0].real * std::numbers::pi / 180), Real, {Real}},
        {"ANGLE", CALL(SMath_Angle(a[0].real, a[1].real)), Real, {Real, Real}},
        {"SQRT", CALL(std::sqrt(a[0].real)), Real, {Real}},
        {"PI", [](const Cell*, void*) -> Cell { return std::numbers::pi; }, Real, {}},
        {"COND", CALL(a[1]), Real, {Bool, Real, Real}, 0, Order::Cond},
        {"COND", CALL(a[1]), Int, {Bool, Int, Int}, 0, Order::Cond},
        {"COND", CALL(a[1]), Bool, {Bool, Bool, Bool}, 0, Order::Cond},
    };
}

SFormulaFunctions IntegerFunctions() {
    SFormulaFunctions functions;
    for (const SFormulaFunc& function : SFormula_GetStdFuncs()) {
        constexpr std::string_view names[] = {"-", "+", "*", "DIV", "MOD", "MIN", "MAX"};
        const bool whole = std::all_of(function.arguments.begin(), function.arguments.end(),
                                       [](SFormulaType type) { return type == Int; });
        if (!whole || std::find(std::begin(names), std::end(names), function.name) == std::end(names))
            continue;
        functions.push_back(function);
        if (function.name == "*") functions.push_back({"/", Divide, Int, {Int, Int}, 4});
    }
    return functions;
}

#undef CALL

struct Sets {
    SFormulaFunctions standard = StandardFunctions();
    SFormulaFunctions integer{};
};
constinit Lasting<Sets> sets;

// ---- Evaluation ------------------------------------------------------------------------------------

struct Evaluation {
    void* context;
    std::uint64_t number;

    Cell operator()(Expr& node) const {
        switch (node.kind) {
        case Kind::Constant:
            return node.value;
        case Kind::BoolVar:
            return node.getter.boolean(context);
        case Kind::IntVar:
            return node.getter.integer(context);
        case Kind::RealVar:
            return node.getter.real(context);
        case Kind::Assignment:
            if (node.evaluation != number) {
                node.value = (*this)(*node.arguments[0]);
                node.evaluation = number;
            }
            return node.value;
        case Kind::Operation:
            break;
        }
        const auto argument = [&](std::size_t i) { return (*this)(*node.arguments[i]); };
        switch (node.order) {
        case Order::And:
            return argument(0).boolean && argument(1).boolean;
        case Order::Or:
            return argument(0).boolean || argument(1).boolean;
        case Order::Cond:
            return argument(argument(0).boolean ? 1 : 2);
        case Order::All:
            break;
        }
        std::array<Cell, 4> cells{};
        for (std::size_t i = 0; i < node.arguments.size(); ++i) cells[i] = argument(i);
        return node.callback(cells.data(), context);
    }
};

Cell Evaluate(Expr& node, void* context) {
    SFormula_error = SFormulaError::None;
    return Evaluation{context, ++evaluations}(node);
}

// ---- Constants -------------------------------------------------------------------------------------

class Folder {
public:
    // TRUE when the expression is a constant now.
    bool fold(std::shared_ptr<Expr>& node) {
        if (node->kind == Kind::Constant) return true;
        if (node->kind != Kind::Assignment && node->kind != Kind::Operation) return false;
        const auto known = shared_.find(node.get());
        bool constant = known != shared_.end() ? known->second : !node->usesContext;
        if (known == shared_.end()) {
            for (std::shared_ptr<Expr>& argument : node->arguments) constant = fold(argument) && constant;
            if (node->kind == Kind::Assignment) shared_[node.get()] = constant;
        }
        if (!constant) return false;
        const Cell value = Evaluate(*node, nullptr);
        if (SFormula_error != SFormulaError::None) return false; // is to be found at each evaluation
        node = std::make_shared<Expr>(Expr{Kind::Constant, node->type, value});
        return true;
    }

private:
    std::unordered_map<const Expr*, bool> shared_;
};

void AddVariable(SFormulaAssigns& assigns, std::string_view name, Expr variable) {
    SFormula formula{std::make_shared<Expr>(std::move(variable))};
    SFormula_AddAssignment(assigns, name, formula);
}

} // namespace

SFormulaCell SFormulaToReal(const SFormulaCell* arguments, void*) {
    return static_cast<double>(arguments[0].integer);
}

void Free(SFormula* formula) noexcept {
    FreeRecord(formula);
}

const SFormulaFunctions& SFormula_GetStdFuncs() {
    return sets->standard;
}

const SFormulaFunctions& SFormula_GetStdIntFuncs() {
    if (sets->integer.empty()) sets->integer = IntegerFunctions();
    return sets->integer;
}

void SFormula_AddFunc(SFormulaFunctions& functions, std::string_view name, SFormulaCallback callback,
                      std::initializer_list<SFormulaType> arguments, SFormulaType result) {
    std::string upper(name);
    StringOp_UpShift(upper);
    functions.push_back({upper, callback, result, arguments, 0, Order::All, true});
}

void SFormula_AddAssignment(SFormulaAssigns& assigns, std::string_view name, const SFormula& formula) {
    std::string upper(name);
    StringOp_UpShift(upper);
    Expr node{Kind::Assignment, formula.expression->type};
    node.arguments.push_back(formula.expression);
    node.depth = formula.expression->depth + 1;
    assigns.push_back({upper, std::make_shared<Expr>(std::move(node))});
}

void SFormula_AddBoolVar(SFormulaAssigns& assigns, std::string_view name, bool (*getter)(void* context)) {
    AddVariable(assigns, name, {Kind::BoolVar, Bool, {}, 0, {.boolean = getter}});
}

void SFormula_AddIntVar(SFormulaAssigns& assigns, std::string_view name,
                        std::int32_t (*getter)(void* context)) {
    AddVariable(assigns, name, {Kind::IntVar, Int, {}, 0, {.integer = getter}});
}

void SFormula_AddRealVar(SFormulaAssigns& assigns, std::string_view name, double (*getter)(void* context)) {
    AddVariable(assigns, name, {Kind::RealVar, Real, {}, 0, {.real = getter}});
}

void SFormula_DestroyFormula(Owned<SFormula>& formula) {
    formula = nullptr;
}

bool SFormula_EvaluateBool(const SFormula& formula, void* context) {
    return Evaluate(*formula.expression, context).boolean;
}

std::int32_t SFormula_EvaluateInt(const SFormula& formula, void* context) {
    return Evaluate(*formula.expression, context).integer;
}

double SFormula_EvaluateReal(const SFormula& formula, void* context) {
    return Evaluate(*formula.expression, context).real;
}

void SFormula_FoldConstants(SFormula& formula) {
    Folder().fold(formula.expression);
    SFormula_error = SFormulaError::None;
}
