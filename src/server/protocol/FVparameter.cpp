#include "server/protocol/FVparameter.h"

#include "base/numbers/BConvert.h"
#include "server/protocol/FVmessage.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <variant>
#include <vector>

namespace {

struct Array {
    std::vector<Owned<FVparameter>> elements;
    bool dynamic = false;
};

struct ByteArray {
    std::string bytes;
};

// In the order of FVparamType.
using Value = std::variant<bool, std::uint32_t, std::uint8_t, std::uint16_t, std::uint64_t, std::int32_t,
                           std::int16_t, std::int64_t, double, std::string, Array, ByteArray>;

struct Type {
    char letter = '\0'; // none: never on a connection
    Text<128> name;
};
constinit Type types[std::variant_size_v<Value>];

std::string_view NameOf(FVparamType type) {
    return types[static_cast<std::size_t>(type)].name;
}

} // namespace

struct FVparameter {
    Value value;
};

namespace {

template <class T, class Source> Owned<FVparameter> Make(Source&& source) {
    return MakeOwned<FVparameter>(Value(std::in_place_type<T>, std::forward<Source>(source)));
}

template <class T> const T* As(const FVparameter* parameter) {
    return parameter ? std::get_if<T>(&parameter->value) : nullptr;
}

template <class T> bool Get(const FVparameter* parameter, T& value) {
    const T* held = As<T>(parameter);
    value = held ? *held : T{};
    return held != nullptr;
}

// ---- Reading ----------------------------------------------------------------------------------

class Reader {
public:
    Reader(std::string_view bytes, std::size_t& position, Owned<FVmessage>& message)
        : bytes_(bytes), position_(position), message_(message) {}

    Owned<FVparameter> Read(std::size_t depth) {
        if (position_ >= bytes_.size()) return Fail(8, "value expected at the end of the text");
        const char letter = bytes_[position_++];
        FVparamType type;
        if (!FVparameter_CharToType(letter, type)) return Fail(1, "unknown type char %s", letter);

        switch (type) {
        case FVparamType::Bool:
            return FVparameter_CreateBool(Token(' ') == "true");
        case FVparamType::Card:
            return Number<std::uint32_t>(type, BConvert_StrToCard);
        case FVparamType::Card8:
            return Number<std::uint8_t>(type, BConvert_StrToCard);
        case FVparamType::Card16:
            return Number<std::uint16_t>(type, BConvert_StrToCard);
        case FVparamType::Card64:
            return Number<std::uint64_t>(type, BConvert_StrToCard64);
        case FVparamType::Int:
            return Number<std::int32_t>(type, BConvert_StrToInt);
        case FVparamType::Int64:
            return Number<std::int64_t>(type, BConvert_StrToInt64);
        case FVparamType::Real:
            return Number<double>(type, BConvert_StrToReal);
        case FVparamType::String:
            return Counted<std::string>(2, "string length expected: %s", 7,
                                        "string of length %s bytes announced but only %s bytes available");
        case FVparamType::ByteArray:
            return Counted<ByteArray>(4, "byte array length expected: %s", 5,
                                      "byte array of length %s bytes announced but only %s bytes available");
        case FVparamType::Array:
            return Elements(depth);
        case FVparamType::Int16:
            break; // has no letter
        }
        return Fail(1, "unknown type char %s", letter);
    }

private:
    template <class... Arguments>
    Owned<FVparameter> Fail(std::uint32_t number, std::string_view text, const Arguments&... arguments) {
        message_ = FVmessage_With(FVmessage_Create(FVmessageCategory::Error, "FVparameter", number, text),
                                  arguments...);
        return nullptr;
    }

    // Up to the separator, which is passed. At the end of the text a line feed may stand in its place.
    std::string_view Token(char separator) {
        const std::size_t end = bytes_.find(separator, position_);
        std::string_view token = bytes_.substr(position_, end == npos ? npos : end - position_);
        position_ = end == npos ? bytes_.size() : end + 1;
        if (end == npos && token.ends_with('\n')) token.remove_suffix(1);
        return token.substr(0, 128);
    }

    template <class T, class Wide>
    Owned<FVparameter> Number(FVparamType type, bool (*convert)(std::string_view&, Wide&)) {
        const std::string_view token = Token(' ');
        std::string_view rest = token;
        Wide value{};
        if (!convert(rest, value) || !rest.empty() || value > std::numeric_limits<T>::max())
            return Fail(6, "%s value expected: %s", NameOf(type), token);
        return Make<T>(static_cast<T>(value));
    }

    bool Count(char separator, std::uint32_t& count, std::string_view& token) {
        token = Token(separator);
        std::string_view rest = token;
        return BConvert_StrToCard(rest, count) && rest.empty();
    }

    template <class T> Owned<FVparameter> Counted(std::uint32_t countNumber, std::string_view countText,
                                                  std::uint32_t endNumber, std::string_view endText) {
        std::uint32_t count = 0;
        std::string_view token;
        if (!Count(':', count, token)) return Fail(countNumber, countText, token);
        const std::size_t left = bytes_.size() - position_;
        if (count > left) {
            position_ = bytes_.size();
            return Fail(endNumber, endText, count, static_cast<std::uint32_t>(left));
        }
        std::string value(bytes_.substr(position_, count));
        position_ += count;
        return Make<T>(T{std::move(value)});
    }

    Owned<FVparameter> Elements(std::size_t depth) {
        std::uint32_t count = 0;
        std::string_view token;
        if (!Count(' ', count, token)) return Fail(3, "array length expected: %s", token);
        if (depth >= FVparameter_maxDepth)
            return Fail(9, "arrays are nested more than %s deep",
                        static_cast<std::uint32_t>(FVparameter_maxDepth));
        Array array;
        for (std::uint32_t i = 0; i < count; ++i) {
            // A number has taken the blank behind it, a text has not.
            if (i > 0 && position_ < bytes_.size() && bytes_[position_] == ' ') ++position_;
            Owned<FVparameter> element = Read(depth + 1);
            if (!element) return nullptr;
            array.elements.push_back(std::move(element));
        }
        return Make<Array>(std::move(array));
    }

    const std::string_view bytes_;
    std::size_t& position_;
    Owned<FVmessage>& message_;
};

// ---- Writing and comparing ----------------------------------------------------------------------

struct Writer {
    std::string& bytes;

    void operator()(bool value) const { bytes += value ? "true" : "false"; }
    void operator()(std::integral auto value) const { bytes += std::to_string(value); }
    void operator()(double value) const {
        std::string text; // the bytes before it may hold a NUL
        BConvert_RealToStr(text, 0, 12, value);
        bytes += text;
    }
    void operator()(const std::string& value) const { Counted(value); }
    void operator()(const ByteArray& value) const { Counted(value.bytes); }
    void operator()(const Array& value) const {
        bytes += std::to_string(value.elements.size()) + ' ';
        for (std::size_t i = 0; i < value.elements.size(); ++i) {
            if (i > 0) bytes += ' ';
            FVparameter_Append(value.elements[i], bytes);
        }
    }
    void Counted(const std::string& value) const {
        bytes += std::to_string(value.size()) + ':';
        bytes += value;
    }
};

struct Comparer {
    const Value& other;
    double tolerance;

    template <class T> bool operator()(const T& value) const { return value == std::get<T>(other); }
    bool operator()(double value) const { return std::fabs(value - std::get<double>(other)) <= tolerance; }
    bool operator()(const ByteArray& value) const { return value.bytes == std::get<ByteArray>(other).bytes; }
    bool operator()(const Array& value) const {
        const Array& second = std::get<Array>(other);
        return std::ranges::equal(value.elements, second.elements, [this](const auto& a, const auto& b) {
            return FVparameter_AreEqual(a, b, tolerance);
        });
    }
};

} // namespace

void FVparameter_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    FVmessage_Body();
    FVparameter_AddType(FVparamType::Bool, 'B', "bool");
    FVparameter_AddType(FVparamType::Card, 'c', "card");
    FVparameter_AddType(FVparamType::Card8, 'e', "card8");
    FVparameter_AddType(FVparamType::Card16, 'W', "card16");
    FVparameter_AddType(FVparamType::Card64, 'C', "card64");
    FVparameter_AddType(FVparamType::Int, 'i', "int");
    FVparameter_AddType(FVparamType::Int64, 'I', "int64");
    FVparameter_AddType(FVparamType::Real, 'R', "real");
    FVparameter_AddType(FVparamType::String, 'S', "string");
    FVparameter_AddType(FVparamType::Array, 'A', "array");
    FVparameter_AddType(FVparamType::ByteArray, 'b', "byte array");
}

void Free(FVparameter* parameter) noexcept {
    FreeRecord(parameter);
}

FVparamType FVparameter_Type(const FVparameter* parameter) {
    return parameter ? static_cast<FVparamType>(parameter->value.index()) : FVparamType::Bool;
}

Owned<FVparameter> FVparameter_CreateBool(bool value) {
    return Make<bool>(value);
}
Owned<FVparameter> FVparameter_CreateCard(std::uint32_t value) {
    return Make<std::uint32_t>(value);
}
Owned<FVparameter> FVparameter_CreateCard8(std::uint8_t value) {
    return Make<std::uint8_t>(value);
}
Owned<FVparameter> FVparameter_CreateCard16(std::uint16_t value) {
    return Make<std::uint16_t>(value);
}
Owned<FVparameter> FVparameter_CreateCard64(std::uint64_t value) {
    return Make<std::uint64_t>(value);
}
Owned<FVparameter> FVparameter_CreateInt(std::int32_t value) {
    return Make<std::int32_t>(value);
}
Owned<FVparameter> FVparameter_CreateInt16(std::int16_t value) {
    return Make<std::int16_t>(value);
}
Owned<FVparameter> FVparameter_CreateInt64(std::int64_t value) {
    return Make<std::int64_t>(value);
}
Owned<FVparameter> FVparameter_CreateReal(double value) {
    return Make<double>(value);
}
Owned<FVparameter> FVparameter_CreateString(std::string_view text) {
    return Make<std::string>(UpToNul(text));
}

Owned<FVparameter> FVparameter_CreateStringPtr(std::span<const char> field) {
    if (field.empty()) return nullptr;
    return FVparameter_CreateString({field.data(), field.size()});
}

Owned<FVparameter> FVparameter_CreateArray(std::size_t length) {
    Array array;
    array.elements.resize(length);
    return Make<Array>(std::move(array));
}

Owned<FVparameter> FVparameter_CreateDynamicArray(std::size_t capacity) {
    Array array;
    array.elements.reserve(std::max<std::size_t>(capacity, 1));
    array.dynamic = true;
    return Make<Array>(std::move(array));
}

Owned<FVparameter> FVparameter_CreateByteArray(BytesIn bytes) {
    return Make<ByteArray>(ByteArray{{reinterpret_cast<const char*>(bytes.data()), bytes.size()}});
}

Owned<FVparameter> FVparameter_CreateByteArray(std::size_t zeros) {
    return Make<ByteArray>(ByteArray{std::string(zeros, '\0')});
}

Owned<FVparameter> FVparameter_Copy(const FVparameter* parameter) {
    if (!parameter) return nullptr;
    return std::visit(
        []<class T>(const T& value) {
            if constexpr (std::same_as<T, Array>) {
                Array copy;
                copy.dynamic = value.dynamic;
                for (const auto& element : value.elements) copy.elements.push_back(FVparameter_Copy(element));
                return Make<Array>(std::move(copy));
            } else {
                return Make<T>(value);
            }
        },
        parameter->value);
}

void FVparameter_Destroy(Owned<FVparameter>& parameter) {
    parameter = nullptr;
}

bool FVparameter_GetBool(const FVparameter* parameter, bool& value) {
    return Get(parameter, value);
}
bool FVparameter_GetCard(const FVparameter* parameter, std::uint32_t& value) {
    return Get(parameter, value);
}
bool FVparameter_GetCard8(const FVparameter* parameter, std::uint8_t& value) {
    return Get(parameter, value);
}
bool FVparameter_GetCard16(const FVparameter* parameter, std::uint16_t& value) {
    return Get(parameter, value);
}
bool FVparameter_GetCard64(const FVparameter* parameter, std::uint64_t& value) {
    return Get(parameter, value);
}
bool FVparameter_GetInt(const FVparameter* parameter, std::int32_t& value) {
    return Get(parameter, value);
}
bool FVparameter_GetInt16(const FVparameter* parameter, std::int16_t& value) {
    return Get(parameter, value);
}
bool FVparameter_GetInt64(const FVparameter* parameter, std::int64_t& value) {
    return Get(parameter, value);
}
bool FVparameter_GetReal(const FVparameter* parameter, double& value) {
    return Get(parameter, value);
}

bool FVparameter_GetString(const FVparameter* parameter, TextOut text) {
    const auto* value = As<std::string>(parameter);
    text.set(value ? *value : std::string());
    return value != nullptr;
}

bool FVparameter_GetStringPtr(const FVparameter* parameter, std::span<char> field) {
    if (field.empty()) return false;
    std::ranges::fill(field, '\0');
    return FVparameter_GetString(parameter, {field.data(), field.size() - 1});
}

bool FVparameter_GetByteArray(const FVparameter* parameter, BytesOut bytes) {
    const auto* value = As<ByteArray>(parameter);
    if (!value || value->bytes.size() > bytes.size()) return false;
    std::memcpy(bytes.data(), value->bytes.data(), value->bytes.size());
    return true;
}

std::size_t FVparameter_ArrayLength(const FVparameter* parameter) {
    const auto* array = As<Array>(parameter);
    return array ? array->elements.size() : 0;
}

bool FVparameter_GetElement(const FVparameter* parameter, std::size_t index, const FVparameter*& element) {
    const auto* array = As<Array>(parameter);
    element = array && index < array->elements.size() ? array->elements[index].get() : nullptr;
    return element != nullptr;
}

bool FVparameter_GetRealElement(const FVparameter* parameter, std::size_t index, double& value) {
    const FVparameter* element = nullptr;
    FVparameter_GetElement(parameter, index, element);
    return FVparameter_GetReal(element, value);
}

void FVparameter_SetElement(FVparameter* parameter, std::size_t index, Owned<FVparameter> element) {
    auto* array = parameter ? std::get_if<Array>(&parameter->value) : nullptr;
    if (array && index < array->elements.size()) array->elements[index] = std::move(element);
}

void FVparameter_AddElement(FVparameter* parameter, Owned<FVparameter> element) {
    auto* array = parameter ? std::get_if<Array>(&parameter->value) : nullptr;
    if (array && array->dynamic) array->elements.push_back(std::move(element));
}

bool FVparameter_AreEqual(const FVparameter* a, const FVparameter* b, double tolerance) {
    if (a == b) return true;
    if (!a || !b || a->value.index() != b->value.index()) return false;
    return std::visit(Comparer{b->value, tolerance}, a->value);
}

bool FVparameter_Parse(std::string_view bytes, std::size_t& position, Owned<FVparameter>& parameter,
                       Owned<FVmessage>& message) {
    message = nullptr;
    parameter = Reader(bytes, position, message).Read(0);
    return bool(parameter);
}

void FVparameter_Append(const FVparameter* parameter, std::string& bytes) {
    if (!parameter) return;
    const char letter = types[parameter->value.index()].letter;
    if (letter == '\0') return;
    bytes += letter;
    std::visit(Writer{bytes}, parameter->value);
}

void FVparameter_TypeToString(FVparamType type, TextOut name) {
    name.set(NameOf(type));
}

bool FVparameter_CharToType(char letter, FVparamType& type) {
    const auto* found = std::ranges::find(types, letter, &Type::letter);
    if (letter == '\0' || found == std::end(types)) return false;
    type = static_cast<FVparamType>(found - types);
    return true;
}

void FVparameter_AddType(FVparamType type, char letter, std::string_view name) {
    Type& entry = types[static_cast<std::size_t>(type)];
    entry.letter = letter;
    entry.name.set(name);
}
