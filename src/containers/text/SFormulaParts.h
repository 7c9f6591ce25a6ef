// The expressions behind formulas, for the sources of this module.
#pragma once

#include "containers/text/SFormula.h"

#include <array>

struct SFormulaExpr {
    enum class Kind : std::uint8_t { Constant, BoolVar, IntVar, RealVar, Assignment, Operation };
    union Getter {
        bool (*boolean)(void*) = nullptr;
        std::int32_t (*integer)(void*);
        double (*real)(void*);
    };

    Kind kind = Kind::Constant;
    SFormulaType type = SFormulaType::Int;
    SFormulaCell value{};                // a constant, or what an assignment had last
    std::uint64_t evaluation = 0;        // when that was
    Getter getter{};                     // of a variable
    SFormulaCallback callback = nullptr; // of an operation, as the next three
    SFormulaFunc::Order order = SFormulaFunc::Order::All;
    bool usesContext = false;
    std::vector<std::shared_ptr<SFormulaExpr>> arguments{}; // an assignment has one
    std::size_t depth = 1;
};

struct SFormula {
    std::shared_ptr<SFormulaExpr> expression;
};

// The standard functions' way to make a real of a whole number.
SFormulaCell SFormulaToReal(const SFormulaCell* arguments, void* context);
