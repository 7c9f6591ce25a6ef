#include "image/storage/STileFilParts.h"

#include <algorithm>

namespace {

constexpr std::size_t longestName = 128;
constexpr std::uint8_t another = 1; // in front of each tag; 0 behind the last

using Tags = std::vector<STileFilTag>;

// A tag's size is in the file, so no more is taken than the block holds.
void ReadTags(STileFil& file) {
    if (file.tagsRead) return;
    file.tagsRead = true;
    if (file.tagBlock == 0 || !STileFil_RetrieveBlock(file, file.tagBlock)) return;
    STileFilBlock& block = file.block;
    const auto text = [&block] {
        const auto bytes = block.take(static_cast<std::size_t>(std::max(block.getNumber(), 0)));
        return std::string(bytes.begin(), bytes.end());
    };
    while (block.getByte() != 0) {
        STileFilTag tag;
        tag.name = text();
        tag.name.resize(std::min(tag.name.size(), longestName));
        tag.data = text();
        file.tags.push_back(std::move(tag));
    }
    if (!block.cut()) return;
    file.tags.clear();
    STileFil_Fail(file, SBlckFilError::Damaged);
}

Tags::iterator Find(STileFil& file, std::string_view name) {
    return std::ranges::find(file.tags, name.substr(0, longestName), &STileFilTag::name);
}

void Put(STileFil& file, std::string_view name, std::string_view data) {
    ReadTags(file);
    file.tagsDirty = true;
    auto tag = Find(file, name);
    if (tag == file.tags.end()) {
        name = name.substr(0, longestName);
        tag = std::ranges::find_if(file.tags, [name](const STileFilTag& t) { return t.name > name; });
        if (tag - file.tags.begin() < static_cast<std::ptrdiff_t>(file.nextTag)) ++file.nextTag;
        tag = file.tags.insert(tag, {std::string(name), {}});
    }
    tag->data = data;
}

void Remove(STileFil& file, std::string_view name) {
    ReadTags(file);
    const auto tag = Find(file, name);
    if (tag == file.tags.end()) return;
    if (tag - file.tags.begin() < static_cast<std::ptrdiff_t>(file.nextTag)) --file.nextTag;
    file.tags.erase(tag);
    file.tagsDirty = true;
}

std::string CountName(std::size_t channel) {
    return "GREYLEVELCOUNT_" + std::to_string(channel);
}

} // namespace

bool STileFil_WriteTags(STileFil& file) {
    if (!file.tagsDirty) return false;
    file.tagsDirty = false;
    if (file.tags.empty()) {
        if (file.tagBlock == 0) return false;
        STileFil_EmptyBlock(file, file.tagBlock);
        file.tagBlock = 0;
        return true;
    }
    const std::int32_t number = file.tagBlock == 0 ? STileFil_GetFreeBlockId(file) : file.tagBlock;
    file.block.clear();
    for (const STileFilTag& tag : file.tags) {
        file.block.putByte(another);
        for (const std::string& text : {tag.name, tag.data}) {
            file.block.putNumber(static_cast<std::int32_t>(text.size()));
            file.block.putBytes(text);
        }
    }
    file.block.putByte(0);
    if (!STileFil_StoreBlock(file, number)) return false;
    file.tagBlock = number;
    return true;
}

void STileFil_StoreLevelCounts(STileFil& file) {
    // Whole tiles were counted; beyond the image they are white.
    const std::int64_t counted =
        std::int64_t{file.tilesPerChannel()} * static_cast<std::int64_t>(file.tilePixels());
    const std::int64_t beyond = counted - std::int64_t{file.params.width} * file.params.height;
    for (std::size_t c = 0; c < file.counts.size(); ++c) {
        file.counts[c][file.background()] -= beyond;
        std::string text;
        for (const std::int64_t count : file.counts[c]) text += std::to_string(count) + ' ';
        text.pop_back();
        Put(file, CountName(c), text);
    }
}

void STileFil_DropLevelCounts(STileFil& file) {
    for (std::size_t c = 0; c < 128; ++c) Remove(file, CountName(c));
    file.params.flags.remove(STileFilFlag::GreyCounts);
    file.headerChanged = true;
}

// ---- For callers ----------------------------------------------------------------------------------------

void STileFil_PutTag(STileFil& file, std::string_view name, BytesIn data) {
    STileFil_Do(file, [&] { Put(file, name, {reinterpret_cast<const char*>(data.data()), data.size()}); });
}

bool STileFil_GetTag(STileFil& file, std::string_view name, std::string& data) {
    data.clear();
    bool found = false;
    STileFil_Do(file, [&] {
        ReadTags(file);
        const auto tag = Find(file, name);
        found = tag != file.tags.end();
        if (found) data = tag->data;
    });
    return found;
}

void STileFil_DestroyTag(STileFil& file, std::string_view name) {
    STileFil_Do(file, [&] { Remove(file, name); });
}

bool STileFil_GetFirstTag(STileFil& file, std::string& name, std::string& data) {
    file.nextTag = 0;
    return STileFil_GetNextTag(file, name, data);
}

bool STileFil_GetNextTag(STileFil& file, std::string& name, std::string& data) {
    data.clear();
    bool found = false;
    STileFil_Do(file, [&] {
        ReadTags(file);
        found = file.nextTag < file.tags.size();
        if (!found) return;
        const STileFilTag& tag = file.tags[file.nextTag++];
        name = tag.name;
        data = tag.data;
    });
    return found;
}

std::size_t STileFil_TagSize(STileFil& file) {
    STileFil_Do(file, [&] { ReadTags(file); });
    return file.nextTag < file.tags.size() ? file.tags[file.nextTag].data.size() : 0;
}
