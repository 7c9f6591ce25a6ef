// Extended regular expressions that stay compiled. The null one matches nothing.
#pragma once

#include "base/Owned.h"

#include <string_view>

struct SRegExpr;
void Free(SRegExpr* expression) noexcept;

Owned<SRegExpr> SRegExpr_Create(std::string_view pattern); // null when it is malformed
Owned<SRegExpr> SRegExpr_MatchAll();
void SRegExpr_Destroy(Owned<SRegExpr>& expression);
bool SRegExpr_Match(const SRegExpr* expression, std::string_view text);
bool SRegExpr_IsMetachar(char c);
