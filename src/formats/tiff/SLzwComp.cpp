#include "formats/tiff/SLzwComp.h"

#include "base/messages/Debug.h"
#include "base/texts/SPrintf.h"
#include "formats/tiff/SLzwHash.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <vector>

constinit SLzwError SLzwComp_LzwError = SLzwError::None;

namespace {

constexpr std::uint32_t clearCode = 256, endCode = 257, firstCode = 258;
constexpr std::uint32_t clearAt = 4094; // the encoder assigns no such code
constexpr std::uint32_t codeCount = 4096;
constexpr std::uint32_t narrowest = 9, widest = 12;
constexpr std::uint32_t noString = codeCount + 1;
constexpr std::size_t blockSize = 65536;

bool Fail(SLzwError error) {
    SLzwComp_LzwError = error;
    return false;
}

// How far a stream has come. The loops work on a copy, which stays in registers.
struct CodeWriter {
    std::uint64_t bits = 0; // the lowest are pending
    std::uint32_t pending = 0;
    std::uint32_t width = narrowest;
    std::uint32_t next = firstCode;
    std::size_t used = 0; // whole bytes in the block

    // Stores eight bytes, of which the last that counts is padded with zeros.
    void Put(std::uint8_t* block, std::uint32_t code) {
        bits = bits << width | code;
        pending += width;
        StoreNumber(block + used, bits << (64 - pending), ByteOrder::BigEndian);
        used += pending / 8;
        pending %= 8;
        if (next + 1 >= 1u << width) ++width;
    }
};

struct CodeReader {
    std::size_t bit = 0; // in the block
    std::uint32_t width = narrowest;
    std::uint32_t next = endCode; // the entry that the coming code completes; the first completes none

    std::uint32_t Get(const std::uint8_t* block) {
        const std::uint32_t word = LoadNumber<std::uint32_t>(block + bit / 8, ByteOrder::BigEndian);
        const std::uint32_t code = word << bit % 8 >> (32 - width);
        bit += width;
        return code;
    }
    void Count() {
        if (next < codeCount) ++next;
        if (next + 1 >= 1u << width && width < widest) ++width;
    }
    void Clear() { *this = {.bit = bit}; }
};

// A string is a piece of what was decoded since the last clear code, so it is copied, not walked.
struct Piece {
    std::uint32_t start = 0, length = 0;
};
constexpr std::size_t copyStep = 16;

} // namespace

struct SLzwEncoder {
    FileIO file;
    bool ownFile = false;
    std::int64_t byteCount = 0;
    std::uint32_t current = noString;
    CodeWriter writer;
    SLzwHashTable table = SLzwHash_InitHashTable();
    std::array<std::uint8_t, blockSize + 16> block = {};
};

struct SLzwDecoder {
    FileIO file;
    bool ownFile = false;
    std::int64_t blockStart = 0, streamStart = 0; // places in the file
    std::int64_t earlierStreams = 0;              // their bytes
    std::size_t filled = 0;
    CodeReader reader;
    Piece previous;
    std::vector<std::uint8_t> history;           // begins with the 256 single bytes
    std::size_t delivered = 256, end = 256;      // places in the history
    std::size_t kept = 256;                      // what the table refers to
    std::array<Piece, codeCount + 1> table = {}; // the last one takes what a full table has no room for
    std::array<std::uint8_t, blockSize + 8> block = {};
};

namespace {

bool Flush(SLzwEncoder& encoder) {
    FileIO_Write(encoder.file, encoder.block.data(), std::exchange(encoder.writer.used, 0));
    encoder.byteCount += static_cast<std::int64_t>(FileIO_bytesTransferred);
    return FileIO_ioError == ioNone || Fail(SLzwError::NotWritten);
}

// Until the block is full. Answers the first byte that is left.
const std::uint8_t* Compress(SLzwEncoder& encoder, const std::uint8_t* at, const std::uint8_t* end) {
    CodeWriter writer = encoder.writer;
    std::uint32_t current = encoder.current == noString ? *at++ : encoder.current;
    while (at != end) {
        const std::uint32_t key = current << 8 | *at++;
        const std::uint32_t found = SLzwHash_ExistsHashTable(encoder.table, key);
        if (found != SLzwHash_absent) {
            current = found;
            continue;
        }
        writer.Put(encoder.block.data(), current);
        current = key & 0xFF;
        if (writer.next < clearAt) {
            SLzwHash_InsertHashTable(encoder.table, key, writer.next++);
        } else {
            writer.Put(encoder.block.data(), clearCode);
            writer.next = firstCode;
            writer.width = narrowest;
            SLzwHash_ClearHashTable(encoder.table);
        }
        if (writer.used >= blockSize) break;
    }
    encoder.writer = writer;
    encoder.current = current;
    return at;
}

// Sees that the block holds another code. Most strips are short, so a stream's first read is, too.
bool CodeAhead(SLzwDecoder& decoder) {
    CodeReader& reader = decoder.reader;
    if (reader.bit + reader.width <= decoder.filled * 8) return true;
    decoder.blockStart += static_cast<std::int64_t>(reader.bit / 8);
    reader.bit %= 8;
    const std::size_t wanted = decoder.filled == 0 ? 8192 : blockSize;
    decoder.filled = 0;
    FileIO_Seek64(decoder.file, decoder.blockStart, SeekOrigin::Start);
    if (FileIO_ioError != ioNone) return false;
    FileIO_Read(decoder.file, decoder.block.data(), wanted);
    decoder.filled = FileIO_bytesTransferred;
    return reader.bit + reader.width <= decoder.filled * 8;
}

void Clear(SLzwDecoder& decoder) {
    decoder.reader.Clear();
    decoder.delivered = decoder.end = decoder.kept = 256;
}

// Decodes the wanted bytes or a few more into the history, or as many as the block holds. Answers noString,
// or the code that stopped it, which stands for no string.
std::uint32_t Decompress(SLzwDecoder& decoder, std::size_t wanted) {
    if (decoder.reader.next == codeCount) decoder.delivered = decoder.end = decoder.kept;
    const std::size_t goal = decoder.end + std::min(wanted, blockSize);
    const std::size_t room = goal + codeCount + copyStep;
    if (decoder.history.size() < room) decoder.history.resize(room);

    std::uint8_t* const history = decoder.history.data();
    const std::size_t bits = decoder.filled * 8;
    CodeReader reader = decoder.reader;
    Piece previous = decoder.previous;
    const bool wasFull = reader.next == codeCount;
    std::size_t end = decoder.end;
    std::uint32_t stop = noString;
    while (end < goal && reader.bit + reader.width <= bits) {
        const std::uint32_t code = reader.Get(decoder.block.data());
        if (code == clearCode || code == endCode || code > reader.next) {
            stop = code;
            break;
        }
        decoder.table[reader.next] = {previous.start, previous.length + 1};
        const Piece piece = decoder.table[code];
        const std::uint8_t* from = history + piece.start;
        std::uint8_t* to = history + end;
        std::memmove(to, from, copyStep);
        for (std::size_t i = copyStep; i < piece.length; i += copyStep)
            std::memmove(to + i, from + i, copyStep);
        if (code == reader.next) to[piece.length - 1] = *from; // it ends with its own first byte
        previous = {static_cast<std::uint32_t>(end), piece.length};
        end += piece.length;
        reader.Count();
    }
    decoder.reader = reader;
    decoder.previous = previous;
    decoder.end = end;
    if (!wasFull) decoder.kept = end;
    return stop;
}

template <class Coder> bool Close(Owned<Coder>& coder, SLzwError failure) {
    if (!coder) return false;
    const bool own = coder->ownFile;
    coder = nullptr;
    return !own || FileIO_ioError == ioNone || Fail(failure);
}

} // namespace

void Free(SLzwEncoder* encoder) noexcept {
    if (encoder->ownFile) FileIO_Close(encoder->file);
    FreeRecord(encoder);
}

Owned<SLzwEncoder> SLzwComp_ELzwUseFile(FileIO file) {
    SLzwComp_LzwError = SLzwError::None;
    auto encoder = MakeOwned<SLzwEncoder>();
    encoder->file = file;
    SLzwComp_ELzwSetupCompress(*encoder);
    return encoder;
}

Owned<SLzwEncoder> SLzwComp_ELzwOpenFile(std::string_view name) {
    const FileIO file = FileIO_Create(name, FileAccessMode::Write);
    SLzwComp_LzwError = SLzwError::NotCreated;
    if (!file) return nullptr;
    auto encoder = SLzwComp_ELzwUseFile(file);
    encoder->ownFile = true;
    return encoder;
}

void SLzwComp_ELzwSetupCompress(SLzwEncoder& encoder) {
    encoder.current = noString;
    encoder.writer = {};
    SLzwHash_ClearHashTable(encoder.table);
    encoder.writer.Put(encoder.block.data(), clearCode);
}

bool SLzwComp_ELzwPutData(SLzwEncoder& encoder, BytesIn data, bool endOfStrip) {
    SLzwComp_LzwError = SLzwError::None;
    const auto* at = reinterpret_cast<const std::uint8_t*>(data.data());
    for (const std::uint8_t* end = at + data.size(); at != end;) {
        at = Compress(encoder, at, end);
        if (encoder.writer.used >= blockSize && !Flush(encoder)) return false;
    }
    if (!endOfStrip) return true;

    CodeWriter& writer = encoder.writer;
    if (encoder.current != noString)
        writer.Put(encoder.block.data(), std::exchange(encoder.current, noString));
    writer.Put(encoder.block.data(), endCode);
    if (std::exchange(writer.pending, 0) != 0) ++writer.used;
    return Flush(encoder);
}

std::int64_t SLzwComp_ByteCount(const SLzwEncoder& encoder) {
    return encoder.byteCount;
}

bool SLzwComp_ELzwCloseFile(Owned<SLzwEncoder>& encoder) {
    return Close(encoder, SLzwError::EncoderNotClosed);
}

void Free(SLzwDecoder* decoder) noexcept {
    if (decoder->ownFile) FileIO_Close(decoder->file);
    FreeRecord(decoder);
}

Owned<SLzwDecoder> SLzwComp_DLzwUseFile(FileIO file) {
    auto decoder = MakeOwned<SLzwDecoder>();
    decoder->file = file;
    decoder->history.resize(256);
    std::iota(decoder->history.begin(), decoder->history.end(), std::uint8_t{0});
    for (std::uint32_t byte = 0; byte < 256; ++byte) decoder->table[byte] = {byte, 1};
    SLzwComp_DLzwSetupDecompress(*decoder);
    SLzwComp_LzwError = SLzwError::DecoderCreated;
    return decoder;
}

Owned<SLzwDecoder> SLzwComp_DLzwOpenFile(std::string_view name) {
    const FileIO file = FileIO_Open(name, FileAccessMode::Read);
    SLzwComp_LzwError = SLzwError::NotOpened;
    if (!file) return nullptr;
    auto decoder = SLzwComp_DLzwUseFile(file);
    decoder->ownFile = true;
    return decoder;
}

void SLzwComp_DLzwSetupDecompress(SLzwDecoder& decoder) {
    decoder.earlierStreams = SLzwComp_ByteCount(decoder);
    decoder.blockStart = decoder.streamStart = FileIO_GetPos64(decoder.file);
    decoder.filled = decoder.reader.bit = 0;
    Clear(decoder);
}

bool SLzwComp_DLzwGetData(SLzwDecoder& decoder, BytesOut data, bool endOfStrip) {
    SLzwComp_LzwError = SLzwError::None;
    std::uint32_t stop = noString;
    for (std::size_t done = 0;;) {
        const std::size_t count = std::min(decoder.end - decoder.delivered, data.size() - done);
        std::copy_n(reinterpret_cast<const std::byte*>(decoder.history.data()) + decoder.delivered, count,
                    data.data() + done);
        decoder.delivered += count;
        done += count;
        if (done == data.size()) break;

        if (stop == clearCode) {
            Clear(decoder);
        } else if (stop == endCode) {
            const bool tolerated = endOfStrip && done + 1 == data.size(); // some writers lose the last byte
            Debug_WriteStringLn(SPrintf_Format(tolerated ? "Aha bloody EOF-Code ! -> %d of %d"
                                                         : "Aha bloody EOF-Code too soon ! -> %d of %d",
                                               done, data.size()));
            return tolerated || Fail(SLzwError::EndTooSoon);
        } else if (stop != noString) {
            Debug_WriteStringLn(
                SPrintf_Format("Aha bloody 1st case of defect image ! -> %d of %d cc=%d rc=%d", done,
                               data.size(), stop, decoder.reader.next + 2));
            return Fail(SLzwError::Defective);
        }
        if (!CodeAhead(decoder)) return Fail(SLzwError::Defective);
        stop = Decompress(decoder, data.size() - done);
    }
    if (!endOfStrip) return true;

    std::int32_t code = 0;
    bool read = SLzwComp_DLzwGetLZCodes(decoder, code);
    if (read && code == clearCode) read = SLzwComp_DLzwGetLZCodes(decoder, code); // the table was just full
    SLzwComp_LzwError = SLzwError::None;
    if (read && code == -1) return true;
    Debug_WriteStringLn("flush: current-code <> eof-code !");
    return false;
}

bool SLzwComp_DLzwGetLZCodes(SLzwDecoder& decoder, std::int32_t& code) {
    if (!CodeAhead(decoder)) return Fail(SLzwError::Defective);
    const std::uint32_t found = decoder.reader.Get(decoder.block.data());
    code = found == endCode ? -1 : static_cast<std::int32_t>(found);
    if (found == clearCode) {
        Clear(decoder);
    } else {
        // Whatever is decoded after this stays inside the history.
        decoder.table[decoder.reader.next] = {0, 1};
        decoder.previous = {};
        decoder.reader.Count();
    }
    return true;
}

std::int64_t SLzwComp_ByteCount(const SLzwDecoder& decoder) {
    return decoder.earlierStreams + decoder.blockStart - decoder.streamStart +
           static_cast<std::int64_t>((decoder.reader.bit + 7) / 8);
}

bool SLzwComp_DLzwCloseFile(Owned<SLzwDecoder>& decoder) {
    return Close(decoder, SLzwError::DecoderNotClosed);
}
