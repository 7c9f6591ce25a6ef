#include "server/qgf/SQGFHandle.h"

#include "base/numbers/BConvert.h"
#include "base/process/Version.h"
#include "base/texts/SPrintf.h"

#include <algorithm>

namespace {

constexpr std::size_t longestName = 127, longestValue = 4095; // without the NUL that is stored

// The list, read by now. Null, and an error that isn't raised, without a handle.
SQGF* WithTags(SQGF* qgf) {
    if (!qgf) {
        SQGF_error = qgfNoHandle;
    } else if (!qgf->tagsRead) {
        SQGF_ReadTagList(*qgf);
    }
    return qgf;
}

bool ReadText(BFileIO file, std::size_t size, std::string& text) {
    text.resize(size);
    BFileIO_Read(file, text.data(), size);
    text.resize(UpToNul(text).size());
    return BFileIO_bytesTransferred == size;
}

bool Deliver(SQGF& qgf, TextOut name, TextOut value) {
    const bool more = qgf.nextTag < qgf.tags.size();
    name.set(more ? qgf.tags[qgf.nextTag].name : "");
    value.set(more ? qgf.tags[qgf.nextTag].value : "");
    if (more) ++qgf.nextTag;
    return more;
}

} // namespace

void SQGF_ReadTagList(SQGF& qgf) {
    qgf.tagsRead = true;
    if (!qgf.file || qgf.offsets.tagList < SQGF_headerSize) return;
    BFileIO_Seek64(qgf.file, qgf.offsets.tagList, SeekOrigin::Start);
    while (BFileIO_ioError == ioNone) {
        std::array<std::byte, 4> sizes;
        BFileIO_Read(qgf.file, sizes.data(), sizes.size());
        if (BFileIO_bytesTransferred != sizes.size()) break;
        const auto nameSize = LoadNumber<std::uint16_t>(&sizes[0], ByteOrder::BigEndian);
        const auto valueSize = LoadNumber<std::uint16_t>(&sizes[2], ByteOrder::BigEndian);
        if (nameSize < 1 || nameSize > longestName + 1 || valueSize < 1 || valueSize > longestValue + 1)
            break;
        SQGFTag tag;
        if (!ReadText(qgf.file, nameSize, tag.name) || !ReadText(qgf.file, valueSize, tag.value)) break;
        qgf.tags.push_back(std::move(tag));
    }
}

std::int64_t SQGF_CalcTagListSize(const SQGF& qgf) {
    std::size_t size = 4;
    for (const SQGFTag& tag : qgf.tags) size += 4 + tag.name.size() + 1 + tag.value.size() + 1;
    return static_cast<std::int64_t>(size);
}

bool SQGF_WriteTagList(const SQGF& qgf) {
    std::string list;
    const auto add = [&list](std::size_t nameSize, std::size_t valueSize) {
        std::array<char, 4> sizes;
        StoreNumber(&sizes[0], static_cast<std::uint16_t>(nameSize), ByteOrder::BigEndian);
        StoreNumber(&sizes[2], static_cast<std::uint16_t>(valueSize), ByteOrder::BigEndian);
        list.append(sizes.data(), sizes.size());
    };
    for (const SQGFTag& tag : qgf.tags) {
        add(tag.name.size() + 1, tag.value.size() + 1);
        list.append(tag.name).append(1, '\0').append(tag.value).append(1, '\0');
    }
    add(0, 0);
    BFileIO_Write(qgf.file, list.data(), list.size());
    return BFileIO_bytesTransferred == list.size();
}

// ---- Tags of all forms ---------------------------------------------------------------------------

void SQGF_SetStringTag(SQGF* qgf, std::string_view name, std::string_view value) {
    if (!WithTags(qgf)) return;
    SQGFTag tag{std::string(UpToNul(name).substr(0, longestName)),
                std::string(UpToNul(value).substr(0, longestValue))};
    const auto place = std::find_if(qgf->tags.begin(), qgf->tags.end(),
                                    [&](const SQGFTag& each) { return each.name >= tag.name; });
    if (place != qgf->tags.end() && place->name == tag.name) {
        place->value = std::move(tag.value);
    } else {
        qgf->tags.insert(place, std::move(tag));
    }
    qgf->tagsChanged = true;
}

void SQGF_SetBoolTag(SQGF* qgf, std::string_view name, bool value) {
    SQGF_SetStringTag(qgf, name, value ? "On" : "Off");
}

void SQGF_SetIntTag(SQGF* qgf, std::string_view name, std::int32_t value) {
    SQGF_SetStringTag(qgf, name, std::to_string(value));
}

void SQGF_SetRealTag(SQGF* qgf, std::string_view name, double value) {
    std::string text;
    BConvert_RealToStr(text, 1, 10, value);
    SQGF_SetStringTag(qgf, name, text);
}

bool SQGF_GetStringTag(SQGF* qgf, std::string_view name, TextOut value) {
    if (WithTags(qgf)) {
        for (const SQGFTag& tag : qgf->tags) {
            if (tag.name != UpToNul(name)) continue;
            value.set(tag.value);
            return true;
        }
    }
    value.set("");
    return false;
}

bool SQGF_GetBoolTag(SQGF* qgf, std::string_view name, bool& value) {
    std::string text;
    const bool found = SQGF_GetStringTag(qgf, name, text);
    value = text == "On";
    return found;
}

bool SQGF_GetIntTag(SQGF* qgf, std::string_view name, std::int32_t& value) {
    std::string text;
    value = 0;
    if (!SQGF_GetStringTag(qgf, name, text)) return false;
    std::string_view rest = text;
    return BConvert_StrToInt(rest, value) && rest.empty();
}

bool SQGF_GetRealTag(SQGF* qgf, std::string_view name, double& value) {
    std::string text;
    value = 0;
    if (!SQGF_GetStringTag(qgf, name, text)) return false;
    std::string_view rest = text;
    return BConvert_StrToReal(rest, value) && rest.empty();
}

bool SQGF_GetFirstTag(SQGF* qgf, TextOut name, TextOut value) {
    if (qgf) qgf->nextTag = 0;
    return SQGF_GetNextTag(qgf, name, value);
}

bool SQGF_GetNextTag(SQGF* qgf, TextOut name, TextOut value) {
    if (WithTags(qgf)) return Deliver(*qgf, name, value);
    name.set("");
    value.set("");
    return false;
}

void SQGF_DeleteTag(SQGF* qgf, std::string_view name) {
    if (!WithTags(qgf)) return;
    const auto place = std::find_if(qgf->tags.begin(), qgf->tags.end(),
                                    [&](const SQGFTag& tag) { return tag.name == UpToNul(name); });
    if (place == qgf->tags.end()) return;
    const auto index = static_cast<std::size_t>(place - qgf->tags.begin());
    if (index < qgf->nextTag) --qgf->nextTag;
    qgf->tags.erase(place);
    qgf->tagsChanged = true;
}

void SQGF_DeleteAllTags(SQGF* qgf) {
    if (!WithTags(qgf)) return;
    qgf->tags.clear();
    qgf->tagsChanged = true;
}

// ---- Tags of every file --------------------------------------------------------------------------

// How many pixels have each level; levels are 255 - pixel. Bilevel files have the first and the last.
void SQGF_SetGreyStatistics(SQGF& qgf) {
    const GreyLevelCount& counts = qgf.greyLevelCount;
    std::string text = std::to_string(counts[0]);
    for (std::size_t level = qgf.params.coding == SQGFCoding::Greyscale ? 1 : 255; level < 256; ++level)
        text += " " + std::to_string(counts[level]);
    SQGF_SetStringTag(&qgf, "GREYSTATISTICS", text);
}

bool SQGF_GetGreyStatistics(SQGF* qgf, GreyLevelCount& counts) {
    SGreyCount_InitGreyLevelCount(counts);
    std::string text;
    if (!SQGF_GetStringTag(qgf, "GREYSTATISTICS", text)) return false;
    std::string_view rest = text;
    GreyLevelCount read = {};
    const std::size_t step = qgf->params.coding == SQGFCoding::Greyscale ? 1 : 255;
    for (std::size_t level = 0; level < 256; level += step)
        if (!BConvert_StrToInt64(rest, read[255 - level])) return false;
    counts = read;
    return true;
}

void SQGF_SetCreatorTag(SQGF& qgf) {
    const VersionInfo& version = Version_GetVersionInfo();
    SQGF_SetStringTag(
        &qgf, "CREATOR",
        SPrintf_Format("%s (%s %s)", version.program, version.releaseName, version.architecture));
}
