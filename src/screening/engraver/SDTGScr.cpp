#include "screening/engraver/SDTGScr.h"

#include "base/Near.h"
#include "base/Owned.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "containers/text/SDataIOFields.h"
#include "screening/PixelCount.h"
#include "screening/engraver/SMstScr.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::string_view mdcAngles[] = {"mdcAngle_no", "mdcAngle_0", "mdcAngle_1",
                                          "mdcAngle_2",  "mdcAngle_3", "mdcAngle_4"};
constexpr std::string_view engraverTypes[] = {"DTG_Helioklischograph", "GravoStar"};
constexpr std::string_view listFiles[] = {"heliosc1.buf", "gravosc1.buf"};

constinit Lasting<std::array<SDTGScrStdScreens, 3>> lists; // the last one stays empty

struct Seen {
    bool standard = false, free = false;
};

void Fields(SDataIOFields& io, SDTGScrScreen& s, Seen& seen) {
    const bool isFree = s.mdcAngle == SDTGScrMDCAngle::No;
    if (io.when(!isFree))
        seen.standard |= io("MDCANGLE", s.mdcAngle, mdcAngles) || io("MDCSCREEN", s.mdcScreen);
    if (io.when(isFree)) seen.free |= io("ANGLE", s.angle) || io("FREQUENCY", s.frequency);
    io("ENGRAVERTYPE", s.engraverType, engraverTypes);
}

bool SkipBehind(BFileIO file, std::string_view beginning) {
    for (Text<128> line; BOutIn_ReadString(file, line);) {
        StringOp_LowShift(line);
        if (line.view().starts_with(beginning)) return true;
    }
    return false;
}

// Each number is followed by the caption of the next one.
bool ReadGroup(BFileIO file, SDTGScrStdScreen::Group& group) {
    const auto skipCaption = [&] { return BOutIn_ReadLn(file) && BOutIn_ReadLn(file); };
    if (!SkipBehind(file, "vibra") || !BOutIn_ReadInt(file, group.engravingFrequency) || !skipCaption() ||
        !BOutIn_ReadReal(file, group.cellLength) || !skipCaption() ||
        !BOutIn_ReadReal(file, group.columnPitch))
        return false;
    skipCaption();
    return true;
}

} // namespace

void SDTGScr_Generate(SIdPoolId key, const SDTGScrScreen& screen) {
    Seen seen;
    SDataIO_Generate(key, screen, [&](SDataIOFields& io, SDTGScrScreen& s) { Fields(io, s, seen); });
}

// A free screen is stored without its MDC angle, and only a free one with angle and frequency.
void SDTGScr_Parse(SDTGScrScreen& screen) {
    Seen seen;
    SDataIO_Parse(screen = {}, [&](SDataIOFields& io, SDTGScrScreen& s) { Fields(io, s, seen); });
    if (seen.free && !seen.standard) screen.mdcAngle = SDTGScrMDCAngle::No;
}

bool SDTGScr_ParseField(SDTGScrScreen& screen, SIdPoolId key) {
    Seen seen;
    return SDataIO_TryField(key, [&](SDataIOFields& io) { Fields(io, screen, seen); });
}

bool SDTGScr_Equal(const SDTGScrScreen& a, const SDTGScrScreen& b) {
    using S = SDTGScrScreen;
    if (a.mdcAngle != b.mdcAngle || a.engraverType != b.engraverType) return false;
    return a.mdcAngle == SDTGScrMDCAngle::No ? Agree(a, b, 1e-8, &S::angle, &S::frequency)
                                             : a.mdcScreen == b.mdcScreen;
}

SDTGScrMDCAngle SDTGScr_GetMDCAngle(double value) {
    for (int code = 0; code <= 5; ++code)
        if (value < code - 0.5) return static_cast<SDTGScrMDCAngle>(code);
    return SDTGScrMDCAngle::No;
}

SDTGScrStdScreens SDTGScr_LoadStdScreens(std::string_view fileName) {
    const ErrorLevel level;
    SDTGScrStdScreens screens;
    BFileIO file = DirAcces_BPathLookup("YOLTENV", fileName, FileAccessMode::Read);
    if (!file) return screens;
    for (SDTGScrStdScreen screen; SkipBehind(file, "name:") && BOutIn_ReadString(file, screen.name);) {
        StringOp_LRStrip(screen.name);
        if (std::ranges::all_of(screen.groups, [&](auto& group) { return ReadGroup(file, group); }))
            screens.push_back(screen);
    }
    BFileIO_Close(file);
    return screens;
}

const SDTGScrStdScreens& SDTGScr_GetStdScreens(SDTGScrEngraverType type) {
    const auto index = static_cast<std::size_t>(type);
    if (index >= std::size(listFiles)) return lists->back();
    SDTGScrStdScreens& list = (*lists)[index];
    if (list.empty()) list = SDTGScr_LoadStdScreens(listFiles[index]);
    return list;
}

const SDTGScrStdScreen* SDTGScr_LookupStdScreen(SDTGScrEngraverType type, std::string_view name) {
    for (const SDTGScrStdScreen& screen : SDTGScr_GetStdScreens(type))
        if (screen.name == name) return &screen;
    return nullptr;
}

std::int32_t SDTGScr_PixelsFromWu(bool helical, double length, double cellLength) {
    const double groups = length / (cellLength * 0.5) / 30;
    const double pixels = helical ? std::trunc(groups) * 30 + 15 : std::trunc(groups + 0.5) * 30;
    return IsPixelCount(pixels) ? static_cast<std::int32_t>(pixels) : -1;
}

void SDTGScr_GetInputSize(bool helical, bool roundWidth, std::int32_t& width, std::int32_t& height,
                          const SDTGScrScreen& screen, double sizeX, double sizeY) {
    const double step = screen.engraverType == SDTGScrEngraverType::GravoStar ? 0.0004 : 0.00166666666666667;
    width = height = -1;
    SDTGScrStdScreen::Group cell;
    if (screen.mdcAngle != SDTGScrMDCAngle::No) {
        const SDTGScrStdScreen* standard = SDTGScr_LookupStdScreen(screen.engraverType, screen.mdcScreen);
        if (!standard || screen.mdcAngle > SDTGScrMDCAngle::Angle4) return;
        cell = standard->groups[static_cast<std::size_t>(screen.mdcAngle) - 1];
    } else {
        if (!(screen.angle > 0 && screen.angle <= 89) || screen.frequency == 0) return;
        const double angle = SMstScr_Rad(screen.angle);
        const double distance =
            1 / std::sqrt(screen.frequency * screen.frequency / 100 / std::sin(2 * angle));
        cell.columnPitch = distance / (2 * std::sin(angle) * step);
        cell.cellLength = distance / std::cos(angle);
    }
    const std::int32_t lines = SDTGScr_PixelsFromWu(helical, 10 * sizeY, cell.cellLength);
    if (lines == -1) return;
    SetPixelCounts(width, height, 10 * sizeX / (step * cell.columnPitch) + 0.5, lines, -1);
    if (roundWidth && width >= 1) width = (width + 15) / 30 * 30;
}
