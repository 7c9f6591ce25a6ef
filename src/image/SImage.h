// An open image of any format, and what its format's driver does for it.
//
// Callers work through the record's procedures; those that the format doesn't serve keep their defaults,
// which refuse or do nothing harmful. Drivers: see SImageFormat.h. Row 0 is the bottom row. Every operation
// clears SImage_imgError first and leaves its failure there; most are also raised, in section "SImage".
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "image/ChannelSet.h"
#include "image/SHypCol.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

struct SScan;
struct ShrScan;

struct SImage;
void Free(SImage* image) noexcept; // closes it; SImage_imgError changes only when that fails
class SImageFile;
void Free(SImageFile* file) noexcept;
struct SImageState;
void Free(SImageState* state) noexcept;

void SImage_Body();

enum SImageError : std::uint8_t { // drivers have further codes
    imgNone = 0,
    imgNoScan = 1, // behind the last one; noted, never raised
    imgTooManyColours = 2,
    imgNoDriver = 3, // from drivers: out of memory, or another failure of their own
    imgUnknownFormat = 4,
    imgWrongAccess = 5,
    imgOpenFailed = 6, // also: can't be read
    imgCreateFailed = 7,
    imgDriverFailed = 8, // also: the access or the order isn't served
    imgNotSupported = 9,
    imgWriteFailed = 10, // also: behind the last scan, or outside the image
    imgWrongChannels = 11,
    imgNoLUT = 12,
    imgTooLarge = 13,
    imgWrongSize = 15,
    imgDamaged = 16,
    imgNoSize = 19,
    imgScanTooShort = 20
};
extern std::uint8_t SImage_imgError;
void SImage_Error(std::uint8_t code);
void SImage_SupplyErrorInfos(const SImage& image); // what the error that follows is about

enum class SImageAccess : std::uint8_t { Read = 0, Write = 1, Update = 2 };

enum class SImageScanOrder : std::uint8_t {
    TopBottom = 0,
    BottomTop = 1,
    Random = 2,
    LeftRight = 3, // from here on columns
    RightLeft = 4,
    RandomVert = 5,
    SuperRandom = 6 // rows and columns
};

// The codes behind these, up to 127, belong to drivers that were registered.
enum class SImageFormatCode : std::uint8_t {
    Rgb = 0,
    Qif = 1,
    Qlf = 2,
    Display = 3,
    Window = 4,
    Tf = 6,
    Rla = 7,
    Tga = 8,
    Pixmap = 9,
    Rn6 = 10,
    Tiff = 11,
    Eps = 12,
    Ps = 13,
    Shut = 14,
    Pcx = 15,
    Dras = 16,
    Stork = 17,
    Pipe = 18,
    Yade = 19,
    NullDevice = 20,
    NgsCT = 21,
    NgsPC = 22,
    NgsLW = 23,
    SciFP = 24,
    UfsFP = 25,
    SciCT = 26,
    SciLW = 27,
    SciExtendedLW = 28,
    UfsCT = 29,
    UfsLW = 30,
    UfsExtendedLW = 31,
    NativeCT = 32,
    Extern = 33,
    TitCT = 34,
    TitLW = 35,
    TitHC = 36,
    TitFP = 37,
    QhfR = 38,
    QhfX = 39,
    Cnt = 40,
    Qgf = 41,
    Qtf = 42,
    Ldf = 43,
    C2net = 44,
    Len = 45,
    OeeCT = 46,
    OeeLW = 47,
    Prf = 48,
    PrfS = 49,
    Multi = 50,
    Osocks = 51,
    Bitmap = 52,
    Ppf = 53,
    Pmf = 54,
    None = 55,      // also: recognise it by the name
    Separated = 56, // one file for each channel
    Meta = 57,
    FirstRegistered // a new format goes in front of it
};

// The colours of an indexed image, by their numbers.
using SImageLUT = std::array<SHypColPixel, 256>;

// What a format can do, for reading or for writing.
struct SImageCaps {
    std::string name; // of the file that was asked for
    bool indexed = false;
    ChannelSet channelCounts; // member n - 1: an image may have n channels
    bool channelSelectable = false;
    bool canAddChannels = false;
    std::array<bool, 7> orders = {}; // by SImageScanOrder
    std::array<bool, 7> indexedOrders = {};
    bool tags = false;
};

// The defaults. A slot that still holds one isn't served by the driver.
void SImage_NullReadScan(SImage& image, SScan* scan);
void SImage_NullWriteScan(SImage& image, const SScan* scan);
ShrScan* SImage_NullReadHRScan(SImage& image);
void SImage_NullSkipScan(SImage& image);
void SImage_NullGetRandomScan(SImage& image, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan);
void SImage_NullPutRandomScan(SImage& image, std::int32_t x, std::int32_t y, std::int32_t count,
                              const SScan* scan);
void SImage_NullAddChannels(SImage& image, std::int32_t count);
void SImage_NullGetLUTproc(SImage& image, std::size_t& colours, std::size_t& channels, SImageLUT& lut);
void SImage_NullSetLUTproc(SImage& image, std::size_t colours, std::size_t channels, const SImageLUT& lut);
std::span<const std::byte> SImage_NullGetEmbeddedProfile(SImage& image);
void SImage_GetOutputIntent(SImage& image, TextOut text); // a tag, like the next
void SImage_SetOutputIntent(SImage& image, std::string_view text);
void SImage_NullPutTag(SImage& image, std::string_view name, BytesIn data);
bool SImage_NullGetTag(SImage& image, std::string_view name, std::string& data);
void SImage_NullDestroyTag(SImage& image, std::string_view name);
bool SImage_NullGetFirstTag(SImage& image, std::string& name, std::string& data);
bool SImage_NullGetNextTag(SImage& image, std::string& name, std::string& data);
std::size_t SImage_NullTagSize(SImage& image);

struct SImageProcs {
    // The next scan in the image's sequence.
    void (*readScan)(SImage& image, SScan* scan) = SImage_NullReadScan;
    ShrScan* (*readHRScan)(SImage& image) = SImage_NullReadHRScan; // the driver's own line, or null
    void (*skipScan)(SImage& image) = SImage_NullSkipScan;
    void (*writeScan)(SImage& image, const SScan* scan) = SImage_NullWriteScan;

    // A part of row y from column x on, or of column x from row y on. The scans of images in the order
    // RandomVert are columns.
    using Get = void (*)(SImage& image, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan);
    using Put = void (*)(SImage& image, std::int32_t x, std::int32_t y, std::int32_t count,
                         const SScan* scan);
    Get getScan = SImage_NullGetRandomScan;
    Get getColumn = SImage_NullGetRandomScan;
    Put putScan = SImage_NullPutRandomScan;
    Put putColumn = SImage_NullPutRandomScan;

    void (*addChannels)(SImage& image, std::int32_t count) = SImage_NullAddChannels;

    void (*getLUT)(SImage& image, std::size_t& colours, std::size_t& channels,
                   SImageLUT& lut) = SImage_NullGetLUTproc;
    void (*setLUT)(SImage& image, std::size_t colours, std::size_t channels,
                   const SImageLUT& lut) = SImage_NullSetLUTproc;
    std::span<const std::byte> (*getEmbeddedProfile)(SImage& image) = SImage_NullGetEmbeddedProfile;
    void (*getOutputIntent)(SImage& image, TextOut text) = SImage_GetOutputIntent;
    void (*setOutputIntent)(SImage& image, std::string_view text) = SImage_SetOutputIntent;

    // Tags are bytes under a name. The walk delivers them one by one; tagSize is that of the next one.
    void (*putTag)(SImage& image, std::string_view name, BytesIn data) = SImage_NullPutTag;
    bool (*getTag)(SImage& image, std::string_view name, std::string& data) = SImage_NullGetTag;
    void (*destroyTag)(SImage& image, std::string_view name) = SImage_NullDestroyTag;
    bool (*getFirstTag)(SImage& image, std::string& name, std::string& data) = SImage_NullGetFirstTag;
    bool (*getNextTag)(SImage& image, std::string& name, std::string& data) = SImage_NullGetNextTag;
    std::size_t (*tagSize)(SImage& image) = SImage_NullTagSize;
};

struct SImage : SImageProcs {
    SImageAccess access = SImageAccess::Read;
    SImageScanOrder sequence = SImageScanOrder::TopBottom;
    std::string name;
    std::string baseName; // without directory and suffix
    std::string suffix;   // with its dot
    std::string specialOptions;
    std::int32_t horiRes = 0; // pixels of a row
    std::int32_t vertRes = 0; // rows
    std::int32_t channels = 0;
    double linesCMx = 120;
    double linesCMy = 120;
    std::int32_t bitDepth = 8;         // 1: bilevel
    std::uint8_t compressionClass = 0; // 0: stored plain
    bool expandLUT = false;            // colours instead of their numbers
    ChannelSet selectedChannels;       // scans have only these
    bool channelSelectable = false;
    bool bilevel = false;
    std::int32_t currentRow = 0; // of the next scan in the sequence
    std::int32_t currentColumn = 0;
    SImageFormatCode format = SImageFormatCode::None;
    bool indexed = false;
    bool lutOverflow = false; // more colours were written than the table holds
    bool hasTags = false;
    std::string creator;

    Owned<SImageFile> file;   // the driver's
    Owned<SImage> inner;      // the image that this one stands for
    Owned<SImageState> state; // the image object's own: new files, failures, scans for converting
};

inline constexpr std::size_t SImage_creatorLength = 128;

// For the next image that is opened or created, and for the next that is created.
void SImage_SetLineRes(double x, double y); // lines per cm
void SImage_SetCreator(std::string_view text);

// For opening and creating: a record that a driver can fill, and the creator that was set, once.
Owned<SImage> SImage_NewRecord(std::string_view specialOptions); // they may begin with the resolution
std::string SImage_TakeCreator();

// ---- Opening and closing. The format is told by the name; null on failure -------------------------------

// The driver gets the options of SISOpt. A name like "command pipe.dev" runs the command.
Owned<SImage> SImage_Open(std::string_view name, bool expandLUT, SImageAccess access, SImageScanOrder order);
Owned<SImage> SImage_TypedOpen(std::string_view name, bool expandLUT, SImageAccess access,
                               SImageScanOrder order, SImageFormatCode format);
// For names that were read from a file: never runs a command.
Owned<SImage> SImage_OpenStored(std::string_view name, bool expandLUT, SImageAccess access,
                                SImageScanOrder order);

// Without the option z or f the file has a temporary name until it is closed, and is whole.
Owned<SImage> SImage_Create(std::string_view name, std::int32_t width, std::int32_t height,
                            std::int32_t channels, SImageAccess access, SImageScanOrder order,
                            std::string_view options);
void SImage_Close(Owned<SImage>& image);   // leaves an error when any scan was lost
void SImage_Discard(Owned<SImage>& image); // gives up a new image: no file stays, and nothing fails
void SImage_Remove(std::string_view name, std::string_view options); // with its companion files
void SImage_RemoveTmpFiles();                                        // of images that were never closed

void SImage_InquireCapabilities(std::string_view name, SImageAccess access, std::string_view options,
                                std::int32_t channels, SImageCaps& caps);
void SImage_GetLimits(std::string_view name, std::int32_t& width, std::int32_t& height);

// Also of PostScript and PDF files, which are measured by outside tools. Raises nothing.
bool SImage_GetResolution(std::string_view name, std::int32_t& width, std::int32_t& height,
                          std::int32_t& channels, double& linesCMx, double& linesCMy, double& widthCM,
                          double& heightCM);

// ---- Open images ----------------------------------------------------------------------------------------

// A scan's channels are the selected ones in their order.
void SImage_SelectChannels(SImage* image, const ChannelSet& set);
bool SImage_SequencePossible(const SImage* image, SImageScanOrder order);
