#include "formats/own/SQuadT.h"

#include "base/files/BOutIn.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "formats/own/Quadtree.h"
#include "image/SImage.h"
#include "image/SScan.h"

#include <bit>
#include <utility>
#include <vector>

constinit SQuadTError SQuadT_error = SQuadTError::None;

struct SQuadT {
    std::size_t width = 0;
    std::size_t height = 0;
    Quadtree squares = {};
};

namespace {

constexpr std::int32_t largestSide = 262144;

struct Progress {
    void (*start)(std::string_view, std::uint32_t) = nullptr;
    bool (*notify)(std::uint32_t) = nullptr;
    void (*stop)() = nullptr;
};
constinit Progress installed;

std::nullptr_t Fail(SQuadTError code) {
    SQuadT_error = code;
    installed = {};
    return nullptr;
}

bool Debugs(std::int32_t level) {
    Debug_Body();
    return Debug_debug && Debug_debuglevel >= level;
}

void Print(std::string_view line) {
    BOutIn_WriteStringLn(BFileIO_StdErr(), line);
}

void PrintPixels(std::span<const std::uint8_t> pixels) {
    if (!Debugs(3)) return;
    std::string text;
    for (const std::uint32_t index : pixels) text += SPrintf_Format("%3d | ", index);
    Print(text);
}

void PrintSquares(const Quadtree& squares) {
    if (!Debugs(1)) return;
    Print(SPrintf_Format("nodenum = %d\nnodemem = %d", 4 * squares.nodeCount(), 32 * squares.nodeCount()));
    if (!Debugs(2)) return;
    squares.ForEach([](Quadtree::Value value, std::size_t depth) {
        if (Quadtree::IsNode(value)) return;
        Print(SPrintf_Format(value == Quadtree::undefined ? "%2d:?" : "%2d:%3d", depth, value));
    });
}

bool Convert(std::uint32_t message, std::int32_t lines, FunctionRef<bool(std::int32_t)> convertLine) {
    const Progress progress = std::exchange(installed, {});
    if (progress.start) {
        std::string text;
        Messages_GetMsg("SQuadT", message, text);
        progress.start(text, static_cast<std::uint32_t>(lines));
    }
    bool going = true;
    for (std::int32_t i = 0; going && i < lines; ++i) {
        Processe_ServeSignals();
        going = convertLine(i) && (!progress.notify || progress.notify(static_cast<std::uint32_t>(i)));
    }
    if (progress.stop) progress.stop();
    SQuadT_error = going ? SQuadTError::None : SQuadTError::Cancelled;
    return going;
}

void Extract(const SQuadT* tree, bool column, std::int32_t number, std::span<std::uint8_t> pixels) {
    const auto line = static_cast<std::size_t>(number);
    SQuadT_error = !tree                                           ? SQuadTError::NullTree
                   : line >= (column ? tree->width : tree->height) ? SQuadTError::OutsideImage
                                                                   : SQuadTError::None;
    if (SQuadT_error != SQuadTError::None) return;
    std::uint8_t* next = pixels.data();
    tree->squares.Walk({column, line}, 0, std::min(pixels.size(), column ? tree->height : tree->width),
                       [&](Quadtree::Value index, std::size_t length) {
                           next = std::fill_n(next, length, static_cast<std::uint8_t>(index));
                       });
}

} // namespace

void Free(SQuadT* tree) noexcept {
    FreeRecord(tree);
}

void SQuadT_SetTimeNotify(void (*start)(std::string_view, std::uint32_t), bool (*notify)(std::uint32_t),
                          void (*stop)()) {
    installed = {start, notify, stop};
}

Owned<SQuadT> SQuadT_RasterToQuadtree(SImage& image) {
    if (image.access != SImageAccess::Read) return Fail(SQuadTError::NotForReading);
    const auto width = static_cast<std::size_t>(std::clamp(image.horiRes, 1, largestSide));
    const Owned<SScan> scan = SScan_Create(1, width, false);
    return SQuadT_RowsToQuadtree(image.horiRes, image.vertRes, [&](std::int32_t, std::uint8_t* row) {
        if (!scan) return false;
        image.readScan(image, scan);
        std::memcpy(row, scan->channels[0], width);
        return SImage_imgError == imgNone;
    });
}

Owned<SQuadT> SQuadT_RowsToQuadtree(std::int32_t width, std::int32_t height,
                                    FunctionRef<bool(std::int32_t, std::uint8_t*)> fill) {
    if (std::min(width, height) < 2) return Fail(SQuadTError::TooSmall);
    if (std::max(width, height) > largestSide) return Fail(SQuadTError::WrongSize);
    auto tree = MakeOwned<SQuadT>(static_cast<std::size_t>(width), static_cast<std::size_t>(height));
    tree->squares.side = std::bit_ceil(std::max(tree->width, tree->height));
    std::vector<std::uint8_t> row(tree->width);
    const bool built = Convert(100, height, [&](std::int32_t i) {
        const std::int32_t y = height - 1 - i;
        if (!fill(y, row.data())) return false;
        PrintPixels(row);
        try {
            tree->squares.Put<std::uint8_t>({false, static_cast<std::size_t>(y)}, true, row);
        } catch (const std::bad_alloc&) {
            return false;
        }
        return true;
    });
    if (!built) return nullptr;
    PrintSquares(tree->squares);
    return tree;
}

void SQuadT_DestroyQuadtree(Owned<SQuadT>& tree) {
    SQuadT_error = SQuadTError::None;
    tree = nullptr;
}

void SQuadT_QuadtreeToRaster(const SQuadT* tree, SImage& image, bool columns) {
    const auto width = static_cast<std::size_t>(image.horiRes),
               height = static_cast<std::size_t>(image.vertRes);
    const SQuadTError error =
        image.access != SImageAccess::Write          ? SQuadTError::NotForWriting
        : image.expandLUT && image.channels != 1     ? SQuadTError::NotIndices
        : std::min(image.horiRes, image.vertRes) < 2 ? SQuadTError::TooSmall
        : !tree                                      ? SQuadTError::NullTree
        : (columns ? height : width) > tree->width || (columns ? width : height) > tree->height
            ? SQuadTError::WrongSize
            : SQuadTError::None;
    if (error != SQuadTError::None) {
        Fail(error);
        return;
    }
    const Owned<SScan> scan = SScan_Create(1, width, false);
    Convert(150, image.vertRes, [&](std::int32_t i) {
        if (!scan) return false;
        const std::span<std::uint8_t> pixels(scan->channels[0] + 0, width);
        Extract(tree, columns, columns ? i : static_cast<std::int32_t>(tree->height) - 1 - i, pixels);
        PrintPixels(pixels);
        scan->length = scan->entries = width;
        image.writeScan(image, scan);
        return SImage_imgError == imgNone || SImage_imgError == imgTooManyColours;
    });
}

void SQuadT_ExtractCol(const SQuadT* tree, std::int32_t x, std::span<std::uint8_t> column) {
    Extract(tree, true, x, column);
}

void SQuadT_ExtractRow(const SQuadT* tree, std::int32_t y, std::span<std::uint8_t> row) {
    Extract(tree, false, y, row);
}
