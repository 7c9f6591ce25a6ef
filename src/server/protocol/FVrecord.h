// Records that travel field by field: which fields, under which names, and where they lie.
//
// A definition is made once, at start-up, from a sample record, and is never freed:
//
//     AxialStatus sample{};
//     FVrecord_AddField(def, "currentPos", sample, sample.currentPos);
//
// The records are plain structs of bool, numbers, Text<N>, arrays of these, and other records: no
// std::string, no enumerations.
#pragma once

#include "base/Text.h"
#include "server/protocol/FVparamTable.h"

#include <array>
#include <type_traits>

struct FVrecordDef;
void Free(FVrecordDef* definition) noexcept;

struct FVrecordField {
    FVparamType type = FVparamType::Bool;
    std::size_t offset = 0;
    std::size_t size = 0; // a real of 4 bytes is a float
    bool optional = false;
    double threshold = 1e-8;             // a real has changed when it differs by more
    const FVrecordDef* record = nullptr; // set for a field that is a record itself
    FVparamType elementType = FVparamType::Bool;
    std::size_t elementCount = 0; // of an array
};

// The wire type that a field's C++ type has; a field of any other type does not compile.
template <class Field> struct FVrecordFieldType;
template <FVparamType type> using FVrecordFieldTypeIs = std::integral_constant<FVparamType, type>;
template <> struct FVrecordFieldType<bool> : FVrecordFieldTypeIs<FVparamType::Bool> {};
template <> struct FVrecordFieldType<std::uint32_t> : FVrecordFieldTypeIs<FVparamType::Card> {};
template <> struct FVrecordFieldType<std::uint8_t> : FVrecordFieldTypeIs<FVparamType::Card8> {};
template <> struct FVrecordFieldType<std::uint16_t> : FVrecordFieldTypeIs<FVparamType::Card16> {};
template <> struct FVrecordFieldType<std::uint64_t> : FVrecordFieldTypeIs<FVparamType::Card64> {};
template <> struct FVrecordFieldType<std::int32_t> : FVrecordFieldTypeIs<FVparamType::Int> {};
template <> struct FVrecordFieldType<std::int16_t> : FVrecordFieldTypeIs<FVparamType::Int16> {};
template <> struct FVrecordFieldType<std::int64_t> : FVrecordFieldTypeIs<FVparamType::Int64> {};
template <> struct FVrecordFieldType<double> : FVrecordFieldTypeIs<FVparamType::Real> {};
template <> struct FVrecordFieldType<float> : FVrecordFieldTypeIs<FVparamType::Real> {};
template <std::size_t N> struct FVrecordFieldType<Text<N>> : FVrecordFieldTypeIs<FVparamType::String> {};

Owned<FVrecordDef> FVrecord_CreateDefinition();
std::size_t FVrecord_Size(const FVrecordDef* definition); // of all fields together

// Under these four stands one operation; a name that is already defined gets the new description.
void FVrecord_DefineField(FVrecordDef* definition, std::string_view name, const FVrecordField& field);

template <class Record, class Field> FVrecordField FVrecord_Place(const Record& record, const Field& field) {
    static_assert(std::is_trivially_copyable_v<Record>);
    FVrecordField place;
    place.offset = static_cast<std::size_t>(reinterpret_cast<const std::byte*>(&field) -
                                            reinterpret_cast<const std::byte*>(&record));
    place.size = sizeof(Field);
    return place;
}

template <class Record, class Field> void FVrecord_AddField(FVrecordDef* definition, std::string_view name,
                                                            const Record& record, const Field& field) {
    FVrecordField place = FVrecord_Place(record, field);
    place.type = FVrecordFieldType<Field>::value;
    FVrecord_DefineField(definition, name, place);
}

template <class Record> void FVrecord_AddRealField(FVrecordDef* definition, std::string_view name,
                                                   const Record& record, const double& field,
                                                   double threshold) {
    FVrecordField place = FVrecord_Place(record, field);
    place.type = FVparamType::Real;
    place.threshold = threshold;
    FVrecord_DefineField(definition, name, place);
}

template <class Record, class Element, std::size_t count>
void FVrecord_AddArrayField(FVrecordDef* definition, std::string_view name, const Record& record,
                            const Element (&field)[count]) {
    FVrecordField place = FVrecord_Place(record, field);
    place.type = FVparamType::Array;
    place.elementType = FVrecordFieldType<Element>::value;
    place.elementCount = count;
    FVrecord_DefineField(definition, name, place);
}

// The nested fields travel as "name.field".
template <class Record, class Field>
void FVrecord_AddRecordField(FVrecordDef* definition, std::string_view name, const FVrecordDef* nested,
                             const Record& record, const Field& field) {
    FVrecordField place = FVrecord_Place(record, field);
    place.record = nested;
    if (nested) FVrecord_DefineField(definition, name, place);
}

// An absent optional field keeps what the record holds.
void FVrecord_SetFieldIsOptional(FVrecordDef* definition, std::string_view name, bool optional);

// From parameters to a record. Fill reports its first failure and leaves what it filled before; it still asks
// for the names behind, so that one cause gives one message. Update takes what is there, without a word, from
// names that have lost their first levels.
bool FVrecord_Fill(FVparamTable* table, std::string_view peerName, std::string_view requestName,
                   std::string_view prefix, void* record, const FVrecordDef* definition,
                   Owned<FVmessage>& message);
void FVrecord_Update(FVparamTable* table, std::size_t levels, void* record, const FVrecordDef* definition);

// From a record to parameters.
void FVrecord_Add(FVparamTable* table, std::string_view prefix, const void* record,
                  const FVrecordDef* definition);
void FVrecord_AddChangedFields(FVparamTable* table, std::string_view prefix, const void* newRecord,
                               const void* oldRecord, const FVrecordDef* definition);

// One value at its address.
Owned<FVparameter> FVrecord_CreateParameter(const FVrecordField& field, const void* address);
bool FVrecord_FillField(const FVrecordField& field, void* address, const FVparameter* parameter);
