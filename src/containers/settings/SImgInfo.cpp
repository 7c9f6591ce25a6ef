#include "containers/settings/SImgInfo.h"

#include "base/files/BFileIO.h"
#include "base/files/SFilMisc.h"
#include "containers/settings/SConfigF.h"
#include "containers/tables/StrHash.h"
#include "image/overviews/SIsuffix.h"

#include <algorithm>

struct SImgInfo {
    Owned<StrHash> table = StrHash_CreateTable(256);
    Owned<StrHashIterator> walk = {};
    bool unread = false; // the file is there, but not all of it could be read: never saved over
};

namespace {

struct Value {
    std::string text;
};
void Free(Value* value) noexcept {
    FreeRecord(value);
}

constexpr std::string_view heading = "J Quelor-1.0 Job ticket and image info file";

// The entries in the table's order.
template <class Use> void ForEach(const SImgInfo& info, Use use) {
    const Owned<StrHashIterator> iterator = StrHash_CreateIterator(info.table.get());
    std::string key;
    void* value = nullptr;
    for (bool first = true; StrHash_Iterate(iterator, first, key, value); first = false)
        use(key, static_cast<Value*>(value));
}

} // namespace

void Free(SImgInfo* info) noexcept {
    ForEach(*info, [](const std::string&, Value* value) { Free(value); });
    FreeRecord(info);
}

Owned<SImgInfo> SImgInfo_Create() {
    return MakeOwned<SImgInfo>();
}

void SImgInfo_Destroy(Owned<SImgInfo>& info) {
    info = nullptr;
}

void SImgInfo_Add(SImgInfo& info, std::string_view key, std::string_view value) {
    if (auto* const known = static_cast<Value*>(StrHash_GetEntry(info.table, key))) {
        known->text = UpToNul(value);
    } else {
        StrHash_PutEntry(*info.table, key, MakeOwned<Value>(std::string(UpToNul(value))).release());
    }
}

bool SImgInfo_Lookup(const SImgInfo* info, std::string_view key, TextOut value) {
    const auto* const found =
        info ? static_cast<const Value*>(StrHash_GetEntry(info->table.get(), key)) : nullptr;
    if (found) value.set(found->text);
    return found != nullptr;
}

bool SImgInfo_Browse(SImgInfo* info, bool first, TextOut key, TextOut value) {
    if (!info) return false;
    if (!info->walk) info->walk = StrHash_CreateIterator(info->table);
    void* found = nullptr;
    if (!StrHash_Iterate(info->walk, first, key, found)) return false;
    value.set(static_cast<const Value*>(found)->text);
    return true;
}

void SImgInfo_Store(std::string_view imageName, const SImgInfo* info) {
    if (imageName.empty() || (info && info->unread)) return;
    std::string name(imageName);
    SImgInfo_InfoFilename(name);
    const Owned<SConfigF> file = SConfigF_Create("", name);
    if (!file) return;
    SConfigF_Comment(*file, heading);
    if (!info) return;
    ForEach(*info, [&](const std::string& key, const Value* value) {
        SConfigF_AddField(*file, key + "=" + value->text);
        SConfigF_StartLine(*file);
    });
}

Owned<SImgInfo> SImgInfo_Retrieve(std::string_view imageName) {
    Owned<SImgInfo> info = SImgInfo_Create();
    if (imageName.empty()) return info;
    std::string name(imageName);
    SImgInfo_InfoFilename(name);
    const Owned<SConfigF> file = SConfigF_Open("", name);
    std::string entry, field, key, value;
    while (file && SConfigF_FirstField(*file, entry)) {
        while (SConfigF_NextField(*file, field)) entry.append(":").append(field); // colons written by hand
        SConfigF_SplitField(entry, key, value);
        SImgInfo_Add(*info, key, value);
    }
    info->unread = BFileIO_ioError > ioEndOfFile && BFileIO_ioError != ioNotFound;
    return info;
}

bool SImgInfo_HasImgInfoSuffix(std::string_view name) { // ".jt" and one or two more characters
    const std::size_t at = name.size() >= 5 && name.substr(name.size() - 5).starts_with(".jt") ? 5 : 4;
    return name.size() >= at && name.substr(name.size() - at).starts_with(".jt");
}

void SImgInfo_InfoFilename(std::string& name) {
    if (SImgInfo_HasImgInfoSuffix(name)) return;
    const std::string suffix(SFilMisc_SuffixOf(name));
    std::string infoSuffix;
    SIsuffix_InfSuffix(suffix, infoSuffix);
    name.replace(name.size() - suffix.size(), suffix.size(), infoSuffix);
}

void SImgInfo_BitsetToString(std::uint32_t set, std::size_t count, TextOut text) {
    std::string letters(std::min(count, text.capacity()), 'F');
    for (std::size_t i = 0; i < std::min<std::size_t>(letters.size(), 32); ++i) {
        if (set >> i & 1) letters[i] = 'T';
    }
    text.set(letters);
}

std::uint32_t SImgInfo_BitsetFromString(std::string_view text) {
    text = UpToNul(text).substr(0, 32);
    std::uint32_t set = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == 'T' || text[i] == 't') set |= 1u << i;
    }
    return set;
}
