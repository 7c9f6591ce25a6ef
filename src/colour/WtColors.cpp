#include "colour/WtColors.h"

#include "base/Owned.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "containers/tables/StrTable.h"

#include <algorithm>

namespace {

std::string KeyOf(std::string_view name) {
    std::string key(StringOp_Stripped(name));
    StringOp_LowShift(key);
    return key;
}

struct Dictionary {
    StrTable<WtColor> colours;

    Dictionary() {
        std::string path;
        if (!DirAcces_AccessSpecial(SpecialPath::SearchPath, "rgb.txt", AccessMode::Read, path)) return;
        const ErrorLevel level;
        const BFileIO_Guard file(BFileIO_Open(path, FileAccessMode::Read));
        for (std::string line; file && BOutIn_NextLine(file, line);) {
            std::string_view rest = line;
            if (WtColor c; rest.find_first_of("!#") == npos && BConvert_StrToInt(rest, c.r) &&
                           BConvert_StrToInt(rest, c.g) && BConvert_StrToInt(rest, c.b))
                colours.put(KeyOf(rest), c);
        }
    }
};
constinit Lasting<Dictionary> dictionary;

} // namespace

void WtColors_SetColorByName(WtColor& colour, std::string_view name) {
    const WtColor* known = dictionary->colours.find(KeyOf(name));
    colour = known ? *known : WtColors_colorBlack;
    if (known) return;
    std::string text;
    Messages_GetMsg("WtColors", 1, text);
    Messages_SupplyAdditionalInfo(SPrintf_Format(text, name));
    Messages_Error("WtColors", 2);
}

bool WtColors_IsCopyColor(const WtColor& colour) {
    return colour == WtColors_copyColor;
}

bool WtColors_DefaultBackgroundColor(const WtColor& colour) {
    return colour == WtColors_defaultBackground;
}

WtColor WtColors_GetDarker(const WtColor& colour, std::int32_t amount) {
    const std::int64_t most = std::max({colour.r, colour.g, colour.b});
    if (most == 0) return colour;
    const auto darker = [&](std::int32_t value) {
        return static_cast<std::int32_t>(value * std::max<std::int64_t>(0, most - amount) / most);
    };
    return {darker(colour.r), darker(colour.g), darker(colour.b)};
}

WtColor WtColors_GetLighter(WtColor colour, std::int32_t amount) {
    WtColors_Invert(colour);
    colour = WtColors_GetDarker(colour, amount);
    WtColors_Invert(colour);
    return colour;
}

void WtColors_Invert(WtColor& colour) {
    colour = {255 - colour.r, 255 - colour.g, 255 - colour.b};
}
