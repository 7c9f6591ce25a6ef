#include "base/texts/SWilCard.h"

#include "base/Text.h"

bool SWilCard_Match(std::string_view pattern, std::string_view text) {
    pattern = UpToNul(pattern);
    text = UpToNul(text);
    if (pattern.empty()) return true;
    bool behindStar = false;
    while (!pattern.empty()) {
        if (pattern.front() == '*') {
            behindStar = behindStar || !text.empty();
            pattern.remove_prefix(1);
        } else if (text.empty()) {
            return false;
        } else if (text.front() == pattern.front()) {
            behindStar = false;
            text.remove_prefix(1);
            pattern.remove_prefix(1);
        } else if (behindStar) {
            text.remove_prefix(1);
        } else {
            return false;
        }
    }
    return behindStar || text.empty();
}
