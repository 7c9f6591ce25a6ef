// Short formulas, parsed once and evaluated as often as needed.
//
//     A := 2 * X; MIN(A, 10) + 1
//
// Operators from tight to loose: ^, * / DIV MOD, unary -, + - and comparisons, NOT, AND, OR, XOR. A unary
// operator takes all that binds tighter, and nothing may follow it: -A + B is an error, B + -A is not. A sign
// behind an operator needs a blank in between. Names know no case. There are no logical constants.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

enum class SFormulaType : std::uint8_t { Bool = 0, Int = 1, Real = 2 };
enum class SFormulaError : std::uint8_t { None = 0, DivisionByZero = 1 };
extern SFormulaError SFormula_error; // of the last evaluation

// A value, whose type is known from elsewhere.
union SFormulaCell {
    double real = 0;
    std::int32_t integer;
    bool boolean;

    constexpr SFormulaCell() = default;
    constexpr SFormulaCell(double value) : real(value) {}
    constexpr SFormulaCell(std::int32_t value) : integer(value) {}
    constexpr SFormulaCell(bool value) : boolean(value) {}
};

// ---- Functions and operators -----------------------------------------------------------------------

using SFormulaCallback = SFormulaCell (*)(const SFormulaCell* arguments, void* context);

struct SFormulaFunc {
    std::string name;
    SFormulaCallback callback;
    SFormulaType result;
    std::vector<SFormulaType> arguments; // at most 4
    std::uint8_t level = 0;              // of an operator; the lower, the tighter it binds
    enum class Order : std::uint8_t {
        All,
        And,
        Or,
        Cond
    } order = Order::All;     // which arguments are evaluated
    bool usesContext = false; // is no constant, whatever its arguments are
};
using SFormulaFunctions = std::vector<SFormulaFunc>; // the newest of a name that fits the arguments is taken

const SFormulaFunctions& SFormula_GetStdFuncs();
const SFormulaFunctions& SFormula_GetStdIntFuncs(); // + - * / DIV MOD MIN MAX; "/" divides whole numbers
void SFormula_AddFunc(SFormulaFunctions& functions, std::string_view name, SFormulaCallback callback,
                      std::initializer_list<SFormulaType> arguments, SFormulaType result);
std::vector<std::string> SFormula_GetFunctionList(const SFormulaFunctions& functions); // lines for users

// ---- Variables and named expressions ---------------------------------------------------------------

struct SFormulaExpr;
struct SFormulaAssign {
    std::string name;
    std::shared_ptr<SFormulaExpr> expression;
};
using SFormulaAssigns = std::vector<SFormulaAssign>; // copies share the expressions

// The getter is called at most once in each evaluation, with its context.
void SFormula_AddBoolVar(SFormulaAssigns& assigns, std::string_view name, bool (*getter)(void* context));
void SFormula_AddIntVar(SFormulaAssigns& assigns, std::string_view name,
                        std::int32_t (*getter)(void* context));
void SFormula_AddRealVar(SFormulaAssigns& assigns, std::string_view name, double (*getter)(void* context));

// ---- Formulas --------------------------------------------------------------------------------------

struct SFormula;
void Free(SFormula* formula) noexcept;

// Null when the text is wrong; the message then tells why, and the position where.
Owned<SFormula> SFormula_CreateFormula(std::string_view text, const SFormulaFunctions& functions,
                                       const SFormulaAssigns& assigns, SFormulaType result,
                                       std::size_t& errorPosition, TextOut message);
void SFormula_DestroyFormula(Owned<SFormula>& formula);

void SFormula_AddAssignment(SFormulaAssigns& assigns, std::string_view name, const SFormula& formula);

bool SFormula_EvaluateBool(const SFormula& formula, void* context);
std::int32_t SFormula_EvaluateInt(const SFormula& formula, void* context);
double SFormula_EvaluateReal(const SFormula& formula, void* context);

void SFormula_FoldConstants(SFormula& formula); // computes what doesn't depend on variables
void SFormula_ToString(const SFormula& formula, const SFormulaFunctions& functions,
                       const SFormulaAssigns& assigns, TextOut text);
