#include "raster/SL3RDict.h"

#include <algorithm>
#include <string>
#include <vector>

struct SL3RDict {
    struct Item {
        std::string key, value;
    };
    std::vector<Item> items;
};

void Free(SL3RDict* dictionary) noexcept {
    FreeRecord(dictionary);
}

Owned<SL3RDict> SL3RDict_Create() {
    return MakeOwned<SL3RDict>();
}

void SL3RDict_Destroy(Owned<SL3RDict>& dictionary) {
    dictionary = nullptr;
}

bool SL3RDict_SetStringItem(SL3RDict& dictionary, std::string_view key, std::string_view text) {
    std::string string = "(";
    for (const char c : UpToNul(text)) {
        if (c < ' ' || c > '~') {
            string += {'\\', static_cast<char>('0' + c / 64), static_cast<char>('0' + c / 8 % 8),
                       static_cast<char>('0' + c % 8)};
            continue;
        }
        if (c == '(' || c == ')' || c == '\\') string += '\\';
        string += c;
    }
    return SL3RDict_SetRawItem(dictionary, key, string + ")");
}

bool SL3RDict_SetRawItem(SL3RDict& dictionary, std::string_view key, std::string_view raw) {
    if (key.starts_with('/')) key.remove_prefix(1);
    if (key.empty() || key.find_first_of(" \t\r\n\f()<>[]{}/%") != npos) return false;
    auto item = std::ranges::find(dictionary.items, key, &SL3RDict::Item::key);
    if (item == dictionary.items.end()) item = dictionary.items.insert(item, {std::string(key), ""});
    item->value = UpToNul(raw);
    return true;
}

void SL3RDict_DictToString(const SL3RDict& dictionary, TextOut text) {
    std::string whole = "<<";
    for (const auto& [key, value] : dictionary.items)
        whole.append(" /").append(key).append(" ").append(value);
    if (!text.set(whole + " >>")) text.set("");
}
