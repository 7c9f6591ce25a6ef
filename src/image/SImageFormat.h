// What a format's driver is made of. It does only what its format alone knows; formats/drivers/own/SIqtf.cpp
// and formats/drivers/devices/SIpipe.cpp are examples.
//
//     class File : public SImageFile {
//     public:
//         bool Read(SImage&, const SImageSpan& span, SScan& scan) override { ... return input.ok(); }
//         FormatInput input;
//     };
//     bool SIxyz_Open(SImage& image, std::string_view) {
//         File& file = SImage_Attach<File>(image);
//         if (!file.input.Open(image.name) || ...) return false;
//         image.horiRes = ...
//         return true;
//     }
//     constinit const SImageFormat SIxyz_format{.reads = {SImageScanOrder::TopBottom}, .open = SIxyz_Open};
//
// The constant is declared in formats/drivers/Drivers.h and named in formats/drivers/Table.cpp.
//
// The image object, never a driver,
// - refuses orders (error 8), channels (11) and sizes (15) before any file is made, and sizes below 1 after
//   the open (6);
// - installs the procedures for scans, steps, tests ends, ranges and the scan's room, and serves signals;
// - makes up missing channels, and converts runs and bits for drivers that don't take them;
// - after a failed read gives white and error 6, after a failed write error 10, for good and at the close;
// - gives new files their names when all went well, and removes them otherwise;
// - while a driver is at work, refuses to open a command, a ninth level, or a file that is being worked on.
//   The last is allowed to SImage_TypedOpen: a picture opens its page, and the page the picture.
//
// Wherever a driver answers FALSE, an error that it has left in SImage_imgError holds in place of the usual
// one.
#pragma once

#include "base/EnumSet.h"
#include "image/SImage.h"
#include "image/SScan.h"

#include <cstdint>
#include <limits>
#include <string>
#include <string_view>
#include <utility>

using SImageOrders = EnumSet<SImageScanOrder>;
inline constexpr SImageOrders SImage_rowOrders{SImageScanOrder::TopBottom, SImageScanOrder::BottomTop,
                                               SImageScanOrder::Random};
inline constexpr SImageOrders SImage_allOrders = SImageOrders::fromBits(0x7F);

struct SImageFormat {
    // What some file of the format allows; open and create may refuse more. Creating for update needs the
    // order in `updates`. Without any `writes` nothing is tested and create is called, to give its own error.
    SImageOrders reads{}, writes{}, updates{};
    std::int32_t minChannels = 1, maxChannels = 128; // of a new file
    std::int32_t maxWidth = std::numeric_limits<std::int32_t>::max();
    std::int32_t maxHeight = std::numeric_limits<std::int32_t>::max();
    bool indexed = false, tags = false; // answers to inquiries; the record's own flags are set by the driver

    // The record has its names, `format`, access, order and expandLUT; a new one also sizes, resolution and
    // creator. Both attach a file, fill the rest of the record and set the procedures for tags, colours,
    // profiles and high-resolution lines. A procedure for scans that they set stays, too. On failure they
    // just return: the file is destroyed, new files are removed and the error is raised (6 or 7).
    bool (*open)(SImage& image, std::string_view options) = nullptr;   // null: error 6
    bool (*create)(SImage& image, std::string_view options) = nullptr; // null: error 3

    // Corrects what the above has put into the answer. The file, caps.name, need not exist.
    void (*inquire)(SImageAccess access, std::string_view options, SImageCaps& caps) = nullptr;
    void (*remove)(std::string_view name, std::string_view options) = nullptr; // with its companions
    void (*withoutPage)() = nullptr; // called before an open whose options have an "n" that stands alone
};

// Pixels of row y from x to the right, or of column x from y upwards. It lies in the image and isn't empty.
struct SImageSpan {
    bool column = false;
    std::int32_t x = 0, y = 0, count = 0;
};

// One for each open image. In the sequential orders the spans are whole lines and come one after the other.
//
// A scan has exactly the selected channels, room for the span, and its counts set. Only a reader that is
// given a scan with runs sets `entries`, from 0. The runs of a scan to write may not add up: see
// Runs_ForEach. A complaint that spoils nothing (error 2) is left in SImage_imgError with the answer TRUE.
class SImageFile {
public:
    virtual ~SImageFile() = default; // closes what is open, and raises nothing

    virtual bool Read(SImage& image, const SImageSpan& span, SScan& scan);
    virtual bool Skip(SImage& image, const SImageSpan& span); // reads and forgets, unless `anywhere`
    virtual bool Write(SImage& image, const SImageSpan& span, const SScan& scan);
    virtual bool Finish(SImage& image); // at the close, of read images too; not after a failure
    virtual void Selected(SImage&) {}   // after every selection of channels

    // Behind the last line or outside the image: reading notes error 1, writing raises 10.
    virtual void Outside(SImage& image, bool writing);

    bool runs = false;     // takes scans with runs, as well as pixels
    bool bits = false;     // takes 1-bit scans, as well as bytes
    bool raw = false;      // gets the caller's scan as it is: no test of room, no conversion, no counts
    bool anywhere = false; // reads any span in the sequential orders, too, and in a new file's random orders
    bool padded = true; // the lines that a new image lacks are written before Finish, unless raw or anywhere
    std::uint8_t white = 255; // of those lines, of missing channels and of failed reads

    std::size_t givenChannels = 0; // during Write: those that were not made up
};

template <class File, class... Values> File& SImage_Attach(SImage& image, Values&&... values) {
    File* file = MakeOwned<File>(std::forward<Values>(values)...).release();
    image.file = Owned<SImageFile>(file);
    return *file;
}

template <class File> File& SImage_FileOf(SImage& image) {
    return static_cast<File&>(*image.file);
}

// The path under which to write the file that shall have this name: image.name, which is always the final
// one, or a companion's. It has no suffix. With the option z or f it is the name itself. The same name gives
// the same path again; Finish may still ask for new ones.
std::string SImage_NewFile(SImage& image, std::string_view name);
// Written under its own name; removed after a failure, and without z or f when the program ends meanwhile.
void SImage_NewFileInPlace(SImage& image, std::string_view name);
// An older file that the new ones stand for under other names. It goes when they have them.
void SImage_ReplaceFile(SImage& image, std::string_view name);

bool SImage_IsNew(const SImage& image); // created, not opened
void SImage_Rewind(SImage& image);      // to the first line of its order

// For the procedures that a driver sets itself, like readHRScan: the next line of a sequential order, and the
// step behind it. FALSE behind the last.
bool SImage_NextSpan(const SImage& image, SImageSpan& span);
void SImage_Step(SImage& image);

// An image that stands for another: it has its names and sizes, and every procedure that the inner one serves
// leads there, as does the selection of channels. Replace some; attach a file for data of your own, whose
// Finish runs before the inner image is closed.
Owned<SImage> SImage_Wrap(Owned<SImage> inner);
void SImage_StandFor(SImage& image, Owned<SImage> inner); // in a driver's open; names and format stay

// Null when nothing serves the code.
const SImageFormat* SImage_FormatOf(SImageFormatCode code);
