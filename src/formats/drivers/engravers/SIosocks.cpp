// Ohio layouts as an image, a channel for each. The file lists them, "number [directory]" on each line; the
// renderer Quobrant is started for each and sends its rows over a connection, from the top down.
//
// The renderers run for one window: some columns, from a row to the bottom. Any other span starts them anew.
#include "base/FunctionRef.h"
#include "base/files/DirAcces.h"
#include "base/files/FileIO.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"
#include "engravers/ohio/SExpOhio.h"
#include "formats/common/ShellWords.h"
#include "formats/drivers/Drivers.h"
#include "image/SISOpt.h"
#include "image/SIqifOptions.h"
#include "image/ScanOps.h"
#include "ipc/Socket.h"

#include <optional>
#include <vector>

namespace {

constexpr std::size_t mostLayouts = 16;
constexpr std::uint16_t firstPort = 4101, lastPort = 4151;
constexpr std::size_t ringSize = 16384;
constexpr std::uint32_t patience = 10000, interval = 10; // milliseconds for a renderer to connect
constexpr std::string_view debugCopyName = "/projects/tmp/oeerender.qtf";

struct Layout {
    std::int32_t number = 0; // negative: a white channel
    std::string directory{};
    Owned<SocketConnection> renderer{};
};

struct Size {
    std::int64_t width = 0, height = 0;
};

void Trace(std::string_view line) {
    if (Debug_debug) Debug_WriteStringLn(line);
}

// For what the renderer says. The shell would write behind a link that somebody has planted.
std::string_view MessageLog() {
    constexpr std::string_view path = "/tmp/oeemsg.txt";
    const ErrorLevel level;
    if (!FileIO_Guard(FileIO_CreatePrivate(path))) return "/dev/null";
    DirAcces_ChMod(path, 0644);
    return path;
}

bool Fail(std::uint8_t code, const Layout& layout) {
    Messages_SupplyAdditionalInfo(SPrintf_Format("Quobrant %d", layout.number));
    SImage_Error(code);
    return false;
}

bool ReadList(std::string_view name, std::vector<Layout>& layouts) {
    std::vector<std::string> lines;
    if (!EngraverFiles_ReadLines(name, lines)) return false;
    for (std::string_view line : lines) {
        if (std::int32_t number; layouts.size() < mostLayouts && BConvert_StrToInt(line, number))
            layouts.push_back({number, std::string(StringOp_Stripped(line))});
    }
    return true;
}

// What stands in front of each row: its own width, and the height of all.
std::optional<Size> ReceiveHeader(SocketConnection* renderer) {
    std::array<std::uint8_t, 16> bytes;
    bool done = false;
    if (renderer) Socket_ReadData(*renderer, bytes, done);
    if (!done) return std::nullopt;
    const auto word = [&](std::size_t i) {
        return LoadNumber<std::int32_t>(&bytes[4 * i], ByteOrder::BigEndian);
    };
    if (word(0) < 2 || word(2) < 2 || word(1) >= word(2)) return std::nullopt;
    return Size{word(0), word(2)};
}

// What the row lacks is without ink; what it has more is dropped.
bool ReceiveRow(SocketConnection* renderer, std::span<std::uint8_t> row) {
    const auto size = ReceiveHeader(renderer);
    if (!size) return false;
    const auto width = static_cast<std::size_t>(size->width), taken = std::min(width, row.size());
    bool done = false;
    Socket_ReadData(*renderer, row.first(taken), done);
    std::ranges::fill(row.subspan(taken), 0);
    std::array<std::uint8_t, 4096> dropped;
    for (std::size_t at = taken; done && at < width; at += dropped.size())
        Socket_ReadData(*renderer, {dropped.data(), std::min(dropped.size(), width - at)}, done);
    return done;
}

// The layout's own end holds where the renderer's is near it.
std::int64_t HeightOf(const Layout& layout, std::int64_t rendered, double linesCM) {
    const std::string path = DirAcces_IncludeSpecialPath(
        SpecialPath::Projects,
        SPrintf_Format("%s/%d%s", SExpOhio_exportDirectoryConst, layout.number, SExpOhio_exportSuffixConst));
    std::int32_t raster;
    double lastRibbonEnd;
    SExpOhio_ParseLayoutForRasterAndSize(path, raster, lastRibbonEnd);
    const std::int32_t own = EngraverFiles_Whole(lastRibbonEnd * linesCM / 10 + 0.5);
    return own > 0 && std::abs(own - rendered) < 24 ? own : rendered;
}

class File : public SImageFile {
public:
    File() { anywhere = true; }
    ~File() override { EndWindow(); }

    bool Listen() {
        for (port_ = firstPort; port_ <= lastPort; ++port_) {
            service_ = Socket_SetupService(port_, ringSize);
            if (Socket_GetServStatus(service_) == SocketStatus::Open) return true;
        }
        Trace("--> Open port failed!");
        return false;
    }

    bool Measure(SImage& image) {
        std::optional<Size> common;
        for (const Layout& layout : layouts) {
            if (layout.number < 0) continue;
            auto size = ReceiveHeader(
                Start(SPrintf_Format("(%s) < /dev/null >> %s 2>&1 &", Command(image, layout), MessageLog())));
            if (!size) return Fail(imgOpenFailed, layout);
            size->height = HeightOf(layout, size->height, image.linesCMx);
            if (!common) common = size;
            if (std::abs(size->width - common->width) > 2 || std::abs(size->height - common->height) > 2)
                return Fail(imgDriverFailed, layout);
        }
        if (!common) {
            SImage_Error(imgDamaged);
            return false;
        }
        image.horiRes = static_cast<std::int32_t>(common->width);
        image.vertRes = static_cast<std::int32_t>(common->height);
        image.channels = static_cast<std::int32_t>(layouts.size());
        return true;
    }

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        if (!next_ || next_->x != span.x || next_->count != span.count || next_->y < span.y)
            BeginWindow(image, span);
        for (; next_->y >= span.y; --next_->y) {
            for (std::size_t c = 0; c < layouts.size(); ++c) {
                const std::span<std::uint8_t> row(static_cast<std::uint8_t*>(scan.channels[c]), scan.length);
                if (layouts[c].number < 0) {
                    std::ranges::fill(row, 0);
                } else if (!ReceiveRow(layouts[c].renderer, row)) {
                    EndWindow();
                    SImage_Error(imgNoDriver);
                    return Fail(imgDriverFailed, layouts[c]);
                }
            }
        }
        ScanOps_Invert(&scan);
        image.currentRow = span.y;
        if (debugCopy_) Aside([&] { debugCopy_->writeScan(*debugCopy_, &scan); });
        return true;
    }

    std::vector<Layout> layouts;

private:
    // Nobody hears of what happens to the copy.
    static void Aside(FunctionRef<void()> work) {
        const std::uint8_t error = SImage_imgError;
        const ErrorLevel level;
        work();
        SImage_imgError = error;
    }

    std::string Command(const SImage& image, const Layout& layout) const {
        std::string name = std::to_string(layout.number);
        if (!layout.directory.empty()) name.insert(0, layout.directory + "/");
        return SPrintf_Format(
            "%s %s %d %1.3f %1.3f",
            ShellQuote(DirAcces_IncludeSpecialPath(SpecialPath::Installation, "bin/Quobrant")),
            ShellPath(name), port_, image.linesCMx / 10, image.linesCMx / 10);
    }

    // Null when no renderer connects. Callers from other machines are none.
    Owned<SocketConnection> Start(std::string_view command) {
        if (Processe_System(command)) return nullptr;
        for (std::uint32_t waited = 0; waited <= patience; waited += interval) {
            auto connection = Socket_AcceptConn(*service_);
            if (Socket_IsLocalPeer(connection)) return connection;
            Utility_Delay(interval);
        }
        return nullptr;
    }

    void BeginWindow(const SImage& image, const SImageSpan& span) {
        EndWindow();
        next_ = span;
        const std::int32_t fromTop = image.vertRes - 1 - span.y, rows = span.y + 1;
        for (Layout& layout : layouts) {
            if (layout.number < 0) continue;
            Trace(SPrintf_Format(
                "elo=%d, port=%d, linesCMy=%1.3f, linesCMx=%1.3f, y=%d, x=%d, height=%d, width=%d",
                layout.number, port_, image.linesCMx / 10, image.linesCMx / 10, fromTop, span.x, rows,
                span.count));
            layout.renderer =
                Start(SPrintf_Format("(%s %d %d %d %d) < /dev/null %s2>&1 &", Command(image, layout), fromTop,
                                     span.x, rows, span.count, Debug_debug ? "" : "> /dev/null "));
            Trace(layout.renderer ? "Socket erfolgreich etabliert"
                                  : "Keine socket Verbindung zustande gekommen");
            if (!layout.renderer) return; // the read fails
        }
        if (!Debug_debug) return;
        Aside([&] {
            debugCopy_ = SImage_Create(debugCopyName, span.count, rows, image.channels, SImageAccess::Write,
                                       SImageScanOrder::TopBottom, "");
        });
    }

    void EndWindow() {
        next_.reset();
        for (Layout& layout : layouts) Socket_CloseConnWithoutFlush(layout.renderer);
        if (debugCopy_) Aside([&] { SImage_Close(debugCopy_); });
    }

    Owned<SocketService> service_;
    std::uint16_t port_ = 0;
    std::optional<SImageSpan> next_; // what the renderers will send
    Owned<SImage> debugCopy_;
};

bool SIosocks_Open(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    if (!ReadList(image.name, file.layouts) || !file.Listen()) return false;
    double linesCM = 120;
    char letter;
    for (std::string_view value; SIqif_GetClause(options, letter, value);) {
        if (letter != 'L') continue;
        BConvert_StrToReal(value, linesCM);
        SISOpt_SetSpecialOpt("");
    }
    image.linesCMx = image.linesCMy = linesCM;
    return file.Measure(image);
}

bool SIosocks_Create(SImage&, std::string_view) {
    SImage_Error(imgCreateFailed);
    return false;
}

void SIosocks_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    if (access != SImageAccess::Read) caps.channelCounts = {};
}

} // namespace

constinit const SImageFormat SIosocks_format{.reads = {SImageScanOrder::TopBottom, SImageScanOrder::Random},
                                             .maxChannels = mostLayouts,
                                             .open = SIosocks_Open,
                                             .create = SIosocks_Create,
                                             .inquire = SIosocks_Capabilities};
