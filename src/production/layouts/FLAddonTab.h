// Copies of the add-ons of a page's parts, for the file of its information. The page's own file holds only
// their numbers.
#pragma once

#include "production/layouts/FLPartAddn.h"

struct FLAddonTab {
    FLLayoutType layoutType = FLLayoutType::Cylinder;
    std::map<std::int32_t, FLPartAddn> addons;
};

// Numbers the parts anew, and lets their screens adopt those of the page's information. None when no part
// has an add-on.
std::optional<FLAddonTab> FLAddonTab_Create(LDpages& page, const FLAddInf& info);
void FLAddonTab_SetPartAddons(const FLAddonTab& table, LDpages& page);
bool FLAddonTab_GradationUsed(const FLAddonTab& table, std::string_view name);

void FLAddonTab_Parse(FLAddonTab& table); // keeps its layout type
void FLAddonTab_Generate(SIdPoolId key, const FLAddonTab& table);
