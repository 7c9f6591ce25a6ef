// The dimensions of gravure cylinders for the GS820 engraver, kept by name in one list file for each type.
//
// An empty directory is the customer directory. Nothing is raised.
#pragma once

#include "base/Text.h"
#include "containers/tables/SIdPool.h"
#include "containers/text/FollowedFile.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

enum class SCylGeomType : std::uint8_t { Unknown = 0, GS820 = 1, GS820Shaftless = 2 };
enum class SCylGeomKeyway : std::uint8_t { None = 0, Left = 1, Right = 2 };

struct SCylGeomGS820 {
    double faceLength = 0;
    double headLength = 0;
    double tailLength = 0;
    double headGrabDiameter = 0;
    double tailGrabDiameter = 0;
    double headGrabDistance = 0;
    double tailGrabDistance = 0;
    double pierGrabDistance = 0;
    SCylGeomKeyway keyway = SCylGeomKeyway::None;
    double keywayLength = 0;
    bool operator==(const SCylGeomGS820&) const = default;
};

struct SCylGeomShaftless {
    double faceLength = 0;
    double majorConeDiameter = 0;
    double minorConeDiameter = 0;
    double taperBoreLength = 0;
    bool operator==(const SCylGeomShaftless&) const = default;
};

struct SCylGeom {
    Text<128> name;
    bool modified = false; // since its list was loaded or saved; the setters below see to it
    std::variant<std::monostate, SCylGeomGS820, SCylGeomShaftless> geometry; // in the order of the types
};

struct SCylGeomList {
    SCylGeomType type = SCylGeomType::Unknown;
    std::string directory;
    FileStamp stamp;               // of its file when it was loaded
    std::list<SCylGeom> cylinders; // by name
    std::list<SCylGeom> deleted;
    std::vector<std::string> stored; // the names in its file, when it was loaded or saved
    std::size_t cursor = 0;
};

SCylGeom SCylGeom_Create(SCylGeomType type);
SCylGeomType SCylGeom_GetCylinderType(const SCylGeom& cylinder);
bool SCylGeom_GetFaceLength(const SCylGeom& cylinder, double& length); // FALSE when it is 0

// FALSE, and all 0, for a cylinder of another type.
bool SCylGeom_GetGS820CylGeometry(const SCylGeom& cylinder, SCylGeomGS820& geometry);
bool SCylGeom_GetGS820ShaftlessGeometry(const SCylGeom& cylinder, SCylGeomShaftless& geometry);

void SCylGeom_SetName(SCylGeom& cylinder, std::string_view name);
void SCylGeom_SetGS820CylGeometry(SCylGeom& cylinder, const SCylGeomGS820& geometry);
void SCylGeom_SetGS820ShaftlessGeometry(SCylGeom& cylinder, const SCylGeomShaftless& geometry);
void SCylGeom_CopySettings(const SCylGeom& source, SCylGeom& target);

// ---- Lists -----------------------------------------------------------------------------------------

SCylGeomList SCylGeom_CreateCylinderList(SCylGeomType type, std::string_view directory);
SCylGeom& SCylGeom_InsertCylinder(SCylGeomList& list, const SCylGeom& cylinder); // behind those of its name
void SCylGeom_DeleteCylinder(SCylGeomList& list, const SCylGeom* cylinder);
SCylGeom* SCylGeom_GetByName(SCylGeomList& list, std::string_view name);
bool SCylGeom_IterateCylinder(SCylGeomList& list, bool first, SCylGeom*& cylinder);
bool SCylGeom_Modified(const SCylGeomList& list);
void SCylGeom_MergeModifications(SCylGeomList& target, const SCylGeomList& changed);

// ---- Files -----------------------------------------------------------------------------------------

std::string SCylGeom_GetFilename(SCylGeomType type, std::string_view directory);

// A file that is missing or damaged has no cylinders.
std::optional<SCylGeom> SCylGeom_Load(SCylGeomType type, std::string_view directory, std::string_view name);
SCylGeomList SCylGeom_LoadCylinderList(SCylGeomType type, std::string_view directory);

// Into a file that was changed meanwhile only this list's changes are carried. A damaged one is left alone.
bool SCylGeom_SaveCylinderList(SCylGeomList& list);

std::string SCylGeom_GetCylinderTypeStr(SCylGeomType type); // for the operator
void SCylGeom_ParseCylinderType(SCylGeomType& type);
void SCylGeom_GenerateCylinderType(SIdPoolId key, const SCylGeomType& type);
