// The messages of FLDpages, for its sources.
#pragma once

#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"

#include <string>

enum class FLDpagesText : std::uint8_t {
    Distorted = 2,
    DistortedSeparation = 9,
    DistortedOneup = 10,
    ImageUnreadable = 11,
    OutlinedTwice = 12,

    ReimportFailed = 8,
    ReexportFailed = 15,
    NothingReexported = 17,

    // Their reasons.
    PageDamaged = 3,
    NoInfo = 4,
    InfoDamaged = 5,
    NotLoaded = 6,
    NoPrintLayout = 7,
    IsCylinder = 13,
    NotSaved = 14,
    NoSuchSeparation = 16
};

template <class... Values> std::string FLDpages_Text(FLDpagesText number, const Values&... values) {
    std::string text;
    Messages_GetMsg("FLDpages", static_cast<std::uint32_t>(number), text);
    if constexpr (sizeof...(values) > 0) text = SPrintf_Format(text, values...);
    return text;
}
