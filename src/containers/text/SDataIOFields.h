// One list of fields that both writes and reads a record of SDataIO:
//
//     constexpr std::string_view kinds[] = {"flexo", "gravure"};
//
//     void Fields(SDataIOFields& io, Plate& plate) { // in the file's order
//         io("WIDTH", plate.width);
//         io("KIND", plate.kind, kinds);
//         io("MARGINS", plate.margins, MarginFields);                  // a sub-record
//         io("SCREEN", plate.screen, SScreen_Parse, SScreen_Generate); // another module's record
//         io.each("MARK", plate.marks, MarkFields);                    // once for each
//         if (io.when(plate.sleeve)) io("SLEEVE", plate.sleeve);       // always read
//         if (double mm = 0; io.old("WIDTH_MM", mm)) plate.width = mm / 10;
//     }
//     void Plate_Generate(SIdPoolId key, const Plate& plate) { SDataIO_Generate(key, plate, Fields); }
//     void Plate_Parse(Plate& plate) { SDataIO_Parse(plate = {}, Fields); }
//
// For writing the list runs once. For reading it runs once for every field of the file, and the call with
// that key takes the value and answers TRUE: a list changes its record only then.
#pragma once

#include "containers/text/SDataIO.h"

#include <concepts>
#include <optional>
#include <ranges>
#include <variant>

class SDataIOFields;
using SDataIOFieldList = FunctionRef<void(SDataIOFields& io)>;
using SDataIOKeywords = std::span<const std::string_view>; // by an enumeration's values; "" marks a hole

// The fields themselves, without braces around them.
void SDataIO_WriteFields(SDataIOFieldList list);
bool SDataIO_TryField(SIdPoolId field, SDataIOFieldList list);  // FALSE: not in the list, and nothing read
void SDataIO_ReadField(SIdPoolId field, SDataIOFieldList list); // what isn't in the list is unknown

// A record in braces, as the value of a field.
void SDataIO_Generate(SIdPoolId key, SDataIOFieldList list);
void SDataIO_Parse(SDataIOFieldList list);
template <class Record, class Fields>
void SDataIO_Generate(SIdPoolId key, const Record& record, Fields fields) {
    SDataIO_Generate(key, [&](SDataIOFields& io) { fields(io, const_cast<Record&>(record)); });
}
template <class Record, class Fields> void SDataIO_Parse(Record& record, Fields fields) {
    SDataIO_Parse([&](SDataIOFields& io) { fields(io, record); });
}

// Whole files, like SDataIO_Load and SDataIO_Save. Inside another parse the load answers FALSE and disturbs
// nothing. A saved file has the mode 0666.
bool SDataIO_LoadFields(std::string_view path, SDataIOFieldList list, std::string& message);
bool SDataIO_SaveFields(std::string_view path, std::size_t indentStep, SDataIOFieldList list);

class SDataIOFields {
public:
    // A value alone: a truth value, number or text, a set, an array of numbers of a fixed size, or a list of
    // fields for a sub-record. Behind a value: its keywords, its Fields, or its Parse and Generate.
    template <class Value, class... How> bool operator()(std::string_view key, Value&& value, How&&... how) {
        if (writing()) Write(SIdPool_EnterId(key), value, how...);
        return old(key, value, how...);
    }

    // Read, but never written.
    template <class Value, class... How> bool old(std::string_view key, Value&& value, How&&... how) {
        if (!reads(key)) return false;
        Read(value, how...);
        return SDataIO_error == SDataIOError::None;
    }

    // A field for each element of a vector or list; reading appends one.
    template <std::ranges::range Values, class... How>
    bool each(std::string_view key, Values& values, How&&... how) {
        if (writing())
            for (auto& value : values) (*this)(key, value, how...);
        return isNext(key) && old(key, values.emplace_back(), how...);
    }
    template <class Value, class... How>
    bool each(std::string_view key, std::optional<Value>& value, How&&... how) {
        if (writing() && value) (*this)(key, *value, how...);
        return isNext(key) && old(key, value.emplace(), how...);
    }

    // Written when the variant holds this kind; reading makes it so.
    template <class Kind, class... Kinds, class... How>
    bool one(std::string_view key, std::variant<Kinds...>& value, How&&... how) {
        if (Kind* held = std::get_if<Kind>(&value); writing() && held) (*this)(key, *held, how...);
        return isNext(key) && old(key, value.template emplace<Kind>(), how...);
    }

    bool when(bool written) const { return written || !writing(); }
    void comment(std::string_view text) const;

    // For the irregular rest, which calls SDataIO's own readers and writers.
    bool writing() const { return state_ == State::Writing; }
    bool reads(std::string_view key); // TRUE: the caller must read the value now

private:
    friend void SDataIO_WriteFields(SDataIOFieldList list);
    friend bool SDataIO_TryField(SIdPoolId field, SDataIOFieldList list);
    SDataIOFields() = default;

    bool isNext(std::string_view key) const;

    template <class Value> static void Write(SIdPoolId key, const Value& value) {
        if constexpr (std::same_as<Value, bool>) {
            SDataIO_WriteBool(key, value);
        } else if constexpr (std::is_enum_v<Value>) {
            Write(key, static_cast<std::underlying_type_t<Value>>(value));
        } else if constexpr (std::same_as<Value, std::uint32_t>) {
            SDataIO_WriteCard(key, value);
        } else if constexpr (std::integral<Value>) {
            SDataIO_WriteInt64(key, static_cast<std::int64_t>(value));
        } else if constexpr (std::floating_point<Value>) {
            SDataIO_WriteReal(key, value);
        } else if constexpr (std::convertible_to<Value, std::string_view>) {
            SDataIO_WriteStr(key, value);
        } else if constexpr (std::same_as<Value, ChannelSet>) {
            SDataIO_WriteChannelSet(key, value);
        } else if constexpr (std::ranges::range<Value>) {
            WriteArray(key, value);
        } else {
            SDataIO_Generate(key, value);
        }
    }
    template <class Value> static void Read(Value& value) {
        if constexpr (std::same_as<Value, bool>) {
            SDataIO_ReadBool(value);
        } else if constexpr (std::same_as<Value, std::int64_t> || std::same_as<Value, std::uint64_t>) {
            ReadAs<std::int64_t>(value, SDataIO_ReadInt64);
        } else if constexpr (std::integral<Value> || std::is_enum_v<Value>) {
            ReadAs<std::int32_t>(value, SDataIO_ReadInt); // smaller ones keep the low bits
        } else if constexpr (std::floating_point<Value>) {
            ReadAs<double>(value, SDataIO_ReadReal);
        } else if constexpr (std::convertible_to<Value&, TextOut>) {
            SDataIO_ReadStr(value);
        } else if constexpr (std::same_as<Value, ChannelSet>) {
            SDataIO_ReadChannelSet(value);
        } else if constexpr (std::ranges::range<Value>) {
            ReadArray(value);
        } else {
            SDataIO_Parse(value);
        }
    }
    template <class Stored, class Value> static void ReadAs(Value& value, void (*read)(Stored&)) {
        auto stored = static_cast<Stored>(value);
        read(stored);
        value = static_cast<Value>(stored);
    }

    template <class Value, class How> static void Write(SIdPoolId key, const Value& value, How& how) {
        if constexpr (std::convertible_to<How&, SDataIOKeywords>) {
            WriteKeyword(key, static_cast<std::size_t>(value), how);
        } else {
            SDataIO_Generate(key, value, how);
        }
    }
    template <class Value, class How> static void Read(Value& value, How& how) {
        if constexpr (std::convertible_to<How&, SDataIOKeywords>) {
            value = static_cast<Value>(ReadKeyword(static_cast<std::size_t>(value), how));
        } else {
            SDataIO_Parse(value, how);
        }
    }

    static void Write(SIdPoolId key, auto& value, auto&, auto& generate) { generate(key, value); }
    static void Read(auto& value, auto& parse, auto&) { parse(value); }

    static void WriteKeyword(SIdPoolId key, std::size_t value, SDataIOKeywords keywords);
    static std::size_t ReadKeyword(std::size_t otherwise, SDataIOKeywords keywords);

    static void WriteArray(SIdPoolId key, std::span<const std::uint32_t> v) {
        SDataIO_WriteCardArray(key, v);
    }
    static void WriteArray(SIdPoolId key, std::span<const std::int32_t> v) { SDataIO_WriteIntArray(key, v); }
    static void WriteArray(SIdPoolId key, std::span<const std::int64_t> v) {
        SDataIO_WriteInt64Array(key, v);
    }
    static void WriteArray(SIdPoolId key, std::span<const double> v) { SDataIO_WriteRealArray(key, v); }
    static void ReadArray(std::span<std::uint32_t> values) { SDataIO_ReadCardArray(values); }
    static void ReadArray(std::span<std::int32_t> values) { SDataIO_ReadIntArray(values); }
    static void ReadArray(std::span<std::int64_t> values) { SDataIO_ReadInt64Array(values); }
    static void ReadArray(std::span<double> values) { SDataIO_ReadRealArray(values); }

    enum class State : std::uint8_t { Writing, Looking, Found };
    State state_ = State::Writing;
    std::string key_; // of the field whose value comes next in the file
};
