#include "image/SIqifOptions.h"

#include <algorithm>

namespace {

// Takes off what stands before the character.
std::string_view TakeUpTo(std::string_view& text, char end) {
    const std::string_view front = text.substr(0, text.find(end));
    text.remove_prefix(front.size());
    return front;
}

} // namespace

bool SIqif_SearchOpt(std::string_view options, char letter) {
    options = UpToNul(options);
    return TakeUpTo(options, ':').find(letter) != npos;
}

bool SIqif_GetClause(std::string_view& options, char& letter, std::string_view& value) {
    options = UpToNul(options);
    TakeUpTo(options, ':');
    while (options.starts_with(':')) options.remove_prefix(1);
    letter = 0;
    value = "";
    if (options.empty()) return false;
    if (const int small = options[0] | 0x20; small < 'a' || small > 'z') {
        TakeUpTo(options, ':');
        return false;
    }
    letter = options[0];
    options.remove_prefix(1);
    if (!options.empty() && options[0] != ':') options.remove_prefix(1); // "=", or whatever stands for it
    if (options.starts_with('\'') || options.starts_with('"')) {
        const char quote = options[0];
        options.remove_prefix(1);
        value = TakeUpTo(options, quote);
        options.remove_prefix(std::min<std::size_t>(options.size(), 1));
    } else {
        value = TakeUpTo(options, ':');
    }
    return true;
}
