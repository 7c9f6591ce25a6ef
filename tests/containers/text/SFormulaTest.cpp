#include "containers/text/SFormula.h"

#include <gtest/gtest.h>

#include <limits>
#include <numbers>

namespace {

using enum SFormulaType;

constexpr std::int32_t smallest = std::numeric_limits<std::int32_t>::min();

SFormulaAssigns variables() {
    SFormulaAssigns assigns;
    SFormula_AddIntVar(assigns, "x", [](void* context) { return ++*static_cast<std::int32_t*>(context); });
    SFormula_AddIntVar(assigns, "low", [](void*) { return smallest; });
    SFormula_AddRealVar(assigns, "half", [](void*) { return 0.5; });
    SFormula_AddBoolVar(assigns, "yes", [](void*) { return true; });
    return assigns;
}

Owned<SFormula> create(std::string_view text, SFormulaType type,
                       const SFormulaFunctions& functions = SFormula_GetStdFuncs()) {
    std::size_t position = 0;
    std::string message;
    Owned<SFormula> formula = SFormula_CreateFormula(text, functions, variables(), type, position, message);
    EXPECT_EQ(message, "") << text << " at " << position;
    return formula;
}

double real(std::string_view text) {
    std::int32_t x = 0;
    const auto formula = create(text, Real);
    if (!formula) return -999;
    const double value = SFormula_EvaluateReal(*formula, &x);
    const SFormulaError error = SFormula_error;
    SFormula_FoldConstants(*formula); // changes nothing
    x = 0;
    EXPECT_EQ(SFormula_EvaluateReal(*formula, &x), value) << text;
    EXPECT_EQ(SFormula_error, error) << text;
    return value;
}

std::int32_t integer(std::string_view text) {
    std::int32_t x = 0;
    const auto formula = create(text, Int, SFormula_GetStdIntFuncs());
    return formula ? SFormula_EvaluateInt(*formula, &x) : -999;
}

} // namespace

TEST(SFormula, Computes) {
    const std::pair<const char*, double> cases[] = {
        {"1 + 2", 3},
        {"2^3^2", 64},
        {"2 ^ -1", 0.5},
        {"2^half*2^half", 2},
        {"7 DIV 2", 3},
        {"-7 mod 3", -1},
        {"3 + -7", -4},
        {"(-7) + 3", -4},
        {"10 - 4 - 3", 3},
        {"7/2", 3.5},
        {"7/0", 0},
        {"1.5e-1 + 1E1", 10.15},
        {"COND(half > 0, 1, 2.5)", 1},
        {"COND((NOT yes) AND (1 DIV 0 = 0), 1, 2)", 2},
        {"COND(yes OR 1 DIV 0 = 0, 1, 2)", 1},
        {"COND(1 < (2 + 3) XOR ODD(4), MAX(1, 2.5), 0)", 2.5},
        {"A := 2; B := A * A; B * B", 16},
        {"D := x; D + D * 10 + x", 12}, // the variable is asked once
        {"TRUNC(-2.7) + INT(1e300) - 2147483647 + ABS(-3)", 1},
        {"DEG(PI) + ANGLE(0, 1) - RAD(90)", 180},
        {"LOG(EXP(2)) + SQRT(9) + SIN(0) + COS(0) + TAN(0) + ATAN(0)", 6},
        {"REAL(low DIV (-1)) + low MOD (-1)", smallest},
    };
    for (const auto& [text, value] : cases) EXPECT_NEAR(real(text), value, 1e-9) << text;
    EXPECT_EQ(real("1 DIV 0"), 0);
    EXPECT_EQ(SFormula_error, SFormulaError::DivisionByZero);
    EXPECT_EQ(integer("7/2 + MIN(5, 3)"), 6);
    EXPECT_EQ(integer("2147483647 + 1"), smallest);
}

TEST(SFormula, TellsWhatIsWrongAndWhere) {
    struct Case {
        const char* text;
        std::size_t position;
        const char* message;
    };
    const Case cases[] = {
        {"1 + abc", 4, "There is no function or variable 'ABC'."},
        {"-7 + 3", 3, "This is not expected here."},
        {"3 +-7", 2, "This is not expected here."},
        {"2147483648", 0, "This is not expected here."},
        {"PI()", 3, "This is not expected here."},
        {"", 0, "This is not expected here."},
        {"2e + 1", 0, "The exponent has no digits."},
        {"(1 + 2", 6, "')' is missing."},
        {"1 + (1 < 2 + 3)", 11, "The values have the wrong types."},
        {"1 + yes", 2, "The values have the wrong types."},
        {"SIN(yes)", 3, "The values have the wrong types."},
        {"MAX(1, 2, 3, 4, 5)", 14, "A function has at most four arguments."},
        {"1.5", 3, "The result has the wrong type."},
        {"SIN", 3, "The function needs arguments."},
        {"A := 2 A", 7, "';' is missing."},
    };
    for (const Case& wrong : cases) {
        std::size_t position = 999;
        std::string message;
        EXPECT_FALSE(
            SFormula_CreateFormula(wrong.text, SFormula_GetStdFuncs(), variables(), Int, position, message));
        EXPECT_EQ(message, wrong.message) << wrong.text;
        EXPECT_EQ(position, wrong.position) << wrong.text;
    }
    // Too deep for any stack, in every way.
    std::string sum = "1", brackets(100000, '('), doubled = "a0 := x;";
    for (int i = 0; i < 100000; ++i) sum += "+1";
    std::size_t position;
    std::string message;
    for (const std::string& text : {sum, brackets, "- " + std::string(100000, ' ') + sum})
        EXPECT_FALSE(SFormula_CreateFormula(text, SFormula_GetStdFuncs(), {}, Int, position, message));
    for (int i = 1; i < 100; ++i)
        doubled +=
            "a" + std::to_string(i) + " := a" + std::to_string(i - 1) + " + a" + std::to_string(i - 1) + ";";
    EXPECT_EQ(real(doubled + "a99 + a3"), 8);
}

TEST(SFormula, KnowsFunctionsOfItsCaller) {
    SFormulaFunctions functions = SFormula_GetStdFuncs();
    SFormula_AddFunc(
        functions, "twice",
        [](const SFormulaCell* a, void* context) -> SFormulaCell {
            ++*static_cast<std::int32_t*>(context);
            return 2 * a[0].real;
        },
        {Real}, Real);
    std::int32_t calls = 0;
    const auto formula = create("TWICE(3) + 1 * 2", Real, functions);
    SFormula_FoldConstants(*formula);
    EXPECT_EQ(SFormula_EvaluateReal(*formula, &calls), 8);
    EXPECT_EQ(calls, 1);
    std::string text;
    SFormula_ToString(*formula, functions, {}, text);
    EXPECT_EQ(text, "TWICE (3.00000)+2.00000");
    EXPECT_EQ(SFormula_GetFunctionList(functions).back(), "TWICE (real)  --> real");
}

TEST(SFormula, BecomesTextAgain) {
    const auto formula = create("s := x * 2; (s - (s - 1)) DIV 3 + MIN(s, 4)", Int);
    std::string text;
    SFormula_ToString(*formula, SFormula_GetStdFuncs(), {}, text);
    EXPECT_EQ(text, "var1 := [int var];\nvar0 := var1*2;\n(var0-(var0-1)) DIV 3+MIN (var0, 4)");
}
