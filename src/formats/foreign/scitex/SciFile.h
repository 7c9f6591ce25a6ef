// What the kinds of Scitex files have in common. Nothing here raises an error.
#pragma once

#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/common/Placement.h"
#include "formats/foreign/scitex/SciSUPP.h"

#include <optional>

struct SScan;

inline constexpr std::int32_t SciFile_mostChannels = 16;
inline constexpr std::int32_t SciFile_largestContone = 140000; // of a side; of pages, too
inline constexpr std::int32_t SciFile_largestLinework = 960000;
inline constexpr std::int64_t SciFile_headerSize = 2048;

enum class SciPlace : bool { PlainFile, Disk }; // see SciUFS.h

// A plain file stands at the offset, whose sign doesn't count; files on disks at their start.
bool SciFile_Open(FormatInput& input, std::string_view name, SciPlace place, std::int64_t offset = 0);

// Of a picture or of linework. FALSE for another type, and for sizes beyond its limits.
bool SciFile_ReadHeader(FormatInput& input, SciFileType type, SciImage& image, std::uint8_t& colours);

// The header tells the name; the path is where the bytes go. Too few names of colours give the usual ones.
bool SciFile_Create(FormatOutput& output, std::string_view path, std::string_view name, SciFileType type,
                    SciImage image, std::uint8_t colours);

// A page has one linework of its own size, and one picture somewhere in it.
struct SciPage {
    std::int32_t channels = 0;
    double width = 0, height = 0; // millimetres
    double x = 0, y = 0;          // of the picture, from the left and the top
    std::string lwName, ctName;

    // In the pixels of the picture, which the offsets are rounded to by adding a half. Nothing for a page or
    // offsets that are too large.
    std::optional<Placement> Place(const SciImage& picture, double (*whole)(double)) const;
};
bool SciFile_ReadPage(FormatInput& input, SciPage& page);

// The lines of a picture as they lie on its page, with white around them. They are stored from the top,
// channel after channel, each with an even number of bytes.
class SciLines {
public:
    SciLines() = default;
    SciLines(FormatInput input, const SciImage& picture, const std::optional<Placement>& placement);

    // FALSE behind the last line and for a scan without room; also, with white, where the file is cut.
    bool Read(SScan& scan);
    bool Skip();

private:
    FormatInput input_;
    std::int64_t start_ = 0;
    std::int32_t channels_ = 0;
    Placement placement_;
    std::int32_t rowsLeft_ = 0;
};
