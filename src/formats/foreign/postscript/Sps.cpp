#include "formats/foreign/postscript/Sps.h"

#include "base/Bytes.h"
#include "base/FunctionRef.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "containers/text/STxtMerg.h"
#include "formats/foreign/postscript/SpsLinework.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <vector>

namespace {

constexpr double cmPerInch = 2.54;
constexpr std::size_t digitsInLine = 64;
constexpr std::size_t longestText = 128;   // of a variable
constexpr std::int64_t operatorBytes = 11; // the line that reads the data counts among them
constexpr SpsScreen sharedScreen{45, 149.671};

constinit std::optional<SpsScreens> siteScreens;

// One output file. Text is merged in, and data are put at computed positions.
class Output {
public:
    ~Output() { Close(); }

    bool Create(std::string_view name) {
        ErrorLevel level;
        file_ = BFileIO_CreateLargeFile(name, FileAccessMode::Write);
        level.End();
        if (file_) std::setvbuf(file_.stream, buffer_.data(), _IOFBF, buffer_.size());
        return ok_ = bool(file_);
    }

    bool WriteAt(std::int64_t position, BytesIn bytes) {
        if (bytes.empty() || !Seek(position)) return ok_;
        BFileIO_Write(file_, bytes.data(), bytes.size());
        position_ += std::ssize(bytes);
        return ok_ = BFileIO_ioError == ioNone;
    }

    // Lets somebody else write at the end.
    void Append(FunctionRef<void(BFileIO)> write) {
        if (!Seek(end)) return;
        write(file_);
        if (Flush()) end = position_ = BFileIO_GetPos64(file_);
    }

    bool Flush() {
        return ok_ && Quietly([&] { BFileIO_Flush(file_); });
    }

    bool Close() {
        const bool whole = file_ && Quietly([&] { BFileIO_Close(file_); });
        file_ = {};
        ok_ = false;
        return whole;
    }

    bool Fail() { return ok_ = false; }

    Owned<STxtMerg> merger = STxtMerg_Create();
    std::int32_t separation = -1;
    std::vector<std::int64_t> pageStarts; // of the rows of the pages that have begun
    std::int64_t end = 0;                 // behind all that has its place

    std::optional<SpsLinework> linework;
    std::optional<std::size_t> lineworkChannel;
    std::size_t hexColumn = 0; // of the linework

private:
    bool Seek(std::int64_t position) {
        if (!ok_ || position == position_) return ok_;
        position_ = position;
        return Quietly([&] { BFileIO_Seek64(file_, position, SeekOrigin::Start); });
    }

    bool Quietly(FunctionRef<void()> operation) {
        ErrorLevel level;
        operation();
        ok_ = ok_ && BFileIO_ioError == ioNone;
        level.End();
        return ok_;
    }

    std::vector<char> buffer_ = std::vector<char>(65536);
    BFileIO file_;
    std::int64_t position_ = 0;
    bool ok_ = false;
};

} // namespace

struct Sps {
    std::int32_t horiRes, vertRes;
    std::size_t channels;
    SpsOptions options;
    std::int32_t firstPageLines = 0;
    std::int64_t channelBytes = 0, lineBytes = 0; // of a row in a file
    std::deque<Output> files{};
    SpsTrailer trailer{};
    std::vector<std::uint8_t> inverted{};
    std::string digits{};
};

namespace {

void Complain(std::string_view pattern, std::string_view name) {
    BOutIn_WriteStringLn(BFileIO_StdErr(), "***Error:" + SPrintf_Format(pattern, name));
}

BFileIO OpenQuietly(std::string_view variable, std::string_view name) {
    const ErrorLevel quiet;
    return DirAcces_BPathLookup(variable, name, FileAccessMode::Read);
}

void Merge(Output& file, BFileIO text) {
    file.Append([&](BFileIO output) { STxtMerg_Merge(*file.merger, text, output); });
}

// ---- Screens --------------------------------------------------------------------------------------------

SpsScreens ScreensOf(std::string_view screenFile) {
    if (!siteScreens) Sps_Init();
    SpsScreens screens = *siteScreens;
    if (screenFile.empty()) return screens;
    std::int32_t select = -1;
    if (constexpr std::string_view mark = " *?!@&"; screenFile.starts_with(mark)) {
        screenFile.remove_prefix(mark.size());
        std::uint32_t number = 0;
        BConvert_StrToCard(screenFile, number);
        select = number < Sps_mostFiles ? static_cast<std::int32_t>(number) : 0;
        while (screenFile.starts_with(' ')) screenFile.remove_prefix(1);
    }
    Sps_LoadScreeningParms(DirAcces_IncludePath("ps.screens", screenFile), select, screens);
    return screens;
}

// ---- Variables ------------------------------------------------------------------------------------------

std::string InsertDirectory(const SpsOptions& options) {
    if (!options.deviceDir.empty() && !options.profileDir.empty()) {
        std::string own = DirAcces_IncludeSpecialPath(SpecialPath::Customer, "psdevice/" + options.deviceDir +
                                                                                 "/" + options.profileDir);
        if (DirAcces_Access(own, AccessMode::Read)) return own;
    }
    return DirAcces_EnvVar("MOVRL");
}

std::string Now() {
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTime(date, time);
    return SPrintf_Format("%02d-%02d-%04d / %2d:%02d", date.day, date.month, date.year, time.hour,
                          time.minute);
}

void EnterWhole(STxtMerg& merger, std::string_view key, std::int64_t value) {
    STxtMerg_Enter(merger, key, std::to_string(value));
}

void EnterReal(STxtMerg& merger, std::string_view key, double value, std::int32_t width,
               std::int32_t decimals) {
    std::string text;
    BConvert_RealToStr(text, width, decimals, value);
    STxtMerg_Enter(merger, key, text);
}

void EnterTexts(STxtMerg& merger, const Sps& ps, std::string_view name, std::int32_t separation) {
    const SpsOptions& options = ps.options;
    std::string directory, baseName;
    DirAcces_ExcludePath(name, directory, baseName);
    STxtMerg_Enter(merger, "$PATH", Sps_Escaped(directory));
    STxtMerg_Enter(merger, "$BASENAME", Sps_Escaped(baseName));
    STxtMerg_Enter(merger, "$TITLE", options.plain ? "" : Sps_Escaped(options.fullTitle ? name : baseName));
    STxtMerg_Enter(merger, "$CLABEL", Sps_Escaped(options.colourLabel));
    constexpr const char* plates[] = {"", "Cyan", "Magenta", "Yellow", "Black", "Unknown color"};
    STxtMerg_Enter(merger, "$PLATENAME", plates[std::min(separation, 4) + 1]);
    STxtMerg_Enter(merger, "$DATE", options.plain ? "" : Now());
    STxtMerg_Enter(merger, "$READSTRING", options.binary ? "readstring" : "readhexstring");

    const auto flag = [&](std::string_view key, bool on) {
        STxtMerg_Enter(merger, key, on ? "true" : "false");
    };
    const bool frame = options.centre && !options.plain, marks = !options.centre && !options.plain;
    flag("$MIRRORPRINT", options.mirror);
    flag("$CENTER", options.centre);
    flag("$FRAME", frame);
    flag("$REGIMARKS", marks);
    flag("$CROPMARKS", marks);
    STxtMerg_Enter(merger, "$ADDLABEL",
                   frame ? SPrintf_Format("%5.1f \xD7 %5.1f mm", ps.horiRes * 10.0 / options.linesPerCmX,
                                          ps.vertRes * 10.0 / options.linesPerCmY)
                         : "");

    const std::string inserts = InsertDirectory(options) + "/";
    for (const std::string insert : {"DocumentSetup", "PageSetup", "Prolog", "JCLSetup"})
        STxtMerg_EnterFile(merger, "$" + insert, inserts + insert);
    STxtMerg_EnterFile(merger, "$JCLEnd", inserts + ".endJob");
}

void EnterNumbers(STxtMerg& merger, const Sps& ps, const SpsScreen& screen) {
    const SpsOptions& options = ps.options;
    const std::int32_t pages = options.twoPages ? 2 : 1;
    EnterWhole(merger, "$PAGES", pages);
    EnterWhole(merger, "$HORIRES", options.linework ? 0 : ps.horiRes);
    EnterWhole(merger, "$VERTRES", options.linework ? 0 : ps.firstPageLines);
    EnterWhole(merger, "$LWHORIRES", options.lwHoriRes);
    EnterWhole(merger, "$LWVERTRES", options.lwVertRes / pages);
    EnterWhole(merger, "$DATAVOLUME", ps.firstPageLines * ps.lineBytes + operatorBytes);
    EnterWhole(merger, "$ROTATEANGLE", options.rotate);
    EnterWhole(merger, "$NUMCOPIES", options.copies);

    const auto length = [&](std::string_view key, double cm) {
        EnterReal(merger, key, cm / cmPerInch * 72, 8, 4);
    };
    const auto size = [&](const std::string& key, double cm) {
        length("$" + key, cm);
        EnterReal(merger, "$INT_" + key, cm / cmPerInch * 72 + 0.5, 8, 0);
    };
    const double width = ps.horiRes / options.linesPerCmX, height = ps.firstPageLines / options.linesPerCmY;
    const double margin = !options.margin ? 0 : options.colourLabel.empty() ? 1 : 1.8;
    size("WIDTH", width);
    size("HEIGHT", height);
    size("BRUTTOWIDTH", width + 2 * margin);
    size("BRUTTOHEIGHT", height + 2 * margin);
    length("$MARGIN", margin);
    length("$NETTO_BD_L", options.nettoLeft);
    length("$NETTO_BD_B", options.nettoBottom);
    length("$NETTO_BD_R", options.nettoRight);
    length("$NETTO_BD_T", options.nettoTop);

    const double linesPerCm = (options.linesPerCmX + options.linesPerCmY) / 2;
    EnterReal(merger, "$SCREENANGLE", screen.angle, 8, 4);
    EnterReal(merger, "$SCREENFREQ", screen.frequency, 8, 4);
    EnterReal(merger, "$APS_SCALE_FAC", linesPerCm * cmPerInch * 65536, 0, 0);
    EnterReal(merger, "$HIRES_LINES_CM", linesPerCm, 0, 0);
    EnterReal(merger, "$WEBDIST", options.webDist, 12, 8);
}

// ---- Data -----------------------------------------------------------------------------------------------

// Into ps.digits, with a carriage return behind each full line.
void MakeDigits(Sps& ps, std::span<const std::uint8_t> bytes, std::size_t& column) {
    constexpr char hex[] = "0123456789ABCDEF";
    ps.digits.resize(2 * bytes.size() + (column + 2 * bytes.size()) / digitsInLine);
    char* next = ps.digits.data();
    for (const std::uint8_t byte : bytes) {
        *next++ = hex[byte >> 4];
        *next++ = hex[byte & 15];
        column = (column + 2) % digitsInLine;
        if (column == 0) *next++ = '\r';
    }
}

bool WriteRow(Sps& ps, Output& file, std::int64_t position, std::span<const std::uint8_t> bytes) {
    if (ps.options.invert) {
        ps.inverted.resize(bytes.size());
        std::ranges::transform(bytes, ps.inverted.begin(), std::bit_not<std::uint8_t>());
        bytes = ps.inverted;
    }
    if (ps.options.binary) return file.WriteAt(position, bytes);
    std::size_t column = 0;
    MakeDigits(ps, bytes, column);
    if (column != 0) ps.digits += '\r';
    return file.WriteAt(position, ps.digits);
}

bool AppendLinework(Sps& ps, Output& file, std::span<const std::uint8_t> bytes) {
    if (!ps.options.binary) MakeDigits(ps, bytes, file.hexColumn);
    const BytesIn coded = ps.options.binary ? BytesIn(bytes) : BytesIn(ps.digits);
    return file.WriteAt(std::exchange(file.end, file.end + std::ssize(coded)), coded);
}

// ---- Files and pages ------------------------------------------------------------------------------------

void ReserveRows(const Sps& ps, Output& file, std::int32_t lines) {
    file.pageStarts.push_back(file.end);
    file.end += lines * ps.lineBytes;
}

bool StartFile(Sps& ps, std::string_view name, std::int32_t separation, const SpsScreen& screen) {
    const std::string prologueName = ps.options.device + ".pre";
    const BFileIO_Guard prologue(OpenQuietly("MOVRL", prologueName));
    if (!prologue) {
        Complain("Sps: Unable to load template file '%s'", prologueName);
        return false;
    }
    Output& file = ps.files.emplace_back();
    if (!file.Create(name)) {
        Complain("Sps: Unable to create '%s'", name);
        return false;
    }
    file.separation = separation;
    if (ps.options.lwHoriRes > 0) file.linework.emplace(static_cast<std::uint32_t>(ps.options.lwHoriRes));
    EnterTexts(*file.merger, ps, name, separation);
    EnterNumbers(*file.merger, ps, screen);
    Merge(file, prologue);
    ReserveRows(ps, file, ps.firstPageLines);
    return file.Flush();
}

void EndLinework(Sps& ps, Output& file) {
    if (file.linework) AppendLinework(ps, file, file.linework->End());
    file.hexColumn = 0;
}

bool MergePageTemplate(const Sps& ps, Output& file, const char* suffix) {
    const std::string name = ps.options.device + suffix;
    const BFileIO_Guard text(OpenQuietly("MOVRL", name));
    if (text) {
        Merge(file, text);
        return true;
    }
    Messages_SupplyAdditionalInfo(name);
    Messages_Error("Sps", 1);
    return file.Fail();
}

void StartSecondPage(Sps& ps, Output& file) {
    if (file.pageStarts.size() > 1) return;
    const std::int32_t lines = ps.vertRes - ps.firstPageLines;
    EndLinework(ps, file);
    if (MergePageTemplate(ps, file, ".pagetrailer")) {
        EnterWhole(*file.merger, "$PAGE", 2);
        EnterWhole(*file.merger, "$DATAVOLUME", lines * ps.lineBytes + operatorBytes);
        EnterWhole(*file.merger, "$VERTRES", lines);
        MergePageTemplate(ps, file, ".pagesetup");
    }
    ReserveRows(ps, file, lines);
}

bool FinishFile(Sps& ps, Output& file) {
    if (!file.Flush()) return false;
    if (ps.options.twoPages) StartSecondPage(ps, file);
    EndLinework(ps, file);
    const std::string epilogueName = ps.options.device + ".post";
    if (ps.trailer) {
        file.Append([&](BFileIO output) { ps.trailer(output, file.separation); });
    } else if (const BFileIO_Guard epilogue(OpenQuietly("MOVRL", epilogueName)); epilogue) {
        Merge(file, epilogue);
    } else {
        Complain("Sps: Unable to read '%s' needed to finish PostScript", epilogueName);
        file.Fail();
    }
    return file.Close();
}

Output& FileOf(Sps& ps, std::size_t channel) {
    return ps.files[ps.options.separateFiles ? channel : 0];
}

} // namespace

void Free(Sps* ps) noexcept {
    FreeRecord(ps);
}

void Sps_Init() {
    constexpr double angles[] = {15, 75, 0, 45};
    SpsScreens& screens = siteScreens.emplace();
    for (std::size_t k = 0; k < screens.size(); ++k) screens[k] = {angles[k % 4], 137.16};
    Sps_LoadScreeningParms("pswinkel.dta", -1, screens);
}

void Sps_LoadScreeningParms(std::string_view name, std::int32_t select, SpsScreens& screens) {
    const ErrorLevel quiet;
    const BFileIO_Guard file(OpenQuietly("YOLTENV", name));
    bool more = bool(file);
    for (std::size_t k = 0; more && k < screens.size();) {
        std::string line;
        more = BOutIn_ReadString(file, line);
        if (line.empty() || line[0] == '#') continue;
        std::string_view rest = line;
        double angle = 0, linesPerCm = 0;
        if (!BConvert_StrToReal(rest, angle) || !BConvert_StrToReal(rest, linesPerCm)) break;
        screens[k++] = {angle, linesPerCm * cmPerInch};
    }
    if (select >= 0 && select < std::ssize(screens))
        screens.fill(SpsScreen(screens[static_cast<std::size_t>(select)]));
}

std::string Sps_Escaped(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        if (c < ' ' || c == 127) continue;
        const std::string piece = c == '$'                            ? "\\044"
                                  : c == '(' || c == ')' || c == '\\' ? std::string{'\\', c}
                                                                      : std::string{c};
        if (escaped.size() + piece.size() > longestText) break;
        escaped += piece;
    }
    return escaped;
}

std::string Sps_FileName(std::string_view name, std::size_t channel, std::size_t channels) {
    std::string whole(name);
    if (channels > 1) whole += "cmyk456789ABCDEF"[channel % Sps_mostFiles];
    return whole;
}

Owned<Sps> Sps_Create(std::string_view fileName, std::int32_t horiRes, std::int32_t vertRes,
                      std::size_t channels, const SpsOptions& options) {
    const SpsScreens screens = ScreensOf(options.screenFile);
    if (horiRes < 1 || vertRes < 1 || channels < 1 ||
        channels > (options.separateFiles ? Sps_mostFiles : screens.size()) || options.separation < -1 ||
        options.separation >= std::ssize(screens) || !(options.linesPerCmX > 0 && options.linesPerCmY > 0)) {
        Complain("Sps: Unable to create '%s'", fileName);
        return nullptr;
    }
    auto ps = MakeOwned<Sps>(horiRes, vertRes, channels, options);
    ps->firstPageLines = options.twoPages ? vertRes / 2 : vertRes;
    const std::int64_t digits = 2 * std::int64_t{horiRes}, inLine = digitsInLine;
    ps->channelBytes = options.linework ? 0
                       : options.binary ? horiRes
                                        : digits + (digits + inLine - 1) / inLine;
    ps->lineBytes = ps->channelBytes * static_cast<std::int64_t>(options.separateFiles ? 1 : channels);

    if (!options.separateFiles) return StartFile(*ps, fileName, -1, sharedScreen) ? std::move(ps) : nullptr;
    for (std::size_t channel = 0; channel < channels; ++channel) {
        const std::size_t separation =
            channels == 1 && options.separation >= 0 ? static_cast<std::size_t>(options.separation) : channel;
        if (!StartFile(*ps, Sps_FileName(fileName, channel, channels), static_cast<std::int32_t>(separation),
                       screens[separation])) {
            return nullptr;
        }
    }
    return ps;
}

bool Sps_PutScan(Sps& ps, std::int32_t y, std::size_t channel, const std::uint8_t* data) {
    if (channel >= ps.channels || y < 0 || y >= ps.vertRes) return true;
    Output& file = FileOf(ps, channel);
    const std::int32_t line = ps.vertRes - 1 - y;
    const bool second = line >= ps.firstPageLines;
    if (second) StartSecondPage(ps, file);
    const std::int64_t position =
        file.pageStarts[second] + (second ? line - ps.firstPageLines : line) * ps.lineBytes +
        (ps.options.separateFiles ? 0 : static_cast<std::int64_t>(channel) * ps.channelBytes);
    return WriteRow(ps, file, position,
                    {data, ps.options.linework ? 0 : static_cast<std::size_t>(ps.horiRes)});
}

bool Sps_PuthrLWscan(Sps& ps, std::size_t channel, std::span<const std::uint8_t> colours,
                     std::span<const std::uint8_t> runLengths) {
    if (ps.options.lwHoriRes < 1 || channel >= ps.channels) return true;
    Output& file = FileOf(ps, channel);
    if (file.lineworkChannel.value_or(channel) != channel) {
        Messages_Error("Sps", 2);
        return file.Fail();
    }
    file.lineworkChannel = channel;
    return AppendLinework(ps, file, file.linework->AddLine(colours, runLengths));
}

bool Sps_Flush(Sps* ps) {
    if (!ps) return true;
    bool whole = true;
    for (Output& file : ps->files) whole &= file.Flush();
    return whole;
}

void Sps_Finito(Sps* ps) {
    if (!ps) return;
    for (Output& file : ps->files) file.Close();
}

void Sps_UseCustomTrailer(Sps* ps, SpsTrailer trailer) {
    if (ps) ps->trailer = std::move(trailer);
}

bool Sps_Close(Owned<Sps>& ps) {
    if (!ps) return true;
    bool whole = true;
    for (Output& file : ps->files) whole &= FinishFile(*ps, file);
    ps = nullptr;
    return whole;
}
