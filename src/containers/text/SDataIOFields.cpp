#include "containers/text/SDataIOFields.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"

namespace {

constexpr std::size_t longestKey = 32;

std::vector<SIdPoolId> NamesOf(SDataIOKeywords keywords) {
    std::vector<SIdPoolId> names;
    for (const std::string_view keyword : keywords)
        names.push_back(keyword.empty() ? SIdPool_NoName : SIdPool_EnterId(keyword));
    return names;
}

} // namespace

void SDataIO_WriteFields(SDataIOFieldList list) {
    SDataIOFields io;
    list(io);
}

bool SDataIO_TryField(SIdPoolId field, SDataIOFieldList list) {
    SDataIOFields io;
    io.state_ = SDataIOFields::State::Looking;
    SIdPool_GetId(field, io.key_);
    list(io);
    return io.state_ == SDataIOFields::State::Found;
}

void SDataIO_ReadField(SIdPoolId field, SDataIOFieldList list) {
    if (!SDataIO_TryField(field, list)) SDataIO_UnknownAttribute(field);
}

void SDataIO_Generate(SIdPoolId key, SDataIOFieldList list) {
    SDataIO_WriteSub(key, [&] { SDataIO_WriteFields(list); });
}

void SDataIO_Parse(SDataIOFieldList list) {
    SDataIO_ReadSub([&](SIdPoolId field) { SDataIO_ReadField(field, list); });
}

bool SDataIO_LoadFields(std::string_view path, SDataIOFieldList list, std::string& message) {
    if (SDataIO_IsParsing()) {
        Messages_GetMsg("SDataIO", static_cast<std::uint32_t>(SDataIOError::NestedParse), message);
        return false;
    }
    const auto readField = [&](SIdPoolId field) { SDataIO_ReadField(field, list); };
    return SDataIO_Load(path, readField, message);
}

bool SDataIO_SaveFields(std::string_view path, std::size_t indentStep, SDataIOFieldList list) {
    const auto writeFields = [&] { SDataIO_WriteFields(list); };
    if (!SDataIO_Save(path, writeFields, indentStep)) return false;
    const ErrorLevel level; // the file may be another user's
    DirAcces_ChMod(path, 0666);
    return true;
}

void SDataIOFields::comment(std::string_view text) const {
    if (writing()) SDataIO_WriteComment(text);
}

bool SDataIOFields::isNext(std::string_view key) const {
    return state_ == State::Looking && key.substr(0, longestKey) == key_;
}

bool SDataIOFields::reads(std::string_view key) {
    if (!isNext(key)) return false;
    state_ = State::Found;
    return true;
}

void SDataIOFields::WriteKeyword(SIdPoolId key, std::size_t value, SDataIOKeywords keywords) {
    SDataIO_WriteEnum(key, value, NamesOf(keywords));
}

std::size_t SDataIOFields::ReadKeyword(std::size_t otherwise, SDataIOKeywords keywords) {
    SDataIO_ReadEnum(otherwise, NamesOf(keywords));
    return otherwise;
}
