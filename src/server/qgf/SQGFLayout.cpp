#include "server/qgf/SQGFHandle.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <new>

namespace {

constexpr std::size_t magicAndVersion = 8;
constexpr std::size_t blockSize = 1 << 16; // of a directory

// Both walk over the fields in their stored order.
class Reader {
public:
    explicit Reader(const std::byte* block) : at_(block) {}

    template <class T> void number(T& value) { value = LoadNumber<T>(take(sizeof(T)), ByteOrder::BigEndian); }
    void offset32(std::int64_t& value, bool) {
        value = LoadNumber<std::int32_t>(take(4), ByteOrder::BigEndian);
    }
    void character(char& value) { value = static_cast<char>(*take(1)); }
    void boolean(bool& value) { value = *take(1) != std::byte{}; }
    void coding(SQGFCoding& value) {
        value = *take(1) == std::byte{1} ? SQGFCoding::Greyscale : SQGFCoding::Bilevel;
    }
    void real(double& value) {
        value = std::bit_cast<double>(LoadNumber<std::uint64_t>(take(8), ByteOrder::LittleEndian));
    }
    template <std::size_t N> void text(Text<N>& value) {
        value.set({reinterpret_cast<const char*>(take(N)), N});
    }

private:
    const std::byte* take(std::size_t size) { return std::exchange(at_, at_ + size); }
    const std::byte* at_;
};

class Writer { // into a block of zeros
public:
    explicit Writer(std::byte* block) : at_(block) {}

    template <class T> void number(T value) { StoreNumber(take(sizeof(T)), value, ByteOrder::BigEndian); }
    void offset32(std::int64_t value, bool used) { number(used ? static_cast<std::int32_t>(value) : 0); }
    void character(char value) { *take(1) = static_cast<std::byte>(value); }
    void boolean(bool value) { *take(1) = value ? std::byte{0xFF} : std::byte{}; }
    void coding(SQGFCoding value) { *take(1) = static_cast<std::byte>(value); }
    void real(double value) {
        StoreNumber(take(8), std::bit_cast<std::uint64_t>(value), ByteOrder::LittleEndian);
    }
    template <std::size_t N> void text(const Text<N>& value) {
        const std::string_view text = value.view();
        std::memcpy(take(N), text.data(), text.size());
    }
    const std::byte* end() const { return at_; }

private:
    std::byte* take(std::size_t size) { return std::exchange(at_, at_ + size); }
    std::byte* at_;
};

// Behind magic and version.
template <class Codec, class Params, class Offsets>
void WalkHeader(Codec& codec, Params& params, Offsets& offsets) {
    const bool wide = params.version >= 4;
    std::int64_t data = SQGF_headerSize;
    char reserved = 0;
    codec.number(params.lines);
    codec.number(params.bytesPerLine);
    codec.real(params.linesCMx);
    codec.real(params.linesCMy);
    codec.offset32(offsets.lineDir, !wide);
    codec.offset32(data, true);
    codec.offset32(offsets.tagList, !wide);
    codec.character(params.auxChar);
    codec.boolean(params.inverse);
    codec.coding(params.coding);
    codec.character(reserved);
    codec.real(params.laserIntensityFactor);
    codec.number(params.auxInt1);
    codec.number(params.auxInt2);
    codec.number(params.auxInt3);
    codec.number(params.auxInt4);
    codec.real(params.axialAdvance);
    codec.real(params.auxReal1);
    codec.real(params.focusAdvance);
    codec.real(params.axialPosition);
    codec.real(params.circumferencePosition);
    codec.real(params.focusOffset);
    codec.text(params.name);
    codec.real(params.auxReal2);
    codec.number(params.auxInt5);
    codec.number(params.axialRepeat);
    codec.number(params.circumferenceRepeat);
    if (wide) {
        codec.number(offsets.lineDir);
        codec.number(data);
        codec.number(offsets.tagList);
        codec.number(offsets.greyLevelDir);
    } else if (params.version == 3) {
        codec.offset32(offsets.greyLevelDir, true);
    }
}

std::size_t OffsetSize(const SQGF& qgf) {
    return qgf.params.version >= 4 ? 8 : 4;
}

// To a directory, if all of it lies in the file.
bool GoToDirectory(BFileIO file, std::int64_t offset, std::size_t size) {
    BFileIO_Seek64(file, 0, SeekOrigin::End);
    if (offset < SQGF_headerSize || offset > BFileIO_GetPos64(file) - static_cast<std::int64_t>(size))
        return false;
    BFileIO_Seek64(file, offset, SeekOrigin::Start);
    return BFileIO_ioError == ioNone;
}

template <class Offset> bool WriteOffsets(BFileIO file, const std::vector<std::int64_t>& lineDir) {
    std::vector<std::byte> block(std::min(blockSize, lineDir.size() * sizeof(Offset)));
    for (std::size_t line = 0; line < lineDir.size();) {
        const std::size_t count = std::min(block.size() / sizeof(Offset), lineDir.size() - line);
        for (std::size_t i = 0; i < count; ++i)
            StoreNumber(&block[i * sizeof(Offset)], static_cast<Offset>(lineDir[line + i]),
                        ByteOrder::BigEndian);
        BFileIO_Write(file, block.data(), count * sizeof(Offset));
        if (BFileIO_bytesTransferred != count * sizeof(Offset)) return false;
        line += count;
    }
    return true;
}

} // namespace

bool SQGF_TakeBytes(SQGF& qgf, BytesOut bytes) {
    if (!qgf.file) return InputStream_Read(qgf.input, bytes);
    BFileIO_Read(qgf.file, bytes.data(), bytes.size());
    return BFileIO_bytesTransferred == bytes.size();
}

bool SQGF_ReadHeader(SQGF& qgf) {
    // A peer that sends something else is told so before it has sent a whole header.
    std::array<std::byte, SQGF_headerSize> block;
    const auto fail = [](SQGFError code) {
        SQGF_Error(code);
        return false;
    };
    if (!SQGF_TakeBytes(qgf, {block.data(), magicAndVersion})) return fail(qgfReadError);
    if (LoadNumber<std::int32_t>(&block[0], ByteOrder::BigEndian) != SQGF_magic) return fail(qgfNoQgfFile);
    SQGFParams& params = qgf.params;
    params.version = LoadNumber<std::int32_t>(&block[4], ByteOrder::BigEndian);
    if (params.version > SQGF_maxVersion) return fail(qgfVersion);
    if (!SQGF_TakeBytes(qgf, {&block[magicAndVersion], block.size() - magicAndVersion}))
        return fail(qgfReadError);

    Reader reader(&block[magicAndVersion]);
    WalkHeader(reader, params, qgf.offsets);
    if (params.lines < 0 || params.bytesPerLine < 0) return fail(qgfReadError);
    if (params.lines > SQGF_maxLines) return fail(qgfLineDirectory);
    return true;
}

std::size_t SQGF_EncodeHeader(const SQGFParams& params, const SQGFOffsets& offsets,
                              std::array<std::byte, SQGF_headerSize>& block) {
    block = {};
    Writer writer(block.data());
    writer.number(SQGF_magic);
    writer.number(params.version);
    WalkHeader(writer, params, offsets);
    return static_cast<std::size_t>(writer.end() - block.data());
}

bool SQGF_RewriteHeader(BFileIO file, const SQGFParams& params, const SQGFOffsets& offsets) {
    std::array<std::byte, SQGF_headerSize> block;
    SQGF_EncodeHeader(params, offsets, block);
    BFileIO_Seek64(file, 0, SeekOrigin::Start);
    if (BFileIO_ioError != ioNone) return false;
    BFileIO_Write(file, block.data(), block.size());
    return BFileIO_bytesTransferred == block.size();
}

bool SQGF_FitOffsets(std::int32_t& version, std::int64_t end) {
    if (end <= std::numeric_limits<std::int32_t>::max()) return true;
    if (version < 3) return false; // the next ones pack their lines
    version = std::max(version, 4);
    return true;
}

bool SQGF_ReadLineDir(SQGF& qgf) {
    const std::size_t size = static_cast<std::size_t>(qgf.params.lines) * OffsetSize(qgf);
    if (!GoToDirectory(qgf.file, qgf.offsets.lineDir, size)) return false;
    try {
        qgf.storedLineDir = std::make_unique_for_overwrite<std::byte[]>(size);
    } catch (const std::bad_alloc&) {
        return false;
    }
    BFileIO_Read(qgf.file, qgf.storedLineDir.get(), size);
    return BFileIO_bytesTransferred == size;
}

bool SQGF_WriteLineDir(BFileIO file, const std::vector<std::int64_t>& lineDir, std::int32_t version) {
    return version >= 4 ? WriteOffsets<std::int64_t>(file, lineDir)
                        : WriteOffsets<std::int32_t>(file, lineDir);
}

std::int32_t SQGF_ListedLines(const SQGF& qgf) {
    return qgf.storedLineDir ? qgf.params.lines : static_cast<std::int32_t>(qgf.lineDir.size());
}

std::int64_t SQGF_RecordOffset(const SQGF& qgf, std::int32_t line) {
    const auto index = static_cast<std::size_t>(line);
    if (!qgf.storedLineDir) return qgf.lineDir[index];
    const std::byte* stored = &qgf.storedLineDir[index * OffsetSize(qgf)];
    return OffsetSize(qgf) == 8 ? LoadNumber<std::int64_t>(stored, ByteOrder::BigEndian)
                                : LoadNumber<std::int32_t>(stored, ByteOrder::BigEndian);
}

std::int64_t SQGF_RecordLength(const SQGF& qgf, std::int32_t line) {
    const std::int64_t begin = SQGF_RecordOffset(qgf, line);
    const std::int64_t end =
        line + 1 < SQGF_ListedLines(qgf) ? SQGF_RecordOffset(qgf, line + 1) : qgf.offsets.lineDir;
    return begin < 0 || end < 0 ? -1 : end - begin;
}

bool SQGF_UseGreyLevelDir(const SQGF& qgf) {
    return qgf.file && qgf.params.version >= 3 && qgf.params.coding == SQGFCoding::Greyscale;
}

bool SQGF_ReadGreyLevelDir(SQGF& qgf) {
    const auto lines = static_cast<std::size_t>(SQGF_ListedLines(qgf));
    const std::size_t size = lines * sizeof(SQGFGreyLevels);
    if (!GoToDirectory(qgf.file, qgf.offsets.greyLevelDir, size)) return false;
    try {
        qgf.greyLevelDir.resize(lines);
    } catch (const std::bad_alloc&) {
        return false;
    }
    BFileIO_Read(qgf.file, qgf.greyLevelDir.data(), size);
    return BFileIO_bytesTransferred == size;
}

bool SQGF_WriteGreyLevelDir(const SQGF& qgf) {
    const std::size_t size = qgf.greyLevelDir.size() * sizeof(SQGFGreyLevels);
    BFileIO_Write(qgf.file, qgf.greyLevelDir.data(), size);
    return BFileIO_bytesTransferred == size;
}
