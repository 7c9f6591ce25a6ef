// Outline files, ".qof": paths under names of up to 128 characters.
//
// Failures are raised in section "SQOF" and left in SQOF_error.
#pragma once

#include "layout/geometry/SPath2D.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

enum SQOFError : std::uint8_t {
    qofNone = 0,
    qofNotOpened = 2, // or not written
    qofCut = 3,       // in the header, or where a name belongs
    qofNoOutlines = 4,
    qofWrongVersion = 5,
    qofNoSuchPath = 6,
    qofBadPoints = 7
};
extern std::uint8_t SQOF_error;

struct SQOF {
    std::map<std::string, SPath2D> paths;
    std::string lastName; // that the walk has given
};

std::optional<SQOF> SQOF_Load(std::string_view fileName);
bool SQOF_Save(const SQOF& outlines, std::string_view fileName); // a failure leaves the old file

// An empty name gets the first path, and puts one as "<default>". A path that isn't there is empty.
SPath2D SQOF_GetPath(const SQOF& outlines, std::string_view name);
void SQOF_PutPath(SQOF& outlines, std::string_view name, SPath2D path);
void SQOF_DeletePath(SQOF& outlines, std::string_view name);

bool SQOF_GetFirstId(SQOF& outlines, std::string& name);
bool SQOF_GetNextId(SQOF& outlines, std::string& name);
