#include "containers/text/STxtMerg.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <map>
#include <string>

namespace {

constexpr std::size_t longestKey = 128;
constexpr std::size_t blockSize = 4096;
constexpr std::size_t mostPending = 8191; // where a text that holds its own key stops growing

struct Replacement {
    std::string text; // or the file's name
    bool isFile;
};

} // namespace

struct STxtMerg {
    std::map<std::string, Replacement, std::less<>> entries;
};

namespace {

void Enter(STxtMerg& table, std::string_view key, const Replacement& replacement) {
    key = UpToNul(key).substr(0, longestKey);
    if (!key.empty()) table.entries.insert_or_assign(std::string(key), replacement);
}

bool ReadBlock(BFileIO file, std::string& text, std::size_t size) {
    const std::size_t old = text.size();
    text.resize(old + size);
    ErrorLevel errors; // a read that fails ends the text
    BFileIO_Read(file, text.data() + old, size);
    text.resize(old + BFileIO_bytesTransferred);
    return text.size() > old;
}

void Write(BFileIO file, std::string_view text) {
    if (!text.empty()) BFileIO_Write(file, text.data(), text.size());
}

void CopyFile(const std::string& name, BFileIO output) {
    BFileIO file;
    {
        ErrorLevel errors;
        file = BFileIO_Open(name, FileAccessMode::Read);
    }
    if (!file) return;
    const BFileIO_Guard guard(file);
    for (std::string block; ReadBlock(file, block, blockSize); block.clear()) Write(output, block);
}

void PutTexts(const STxtMerg& table, std::string& pending) {
    for (const auto& [key, replacement] : table.entries) {
        if (replacement.isFile || replacement.text == key) continue;
        for (std::size_t at; (at = pending.find(key)) != npos;) {
            if (pending.size() - key.size() + replacement.text.size() > mostPending) break;
            pending.replace(at, key.size(), replacement.text);
        }
    }
}

// For the keys that begin before the limit; writes what stands in front of them.
void PutFiles(const STxtMerg& table, std::string& pending, std::size_t limit, BFileIO output) {
    std::size_t done = 0;
    for (;;) {
        std::size_t first = limit;
        decltype(table.entries)::const_iterator found = table.entries.end();
        for (auto entry = table.entries.begin(); entry != table.entries.end(); ++entry) {
            if (!entry->second.isFile) continue;
            const std::size_t at = pending.find(entry->first, done);
            if (at >= limit || at > first) continue;
            first = at; // the longer one of two keys at the same place comes later
            found = entry;
        }
        if (found == table.entries.end()) break;
        Write(output, std::string_view(pending).substr(done, first - done));
        CopyFile(found->second.text, output);
        done = first + found->first.size();
    }
    pending.erase(0, done);
}

} // namespace

void Free(STxtMerg* table) noexcept {
    FreeRecord(table);
}

Owned<STxtMerg> STxtMerg_Create() {
    return MakeOwned<STxtMerg>();
}

void STxtMerg_Destroy(Owned<STxtMerg>& table) {
    table = nullptr;
}

void STxtMerg_Enter(STxtMerg& table, std::string_view key, std::string_view text) {
    Enter(table, key, {std::string(UpToNul(text).substr(0, longestKey)), false});
}

void STxtMerg_EnterFile(STxtMerg& table, std::string_view key, std::string_view fileName) {
    Enter(table, key, {std::string(fileName), true});
}

void STxtMerg_Merge(const STxtMerg& table, BFileIO input, BFileIO output) {
    const bool lineFeeds = !DirAcces_EnvVar("LF_EOL").empty();
    std::string pending; // between the blocks, what may be the beginning of a key
    while (ReadBlock(input, pending, blockSize - pending.size())) {
        if (lineFeeds) std::ranges::replace(pending, '\r', '\n');
        PutTexts(table, pending);
        if (pending.size() <= longestKey) continue;
        const std::size_t size = pending.size();
        PutFiles(table, pending, size - longestKey, output);
        if (pending.size() <= longestKey) continue;
        Write(output, std::string_view(pending).substr(0, pending.size() - longestKey));
        pending.erase(0, pending.size() - longestKey);
    }
    PutFiles(table, pending, npos, output);
    Write(output, pending);
}
