#include "base/texts/SRegExpr.h"

#include "base/Text.h"

#include <regex.h>
#include <string>

struct SRegExpr {
    bool matchesAll = false;
    regex_t compiled = {};
};

void Free(SRegExpr* expression) noexcept {
    if (!expression->matchesAll) regfree(&expression->compiled);
    FreeRecord(expression);
}

Owned<SRegExpr> SRegExpr_Create(std::string_view pattern) {
    constexpr std::size_t longestPattern = 5120;
    regex_t compiled = {};
    if (regcomp(&compiled, std::string(UpToNul(pattern).substr(0, longestPattern)).c_str(), REG_EXTENDED) !=
        0)
        return nullptr;
    return MakeOwned<SRegExpr>(false, compiled);
}

Owned<SRegExpr> SRegExpr_MatchAll() {
    return MakeOwned<SRegExpr>(true);
}

void SRegExpr_Destroy(Owned<SRegExpr>& expression) {
    expression = nullptr;
}

bool SRegExpr_Match(const SRegExpr* expression, std::string_view text) {
    if (!expression || expression->matchesAll) return expression != nullptr;
    return regexec(&expression->compiled, std::string(UpToNul(text)).c_str(), 0, nullptr, 0) == 0;
}

bool SRegExpr_IsMetachar(char c) {
    return std::string_view(".*[]^$\\+?|()").find(c) != npos;
}
