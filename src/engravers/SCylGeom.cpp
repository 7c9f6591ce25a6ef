#include "engravers/SCylGeom.h"

#include "base/Owned.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "containers/text/SDataIOFields.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::string_view keyways[] = {"no_keyway", "left_keyway", "right_keyway"};
constexpr std::string_view fileNames[] = {"cylinder", "cylinder.gs820", "cylinder.gs820Shaftless"};

constinit Lasting<std::array<FollowedFile<SCylGeomList>, 3>> customerLists;

std::array<SIdPoolId, 3> TypeNames() {
    return {SIdPool_EnterId("unknown"), SIdPool_EnterId("gs820_cylinder"),
            SIdPool_EnterId("gs820_shaftless_cylinder")};
}

void ShaftFields(SDataIOFields& io, SCylGeomGS820& g) {
    io("FACELENGTH", g.faceLength);
    io("HEADLENGTH", g.headLength);
    io("TAILLENGTH", g.tailLength);
    io("HEADGRABDIAMETER", g.headGrabDiameter);
    io("TAILGRABDIAMETER", g.tailGrabDiameter);
    io("HEADGRABDISTANCE", g.headGrabDistance);
    io("TAILGRABDISTANCE", g.tailGrabDistance);
    io("PIERGRABDISTANCE", g.pierGrabDistance);
    io("KEYWAY", g.keyway, keyways);
    io("KEYWAYLENGTH", g.keywayLength);
}

void ShaftlessFields(SDataIOFields& io, SCylGeomShaftless& g) {
    io("FACELENGTH", g.faceLength);
    io("MAJORCONEDIAMETER", g.majorConeDiameter);
    io("MINORCONEDIAMETER", g.minorConeDiameter);
    io("TAPERBORELENGTH", g.taperBoreLength);
}

void Fields(SDataIOFields& io, SCylGeom& cylinder) {
    io("NAME", cylinder.name);
    io.one<SCylGeomGS820>("GS820_CYLINDER", cylinder.geometry, ShaftFields);
    io.one<SCylGeomShaftless>("GS820_SHAFTLESSCYLINDER", cylinder.geometry, ShaftlessFields);
}

void NoteNames(SCylGeomList& list) {
    list.stored.clear();
    for (const SCylGeom& cylinder : list.cylinders) list.stored.push_back(cylinder.name.str());
}

// Nothing when the file is there but can't be read.
std::optional<SCylGeomList> Read(SCylGeomType type, std::string_view directory) {
    SCylGeomList list = SCylGeom_CreateCylinderList(type, directory);
    const std::string path = SCylGeom_GetFilename(type, directory);
    list.stamp = FileStamp::Of(path);
    if (!list.stamp.exists()) return list;
    const auto fields = [&](SDataIOFields& io) {
        SCylGeom cylinder = SCylGeom_Create(type);
        if (io.old("CYLINDER", cylinder, Fields) && SCylGeom_GetCylinderType(cylinder) == type)
            SCylGeom_InsertCylinder(list, cylinder);
    };
    if (std::string message; !SDataIO_LoadFields(path, fields, message)) return std::nullopt;
    NoteNames(list);
    return list;
}

template <class Geometry> bool GetGeometry(const SCylGeom& cylinder, Geometry& geometry) {
    const Geometry* held = std::get_if<Geometry>(&cylinder.geometry);
    geometry = held ? *held : Geometry{};
    return held;
}

} // namespace

SCylGeom SCylGeom_Create(SCylGeomType type) {
    SCylGeom cylinder;
    if (type == SCylGeomType::GS820) cylinder.geometry = SCylGeomGS820{};
    if (type == SCylGeomType::GS820Shaftless) cylinder.geometry = SCylGeomShaftless{};
    return cylinder;
}

SCylGeomType SCylGeom_GetCylinderType(const SCylGeom& cylinder) {
    return static_cast<SCylGeomType>(cylinder.geometry.index());
}

bool SCylGeom_GetFaceLength(const SCylGeom& cylinder, double& length) {
    length = 0;
    if (const auto* shaft = std::get_if<SCylGeomGS820>(&cylinder.geometry)) length = shaft->faceLength;
    if (const auto* cone = std::get_if<SCylGeomShaftless>(&cylinder.geometry)) length = cone->faceLength;
    return length != 0;
}

bool SCylGeom_GetGS820CylGeometry(const SCylGeom& cylinder, SCylGeomGS820& geometry) {
    return GetGeometry(cylinder, geometry);
}

bool SCylGeom_GetGS820ShaftlessGeometry(const SCylGeom& cylinder, SCylGeomShaftless& geometry) {
    return GetGeometry(cylinder, geometry);
}

void SCylGeom_SetName(SCylGeom& cylinder, std::string_view name) {
    cylinder.name.set(name);
    cylinder.modified = true;
}

void SCylGeom_SetGS820CylGeometry(SCylGeom& cylinder, const SCylGeomGS820& geometry) {
    cylinder.geometry = geometry;
    cylinder.modified = true;
}

void SCylGeom_SetGS820ShaftlessGeometry(SCylGeom& cylinder, const SCylGeomShaftless& geometry) {
    cylinder.geometry = geometry;
    cylinder.modified = true;
}

void SCylGeom_CopySettings(const SCylGeom& source, SCylGeom& target) {
    target = source;
    target.modified = true;
}

SCylGeomList SCylGeom_CreateCylinderList(SCylGeomType type, std::string_view directory) {
    SCylGeomList list;
    list.type = type;
    list.directory = directory;
    return list;
}

SCylGeom& SCylGeom_InsertCylinder(SCylGeomList& list, const SCylGeom& cylinder) {
    const auto later = [&](const SCylGeom& other) { return other.name.view() > cylinder.name.view(); };
    return *list.cylinders.insert(std::ranges::find_if(list.cylinders, later), cylinder);
}

void SCylGeom_DeleteCylinder(SCylGeomList& list, const SCylGeom* cylinder) {
    const auto place = std::ranges::find(list.cylinders, cylinder, [](const SCylGeom& c) { return &c; });
    if (place == list.cylinders.end()) return;
    if (static_cast<std::size_t>(std::distance(list.cylinders.begin(), place)) < list.cursor) --list.cursor;
    list.deleted.splice(list.deleted.end(), list.cylinders, place);
}

SCylGeom* SCylGeom_GetByName(SCylGeomList& list, std::string_view name) {
    for (SCylGeom& cylinder : list.cylinders)
        if (cylinder.name == name) return &cylinder;
    return nullptr;
}

bool SCylGeom_IterateCylinder(SCylGeomList& list, bool first, SCylGeom*& cylinder) {
    if (first) list.cursor = 0;
    cylinder = list.cursor < list.cylinders.size()
                   ? &*std::next(list.cylinders.begin(), static_cast<std::ptrdiff_t>(list.cursor++))
                   : nullptr;
    return cylinder;
}

bool SCylGeom_Modified(const SCylGeomList& list) {
    return !list.deleted.empty() || std::ranges::any_of(list.cylinders, &SCylGeom::modified);
}

void SCylGeom_MergeModifications(SCylGeomList& target, const SCylGeomList& changed) {
    // Deletions first: a new cylinder may have got a deleted one's name.
    for (const SCylGeom& cylinder : changed.deleted)
        SCylGeom_DeleteCylinder(target, SCylGeom_GetByName(target, cylinder.name));
    for (const std::string& name : changed.stored) { // the old names of renamed ones
        const auto hasIt = [&](const SCylGeom& cylinder) { return cylinder.name == name; };
        if (std::ranges::none_of(changed.cylinders, hasIt))
            SCylGeom_DeleteCylinder(target, SCylGeom_GetByName(target, name));
    }
    for (const SCylGeom& cylinder : changed.cylinders) {
        if (!cylinder.modified) continue;
        if (SCylGeom* known = SCylGeom_GetByName(target, cylinder.name)) {
            SCylGeom_CopySettings(cylinder, *known);
        } else {
            SCylGeom_InsertCylinder(target, cylinder);
        }
    }
}

std::string SCylGeom_GetFilename(SCylGeomType type, std::string_view directory) {
    const std::string_view name = fileNames[static_cast<std::size_t>(type)];
    return directory.empty() ? DirAcces_IncludeSpecialPath(SpecialPath::Customer, name)
                             : DirAcces_IncludePath(directory, name);
}

std::optional<SCylGeom> SCylGeom_Load(SCylGeomType type, std::string_view directory, std::string_view name) {
    if (name.empty()) return std::nullopt;
    SCylGeomList list = SCylGeom_LoadCylinderList(type, directory);
    if (const SCylGeom* cylinder = SCylGeom_GetByName(list, name)) return *cylinder;
    return std::nullopt;
}

SCylGeomList SCylGeom_LoadCylinderList(SCylGeomType type, std::string_view directory) {
    const SCylGeomList empty = SCylGeom_CreateCylinderList(type, directory);
    if (!directory.empty()) return Read(type, directory).value_or(empty);

    FollowedFile<SCylGeomList>& cached = (*customerLists)[static_cast<std::size_t>(type)];
    if (!SDataIO_IsParsing()) {
        cached.Follow(SCylGeom_GetFilename(type, ""), [&](SCylGeomList& fresh) {
            fresh = Read(type, "").value_or(empty);
            return true;
        });
    }
    return cached.wasRead() ? cached.content() : empty;
}

bool SCylGeom_SaveCylinderList(SCylGeomList& list) {
    if (list.type == SCylGeomType::Unknown) return false;
    std::optional<SCylGeomList> current = Read(list.type, list.directory);
    if (!current) return false;
    const bool changedMeanwhile = current->stamp != list.stamp;
    if (changedMeanwhile) SCylGeom_MergeModifications(*current, list);

    std::list<SCylGeom>& cylinders = changedMeanwhile ? current->cylinders : list.cylinders;
    const ErrorLevel level;
    if (!SDataIO_SaveFields(SCylGeom_GetFilename(list.type, list.directory), 4,
                            [&](SDataIOFields& io) { io.each("CYLINDER", cylinders, Fields); }))
        return false;
    for (SCylGeom& cylinder : list.cylinders) cylinder.modified = false;
    list.deleted.clear();
    NoteNames(list);
    return true;
}

std::string SCylGeom_GetCylinderTypeStr(SCylGeomType type) {
    std::string text;
    Messages_GetMsg("SCylGeom", 20 + static_cast<std::uint32_t>(type), text);
    return text;
}

void SCylGeom_ParseCylinderType(SCylGeomType& type) {
    SDataIO_ReadEnum(type, TypeNames());
}

void SCylGeom_GenerateCylinderType(SIdPoolId key, const SCylGeomType& type) {
    SDataIO_WriteEnum(key, type, TypeNames());
}
