#include "base/texts/SCharEncod.h"

#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <iconv.h>

struct SCharEncod {
    iconv_t descriptor;
};

namespace {

struct State {
    bool asked = false;
    std::string systemSet; // empty when it isn't known
    std::string from;      // of the converter that is kept
    Owned<SCharEncod> toSystem;
};
constinit Lasting<State> state;

} // namespace

void Free(SCharEncod* converter) noexcept {
    iconv_close(converter->descriptor);
    FreeRecord(converter);
}

Owned<SCharEncod> SCharEncod_Create(std::string_view from, std::string_view to) {
    const iconv_t descriptor = iconv_open(std::string(to).c_str(), std::string(from).c_str());
    if (descriptor != reinterpret_cast<iconv_t>(-1)) return MakeOwned<SCharEncod>(descriptor);
    const int error = errno;
    std::fprintf(stderr, "%s\nSCharEncod: %s\n",
                 SPrintf_Format("SCharEncod: conversion from %s to %s is not supported", from, to).c_str(),
                 std::strerror(error));
    return nullptr;
}

void SCharEncod_Destroy(Owned<SCharEncod>& converter) {
    converter = nullptr;
}

bool SCharEncod_RecodeStringExt(SCharEncod* converter, std::string_view bytes, std::size_t capacity,
                                std::string& result) {
    const std::string source(bytes); // may be the result
    result.clear();
    if (!converter) return false;
    iconv(converter->descriptor, nullptr, nullptr, nullptr, nullptr); // a failure may have left it half-way
    result.resize(std::min(capacity, source.size() * 4 + 16));        // no set takes more for a byte
    char* in = const_cast<char*>(source.data());
    char* out = result.data();
    std::size_t inLeft = source.size(), outLeft = result.size();
    const std::size_t irreversible = iconv(converter->descriptor, &in, &inLeft, &out, &outLeft);
    const bool whole = irreversible == 0 && inLeft == 0;
    result.resize(whole ? result.size() - outLeft : 0);
    return whole;
}

bool SCharEncod_RecodeString16(SCharEncod* converter, std::string_view bytes, std::string& result) {
    return SCharEncod_RecodeStringExt(converter, bytes, npos, result);
}

bool SCharEncod_RecodeString(SCharEncod* converter, std::string_view text, TextOut result) {
    std::string recoded;
    const bool done = SCharEncod_RecodeStringExt(converter, UpToNul(text), result.capacity(), recoded);
    result.set(recoded);
    return done;
}

bool SCharEncod_RecodeDynString(SCharEncod* converter, const DynStr* source, DynStr* result) {
    if (!source || !result) return false;
    std::string recoded;
    const bool done = SCharEncod_RecodeString16(converter, DSView(source), recoded);
    if (DSSize(*result) <= recoded.size()) DSSetSize(*result, recoded.size() + 1);
    std::memcpy(DSStr(*result), recoded.c_str(), recoded.size() + 1);
    DSSetUsed(*result, recoded.size() + 1);
    return done;
}

void SCharEncod_Init() {
    if (state->asked) return;
    state->asked = true;
    ErrorLevel level;
    BFileIO output = BFileIO_POpen("locale charmap", FileAccessMode::Read);
    if (!output) return;
    BOutIn_ReadString(output, state->systemSet);
    BFileIO_PClose(output);
}

bool SCharEncod_RecodeToSysDefault(std::string_view from, std::string_view text, TextOut result) {
    SCharEncod_Init();
    const std::string source(UpToNul(text));
    result.set("");
    if (state->systemSet.empty()) return false;
    bool hasMultiByte = false;
    if (from.empty()) {
        from = SCharEncod_IsUTF8Encoded(source, hasMultiByte) ? SCharEncod_utf_8 : SCharEncod_iso8859_1;
    }
    if (from == state->systemSet) {
        result.set(source);
        return true;
    }
    if (from != state->from) {
        state->from = from;
        state->toSystem = SCharEncod_Create(from, state->systemSet);
    }
    return SCharEncod_RecodeString(state->toSystem, source, result);
}

bool SCharEncod_IsUTF8Encoded(std::string_view text, bool& hasMultiByte) {
    return SCharEncod_IsUTF8EncodedString(text, text.size(), hasMultiByte);
}

bool SCharEncod_IsUTF8EncodedDyn(const DynStr& string, bool& hasMultiByte) {
    return SCharEncod_IsUTF8Encoded(DSView(&string), hasMultiByte);
}

bool SCharEncod_IsUTF8EncodedString(std::string_view text, std::size_t limit, bool& hasMultiByte) {
    hasMultiByte = false;
    text = UpToNul(text.substr(0, limit));
    for (std::size_t at = 0; at < text.size();) {
        const auto length = static_cast<std::size_t>(std::countl_one(static_cast<std::uint8_t>(text[at])));
        if (length == 0) {
            ++at;
            continue;
        }
        hasMultiByte = true;
        if (length < 2 || length > 4 || text.size() - at < length) return false;
        const std::string_view following = text.substr(at + 1, length - 1);
        if (!std::all_of(following.begin(), following.end(), [](char c) { return (c & 0xC0) == 0x80; }))
            return false;
        at += length;
    }
    return true;
}
