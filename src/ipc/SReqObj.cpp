#include "ipc/SReqObj.h"

#include "base/messages/Debug.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SCharEncod.h"
#include "ipc/Socket.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <variant>
#include <vector>

namespace {

struct String {
    Owned<DynStr> text;
    SReqObjEncoding encoding = SReqObjEncoding::Undetermined;
};
struct Array {
    std::vector<Owned<SReqObj>> elements;
    bool growable = false;
};
using Data = std::vector<std::byte>;

} // namespace

// The value's position in the list is the object's type.
struct SReqObj {
    std::variant<std::monostate, bool, std::int32_t, std::int64_t, double, String, Array, Data> value;
};

namespace {

constexpr std::string_view letters = "VBILRSAD";
constexpr std::string_view hexDigits = "0123456789ABCDEF";
constexpr std::size_t longestString = 262144, longestArray = 524288;
constexpr int deepestNesting = 256; // of what a peer sends
constexpr std::size_t heapSize = 65536;

constinit DynStrHeap* heap = nullptr; // of all strings in objects; made with the first one

// ---- Strings --------------------------------------------------------------------------------------

DynStrHeap& StringHeap() {
    if (!heap) heap = DSCreateHeap(heapSize, heapSize).release();
    return *heap;
}

// Holds the bytes as they are, as peers may send NULs. They must come from outside the heap: making room for
// the new text can move all others.
Owned<DynStr> NewText(const std::string& bytes) {
    Owned<DynStr> text = DSCreateHStr(StringHeap(), "", bytes.size() + 1);
    std::memcpy(DSStr(*text), bytes.c_str(), bytes.size() + 1);
    DSSetUsed(*text, bytes.size() + 1);
    return text;
}

Owned<SReqObj> NewString(Owned<DynStr> text) {
    return MakeOwned<SReqObj>(String{std::move(text)});
}

struct Converters {
    Owned<SCharEncod> isoToAscii = SCharEncod_Create(SCharEncod_iso8859_15, SCharEncod_ascii);
    Owned<SCharEncod> isoToUtf8 = SCharEncod_Create(SCharEncod_iso8859_15, SCharEncod_utf_8);
    Owned<SCharEncod> utf8ToAscii = SCharEncod_Create(SCharEncod_utf_8, SCharEncod_ascii);
    Owned<SCharEncod> utf8ToIso = SCharEncod_Create(SCharEncod_utf_8, SCharEncod_iso8859_15);
};
constinit Lasting<Converters> converters;

// Null when the text can stay as it is, or has to.
SCharEncod* FindConverter(SReqObjEncoding from, SReqObjEncoding to, std::string_view text) {
    using enum SReqObjEncoding;
    if (to == Undetermined) return nullptr;
    if (from == Undetermined) {
        bool hasMultiByte = false;
        const bool isUtf8 = SCharEncod_IsUTF8Encoded(text, hasMultiByte);
        if (!hasMultiByte) return nullptr;
        from = isUtf8 ? Utf8 : Iso8859_15;
    }
    if (from == Iso8859_15 && to == Ascii) return converters->isoToAscii;
    if (from == Iso8859_15 && to == Utf8) return converters->isoToUtf8;
    if (from == Utf8 && to == Ascii) return converters->utf8ToAscii;
    if (from == Utf8 && to == Iso8859_15) return converters->utf8ToIso;
    return nullptr;
}

// ---- Values ---------------------------------------------------------------------------------------

template <class T> T* ValueOf(SReqObj* object) {
    return object ? std::get_if<T>(&object->value) : nullptr;
}
template <class T> const T* ValueOf(const SReqObj* object) {
    return object ? std::get_if<T>(&object->value) : nullptr;
}

template <class T> bool Get(const SReqObj* object, T& value) {
    const T* held = ValueOf<T>(object);
    value = held ? *held : T{};
    return held;
}

template <class T> bool Set(SReqObj* object, T value) {
    T* held = ValueOf<T>(object);
    if (held) *held = value;
    return held;
}

Owned<SReqObj>* SlotAt(SReqObj* array, std::size_t index) {
    Array* held = ValueOf<Array>(array);
    return held && index < held->elements.size() ? &held->elements[index] : nullptr;
}

SReqObj* ElementAt(const SReqObj* array, std::size_t index) {
    const Array* held = ValueOf<Array>(array);
    return held && index < held->elements.size() ? held->elements[index].get() : nullptr;
}

template <class T> void SetElement(SReqObj* array, std::size_t index, T value) {
    Owned<SReqObj>* slot = SlotAt(array, index);
    if (slot && !Set(slot->get(), value)) *slot = MakeOwned<SReqObj>(value);
}

template <class T> bool GetElementOf(const SReqObj* array, std::size_t index, SReqObj*& element) {
    element = ElementAt(array, index);
    if (!ValueOf<T>(element)) element = nullptr;
    return element;
}

template <class T> Owned<SReqObj> CopyOf(const T& value) {
    return MakeOwned<SReqObj>(value);
}

Owned<SReqObj> CopyOf(const String& string) {
    return NewString(NewText(std::string(DSView(string.text))));
}

Owned<SReqObj> CopyOf(const Array& array) {
    Array copy;
    copy.elements.reserve(array.elements.size());
    for (const SReqObj* element : array.elements) copy.elements.push_back(SReqObj_Copy(element));
    return MakeOwned<SReqObj>(std::move(copy));
}

// ---- Receiving ------------------------------------------------------------------------------------

class Receiver {
public:
    Receiver(SocketConnection& connection, std::int32_t& millisecondsLeft)
        : connection_(connection), left_(millisecondsLeft) {}

    bool receive(Owned<SReqObj>& object, int depth = 0) {
        char letter = 0;
        SReqObjType type{};
        if (!number(Socket_ReadChar, letter) || !SReqObj_CharToType(letter, type)) return false;
        switch (type) {
        case SReqObjType::Nil:
            return true;
        case SReqObjType::Bool:
            return receiveNumber<bool>(Socket_ReadBoolean, object);
        case SReqObjType::Int:
            return receiveNumber<std::int32_t>(Socket_ReadInteger, object);
        case SReqObjType::Int64:
            return receiveNumber<std::int64_t>(Socket_ReadInt64, object);
        case SReqObjType::Real:
            return receiveNumber<double>(Socket_ReadReal, object);
        case SReqObjType::String:
            return receiveString(object);
        case SReqObjType::Array:
            return depth < deepestNesting && receiveArray(object, depth);
        case SReqObjType::Data:
            return receiveData(object);
        }
        return false;
    }

private:
    template <class T> bool number(T (*read)(SocketConnection&, bool&), T& value) {
        bool done = Socket_WaitAvailable(connection_, sizeof(T), left_);
        if (done) value = read(connection_, done);
        return done;
    }

    template <class Value, class T>
    bool receiveNumber(T (*read)(SocketConnection&, bool&), Owned<SReqObj>& object) {
        T value{};
        if (!number(read, value)) return false;
        object = MakeOwned<SReqObj>(static_cast<Value>(value));
        return true;
    }

    bool length(std::size_t longest, std::size_t& value) {
        std::int32_t announced = 0;
        if (!number(Socket_ReadInteger, announced) || announced < 0) return false;
        value = static_cast<std::size_t>(announced);
        return value <= longest;
    }

    // Memory grows with what has arrived, not with what was announced.
    template <class Bytes> bool bytes(std::size_t longest, Bytes& block) {
        std::size_t missing = 0;
        if (!length(longest, missing)) return false;
        while (missing > 0) {
            if (!Socket_WaitAvailable(connection_, 1, left_)) return false;
            const std::size_t portion = std::min(missing, Socket_FastAvailable(connection_));
            block.resize(block.size() + portion);
            bool done = false;
            Socket_ReadData(connection_, {block.data() + block.size() - portion, portion}, done);
            if (!done) return false;
            missing -= portion;
        }
        return true;
    }

    bool receiveString(Owned<SReqObj>& object) {
        std::string text;
        if (!bytes(longestString, text)) return false;
        object = NewString(NewText(text));
        return true;
    }

    bool receiveData(Owned<SReqObj>& object) {
        Data data;
        if (!bytes(npos, data)) return false;
        object = MakeOwned<SReqObj>(std::move(data));
        return true;
    }

    bool receiveArray(Owned<SReqObj>& object, int depth) {
        std::size_t count = 0;
        if (!length(longestArray, count)) return false;
        Array array;
        while (array.elements.size() < count) {
            Owned<SReqObj> element;
            if (!receive(element, depth + 1)) return false;
            array.elements.push_back(std::move(element));
        }
        object = MakeOwned<SReqObj>(std::move(array));
        return true;
    }

    SocketConnection& connection_;
    std::int32_t& left_;
};

// ---- Sending --------------------------------------------------------------------------------------

struct Sender {
    SocketConnection& connection;
    SReqObjEncoding encoding;

    bool operator()(std::monostate) const { return true; }
    bool operator()(bool value) const {
        Socket_WriteBoolean(connection, value);
        return true;
    }
    bool operator()(std::int32_t value) const {
        Socket_WriteInteger(connection, value);
        return true;
    }
    bool operator()(std::int64_t value) const {
        Socket_WriteInt64(connection, value);
        return true;
    }
    bool operator()(double value) const {
        Socket_WriteReal(connection, value);
        return true;
    }
    bool operator()(const String& string) const {
        std::string_view text = DSView(string.text);
        std::string recoded;
        if (encoding != string.encoding) {
            SCharEncod* converter = FindConverter(SReqObjEncoding::Undetermined, encoding, text);
            if (SCharEncod_RecodeStringExt(converter, text, npos, recoded)) text = recoded;
        }
        if (text.size() > longestString) return false;
        Socket_WriteObject(connection, text);
        return true;
    }
    bool operator()(const Array& array) const {
        if (array.elements.size() > longestArray) return false;
        Socket_WriteInteger(connection, static_cast<std::int32_t>(array.elements.size()));
        return std::all_of(array.elements.begin(), array.elements.end(),
                           [&](const auto& element) { return SReqObj_Send(connection, element, encoding); });
    }
    bool operator()(const Data& data) const {
        if (data.size() > INT32_MAX) return false;
        Socket_WriteObject(connection, data);
        return true;
    }
};

// ---- Text form ------------------------------------------------------------------------------------

class Writer {
public:
    // Stops soon behind the limit.
    Writer(SReqObjForm form, std::size_t limit) : form_(form), limit_(limit) {}

    std::string write(const SReqObj* object) {
        put(object);
        return std::move(text_);
    }

    void operator()(std::monostate) {}
    void operator()(bool value) { text_ += value ? '1' : '0'; }
    void operator()(std::int32_t value) { text_ += std::to_string(value); }
    void operator()(std::int64_t value) { text_ += std::to_string(value); }
    void operator()(double value) {
        std::string number;
        BConvert_PrettyRealToStr(number, value);
        text_ += number;
    }
    void operator()(const String& string) {
        text_ += std::to_string(DSLength(string.text));
        text_ += DSView(string.text);
    }
    void operator()(const Array& array) {
        text_ += std::to_string(array.elements.size());
        ++level_;
        for (std::size_t i = 0; i < array.elements.size() && text_.size() <= limit_; ++i) {
            if (form_ == SReqObjForm::Pretty)
                text_.append("\n").append(4 * level_, ' ').append(std::to_string(i)).append(": ");
            put(array.elements[i]);
        }
        --level_;
    }
    void operator()(const Data& data) { text_ += std::to_string(data.size()) + "<data>"; }

private:
    void put(const SReqObj* object) {
        text_ += SReqObj_TypeToChar(SReqObj_Type(object));
        if (object) std::visit(*this, object->value);
    }

    SReqObjForm form_;
    std::size_t limit_;
    std::size_t level_ = 0;
    std::string text_;
};

} // namespace

void Free(SReqObj* object) noexcept {
    FreeRecord(object);
}

// ---- Types ----------------------------------------------------------------------------------------

char SReqObj_TypeToChar(SReqObjType type) {
    const auto position = static_cast<std::size_t>(type);
    return position < letters.size() ? letters[position] : '\0';
}

bool SReqObj_CharToType(char letter, SReqObjType& type) {
    const std::size_t position = letters.find(letter);
    type = static_cast<SReqObjType>(position == npos ? 0 : position);
    return position != npos;
}

SReqObjType SReqObj_Type(const SReqObj* object) {
    return object ? static_cast<SReqObjType>(object->value.index()) : SReqObjType::Nil;
}

std::size_t SReqObj_ArrayLength(const SReqObj* object) {
    const Array* array = ValueOf<Array>(object);
    return array ? array->elements.size() : 0;
}

// ---- Making ---------------------------------------------------------------------------------------

Owned<SReqObj> SReqObj_CreateBool(bool value) {
    return MakeOwned<SReqObj>(value);
}

Owned<SReqObj> SReqObj_CreateInt(std::int32_t value) {
    return MakeOwned<SReqObj>(value);
}

Owned<SReqObj> SReqObj_CreateCard(std::uint32_t value) {
    return SReqObj_CreateInt(static_cast<std::int32_t>(value));
}

Owned<SReqObj> SReqObj_CreateInt64(std::int64_t value) {
    return MakeOwned<SReqObj>(value);
}

Owned<SReqObj> SReqObj_CreateReal(double value) {
    return MakeOwned<SReqObj>(value);
}

Owned<SReqObj> SReqObj_CreateString(std::string_view text) {
    return NewString(DSCreateHStr(StringHeap(), text));
}

Owned<SReqObj> SReqObj_CreateData(BytesIn bytes) {
    return MakeOwned<SReqObj>(Data(bytes.begin(), bytes.end()));
}

Owned<SReqObj> SReqObj_CreateArray(std::size_t length) {
    return MakeOwned<SReqObj>(Array{std::vector<Owned<SReqObj>>(length)});
}

Owned<SReqObj> SReqObj_CreateDynamicArray(std::size_t room) {
    Array array{.elements = {}, .growable = true};
    array.elements.reserve(room);
    return MakeOwned<SReqObj>(std::move(array));
}

Owned<SReqObj> SReqObj_Copy(const SReqObj* object) {
    if (!object) return nullptr;
    return std::visit([](const auto& value) { return CopyOf(value); }, object->value);
}

void SReqObj_Destroy(Owned<SReqObj>& object) {
    object = nullptr;
}

// ---- Values ---------------------------------------------------------------------------------------

bool SReqObj_GetBool(const SReqObj* object, bool& value) {
    return Get(object, value);
}

bool SReqObj_GetInt(const SReqObj* object, std::int32_t& value) {
    return Get(object, value);
}

bool SReqObj_GetCard(const SReqObj* object, std::uint32_t& value) {
    std::int32_t number = 0;
    const bool done = Get(object, number) && number >= 0;
    value = done ? static_cast<std::uint32_t>(number) : 0;
    return done;
}

bool SReqObj_GetInt64(const SReqObj* object, std::int64_t& value) {
    return Get(object, value);
}

bool SReqObj_GetReal(const SReqObj* object, double& value) {
    return Get(object, value);
}

bool SReqObj_GetString(const SReqObj* object, TextOut text) {
    const String* string = ValueOf<String>(object);
    text.set(string ? DSView(string->text) : "");
    return string;
}

std::span<const std::byte> SReqObj_GetData(const SReqObj* object) {
    const Data* data = ValueOf<Data>(object);
    return data ? std::span<const std::byte>(*data) : std::span<const std::byte>();
}

void SReqObj_SetBool(SReqObj* object, bool value) {
    Set(object, value);
}

void SReqObj_SetInt(SReqObj* object, std::int32_t value) {
    Set(object, value);
}

void SReqObj_SetCard(SReqObj* object, std::uint32_t value) {
    Set(object, static_cast<std::int32_t>(value));
}

void SReqObj_SetInt64(SReqObj* object, std::int64_t value) {
    Set(object, value);
}

void SReqObj_SetReal(SReqObj* object, double value) {
    Set(object, value);
}

void SReqObj_SetString(SReqObj* object, std::string_view text) {
    if (String* string = ValueOf<String>(object)) DSAssignStr(text, string->text);
}

// ---- Elements -------------------------------------------------------------------------------------

bool SReqObj_GetElement(const SReqObj* array, std::size_t index, SReqObj*& element) {
    element = ElementAt(array, index);
    return index < SReqObj_ArrayLength(array);
}

SReqObjType SReqObj_ElementType(const SReqObj* array, std::size_t index) {
    return SReqObj_Type(ElementAt(array, index));
}

bool SReqObj_GetBoolElement(const SReqObj* array, std::size_t index, bool& value) {
    return Get(ElementAt(array, index), value);
}

bool SReqObj_GetIntElement(const SReqObj* array, std::size_t index, std::int32_t& value) {
    return Get(ElementAt(array, index), value);
}

bool SReqObj_GetCardElement(const SReqObj* array, std::size_t index, std::uint32_t& value) {
    return SReqObj_GetCard(ElementAt(array, index), value);
}

bool SReqObj_GetBitsetElement(const SReqObj* array, std::size_t index, std::uint32_t& set) {
    std::int32_t value = 0;
    const bool done = Get(ElementAt(array, index), value);
    set = static_cast<std::uint32_t>(value);
    return done;
}

bool SReqObj_GetInt64Element(const SReqObj* array, std::size_t index, std::int64_t& value) {
    return Get(ElementAt(array, index), value);
}

bool SReqObj_GetRealElement(const SReqObj* array, std::size_t index, double& value) {
    return Get(ElementAt(array, index), value);
}

bool SReqObj_GetStringElement(const SReqObj* array, std::size_t index, TextOut text) {
    return SReqObj_GetString(ElementAt(array, index), text);
}

bool SReqObj_GetStringElementEscaped(const SReqObj* array, std::size_t index, TextOut text) {
    std::string escaped;
    const bool done = SReqObj_GetStringElement(array, index, escaped);
    SReqObj_UnescapeString(escaped, text);
    return done;
}

bool SReqObj_GetDynStringElement(const SReqObj* array, std::size_t index, DynStr*& string) {
    const String* held = ValueOf<String>(ElementAt(array, index));
    string = held ? held->text.get() : nullptr;
    return string;
}

bool SReqObj_GetArrayElement(const SReqObj* array, std::size_t index, SReqObj*& element) {
    return GetElementOf<Array>(array, index, element);
}

bool SReqObj_GetDataElement(const SReqObj* array, std::size_t index, SReqObj*& element) {
    return GetElementOf<Data>(array, index, element);
}

void SReqObj_SetElement(SReqObj* array, std::size_t index, Owned<SReqObj> object) {
    if (Owned<SReqObj>* slot = SlotAt(array, index)) *slot = std::move(object);
}

void SReqObj_SetBoolElement(SReqObj* array, std::size_t index, bool value) {
    SetElement(array, index, value);
}

void SReqObj_SetIntElement(SReqObj* array, std::size_t index, std::int32_t value) {
    SetElement(array, index, value);
}

void SReqObj_SetCardElement(SReqObj* array, std::size_t index, std::uint32_t value) {
    SetElement(array, index, static_cast<std::int32_t>(value));
}

void SReqObj_SetBitsetElement(SReqObj* array, std::size_t index, std::uint32_t set) {
    SetElement(array, index, static_cast<std::int32_t>(set));
}

void SReqObj_SetInt64Element(SReqObj* array, std::size_t index, std::int64_t value) {
    SetElement(array, index, value);
}

void SReqObj_SetRealElement(SReqObj* array, std::size_t index, double value) {
    SetElement(array, index, value);
}

void SReqObj_SetStringElement(SReqObj* array, std::size_t index, std::string_view text) {
    if (SReqObj_ElementType(array, index) == SReqObjType::String)
        SReqObj_SetString(ElementAt(array, index), text);
    else
        SReqObj_SetElement(array, index, SReqObj_CreateString(text));
}

void SReqObj_SetStringElementEscaped(SReqObj* array, std::size_t index, std::string_view text) {
    std::string escaped;
    SReqObj_EscapeString(text, escaped);
    SReqObj_SetStringElement(array, index, escaped);
    SReqObj_SetStringElementEncoding(array, index, SReqObjEncoding::Ascii);
}

void SReqObj_SetDynStringElement(SReqObj* array, std::size_t index, Owned<DynStr> string) {
    if (String* held = ValueOf<String>(ElementAt(array, index)))
        held->text = std::move(string);
    else
        SReqObj_SetElement(array, index, NewString(std::move(string)));
}

void SReqObj_SetStringElementEncoding(SReqObj* array, std::size_t index, SReqObjEncoding encoding) {
    if (String* string = ValueOf<String>(ElementAt(array, index))) string->encoding = encoding;
}

// ---- Whole arrays ---------------------------------------------------------------------------------

void SReqObj_AddElement(SReqObj* array, Owned<SReqObj> object) {
    Array* held = ValueOf<Array>(array);
    if (held && held->growable) held->elements.push_back(std::move(object));
}

void SReqObj_InsertElement(SReqObj* array, std::size_t index, Owned<SReqObj> object) {
    Array* held = ValueOf<Array>(array);
    if (!held) return;
    index = std::min(index, held->elements.size());
    held->elements.insert(held->elements.begin() + static_cast<std::ptrdiff_t>(index), std::move(object));
}

void SReqObj_DeleteElements(Owned<SReqObj>& array, std::size_t first, std::size_t count) {
    const std::size_t length = SReqObj_ArrayLength(array);
    count = std::min(count, length - std::min(first, length));
    if (count == 0) return;
    if (count == length) {
        array = nullptr;
        return;
    }
    std::vector<Owned<SReqObj>>& elements = ValueOf<Array>(array.get())->elements;
    const auto start = elements.begin() + static_cast<std::ptrdiff_t>(first);
    elements.erase(start, start + static_cast<std::ptrdiff_t>(count));
}

void SReqObj_CopyElements(const SReqObj* source, SReqObj* target, std::size_t start) {
    const std::size_t length = SReqObj_ArrayLength(target);
    const std::size_t count = std::min(SReqObj_ArrayLength(source), length - std::min(start, length));
    for (std::size_t i = 0; i < count; ++i)
        SReqObj_SetElement(target, start + i, SReqObj_Copy(ElementAt(source, i)));
}

void SReqObj_ConvertToArray(SReqObj* object) {
    if (!object || ValueOf<Array>(object)) return;
    Array array;
    array.elements.push_back(SReqObj_Copy(object));
    object->value = std::move(array);
}

// ---- Transfer -------------------------------------------------------------------------------------

bool SReqObj_Send(SocketConnection& connection, const SReqObj* object, SReqObjEncoding encoding) {
    Socket_WriteChar(connection, SReqObj_TypeToChar(SReqObj_Type(object)));
    return !object || std::visit(Sender{connection, encoding}, object->value);
}

bool SReqObj_Receive(SocketConnection& connection, std::int32_t& millisecondsLeft, Owned<SReqObj>& object) {
    object = nullptr;
    return Receiver(connection, millisecondsLeft).receive(object);
}

// ---- Texts ----------------------------------------------------------------------------------------

void SReqObj_ToString(const SReqObj* object, SReqObjForm form, TextOut text) {
    static constexpr std::string_view cut = "...";
    const std::size_t capacity = text.capacity();
    const std::string whole = Writer(form, capacity).write(object);
    if (whole.size() < capacity)
        text.set(whole);
    else
        text.set(whole.substr(0, capacity - std::min(capacity, cut.size())).append(cut));
}

void SReqObj_WriteDebug(const SReqObj* object, SReqObjForm form) {
    Debug_WriteString(Writer(form, npos).write(object));
}

bool SReqObj_EscapeString(std::string_view text, TextOut escaped) {
    std::string result;
    bool changed = false;
    for (const char c : UpToNul(text)) {
        const auto byte = static_cast<unsigned char>(c);
        const bool special = c == '*' || c == ';' || byte >= 0x80;
        if (result.size() + (special ? 3 : 1) > escaped.capacity()) break;
        if (special)
            result.append({'*', hexDigits[byte / 16], hexDigits[byte % 16]});
        else
            result += c;
        changed |= special;
    }
    escaped.set(result);
    return changed;
}

void SReqObj_UnescapeString(std::string_view text, TextOut plain) {
    text = UpToNul(text);
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::size_t high = text[i] == '*' && i + 2 < text.size() ? hexDigits.find(text[i + 1]) : npos;
        const std::size_t low = high != npos ? hexDigits.find(text[i + 2]) : npos;
        if (low != npos) {
            result += static_cast<char>(high * 16 + low);
            i += 2;
        } else {
            result += text[i];
        }
    }
    plain.set(result);
}

bool SReqObj_RecodeString(SReqObjEncoding from, SReqObjEncoding to, std::string_view text, TextOut result) {
    return SCharEncod_RecodeString(FindConverter(from, to, text), text, result);
}

bool SReqObj_RecodeDynString(SReqObjEncoding from, SReqObjEncoding to, const DynStr& string, DynStr& result) {
    return SCharEncod_RecodeDynString(FindConverter(from, to, DSView(&string)), &string, &result);
}

void SReqObj_GetHeapSize(std::size_t& size, std::size_t& strings) {
    size = strings = 0;
    if (heap) DSGetHeapSize(heap, size, strings);
}
