// The LZW coding of TIFF strips: codes of 9 to 12 bits, the highest bit first, growing one code early.
//
// Each strip is a code stream of its own. A new coder has begun the first; the set-up begins each further
// one. Nothing is raised but the errors of FileIO.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/files/FileIO.h"

#include <cstdint>
#include <string_view>

enum class SLzwError : std::uint8_t {
    None = 0,
    NotCreated = 1,
    NotWritten = 5,
    EncoderNotClosed = 6,
    DecoderCreated = 8, // no failure
    NotOpened = 9,
    DecoderNotClosed = 14,
    Defective = 16,
    EndTooSoon = 17
};
extern SLzwError SLzwComp_LzwError;

struct SLzwEncoder;
void Free(SLzwEncoder* encoder) noexcept;

Owned<SLzwEncoder> SLzwComp_ELzwUseFile(FileIO file); // writes where the file stands, and leaves it open
Owned<SLzwEncoder> SLzwComp_ELzwOpenFile(std::string_view name);
void SLzwComp_ELzwSetupCompress(SLzwEncoder& encoder);
bool SLzwComp_ELzwPutData(SLzwEncoder& encoder, BytesIn data, bool endOfStrip);
std::int64_t SLzwComp_ByteCount(const SLzwEncoder& encoder); // written so far: all, at the end of a strip
bool SLzwComp_ELzwCloseFile(Owned<SLzwEncoder>& encoder);    // an unfinished strip is lost

struct SLzwDecoder;
void Free(SLzwDecoder* decoder) noexcept;

// A decoder begins where the file stands and then keeps its own place, so several can share one file.
Owned<SLzwDecoder> SLzwComp_DLzwUseFile(FileIO file);
Owned<SLzwDecoder> SLzwComp_DLzwOpenFile(std::string_view name);
void SLzwComp_DLzwSetupDecompress(SLzwDecoder& decoder);

// FALSE without an error: the data are there, but no end code follows the strip.
bool SLzwComp_DLzwGetData(SLzwDecoder& decoder, BytesOut data, bool endOfStrip);
bool SLzwComp_DLzwGetLZCodes(SLzwDecoder& decoder, std::int32_t& code); // in place of data; -1 is the end
std::int64_t SLzwComp_ByteCount(const SLzwDecoder& decoder);            // decoded so far, of all strips
bool SLzwComp_DLzwCloseFile(Owned<SLzwDecoder>& decoder);
