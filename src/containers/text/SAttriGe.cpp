#include "containers/text/SAttriGe.h"

#include "base/Text.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "containers/text/SyntaxGe.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace {

constexpr std::size_t listColumns = 12; // that an element of a list needs

// All bytes of the type. A value of an old file may be shorter; what it lacks is zero.
class Value {
public:
    Value(const SAttribute& attribute, const SAttriType& type)
        : bytes_(static_cast<const std::byte*>(attribute.value())) {
        if (attribute.field || attribute.own.size() >= type.size) return;
        whole_ = attribute.own;
        whole_.resize(type.size);
        bytes_ = whole_.data();
    }
    Value(const Value&) = delete;
    Value& operator=(const Value&) = delete;
    const std::byte* bytes() const { return bytes_; }

private:
    std::vector<std::byte> whole_;
    const std::byte* bytes_;
};

std::string_view TextAt(const std::byte* value, std::size_t size) {
    return UpToNul({reinterpret_cast<const char*>(value), size});
}

template <class T> T Load(const std::byte* value) {
    T number;
    std::memcpy(&number, value, sizeof number);
    return number;
}

class Writer {
public:
    Writer(FileIO file, const SAttriScheme& scheme, const SAttribs& list, const SAttribs& counts)
        : file_(file), scheme_(scheme), list_(list), counts_(counts) {}

    void write(const SAttriType& type, const std::byte* value, std::size_t column, std::size_t level) {
        switch (type.kind) {
        case SAttriKind::Boolean:
            SyntaxGe_WriteString(file_, value[0] != std::byte{0} ? "ON" : "OFF");
            break;
        case SAttriKind::Integer:
            SyntaxGe_WriteInt(file_, Load<std::int32_t>(value), 0);
            break;
        case SAttriKind::Cardinal:
            SyntaxGe_WriteInt64(file_, Load<std::uint32_t>(value), 5);
            break;
        case SAttriKind::Real:
            writeReal(Load<double>(value));
            break;
        case SAttriKind::String:
        case SAttriKind::LString:
        case SAttriKind::Path:
            SyntaxGe_WriteStringConst(file_, TextAt(value, type.size));
            break;
        case SAttriKind::Enum:
            writeEnum(type, Load<std::uint8_t>(value));
            break;
        case SAttriKind::List:
            writeList(type, value, column, level + 1);
            break;
        }
    }

private:
    void writeReal(double value) {
        std::string text;
        BConvert_PrettyRealToStr(text, value);
        SyntaxGe_WriteString(file_, text);
    }

    void writeEnum(const SAttriType& type, std::size_t index) {
        if (index < type.names.size()) {
            SyntaxGe_WriteId(file_, type.names[index], false);
            return;
        }
        SyntaxGe_WriteString(file_, "<<illegal enum=");
        SyntaxGe_WriteInt64(file_, static_cast<std::int64_t>(index), 3);
        SyntaxGe_WriteString(file_, ">>");
    }

    void writeList(const SAttriType& type, const std::byte* value, std::size_t column, std::size_t level) {
        SyntaxGe_WriteString(file_, "[ ");
        bool first = true;
        type.forEachElement(countOf(type), [&](const SAttriType& element, std::size_t offset) {
            if (!first) {
                SyntaxGe_WriteString(file_, ",");
                SyntaxGe_CheckSpace(file_, listColumns, column + 2 * level);
            }
            first = false;
            write(element, value + offset, column, level);
            return true;
        });
        SyntaxGe_WriteString(file_, " ]");
    }

    std::size_t countOf(const SAttriType& type) {
        if (type.countName == SIdPool_NoName) return type.to;
        const char* problem = " has illegal type (CARDINAL or INTEGER) required";
        const SAttribute* attribute = SAttribs_Find(counts_, type.countName);
        bool isCount = attribute && (attribute->type == SAttribsType::Integer ||
                                     attribute->type == SAttribsType::Cardinal);
        if (!attribute) {
            attribute = SAttribs_Find(list_, type.countName);
            const SAttriDecl* declaration = SAttriPa_LookupDecl(scheme_, type.countName);
            isCount = attribute && declaration &&
                      (declaration->type.kind == SAttriKind::Integer ||
                       declaration->type.kind == SAttriKind::Cardinal);
            if (!declaration) problem = " not found in scheme";
            if (!attribute) problem = " not found in attribute list";
        }
        if (isCount && (attribute->field || attribute->own.size() >= 4)) {
            const auto count = Load<std::int32_t>(static_cast<const std::byte*>(attribute->value()));
            return std::clamp(static_cast<std::size_t>(std::max(count, 0)), type.from, type.to);
        }
        OutIn_WriteStringLn(FileIO_stderr, SIdPool_GetId(type.countName) + problem);
        return type.to;
    }

    FileIO file_;
    const SAttriScheme& scheme_;
    const SAttribs& list_;
    const SAttribs& counts_;
};

bool IsDefault(const SAttriType& type, const Value& value, const SAttribute* other) {
    if (!other || !other->value()) return false;
    const Value standard(*other, type);
    if (type.isText()) return TextAt(value.bytes(), type.size) == TextAt(standard.bytes(), type.size);
    return std::memcmp(value.bytes(), standard.bytes(), type.size) == 0;
}

} // namespace

void SAttriGe_GenerateAttrList(FileIO file, std::size_t indent, const SAttriScheme& scheme,
                               const SAttribs& list, const SAttribs& defaults, const SAttribs& counts) {
    Writer writer(file, scheme, list, counts);
    bool first = true;
    for (const SAttribute& attribute : list) {
        const SAttriDecl* declaration = SAttriPa_LookupDecl(scheme, attribute.name);
        if (!declaration) {
            Messages_SupplyAdditionalInfo(SIdPool_GetId(attribute.name));
            Messages_Error("SAttriGe", 1);
            continue;
        }
        if (!attribute.value()) continue;
        const Value value(attribute, declaration->type);
        if (IsDefault(declaration->type, value, SAttribs_Find(defaults, attribute.name))) continue;
        if (first) {
            SyntaxGe_WriteString(file, " {");
            SyntaxGe_NextLine(file, indent + 4);
        }
        first = false;
        SyntaxGe_WriteIdAndEqual(file, attribute.name);
        writer.write(declaration->type, value.bytes(), SyntaxGe_col, 0);
        SyntaxGe_WriteString(file, ";");
        SyntaxGe_NextLine(file, indent + 4);
    }
    SyntaxGe_WriteString(file, first ? "{}" : "}");
}
