#include "image/SImagBuf.h"

#include "base/messages/Messages.h"
#include "support/Pixels.h"
#include "support/Programs.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <random>

namespace {

namespace fs = std::filesystem;

std::size_t TemporaryFiles() {
    return static_cast<std::size_t>(std::ranges::count_if(
        fs::directory_iterator(std::getenv("TMP")), [](const fs::directory_entry& file) {
            return file.path().extension() == ".QTF" || file.path().extension() == ".QIF";
        }));
}

// The kind of the file behind the only buffer; it has no name any more.
std::string FileInUse() {
    for (const fs::directory_entry& file : fs::directory_iterator("/proc/self/fd")) {
        std::error_code ignored;
        const std::string path = fs::read_symlink(file, ignored);
        for (const char* kind : {".QIF", ".QTF"}) {
            if (path.find(kind) != npos) return kind;
        }
    }
    return "none";
}

// What a buffer should hold.
struct Plain {
    std::int32_t width, height;
    std::vector<std::vector<std::uint8_t>> channels;

    Plain(std::int32_t w, std::int32_t h, std::int32_t c)
        : width(w), height(h),
          channels(static_cast<std::size_t>(c), std::vector<std::uint8_t>(Index(0, h), 9)) {}
    std::size_t Index(std::int32_t x, std::int32_t y) const {
        return static_cast<std::size_t>(y) * static_cast<std::size_t>(width) + static_cast<std::size_t>(x);
    }
};

struct Case {
    const char* name;
    std::int32_t width, height, channels;
    const char* file; // the kind that holds it
    bool forced = false;
};
void PrintTo(const Case& c, std::ostream* out) {
    *out << c.width << " x " << c.height;
}
class ImageBuffer : public testing::TestWithParam<Case> {};

std::uint8_t* Bytes(const Owned<SScan>& scan, std::size_t channel) {
    return scan->channels[channel];
}

} // namespace

// Rows, columns and pixels of some channels in random order, against a plain array.
TEST_P(ImageBuffer, HoldsWhatIsPut) {
    const auto [name, width, height, channels, kind, forced] = GetParam();
    if (forced) SImagBuf_maxPages = 0;
    if (forced && kind == std::string(".QTF")) setenv("DISABLE_MMAP", "yes", 1);
    auto buffer = SImagBuf_Create(width, height, channels);
    ASSERT_TRUE(buffer);
    EXPECT_EQ(TemporaryFiles(), 0u);
    EXPECT_EQ(FileInUse(), kind);
    Plain plain(width, height, channels);
    SImagBuf_Fill(buffer, std::vector<std::uint8_t>(static_cast<std::size_t>(channels), 9));

    std::mt19937 random(7);
    const auto below = [&](std::int32_t limit) {
        return static_cast<std::int32_t>(random() % static_cast<unsigned>(limit));
    };
    const auto longest = static_cast<std::size_t>(std::max(width, height));
    auto scan = SScan_Create(channels, longest, false);
    for (int step = 0; step < 600; ++step) {
        ChannelSet set;
        for (std::int32_t c = 0; c < channels; ++c) {
            if (random() % 2) set.add(static_cast<std::size_t>(c));
        }
        if (set.empty()) set.add(0);
        SImagBuf_SelectChannels(buffer, set);
        const std::int32_t x = below(width), y = below(height);
        const int kind = below(6);
        const bool column = kind >= 4, pixel = kind == 3;
        const std::int32_t count = pixel ? 1 : 1 + below(column ? height - y : width - x);
        const auto length = static_cast<std::size_t>(count);
        for (std::int32_t c = 0; c < channels; ++c) {
            const Pixels values = RandomPixels(random, length);
            std::ranges::copy(values, Bytes(scan, static_cast<std::size_t>(c)));
        }

        std::size_t k = 0;
        std::vector<std::uint8_t> values;
        for (std::size_t c = 0; c < plain.channels.size(); ++c) {
            if (!set.has(c)) continue;
            values.push_back(Bytes(scan, k)[0]);
            for (std::int32_t i = 0; i < count; ++i)
                plain.channels[c][plain.Index(x + (column ? 0 : i), y + (column ? i : 0))] =
                    Bytes(scan, k)[i];
            ++k;
        }
        if (pixel)
            SImagBuf_PutPixel(buffer, x, y, values);
        else
            (column ? SImagBuf_PutCol : SImagBuf_PutRow)(buffer, x, y, count, scan);
        ASSERT_EQ(SImagBuf_error, SImagBufError::None);

        if (step % 3 != 0) continue; // look somewhere else
        const std::int32_t lookX = below(width), lookY = below(height);
        const bool down = step % 2 != 0;
        const std::int32_t seen = down ? height - lookY : width - lookX;
        (down ? SImagBuf_GetCol : SImagBuf_GetRow)(buffer, lookX, lookY, seen, scan);
        EXPECT_EQ(scan->length, static_cast<std::size_t>(seen));
        SImagBuf_GetPixel(buffer, lookX, lookY, values);
        k = 0;
        for (std::size_t c = 0; c < plain.channels.size(); ++c) {
            if (!set.has(c)) continue;
            EXPECT_EQ(values[k], plain.channels[c][plain.Index(lookX, lookY)]);
            for (std::int32_t i = 0; i < seen; ++i) {
                ASSERT_EQ(Bytes(scan, k)[i],
                          plain.channels[c][plain.Index(lookX + (down ? 0 : i), lookY + (down ? i : 0))])
                    << "channel " << c << ", from " << lookX << ", " << lookY << ", pixel " << i;
            }
            ++k;
        }
    }

    SImagBuf_SelectChannels(buffer, SScan_maxChannelSet);
    SImagBuf_VertMirror(buffer);
    SImagBuf_HoriMirror(buffer);
    SImagBuf_Invert(buffer);
    auto copy = SImagBuf_Copy(buffer);
    SImagBuf_Destroy(buffer);
    for (std::int32_t y = 0; y < height; ++y) {
        SImagBuf_GetRow(copy, 0, y, width, scan);
        for (std::size_t c = 0; c < plain.channels.size(); ++c) {
            for (std::int32_t x = 0; x < width; ++x) {
                const int expected = 255 - plain.channels[c][plain.Index(width - 1 - x, height - 1 - y)];
                ASSERT_EQ(Bytes(scan, c)[x], expected) << x << ", " << y;
            }
        }
    }
    EXPECT_EQ(TemporaryFiles(), 0u);
}

INSTANTIATE_TEST_SUITE_P(
    Storage, ImageBuffer,
    testing::Values(Case{"Memory", 800, 800, 3, "none"}, Case{"Pages", 800, 800, 3, ".QIF", true},
                    Case{"Tiles", 800, 800, 3, ".QTF", true}, Case{"LargestInMemory", 1024, 1024, 2, "none"},
                    Case{"OnePixelWider", 1025, 1024, 1, ".QIF"}, Case{"LongRows", 5000, 300, 1, ".QIF"},
                    Case{"VeryLongRows", 100000, 200, 1, ".QTF"}, Case{"AllChannels", 100, 3, 128, "none"},
                    Case{"AllChannelsInPages", 100, 3, 128, ".QIF", true}),
    [](const auto& info) { return info.param.name; });

// A buffer of one channel has no others, whatever the scan has room for.
TEST(SImagBuf, MovesOnlyWhatBothSidesHave) {
    for (const std::size_t maxPages : {64, 0}) {
        SImagBuf_maxPages = maxPages;
        auto one = SImagBuf_Create(10, 3, 1), four = SImagBuf_Create(10, 3, 4);
        SImagBuf_Fill(one, std::vector<std::uint8_t>{7});
        SImagBuf_Fill(four, std::vector<std::uint8_t>{1, 2, 3, 4});
        SImagBuf_CopyPart(one, 2, 0, 5, 3, four, 5, 0);
        std::vector<std::uint8_t> pixel(4);
        SImagBuf_GetPixel(four, 5, 2, pixel);
        EXPECT_EQ(pixel, (std::vector<std::uint8_t>{7, 2, 3, 4}));

        auto scan = SScan_Create(4, 6, false);
        scan->uniChannels.add(0);
        SImagBuf_GetRow(one, 0, 0, 10, scan); // has no room for so many
        EXPECT_EQ(scan->length, 6u);
        EXPECT_FALSE(scan->uniChannels.has(0));
        SImagBuf_PutRow(one, 8, 0, 6, scan);  // cut at the edge
        SImagBuf_PutRow(one, -1, 0, 6, scan); // and these outside
        SImagBuf_PutCol(one, 0, 3, 6, scan);
        for (const auto& [x, y] : {std::pair{-1, 0}, {10, 0}, {0, -1}, {0, 3}}) {
            SImagBuf_GetPixel(one, x, y, pixel);
            EXPECT_EQ(pixel, std::vector<std::uint8_t>(4, 255));
            SImagBuf_PutPixel(one, x, y, pixel);
        }
        SImagBuf_GetRow(nullptr, 0, 0, 5, scan);
        EXPECT_EQ(scan->length, 0u);
        EXPECT_EQ(SImagBuf_error, SImagBufError::None);
    }
}

PROGRAM(LeavesBuffersOpen) {
    static Owned<SImagBuf> small = SImagBuf_Create(10, 10, 1), large = SImagBuf_Create(3000, 3000, 1);
    SImagBuf_Fill(large, std::vector<std::uint8_t>{7});
    SImagBuf_DestroyAll(); // and again at the end
    SImagBuf_Fill(small, std::vector<std::uint8_t>{7});
    SImagBuf_Fill(large, std::vector<std::uint8_t>{7});
}

TEST(SImagBuf, LeavesNothingBehind) {
    Child child("LeavesBuffersOpen");
    EXPECT_EQ(child.status(), 0) << child.errors();
    EXPECT_EQ(TemporaryFiles(), 0u);

    // Nor does a program that goes on for longer than this one keep the space on the disk.
    const auto buffer = SImagBuf_Create(3000, 3000, 1);
    EXPECT_EQ(FileInUse(), ".QIF");
    EXPECT_NE(std::system("ls -l /proc/self/fd | grep QIF"), 0);
}

TEST(SImagBuf, TellsTheWriterThatTheDiskIsFull) {
    if (!MountSmallDisk("disk", "size=4m")) GTEST_SKIP() << "no disk can be mounted";
    setenv("TMP", fs::absolute("disk").c_str(), 1);
    const ErrorLevel level; // the server works inside one: nothing else tells
    auto buffer = SImagBuf_Create(4000, 4000, 1);
    ASSERT_TRUE(buffer);
    auto scan = SScan_Create(1, 4000, false);
    std::mt19937 random(3);
    const auto put = [&](std::int32_t y) {
        for (std::size_t x = 0; x < 4000; ++x) Bytes(scan, 0)[x] = static_cast<std::uint8_t>(random());
        SImagBuf_PutRow(buffer, 0, y, 4000, scan);
    };
    std::int32_t y = 0;
    do put(y);
    while (SImagBuf_error == SImagBufError::None && ++y < 4000);
    EXPECT_EQ(SImagBuf_error, SImagBufError::PutRow);
    EXPECT_GT(y, 1000); // what the disk holds, and the rows in memory
    EXPECT_LT(y, 2500);
    put(y + 1); // pixels are lost: nobody may take it for whole
    EXPECT_EQ(SImagBuf_error, SImagBufError::PutRow);
    SImagBuf_GetRow(buffer, 0, 0, 4000, scan);
    EXPECT_EQ(SImagBuf_error, SImagBufError::GetRow);

    setenv("TMP", "/nowhere", 1);
    EXPECT_FALSE(SImagBuf_Create(4000, 4000, 1));
    EXPECT_EQ(SImagBuf_error, SImagBufError::NotCreated);
}
