// The text of reziz.conf.

#include "production/defaults/FLDefaultParts.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "containers/text/SDataIOFields.h"
#include "production/FLDirs.h"

#include <algorithm>

namespace {

constexpr std::string_view classes[FLDefault_classCount] = {
    "CYLINDERVALUES",     "MAXDISTORTION",       "GRADATION",
    "SCREENGROUP",        "GRAVUREPARAMETERS",   "SCREEN",
    "SCREENANGLE",        "MASTERSCREEN",        "MDCLASERCONTROL",
    "MDCRTICONTROL",      "ALIGNMENTLINES",      "GREYLEVELRANGES",
    "BATCHJOBPARAMETERS", "LASERPOWERGRADATION", "LAYEREDENGRAVINGPARAMETERS"};
constexpr std::string_view placements[] = {"free", "alignLeft", "sideBySide"};

std::string Path() {
    return DirAcces_IncludeSpecialPath(SpecialPath::Customer, FLDirs_configFile);
}

void Fields(SDataIOFields& io, FLDefaultCylValues& values) {
    io("WIDTH", values.width);
    io("HEIGHT", values.height);
    io("LINESX", values.linesX);
    io("LINESY", values.linesY);
}

void Fields(SDataIOFields& io, FLDefaultMaxDistortion& values) {
    io("WIDTH", values.width);
    io("HEIGHT", values.height);
}

void Fields(SDataIOFields& io, FLDefaultGradation& gradation) {
    io("FILE", gradation.file);
    if (io.when(FLDefault_Settings().dotGainGradation)) io("DOTGAIN", gradation.dotGainFile);
}

void Fields(SDataIOFields& io, FLDefaultScreen& one) {
    io("PRINTINGMETHOD", one.method, FLTypes_printingMethods);
    FLScreen_Fields(io, one.screen);
}

void Fields(SDataIOFields& io, SEngCtrl& control) {
    if (SEngCtrl read = control; io("ENGINECONTROL", read, SEngCtrl_Parse, SEngCtrl_Generate) &&
                                 SEngCtrl_GetEngineType(read) == SEngCtrl_GetEngineType(control))
        control = read;
}

void Fields(SDataIOFields& io, FLDefaultAlignColor& colour) {
    if (std::string name(FLDefault_AlignColorToString(colour)); io("COLOR", name))
        colour = FLDefault_StringToAlignColor(name);
}

void Fields(SDataIOFields& io, FLDefaultGreyLevels& levels) {
    io("MINLEVELS", levels.minLevels);
    if (std::string text = FLDefault_RangeListToString(levels.ranges); io("RANGES", text))
        levels.ranges = FLDefault_StringToRangeList(text);
}

void Fields(SDataIOFields& io, FLDefaultBatchParams& params) {
    io("PLACEMENT", params.placement, placements);
    io("MAX_DISTORTION_Y", params.maxDistortionY);
    io("LASERINTENSITY", params.laserIntensity);
    io("FOCUSOFFSET", params.focusOffset);
}

void Fields(SDataIOFields& io, FLDefaultLaserGradation& gradation) {
    io("FILE", gradation.file);
}

void Fields(SDataIOFields& io, FLDefaultLayerParams& params) {
    io("REVERSE_LAYERS", params.reverseLayers);
}

void ChannelsField(SDataIOFields& io, FLDefaultElementInfo& info) {
    if (auto count = static_cast<std::int32_t>(info.channels); io("CHANNELS", count))
        info.channels = std::min(static_cast<std::uint32_t>(std::max(count, 0)), FLDefault_maxChannels);
}

bool HasRoom(std::size_t channel) {
    if (channel >= FLDefault_maxChannels) SDataIO_ParseError("too many channels");
    return channel < FLDefault_maxChannels;
}

template <class Values> void ValuesField(SDataIOFields& element, Values& values) {
    element("VALUES", [&](SDataIOFields& io) { Fields(io, values); });
}

void ValuesField(SDataIOFields& element, FLEngraveParams& params) {
    element("VALUES", params, FLEngrPrm_Parse, FLEngrPrm_Generate);
}

void ValuesField(SDataIOFields& element, FLDefaultAngleGroup& group) {
    std::size_t next = 0;
    element("VALUES", [&](SDataIOFields& io) {
        ChannelsField(io, group.info);
        io("SCREENTYPE", group.info.screenType, FLTypes_screenTypes);
        io("PRINTINGMETHOD", group.info.method, FLTypes_printingMethods);
        if (io.writing()) {
            while (next < std::min(group.info.channels, FLDefault_maxChannels))
                io("ANGLE", group.angles[next++]);
        } else if (io.reads("ANGLE") && HasRoom(next)) {
            SDataIO_ReadReal(group.angles[next++]);
        }
    });
}

void ValuesField(SDataIOFields& element, FLDefaultScreenGroup& group) {
    std::size_t next = 0;
    const auto fields = [&](SDataIOFields& io) {
        if (!io.when(group.info.screenType == FLScreenType::Halftone)) return;
        ChannelsField(io, group.info);
        io("PRINTINGMETHOD", group.info.method, FLTypes_printingMethods);
        if (io.writing()) {
            for (FLScreen& screen : group.screens)
                io("CHANNEL", screen.halftone, SHlfScr_Parse, SHlfScr_Generate);
        } else if (io.reads("CHANNEL") && HasRoom(next)) {
            if (next == group.screens.size()) group.screens.push_back({.type = FLScreenType::Halftone});
            SHlfScr_Parse(group.screens[next++].halftone);
        }
    };
    if (!element("VALUES", fields)) return;
    group.builtIn = false;
    if (group.screens.size() > group.info.channels) group.screens.resize(group.info.channels);
}

void ElementFields(SDataIOFields& io, FLDefaultElement& element) {
    io("NAME", element.name);
    io("ISSTANDARD", element.isStandard);
    std::visit([&](auto& values) { ValuesField(io, values); }, element.values);
}

void ReadElement(FLDefaultLists& store, FLDefaultClass elementClass) {
    FLDefaultElement element = FLDefault_CreateElement("", elementClass);
    SDataIO_Parse(element, ElementFields);
    if (elementClass == FLDefaultClass::Screen) { // older files have all types in this class
        auto& one = std::get<FLDefaultScreen>(element.values);
        if (one.screen.type == FLScreenType::None) return;
        if (one.screen.type == FLScreenType::Master) {
            one.method = FLPrintingMethod::Gravure;
            element.elementClass = FLDefaultClass::MasterScreen;
        }
    }
    FLDefaultList& list = store[element.elementClass];
    FLDefault_SortedInsert(list, std::move(element));
}

void FileFields(SDataIOFields& io, FLDefaultLists& store) {
    io.comment("Customer configured defaults of the Reziz software.");
    io.comment("Do not edit this file. Use the frontend 'Settings', 'Defaults' instead.");
    for (std::size_t i = 0; i < FLDefault_classCount; ++i) {
        if (io.writing()) io.each(classes[i], store.lists[i], ElementFields);
        if (io.reads(classes[i])) ReadElement(store, static_cast<FLDefaultClass>(i));
    }
}

} // namespace

bool FLDefault_Load(FLDefaultLists& store) {
    if (SDataIO_IsParsing()) return false;
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    FLDefault_Settings(); // not in the middle of the parse
    const std::string path = Path();
    store = {.stamp = FileStamp::Of(path)};
    std::string message;
    return SDataIO_LoadFields(
               path, [&](SDataIOFields& io) { FileFields(io, store); }, message) ||
           (!store.stamp.exists() && FileIO_ioError == ioNotFound);
}

bool FLDefault_ConfigFileChanged(const FLDefaultLists& store) {
    return FileStamp::Of(Path()) != store.stamp;
}

bool FLDefault_MySave(FLDefaultLists& store) {
    if (!FLDefault_SettingsAreSound()) return false;
    const ErrorLevel level;
    if (!SDataIO_SaveFields(Path(), 4, [&](SDataIOFields& io) { FileFields(io, store); })) return false;
    store.stamp = FileStamp::Of(Path());
    return true;
}
