#include "server/protocol/FVrecord.h"

#include "base/files/BOutIn.h"
#include "server/protocol/FVmessage.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

struct NamedField {
    std::string name;
    FVrecordField field;
};

} // namespace

struct FVrecordDef {
    std::vector<NamedField> fields;
};

namespace {

const void* At(const void* record, std::size_t offset) {
    return static_cast<const std::byte*>(record) + offset;
}
void* At(void* record, std::size_t offset) {
    return static_cast<std::byte*>(record) + offset;
}

const FVrecordField* Find(const FVrecordDef& definition, std::string_view name) {
    const auto found = std::ranges::find(definition.fields, name, &NamedField::name);
    return found == definition.fields.end() ? nullptr : &found->field;
}

template <class T> T Load(const void* address) {
    T value;
    std::memcpy(&value, address, sizeof value);
    return value;
}

template <class T, class Source>
bool Store(const FVparameter* parameter, bool (*get)(const FVparameter*, Source&), void* address) {
    Source value{};
    const bool done = get(parameter, value);
    const T stored = static_cast<T>(value);
    std::memcpy(address, &stored, sizeof stored);
    return done;
}

void Unsupported(std::string_view operation, FVparamType type) {
    std::string name;
    FVparameter_TypeToString(type, name);
    BOutIn_WriteStringLn(BFileIO_StdErr(),
                         "missing parameter type in FVrecord." + std::string(operation) + "(): " + name);
}

FVrecordField ElementOf(const FVrecordField& array) {
    FVrecordField element;
    element.type = array.elementType;
    element.size = array.size / std::max<std::size_t>(array.elementCount, 1);
    return element;
}

// What nobody asked for would be reported as unhandled.
void AskForAll(FVparamTable* table, std::string_view prefix, const FVrecordDef& definition) {
    for (const auto& [fieldName, field] : definition.fields) {
        const std::string name = std::string(prefix) + fieldName;
        if (field.record)
            AskForAll(table, name + ".", *field.record);
        else
            FVparamTable_GetParameter(table, name);
    }
}

} // namespace

void Free(FVrecordDef* definition) noexcept {
    FreeRecord(definition);
}

Owned<FVrecordDef> FVrecord_CreateDefinition() {
    return MakeOwned<FVrecordDef>();
}

std::size_t FVrecord_Size(const FVrecordDef* definition) {
    std::size_t size = 0;
    if (definition)
        for (const auto& [name, field] : definition->fields) size += field.size;
    return size;
}

void FVrecord_DefineField(FVrecordDef* definition, std::string_view name, const FVrecordField& field) {
    if (!definition) return;
    const auto found = std::ranges::find(definition->fields, name, &NamedField::name);
    if (found != definition->fields.end())
        found->field = field;
    else
        definition->fields.push_back({std::string(name), field});
}

void FVrecord_SetFieldIsOptional(FVrecordDef* definition, std::string_view name, bool optional) {
    if (!definition) return;
    const auto found = std::ranges::find(definition->fields, name, &NamedField::name);
    if (found != definition->fields.end()) found->field.optional = optional;
}

bool FVrecord_Fill(FVparamTable* table, std::string_view peerName, std::string_view requestName,
                   std::string_view prefix, void* record, const FVrecordDef* definition,
                   Owned<FVmessage>& message) {
    message = nullptr;
    if (!definition) return true;
    const auto fail = [&](std::uint32_t number, std::string_view text, const auto&... arguments) {
        message = FVmessage_With(
            FVmessage_CreateRequestError(peerName, requestName, "FVrecord", number, text), arguments...);
    };
    for (const auto& [fieldName, field] : definition->fields) {
        const std::string name = std::string(prefix) + fieldName;
        void* address = At(record, field.offset);
        if (field.record) {
            FVrecord_Fill(table, peerName, requestName, name + ".", address, field.record, message);
        } else if (const FVparameter* parameter = FVparamTable_GetParameter(table, name); !parameter) {
            if (!field.optional) fail(1, "missing parameter %s", name);
        } else if (!FVrecord_FillField(field, address, parameter)) {
            std::string expected, found;
            FVparameter_TypeToString(field.type, expected);
            FVparameter_TypeToString(FVparameter_Type(parameter), found);
            fail(2, "type mismatch for parameter %s: expected %s, found %s", name, expected, found);
        }
        if (message) {
            AskForAll(table, prefix, *definition);
            return false;
        }
    }
    return true;
}

void FVrecord_Update(FVparamTable* table, std::size_t levels, void* record, const FVrecordDef* definition) {
    if (!definition) return;
    const FVparameter* parameter = nullptr;
    std::string_view name;
    for (bool first = true; FVparamTable_IterateParameters(table, first, parameter, name); first = false) {
        for (std::size_t i = 0; i < levels; ++i) {
            const std::size_t dot = name.find('.');
            name = dot == npos ? std::string_view() : name.substr(dot + 1);
        }
        const FVrecordDef* level = definition;
        void* place = record;
        const FVrecordField* field = Find(*level, name);
        for (std::size_t dot = name.find('.'); !field && dot != npos; dot = name.find('.')) {
            const FVrecordField* nested = Find(*level, name.substr(0, dot));
            if (!nested || !nested->record) break;
            level = nested->record;
            place = At(place, nested->offset);
            name.remove_prefix(dot + 1);
            field = Find(*level, name);
        }
        if (field && !field->record) FVrecord_FillField(*field, At(place, field->offset), parameter);
    }
}

void FVrecord_Add(FVparamTable* table, std::string_view prefix, const void* record,
                  const FVrecordDef* definition) {
    if (!definition) return;
    for (const auto& [fieldName, field] : definition->fields) {
        const std::string name = std::string(prefix) + fieldName;
        const void* address = At(record, field.offset);
        if (field.record)
            FVrecord_Add(table, name + ".", address, field.record);
        else
            FVparamTable_AddParameter(table, name, FVrecord_CreateParameter(field, address));
    }
}

void FVrecord_AddChangedFields(FVparamTable* table, std::string_view prefix, const void* newRecord,
                               const void* oldRecord, const FVrecordDef* definition) {
    if (!definition) return;
    for (const auto& [fieldName, field] : definition->fields) {
        const void* newAddress = At(newRecord, field.offset);
        const void* oldAddress = At(oldRecord, field.offset);
        // Most fields haven't changed; the status is compared in every pass.
        if (std::memcmp(newAddress, oldAddress, field.size) == 0) continue;
        const std::string name = std::string(prefix) + fieldName;
        if (field.record) {
            FVrecord_AddChangedFields(table, name + ".", newAddress, oldAddress, field.record);
            continue;
        }
        Owned<FVparameter> parameter = FVrecord_CreateParameter(field, newAddress);
        const double tolerance = field.type == FVparamType::Real ? field.threshold : 0.0;
        if (!FVparameter_AreEqual(parameter, FVrecord_CreateParameter(field, oldAddress), tolerance))
            FVparamTable_AddParameter(table, name, std::move(parameter));
    }
}

Owned<FVparameter> FVrecord_CreateParameter(const FVrecordField& field, const void* address) {
    if (field.record) return nullptr;
    switch (field.type) {
    case FVparamType::Bool:
        return FVparameter_CreateBool(Load<std::uint8_t>(address) != 0);
    case FVparamType::Card:
        return FVparameter_CreateCard(Load<std::uint32_t>(address));
    case FVparamType::Card8:
        return FVparameter_CreateCard8(Load<std::uint8_t>(address));
    case FVparamType::Card16:
        return FVparameter_CreateCard16(Load<std::uint16_t>(address));
    case FVparamType::Card64:
        return FVparameter_CreateCard64(Load<std::uint64_t>(address));
    case FVparamType::Int:
        return FVparameter_CreateInt(Load<std::int32_t>(address));
    case FVparamType::Int16:
        return FVparameter_CreateInt16(Load<std::int16_t>(address));
    case FVparamType::Int64:
        return FVparameter_CreateInt64(Load<std::int64_t>(address));
    case FVparamType::Real:
        return FVparameter_CreateReal(field.size == sizeof(float) ? Load<float>(address)
                                                                  : Load<double>(address));
    case FVparamType::String:
        return FVparameter_CreateStringPtr({static_cast<const char*>(address), field.size});
    case FVparamType::Array: {
        Owned<FVparameter> array = FVparameter_CreateArray(field.elementCount);
        const FVrecordField element = ElementOf(field);
        for (std::size_t i = 0; i < field.elementCount; ++i)
            FVparameter_SetElement(array, i,
                                   FVrecord_CreateParameter(element, At(address, i * element.size)));
        return array;
    }
    case FVparamType::ByteArray:
        break;
    }
    Unsupported("CreateParameter", field.type);
    return nullptr;
}

bool FVrecord_FillField(const FVrecordField& field, void* address, const FVparameter* parameter) {
    switch (field.type) {
    case FVparamType::Bool:
        return Store<std::uint8_t>(parameter, FVparameter_GetBool, address);
    case FVparamType::Card:
        return Store<std::uint32_t>(parameter, FVparameter_GetCard, address);
    case FVparamType::Card8:
        return Store<std::uint8_t>(parameter, FVparameter_GetCard8, address);
    case FVparamType::Card16:
        return Store<std::uint16_t>(parameter, FVparameter_GetCard16, address);
    case FVparamType::Card64:
        return Store<std::uint64_t>(parameter, FVparameter_GetCard64, address);
    case FVparamType::Int:
        return Store<std::int32_t>(parameter, FVparameter_GetInt, address);
    case FVparamType::Int16:
        return Store<std::int16_t>(parameter, FVparameter_GetInt16, address);
    case FVparamType::Int64:
        return Store<std::int64_t>(parameter, FVparameter_GetInt64, address);
    case FVparamType::Real:
        return field.size == sizeof(float) ? Store<float>(parameter, FVparameter_GetReal, address)
                                           : Store<double>(parameter, FVparameter_GetReal, address);
    case FVparamType::String:
        return FVparameter_GetStringPtr(parameter, {static_cast<char*>(address), field.size});
    case FVparamType::Array: {
        const FVrecordField element = ElementOf(field);
        for (std::size_t i = 0; i < field.elementCount; ++i) {
            const FVparameter* value = nullptr;
            if (!FVparameter_GetElement(parameter, i, value) ||
                !FVrecord_FillField(element, At(address, i * element.size), value))
                return false;
        }
        return true;
    }
    case FVparamType::ByteArray:
        break;
    }
    Unsupported("FillField", field.type);
    return false;
}
