// Attribute lists: named values that an object carries besides its fixed fields, the newest first.
//
// A value lies in the list itself, or in a field of a record that the list is laid over (SAttriPa_Construct).
// A copy of a list has values of its own, but shares the fields.
#pragma once

#include "base/files/BFileIO.h"
#include "base/files/FileIO.h"
#include "containers/tables/SIdPool.h"

#include <cstddef>
#include <cstdint>
#include <vector>

enum class SAttribsType : std::uint8_t { None = 0, Integer = 3, Cardinal = 4, Real = 5, String = 6 };

struct SAttribute {
    SIdPoolId name = SIdPool_NoName;
    SAttribsType type = SAttribsType::None;
    void* field = nullptr;        // in a record, which must outlive the list
    std::vector<std::byte> own{}; // else

    void* value() { return field ? field : own.data(); }
    const void* value() const { return field ? field : own.data(); }
};
using SAttribs = std::vector<SAttribute>;

SAttribute* SAttribs_Find(SAttribs& list, SIdPoolId name); // null when absent, as its value is
const SAttribute* SAttribs_Find(const SAttribs& list, SIdPoolId name);
void* SAttribs_GetAttribute(SAttribs& list, SIdPoolId name);
const void* SAttribs_GetAttribute(const SAttribs& list, SIdPoolId name);

void SAttribs_AddTypedAttribute(SAttribs& list, SAttribsType type, SIdPoolId name, void* field);
void SAttribs_AddAttribute(SAttribs& list, SIdPoolId name, void* field);
void* SAttribs_AddNewTypedAttribute(SAttribs& list, SAttribsType type, SIdPoolId name, std::size_t size);
void* SAttribs_AddNewAttribute(SAttribs& list, SIdPoolId name, std::size_t size); // all zeros

// Join replaces values that are there, Supplement only adds the missing ones.
void SAttribs_JoinAttrLists(SAttribs& destination, const SAttribs& source);
void SAttribs_SupplementAttrList(SAttribs& destination, const SAttribs& source);

// A form that only this kind of machine reads, and a portable one on buffered files. The values of fields
// are not in them. A file without attributes is only told by what was saved before: the raw form of an empty
// list has no bytes. FALSE for a list that isn't whole; it is then empty.
bool SAttribs_SaveAttrList(FileIO file, const SAttribs& list);
bool SAttribs_LoadAttrList(FileIO file, SAttribs& list);
bool SAttribs_SaveAttrListB(BFileIO file, const SAttribs& list);
bool SAttribs_LoadAttrListB(BFileIO file, SAttribs& list);
