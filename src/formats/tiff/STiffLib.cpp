// Opening, creating and closing.
#include "formats/tiff/STiffLib.h"

#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "formats/tiff/STiffLibHandle.h"

#include <algorithm>
#include <cstdio>
#include <fcntl.h>
#include <unistd.h>

constinit STiffLibError STiffLib_error = STiffLibError::None;

namespace {

using enum STiffLibError;

constexpr std::size_t stripSize = 512 << 10;

constinit bool initialised = false;
constinit TIFFExtendProc parentTagExtender = nullptr;
constinit char complaint[256] = "";
constinit bool warningsCount = false;

constinit char angleName[] = "LDFAngle", lengthName[] = "HQH ImageLength", offsetsName[] = "HQH StripOffsets",
               countsName[] = "HQH StripByteCounts";
constexpr TIFFFieldInfo privateTags[] = {
    {Tiff_tagLDFAngle, 1, 1, TIFF_RATIONAL, FIELD_CUSTOM, true, false, angleName},
    {Tiff_tagHQHLength, 1, 1, TIFF_LONG, FIELD_CUSTOM, true, false, lengthName},
    {Tiff_tagHQHOffsets, TIFF_VARIABLE2, TIFF_VARIABLE2, TIFF_LONG, FIELD_CUSTOM, true, true, offsetsName},
    {Tiff_tagHQHByteCounts, TIFF_VARIABLE2, TIFF_VARIABLE2, TIFF_LONG, FIELD_CUSTOM, true, true, countsName}};

void TagExtender(TIFF* tiff) {
    TIFFMergeFieldInfo(tiff, privateTags, std::size(privateTags));
    if (parentTagExtender) parentTagExtender(tiff);
}

// libtiff would print both; but files are also opened just to see whether they are TIFF.
[[gnu::format(printf, 2, 0)]] void NoteError(const char*, const char* format, va_list values) {
    std::vsnprintf(complaint, sizeof complaint, format, values);
}

[[gnu::format(printf, 2, 0)]] void TakeWarning(const char* module, const char* format, va_list values) {
    if (warningsCount) return NoteError(module, format, values);
    if (!Debug_debug) return;
    char text[256];
    std::vsnprintf(text, sizeof text, format, values);
    Debug_WriteStringLn(text);
}

bool Refuse(const STiffLib& file, std::string_view reason) {
    OutIn_WriteStringLn(FileIO_stderr, reason);
    return STiffLib_Error(NotSupported, file.name);
}

bool DumpAndFail(const STiffLib& file, STiffLibError code) {
    STiffLib_Dump(file.tiff, FileIO_stderr, file.info);
    return STiffLib_Error(code, file.name);
}

bool PrepareRows(STiffLib& file, bool bottomTop) {
    const STiffLibInfo& info = file.info;
    const bool planar = info.planarConfiguration != PLANARCONFIG_CONTIG;
    if (info.photometric == PHOTOMETRIC_YCBCR && info.samplesPerPixel > 1) {
        const bool decoderConverts = info.compression == COMPRESSION_JPEG && !planar;
        if (decoderConverts) TIFFSetField(file.tiff, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
        file.fromYCbCr = !decoderConverts;
    }
    file.rowSize = file.fromYCbCr ? std::size_t{4} * info.width : STiffLib_BufferSize(file.tiff, true, info);
    if (file.rowSize == 0) return STiffLib_Error(NoInfo, file.name);
    file.directRows = STiffLib_RandomSequencePossible(info);
    file.keepsStrip = file.fromYCbCr;

    if (bottomTop && info.compression == COMPRESSION_OJPEG && info.rowsPerStrip < info.length) {
        return Refuse(file,
                      "Sequence 'bottomTop' not possible: old-style JPEG"); // libtiff would mix up the strips
    }
    if (bottomTop && !file.directRows) {
        const std::string impossible = "Sequence 'bottomTop' not possible:";
        if (planar) return Refuse(file, impossible + " planarConfiguration # 1");
        if (info.rowsPerStrip > STiffLib_largestStrip / file.rowSize)
            return Refuse(file, impossible + " stripBuffer > 16 MB");
        file.keepsStrip = true;
    }
    file.readers.push_back({file.tiff});
    const std::size_t readers = planar && info.rowsPerStrip > 1 && !file.fromYCbCr ? info.samplesPerPixel : 1;
    while (file.readers.size() < readers) {
        TIFF* again = STiffLib_LibOpen(file.name, STiffLibMode::Read, false);
        if (!again) return STiffLib_Error(NotOpened, file.name);
        file.readers.push_back({again});
        if (STiffLib_BufferSize(again, true, info) != file.rowSize)
            return STiffLib_Error(NotOpened, file.name); // replaced
    }
    return true;
}

bool Examine(STiffLib& file, bool bottomTop, bool dump) {
    if (DirAcces_Access(file.name, AccessMode::Read))
        file.tiff = STiffLib_LibOpen(file.name, STiffLibMode::Read, false);
    if (!file.tiff) return STiffLib_Error(NotOpened, file.name);
    if (STiffLib_IsHellHQH(file.tiff))
        return Refuse(file, file.name + ": cannot open Hell HQH TIFF using libtiff");
    STiffLibInfo& info = file.info;
    if (!STiffLib_GetTiffInfo(file.tiff, info)) return STiffLib_Error(NoInfo, file.name);
    if (!STiffLib_Supported(file.tiff, STiffLibMode::Read, info)) return DumpAndFail(file, NotSupported);
    if (info.photometric == PHOTOMETRIC_PALETTE &&
        !STiffLib_GetLUT(file.tiff, std::size_t{1} << info.bitsPerSample, file.lut)) {
        return DumpAndFail(file, NoPalette);
    }
    if (dump)
        STiffLib_Dump(file.tiff, FileIO_stderr, info); // reads the directory anew, so before any setting
    file.zeroIsWhite = STiffLib_ZeroIsWhite(info);
    return PrepareRows(file, bottomTop);
}

Owned<STiffLib> NewHandle(std::string_view name) {
    STiffLib_error = None;
    complaint[0] = '\0';
    auto file = MakeOwned<STiffLib>();
    file->name = name;
    return file;
}

STiffLibInfo InfoOf(const STiffLibCreateOptions& options) {
    constexpr std::uint32_t codes[] = {COMPRESSION_NONE,      COMPRESSION_CCITTRLE, COMPRESSION_CCITTFAX3,
                                       COMPRESSION_CCITTFAX4, COMPRESSION_LZW,      COMPRESSION_JPEG,
                                       COMPRESSION_PACKBITS,  COMPRESSION_DEFLATE};
    const auto kind = static_cast<std::size_t>(options.compression);
    const bool fax = options.compression >= STiffLibCompression::Huffman &&
                     options.compression <= STiffLibCompression::Group4;
    STiffLibInfo info{.width = options.width,
                      .length = options.length,
                      .channels = options.channels,
                      .xResolution = options.xResolution,
                      .yResolution = options.yResolution,
                      .bitsPerSample = fax ? 1 : options.bitsPerSample,
                      .samplesPerPixel = options.channels,
                      .compression = kind < std::size(codes) ? codes[kind] : COMPRESSION_NONE,
                      .resolutionUnit = options.resolutionUnit,
                      .orientation = options.orientation,
                      .ldfAngle = options.ldfAngle};
    info.photometric = options.channels == 3   ? PHOTOMETRIC_RGB
                       : options.channels == 4 ? PHOTOMETRIC_SEPARATED
                       : options.minIsWhite    ? PHOTOMETRIC_MINISWHITE
                                               : PHOTOMETRIC_MINISBLACK;
    const std::size_t rowSize = (std::size_t{info.width} * info.bitsPerSample * info.samplesPerPixel + 7) / 8;
    info.rowsPerStrip =
        static_cast<std::uint32_t>(std::max<std::size_t>(stripSize / std::max<std::size_t>(rowSize, 1), 1));
    if (info.compression == COMPRESSION_JPEG) info.rowsPerStrip = std::max(info.rowsPerStrip / 8 * 8, 8u);
    info.description.set(options.description);
    info.software.set(options.software);
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTimeUTC(date, time);
    info.dateTime.set(SPrintf_Format("%04d:%02d:%02d %02d:%02d:%02d", date.year, date.month, date.day,
                                     time.hour, time.minute, time.second));
    return info;
}

bool Begin(STiffLib& file, const STiffLibCreateOptions& options) {
    const STiffLibInfo& info = file.info = InfoOf(options);
    if (!STiffLib_Supported(nullptr, STiffLibMode::Write, info))
        return STiffLib_Error(NotSupported, file.name);
    file.tiff = STiffLib_LibOpen(file.name, STiffLibMode::Write, options.bigTIFF);
    if (!file.tiff) return STiffLib_Error(NotCreated, file.name);
    if (!STiffLib_SetTags(file.tiff, info)) return STiffLib_Error(TagsNotWritten, file.name);
    if (!TIFFIsCODECConfigured(static_cast<std::uint16_t>(info.compression)))
        return STiffLib_Error(CompressionRefused, file.name);
    if (!options.profileName.empty() && !STiffLib_EmbedProfile(file.tiff, options.profileName)) {
        return STiffLib_Error(ProfileNotEmbedded, file.name);
    }
    file.written = true;
    file.bigTIFF = options.bigTIFF;
    file.zeroIsWhite = STiffLib_ZeroIsWhite(info);
    file.rowSize = STiffLib_BufferSize(file.tiff, false, info);
    return true;
}

// libtiff stops by itself before the strip that would pass it.
bool AtClassicLimit(const STiffLib& file) {
    const std::uint64_t size = TIFFGetSizeProc(file.tiff)(TIFFClientdata(file.tiff));
    return !file.bigTIFF && size + 2 * TIFFStripSize64(file.tiff) + stripSize > Tiff_largestFile;
}

bool IsThere(const STiffLib* file) {
    STiffLib_error = None;
    return file || STiffLib_Error(NullHandle, "");
}

} // namespace

bool STiffLib_Error(STiffLibError code, std::string_view name) {
    STiffLib_error = code;
    if (complaint[0] != '\0') Messages_SupplyAdditionalInfo(complaint);
    complaint[0] = '\0';
    if (!name.empty()) Messages_SupplyAdditionalInfo(name);
    Messages_Error("STiffLib", static_cast<std::uint32_t>(code));
    return false;
}

bool STiffLib_ReadSound(const STiffLib& file, FunctionRef<bool()> read) {
    complaint[0] = '\0';
    warningsCount = STiffLib_IsFax(file.info) || file.info.compression == COMPRESSION_CCITTRLEW;
    const bool done = read();
    warningsCount = false;
    return done && complaint[0] == '\0';
}

void STiffLib_Init() {
    if (std::exchange(initialised, true)) return;
    parentTagExtender = TIFFSetTagExtender(TagExtender);
    TIFFSetErrorHandler(NoteError);
    TIFFSetWarningHandler(TakeWarning);
}

bool STiffLib_BigTIFFEnabled() {
    constexpr std::string_view word = "Version ";
    std::string_view version = TIFFGetVersion();
    const std::size_t at = version.find(word);
    if (at == npos) return false;
    version.remove_prefix(at + word.size());
    std::uint32_t major = 0;
    return BConvert_StrToCard(version, major) && major > 3;
}

TIFF* STiffLib_LibOpen(const std::string& name, STiffLibMode mode, bool bigTIFF) {
    STiffLib_Init();
    // "m": not mapped. A mapped file that somebody cuts or rewrites would end the program with a bus error.
    std::string letters = {"rwa"[static_cast<std::size_t>(mode)], 'm'};
    if (bigTIFF && mode != STiffLibMode::Read) {
        if (!STiffLib_BigTIFFEnabled()) {
            Messages_SupplyAdditionalInfo("BigTIFF not supported by libtiff version");
            return nullptr;
        }
        letters += '8';
    }
    TIFF* tiff = TIFFOpen(name.c_str(), letters.c_str());
    if (tiff) fcntl(TIFFFileno(tiff), F_SETFD, FD_CLOEXEC);
    return tiff;
}

Owned<STiffLib> STiffLib_Open(std::string_view name, bool bottomTop, bool dump) {
    auto file = NewHandle(name);
    if (!Examine(*file, bottomTop, dump)) return nullptr;
    return file;
}

Owned<STiffLib> STiffLib_OpenBM8(std::string_view name, bool dump) {
    auto file = STiffLib_Open(name, false, dump);
    if (file) file->reduced = file->info.bitsPerSample == 1;
    return file;
}

Owned<STiffLib> STiffLib_Create(std::string_view name, const STiffLibCreateOptions& options) {
    auto file = NewHandle(name);
    if (!Begin(*file, options)) return nullptr;
    return file;
}

void Free(STiffLib* file) noexcept {
    for (std::size_t i = 1; i < file->readers.size(); ++i) TIFFClose(file->readers[i].tiff);
    if (file->tiff) TIFFClose(file->tiff);
    FreeRecord(file);
}

void STiffLib_Close(Owned<STiffLib>& handle) {
    STiffLib_error = None;
    const Owned<STiffLib> file = std::move(handle);
    if (!file || !file->written) return;

    // TIFFClose would not tell whether the last strip and the directory have arrived.
    const bool atLimit = AtClassicLimit(*file); // the flush forgets the tags
    bool whole = TIFFFlush(file->tiff) == 1 && !file->failed;
    const int descriptor = TIFFFileno(file->tiff);
    TIFFCleanup(std::exchange(file->tiff, nullptr));
    whole = close(descriptor) == 0 && whole;
    if (!whole && atLimit) Messages_SupplyAdditionalInfo("Maximum TIFF file size exceeded");
    if (!whole) STiffLib_Error(WriteFailed, file->name);
}

bool STiffLib_GetInfo(const STiffLib* file, STiffLibInfo& info) {
    if (!IsThere(file)) return false;
    info = file->info;
    if (file->reduced) {
        info.width /= 8;
        info.length /= 8;
        info.xResolution /= 8;
        info.yResolution /= 8;
        info.bitsPerSample = 8;
    }
    return true;
}

std::span<const std::byte> STiffLib_GetEmbeddedProfile(const STiffLib* file) {
    return IsThere(file) ? STiffLib_GetICCProfile(file->tiff) : std::span<const std::byte>();
}
