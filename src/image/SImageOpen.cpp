// Opening, creating and closing images, and the files of new ones.
#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Processe.h"
#include "base/process/Version.h"
#include "base/texts/SPrintf.h"
#include "colour/SImgSpCo.h"
#include "formats/drivers/tiff/SITit.h"
#include "image/SISOpt.h"
#include "image/SImageNames.h"
#include "image/SImageParts.h"
#include "image/SIqifOptions.h"
#include "image/overviews/SIsuffix.h"
#include "image/storage/SISCache.h"
#include "image/storage/SQIF.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <sys/stat.h>

using enum SImageFormatCode;

namespace {

constexpr std::size_t mostLevels = 8;
constexpr std::string_view creatorTag = "CREATOR";

constinit Lasting<std::vector<const std::string*>> atWork;
constinit Lasting<std::map<std::string, std::string>> temporaries; // paths, with the stamps of older files

std::nullptr_t Fail(std::uint8_t code, std::string_view name) {
    Messages_SupplyAdditionalInfo(name);
    SImage_Error(code);
    return nullptr;
}

bool IsOneOf(SImageFormatCode code, std::initializer_list<SImageFormatCode> codes) {
    return std::ranges::find(codes, code) != codes.end();
}

std::string SpecialOptions() {
    std::string options;
    SISOpt_GetSpecialOpt(options);
    return options;
}

void SetName(SImage& image, std::string_view name, bool& onNfs) {
    image.name = UpToNul(name);
    SImage_DecomposeName(image.name, image.baseName, image.suffix, onNfs);
}

SImageOrders OrdersOf(const SImageFormat& format, SImageAccess access) {
    return access == SImageAccess::Read    ? format.reads
           : access == SImageAccess::Write ? format.writes
                                           : format.updates;
}

bool Serves(const SImageFormat& format, const SImage& image) {
    return image.sequence <= SImageScanOrder::SuperRandom &&
           OrdersOf(format, image.access).has(image.sequence);
}

// ---- What may be opened ---------------------------------------------------------------------------------

bool IsCommand(std::string_view name) {
    return name.ends_with(".dev") && name.find("pipe") != npos &&
           (SImage_FormatOfName(name) == Pipe || name.find("pipe.dev") != npos);
}

// Is the name that of the image's file? NGS files have several spellings.
bool IsOneFile(const SImage& image) {
    return SImage_OnUNIXFileSystem(image.format, image.baseName) && !IsCommand(image.name) &&
           !IsOneOf(image.format, {NgsCT, NgsPC, NgsLW});
}

// The names that drivers open come from files.
bool MayBegin(std::string_view name, bool again) {
    if (atWork->empty()) return true;
    const auto same = [&](const std::string* other) {
        return *other == name || DirAcces_FilesEqual(*other, name);
    };
    return !IsCommand(name) && atWork->size() < mostLevels && (again || std::ranges::none_of(*atWork, same));
}

// ---- Opening --------------------------------------------------------------------------------------------

bool HasLoneN(std::string_view options) {
    const std::size_t at = options.find('n');
    const auto apart = [&](std::size_t i) {
        return i >= options.size() || options[i] == ':' || options[i] == ' ';
    };
    return at != npos && apart(at - 1) && apart(at + 1);
}

std::string OptionsOfOpen(const SImage& image) {
    if (IsOneOf(image.format, {SciLW, SciExtendedLW})) return "";
    if (image.format != NativeCT) return SpecialOptions();
    std::string_view name = image.baseName;
    std::int32_t block = 0;
    BConvert_StrToInt(name, block);
    return std::to_string(std::int64_t{block} * 512);
}

bool DriverOpens(SImage& image) {
    const SImageFormat* format = SImage_FormatOf(image.format);
    if (!format) SImage_Error(imgNoDriver);
    if (!format || !format->open) return false;
    const std::uint32_t errors = Messages_ErrorCount(false);
    if (Serves(*format, image)) {
        const std::string options = OptionsOfOpen(image);
        if (format->withoutPage && HasLoneN(options)) format->withoutPage();
        const SImageWork work(image.name);
        if (format->open(image, options) && image.horiRes > 0 && image.vertRes > 0 && image.channels > 0 &&
            image.channels <= std::int32_t{ChannelSet_size}) {
            return true;
        }
    }
    if (IsOneOf(image.format, {TitCT, TitLW, TitHC})) SITit_ForgetSwitches(image.format);
    if (Messages_ErrorCount(false) == errors && IsOneFile(image)) SFilMisc_ExplainReading(image.name);
    Fail(imgDriverFailed, image.name);
    return false;
}

void MakeReady(SImage& image) {
    SImage_imgError = imgNone;
    SScan_GetChannelSet(image.channels, image.selectedChannels);
    SImage_InstallScanProcs(image);
    SImage_StateOf(image).ready = true;
}

bool IsResolution(double lines) {
    return lines >= 1e-6 && std::isfinite(lines);
}

// ---- Creating -------------------------------------------------------------------------------------------

void Inquire(const SImageFormat& format, SImageAccess access, std::string_view options, SImageCaps& caps) {
    caps.indexed = format.indexed;
    caps.tags = format.tags;
    for (std::int32_t count = std::max(format.minChannels, 1); count <= format.maxChannels; ++count)
        caps.channelCounts.add(static_cast<std::size_t>(count - 1));
    for (std::size_t order = 0; order < caps.orders.size(); ++order) {
        caps.orders[order] = OrdersOf(format, access).has(static_cast<SImageScanOrder>(order));
        caps.indexedOrders[order] = format.indexed && caps.orders[order];
    }
    if (!format.inquire) return;
    const SImageWork work(caps.name);
    format.inquire(access, options, caps);
}

std::uint8_t Objection(const SImageFormat& format, const SImage& image, std::string_view options) {
    if (format.writes.empty()) return imgNone;
    if (!Serves(format, image)) return imgDriverFailed;
    if (image.channels < format.minChannels || image.channels > format.maxChannels) return imgWrongChannels;
    if (image.channels > 16) {
        SImageCaps caps{.name = image.name};
        Inquire(format, SImageAccess::Write, options, caps);
        if (!caps.channelCounts.has(static_cast<std::size_t>(image.channels - 1))) return imgWrongChannels;
    }
    return image.horiRes > format.maxWidth || image.vertRes > format.maxHeight ? imgWrongSize : imgNone;
}

std::string Creator() {
    if (std::string creator = SImage_TakeCreator(); !creator.empty()) return creator;
    const VersionInfo& version = Version_GetVersionInfo();
    return SPrintf_Format("Quelor %s (Release %s %s)", version.program, version.releaseName,
                          version.architecture);
}

// Nobody shall take the older image for the new one. The formats left out here keep theirs until the close.
void RemoveOlderFile(SImage& image) {
    if (!SImage_OnUNIXFileSystem(image.format, image.baseName) ||
        IsOneOf(image.format,
                {Eps, Ps, Stork, NgsCT, NgsPC, NgsLW, Extern, TitLW, TitHC, TitFP, OeeCT, OeeLW})) {
        return;
    }
    for (const auto& file : SImage_StateOf(image).newFiles) {
        if (file.name != image.name || file.path == file.name) continue;
        chmod(file.path.c_str(), 0666);
        DirAcces_RemoveFile(file.name);
    }
}

// ---- Closing --------------------------------------------------------------------------------------------

// Changes with a plain file's contents; empty for all else.
std::string StampOf(const std::string& path) {
    struct stat status;
    if (lstat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return "";
    return SPrintf_Format("%d %d %d %d", status.st_ino, status.st_size, status.st_mtim.tv_sec,
                          status.st_mtim.tv_nsec);
}

// An older file that nobody has touched stays.
void RemoveIfNew(const std::string& path, const std::string& older) {
    if (const std::string stamp = StampOf(path); !stamp.empty() && stamp != older) DirAcces_RemoveFile(path);
}

void RemoveNewFiles(SImageState& state) {
    for (const auto& file : std::exchange(state.newFiles, {})) {
        RemoveIfNew(file.path, file.older);
        temporaries->erase(file.path);
    }
}

// The image's own file last: whoever sees that finds its companions.
bool NameNewFiles(SImage& image) {
    SImageState& state = SImage_StateOf(image);
    auto& files = state.newFiles;
    std::ranges::stable_partition(files, [&](const auto& file) { return file.name != image.name; });
    for (auto& file : files) {
        if (file.path != file.name &&
            (file.name == image.name || DirAcces_Access(file.path, AccessMode::Exists))) {
            DirAcces_AtomicRename(file.path, file.name);
            if (DirAcces_dirError != dirNone) return false;
            temporaries->erase(std::exchange(file.path, file.name));
        } else {
            temporaries->erase(file.path);
        }
    }
    if (!std::ranges::all_of(state.replaced, DirAcces_RemoveFile)) return false;
    files.clear();
    return true;
}

void GiveUp(SImage& image) {
    SImageState& state = SImage_StateOf(image);
    const std::uint8_t error = SImage_imgError;
    ErrorLevel level;
    if (image.inner) GiveUp(*image.inner);
    image.file = nullptr;
    image.inner = nullptr;
    state.ready = false;
    RemoveNewFiles(state);
    level.End();
    SImage_imgError = error;
}

// Answers the error, which it has raised unless it is that of an earlier read.
std::uint8_t Finish(SImage& image) {
    SImageState& state = SImage_StateOf(image);
    const std::uint8_t usual = image.access == SImageAccess::Read ? imgOpenFailed : imgWriteFailed;
    if (state.failure != imgNone && usual == imgWriteFailed) Fail(state.failure, image.name);
    if (image.file && state.isNew) SImage_WriteRest(image);
    if (state.failure != imgNone) return state.failure;

    SImage_imgError = imgNone;
    if (image.file) {
        const std::uint32_t errors = Messages_ErrorCount(false);
        const SImageWork work(image.name);
        if (!image.file->Finish(image)) {
            SImage_DriverFailed(image, usual, errors);
            return SImage_imgError;
        }
    }
    const std::uint8_t complaint = image.lutOverflow ? std::uint8_t{imgTooManyColours} : SImage_imgError;
    image.file = nullptr;
    SImage_imgError = imgNone;
    image.inner = nullptr;
    if (SImage_imgError != imgNone && SImage_imgError != imgTooManyColours) return SImage_imgError;
    if (NameNewFiles(image)) return complaint != imgNone ? complaint : SImage_imgError;
    Fail(imgWriteFailed, image.name);
    return imgWriteFailed;
}

} // namespace

void SImage_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    Messages_Body();
    SQIF_Body();
    SISCache_Body();
    Processe_InstallTerminationProcedure(SImage_RemoveTmpFiles);
}

void Free(SImageState* state) noexcept {
    FreeRecord(state);
}

void Free(SImage* image) noexcept {
    const std::uint8_t before = SImage_imgError;
    const std::uint8_t error = SImage_StateOf(*image).ready ? Finish(*image) : std::uint8_t{imgNone};
    GiveUp(*image); // what is left
    SImage_imgError = error != imgNone ? error : before;
    FreeRecord(image);
}

// ---- For drivers ----------------------------------------------------------------------------------------

SImageState& SImage_StateOf(SImage& image) {
    if (!image.state) image.state = MakeOwned<SImageState>();
    return *image.state;
}

bool SImage_IsNew(const SImage& image) {
    return image.state && image.state->isNew;
}

SImageWork::SImageWork(const std::string& name) {
    atWork->push_back(&name);
}

SImageWork::~SImageWork() {
    atWork->pop_back();
}

void SImage_DriverFailed(const SImage& image, std::uint8_t usual, std::uint32_t errorsBefore) {
    const bool own = SImage_imgError > imgNoScan;
    const bool raised = own && Messages_ErrorCount(false) != errorsBefore;
    Messages_SupplyAdditionalInfo(image.name);
    if (!raised) SImage_Error(own ? SImage_imgError : usual);
}

std::string SImage_NewFile(SImage& image, std::string_view name) {
    SImageState& state = SImage_StateOf(image);
    for (const auto& file : state.newFiles) {
        if (file.name == name) return file.path;
    }
    SImageState::NewFile file{std::string(name), std::string(name)};
    if (state.direct) {
        FileReplacement_Detach(file.name);
        file.older = StampOf(file.name);
    } else {
        SFilMisc_CreateTmpNameWD(file.path, "");
        file.path.insert(0, name.substr(0, name.rfind('/') + 1));
        temporaries->emplace(file.path, "");
    }
    return state.newFiles.emplace_back(std::move(file)).path;
}

void SImage_NewFileInPlace(SImage& image, std::string_view name) {
    const std::string path(name);
    SImageState& state = SImage_StateOf(image);
    FileReplacement_Detach(path);
    state.newFiles.push_back({path, path, StampOf(path)});
    if (!state.direct) temporaries->emplace(path, state.newFiles.back().older);
}

void SImage_ReplaceFile(SImage& image, std::string_view name) {
    SImage_StateOf(image).replaced.emplace_back(name);
}

bool SImage_RemoveSkipList(std::string_view name) {
    const std::string_view suffix = SFilMisc_SuffixOf(name), listSuffix = SIsuffix_SkipSuffix(suffix);
    name.remove_suffix(suffix.size());
    const std::string list = std::string(name).append(listSuffix);
    if (listSuffix.empty() || !DirAcces_Access(list, AccessMode::Exists)) return true;
    DirAcces_Remove(list);
    return DirAcces_dirError == dirNone;
}

// ---- For callers ----------------------------------------------------------------------------------------

Owned<SImage> SImage_TypedOpen(std::string_view name, bool expandLUT, SImageAccess access,
                               SImageScanOrder order, SImageFormatCode format) {
    SImage_Body();
    SImage_imgError = imgNone;
    const std::string options = SpecialOptions(); // some drivers change them
    const bool mayMap = atWork->empty();          // what a list or a page opens is mapped with it
    auto image = SImage_NewRecord("");
    bool onNfs = false, external = false;
    SetName(*image, name, onNfs);
    if (access == SImageAccess::Write) return Fail(imgWrongAccess, image->name);
    if (!MayBegin(image->name, format < None)) return Fail(imgOpenFailed, image->name);
    image->access = access;
    image->sequence = order;
    image->expandLUT = expandLUT;
    if (format >= None && !SImage_RecognizeFormat(onNfs, image->baseName, image->suffix, external, format)) {
        auto found = SImage_TryFormats(image->name, expandLUT, access, order, format);
        if (!found) Fail(imgUnknownFormat, image->name);
        return found;
    }
    image->format = format;
    if (!DriverOpens(*image)) {
        SImage_Error(imgOpenFailed);
        return nullptr;
    }
    if (!IsResolution(image->linesCMx) || !IsResolution(image->linesCMy))
        return Fail(imgWrongSize, image->name);
    MakeReady(*image);

    if (mayMap) image = SImgSpCo_CreateImgHandle(std::move(image), options);
    if (SImage_imgError != imgNone) return Fail(SImage_imgError, image->name);

    if (std::string creator; image->getTag(*image, creatorTag, creator))
        image->creator = UpToNul(creator).substr(0, SImage_creatorLength);
    SImage_imgError = imgNone;
    return image;
}

Owned<SImage> SImage_Open(std::string_view name, bool expandLUT, SImageAccess access, SImageScanOrder order) {
    return SImage_TypedOpen(name, expandLUT, access, order, None);
}

Owned<SImage> SImage_OpenStored(std::string_view name, bool expandLUT, SImageAccess access,
                                SImageScanOrder order) {
    if (IsCommand(UpToNul(name))) return Fail(imgOpenFailed, name);
    return SImage_Open(name, expandLUT, access, order);
}

Owned<SImage> SImage_Create(std::string_view name, std::int32_t width, std::int32_t height,
                            std::int32_t channels, SImageAccess access, SImageScanOrder order,
                            std::string_view options) {
    SImage_Body();
    SImage_imgError = imgNone;
    if (width < 1 || height < 1) return Fail(imgWrongSize, name);
    if (channels < 1 || channels > std::int32_t{ChannelSet_size}) return Fail(imgWrongChannels, name);
    if (access == SImageAccess::Read) return Fail(imgWrongAccess, name);

    auto image = SImage_NewRecord(options);
    bool onNfs = false, external = false;
    SetName(*image, name, onNfs);
    image->access = access;
    image->sequence = order;
    image->horiRes = width;
    image->vertRes = height;
    image->channels = channels;
    image->expandLUT = true;
    if (!SImage_RecognizeFormat(false, image->baseName, image->suffix, external, image->format))
        return Fail(imgUnknownFormat, image->name);
    image->creator = Creator();
    if (!MayBegin(image->name, true)) return Fail(imgCreateFailed, image->name);
    const SImageFormat* format = SImage_FormatOf(image->format);
    if (!format || !format->create) return Fail(imgNoDriver, image->name);
    if (const std::uint8_t code = Objection(*format, *image, options)) return Fail(code, image->name);

    SImageState& state = SImage_StateOf(*image);
    state.isNew = true;
    state.direct = SIqif_SearchOpt(options, 'z') || SIqif_SearchOpt(options, 'f');
    const std::uint32_t errors = Messages_ErrorCount(false);
    if (const SImageWork work(image->name); !format->create(*image, UpToNul(options))) {
        const bool explained = SImage_imgError > imgNoScan || Messages_ErrorCount(false) != errors;
        if (!explained && !state.newFiles.empty()) SFilMisc_ExplainWriting(state.newFiles.back().path);
        SImage_DriverFailed(*image, format->writes.empty() ? imgDriverFailed : imgCreateFailed, errors);
        return nullptr;
    }
    if (!std::ranges::all_of(state.newFiles, SImage_RemoveSkipList, &SImageState::NewFile::name)) {
        SImage_imgError = imgCreateFailed;
        return nullptr;
    }
    MakeReady(*image);
    RemoveOlderFile(*image);
    image->putTag(*image, creatorTag, image->creator);
    return image;
}

void SImage_Close(Owned<SImage>& image) {
    if (!image) return;
    SImage_imgError = imgNone;
    image = nullptr;
}

void SImage_Discard(Owned<SImage>& image) {
    if (!image) return;
    GiveUp(*image);
    image = nullptr;
}

void SImage_RemoveTmpFiles() {
    for (const auto& [path, older] : std::exchange(*temporaries, {})) RemoveIfNew(path, older);
}

void SImage_Remove(std::string_view name, std::string_view options) {
    name = UpToNul(name);
    std::string suffix(SFilMisc_SuffixOf(name));
    const auto begins = [&](std::string_view text) {
        return suffix.size() >= text.size() && strncasecmp(suffix.c_str(), text.data(), text.size()) == 0;
    };
    if (suffix.empty() && name.size() > 4 && name[name.size() - 4] == '-') { // "picture-RCL"
        suffix.append(".").append(name.substr(name.size() - 3));
        if (!begins(".rc") && !begins(".lc")) suffix.clear();
    }
    const SImageFormatCode code = suffix == ".pre" || suffix == ".idx"  ? Stork
                                  : begins(".rc")                       ? NgsCT
                                  : begins(".lc") || begins(".eb")      ? NgsLW
                                  : suffix == ".ct" || suffix == ".vct" ? TitCT
                                  : suffix == ".lw" || suffix == ".vlw" ? TitLW
                                  : suffix == ".hc" || suffix == ".vhc" ? TitHC
                                  : suffix == ".oct"                    ? OeeCT
                                  : suffix == ".olw"                    ? OeeLW
                                  : begins(".tif")                      ? Tiff
                                                                        : None;
    const SImageFormat* format = SImage_FormatOf(code);
    if (format && format->remove) return format->remove(name, options);
    DirAcces_Remove(name);
}

void SImage_InquireCapabilities(std::string_view name, SImageAccess access, std::string_view options,
                                std::int32_t, SImageCaps& caps) {
    SImage_Body();
    caps = {.name = std::string(UpToNul(name))};
    std::string baseName, suffix;
    bool onNfs = false;
    SImage_DecomposeName(caps.name, baseName, suffix, onNfs);
    SImageFormatCode code = SImage_FormatOfName(caps.name);
    if (!MayBegin(caps.name, false)) {
        Fail(imgOpenFailed, caps.name);
        return;
    }
    if (code == None && !SImage_TryFormats(caps.name, false, access, SImageScanOrder::TopBottom, code)) {
        Fail(imgUnknownFormat, caps.name);
        return;
    }
    SImage_imgError = imgNone;
    const bool special = IsOneOf(code, {SciFP, UfsFP, SciCT, SciLW, SciExtendedLW, NativeCT, TitFP});
    if (const SImageFormat* format = SImage_FormatOf(code))
        Inquire(*format, access, special ? SpecialOptions() : std::string(options), caps);
}

void SImage_GetLimits(std::string_view name, std::int32_t& width, std::int32_t& height) {
    SImage_imgError = imgNone;
    const SImageFormatCode code = SImage_FormatOfName(name);
    if (code == None) {
        Fail(imgUnknownFormat, name);
        return;
    }
    width = height = code == Pixmap ? 1000 : code == Tf ? 1024 : std::numeric_limits<std::int32_t>::max();
    if (code == Stork) {
        width = 8636;
        height = 11890;
    }
    if (const SImageDriver* driver = SImage_GetDriver(code); driver && driver->limits)
        driver->limits(width, height, *driver);
}
