#include "formats/Contract.h"

#include "base/messages/Messages.h"
#include "formats/common/Runs.h"
#include "image/SImageFormat.h"
#include "support/SmallDisk.h"

#include <filesystem>
#include <fstream>
#include <numeric>
#include <random>
#include <set>
#include <sys/stat.h>

namespace fs = std::filesystem;
using enum SImageScanOrder;

namespace {

constexpr SImageScanOrder allOrders[] = {TopBottom, BottomTop,  Random,     LeftRight,
                                         RightLeft, RandomVert, SuperRandom};

bool InSequence(SImageScanOrder order) {
    return order != Random && order != RandomVert && order != SuperRandom;
}

// The spans that cover an image in its order: whole lines in a sequence, else parts of lines at random.
std::vector<SImageSpan> SpansOf(const SImage& image, bool parts) {
    const SImageScanOrder order = image.sequence;
    const bool columns = order == LeftRight || order == RightLeft || order == RandomVert;
    std::vector<SImageSpan> spans;
    const auto add = [&](bool column, int line, int from, int to) {
        if (to > from) spans.push_back({column, column ? line : from, column ? from : line, to - from});
    };
    const int lines = columns ? image.horiRes : image.vertRes,
              length = columns ? image.vertRes : image.horiRes;
    if (order == SuperRandom) { // the left part by rows, the rest by columns
        for (int y = 0; y < image.vertRes; ++y) add(false, y, 0, image.horiRes * 9 / 10);
        for (int x = image.horiRes * 9 / 10; x < image.horiRes; ++x) add(true, x, 0, image.vertRes);
    }
    for (int line = 0; line < lines && order != SuperRandom; ++line) {
        const int cut = parts && !InSequence(order) ? line * 7 % length : 0;
        add(columns, line, 0, cut);
        add(columns, line, cut, length);
    }
    if (order == TopBottom || order == RightLeft) std::ranges::reverse(spans);
    if (!InSequence(order)) std::ranges::shuffle(spans, std::mt19937(1));
    return spans;
}

template <class P> auto& At(P& picture, const SImageSpan& span, int i, int channel) {
    return picture.at(span.x + (span.column ? 0 : i), span.y + (span.column ? i : 0), channel);
}

enum class Form { Pixels, Runs, Bits };

Owned<SScan> ScanFor(const SImage& image, int channels, Form form) {
    const auto length = static_cast<std::size_t>(std::max(image.horiRes, image.vertRes));
    return form == Form::Bits ? SScan_Create1Bit(channels, length)
                              : SScan_Create(channels, length, form == Form::Runs);
}

void Get(SImage& image, const SImageSpan& span, SScan* scan) {
    if (InSequence(image.sequence)) return image.readScan(image, scan);
    (span.column && image.sequence == SuperRandom ? image.getColumn : image.getScan)(image, span.x, span.y,
                                                                                     span.count, scan);
}

void Put(SImage& image, const SImageSpan& span, const SScan* scan) {
    if (InSequence(image.sequence)) return image.writeScan(image, scan);
    (span.column && image.sequence == SuperRandom ? image.putColumn : image.putScan)(image, span.x, span.y,
                                                                                     span.count, scan);
}

struct Reading {
    Form form = Form::Pixels;
    int channels = 0;                 // of the scan; 0: those that are selected
    const Picture* skipped = nullptr; // two of three lines are skipped, and taken from here
};

// FALSE at the first error.
bool Read(SImage& image, Picture& picture, const Reading& how = {}) {
    const int channels =
        how.channels ? how.channels : int(ChannelSet_NumberOfSetBits(image.selectedChannels));
    picture = {image.horiRes, image.vertRes, channels, image.linesCMx, image.linesCMy};
    const auto scan = ScanFor(image, channels, how.form);
    int number = 0;
    for (const SImageSpan& span : SpansOf(image, true)) {
        const bool skip = how.skipped && ++number % 3 != 0;
        skip ? image.skipScan(image) : Get(image, span, scan);
        if (SImage_imgError != imgNone) return false;
        if (!skip && how.form == Form::Runs) {
            const std::uint8_t* lengths = scan->rChannel;
            if (std::accumulate(lengths, lengths + scan->entries, 0) != span.count) {
                ADD_FAILURE() << "the runs don't add up in the line at " << span.x << ", " << span.y;
                return false;
            }
        }
        for (int c = 0; c < channels; ++c) {
            const std::uint8_t *bytes = scan->channels[c], *lengths = scan->rChannel;
            for (int i = 0, entry = 0, used = 0; i < span.count; ++i) {
                At(picture, span, i, c) = skip                     ? At(*how.skipped, span, i, c)
                                          : how.form == Form::Bits ? (bytes[i / 8] << i % 8 & 128 ? 255 : 0)
                                                                   : bytes[entry];
                if (skip || (lengths && ++used < lengths[entry])) continue;
                ++entry;
                used = 0;
            }
        }
    }
    return true;
}

bool Write(SImage& image, const Picture& picture, Form form = Form::Pixels, std::size_t most = npos) {
    const auto pixels = ScanFor(image, picture.channels, Form::Pixels),
               other = ScanFor(image, picture.channels, form);
    for (const SImageSpan& span : SpansOf(image, true)) {
        if (most-- == 0) break;
        pixels->length = pixels->entries = other->bitPixels = std::size_t(span.count);
        for (int c = 0; c < picture.channels; ++c) {
            std::uint8_t *bytes = pixels->channels[c], *bits = other->channels[c];
            for (int i = 0; i < span.count; ++i) bytes[i] = At(picture, span, i, c);
            for (int i = 0; i < span.count && form == Form::Bits; ++i)
                bits[i / 8] = std::uint8_t((i % 8 ? bits[i / 8] : 0) | (bytes[i] & 128) >> i % 8);
        }
        if (form == Form::Runs) SScan_Compress(pixels, other);
        Put(image, span, form == Form::Pixels ? pixels : other);
        if (SImage_imgError != imgNone) return false;
    }
    return true;
}

testing::AssertionResult Same(const Picture& got, const Picture& wanted, int tolerance) {
    if (got.width != wanted.width || got.height != wanted.height || got.channels != wanted.channels)
        return testing::AssertionFailure()
               << "the size is " << got.width << " x " << got.height << " x " << got.channels;
    for (std::size_t i = 0; i < got.bytes.size(); ++i) {
        if (std::abs(got.bytes[i] - wanted.bytes[i]) <= tolerance) continue;
        return testing::AssertionFailure()
               << int(got.bytes[i]) << " for " << int(wanted.bytes[i]) << " at x " << i % got.width << ", y "
               << i / got.width / got.channels << ", channel " << i / got.width % got.channels;
    }
    return testing::AssertionSuccess();
}

Picture ChannelsOf(const Picture& picture, const std::vector<int>& channels) {
    Picture some{picture.width, picture.height, int(channels.size())};
    for (int y = 0; y < some.height; ++y) {
        for (int c = 0; c < some.channels; ++c)
            std::copy_n(&picture.at(0, y, channels[c]), some.width, &some.at(0, y, c));
    }
    return some;
}

std::set<std::string> FilesIn(const fs::path& directory) {
    std::set<std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(directory)) {
        if (entry.is_regular_file()) files.insert(entry.path());
    }
    return files;
}

std::string Reasons() {
    std::string reason, reasons;
    while (Messages_ErrorReason(reason)) reasons += "\n" + reason;
    return reasons;
}

// One driver at work; errors are collected, not fatal.
class Trying {
public:
    explicit Trying(const DriverCase& tried) : driver(tried) { fs::create_directory("files"); }

    Picture Some(int width = 301, int height = 53) const {
        const auto fitted = [&](int size) { return (size + driver.grid - 1) / driver.grid * driver.grid; };
        Picture picture = SomePicture(fitted(width), fitted(height), driver.channels, driver.colours);
        picture.linesCMx = picture.linesCMy = 100;
        return picture;
    }

    std::vector<SImageScanOrder> Orders(SImageAccess access) {
        SImage_InquireCapabilities(name, access, driver.options, driver.channels, caps);
        EXPECT_EQ(SImage_imgError, imgNone) << Reasons();
        std::vector<SImageScanOrder> orders;
        for (const SImageScanOrder order : allOrders) {
            if (caps.orders[std::size_t(order)]) orders.push_back(order);
        }
        return orders;
    }

    SImageScanOrder First(SImageAccess access) {
        const auto orders = Orders(access);
        return orders.empty() ? TopBottom : orders[0];
    }

    Owned<SImage> Create(const Picture& picture, SImageScanOrder order) {
        SImage_SetLineRes(picture.linesCMx, picture.linesCMy);
        auto image = driver.create(directory + driver.name, picture.width, picture.height, picture.channels,
                                   SImageAccess::Write, order, driver.options);
        if (image) name = image->name;
        return image;
    }

    testing::AssertionResult Make(const Picture& picture) {
        if (!driver.make) return Make(picture, First(SImageAccess::Write), Form::Pixels);
        driver.make(name, picture);
        return testing::AssertionSuccess();
    }

    testing::AssertionResult Make(const Picture& picture, SImageScanOrder order, Form form) {
        auto image = Create(picture, order);
        if (!image) return testing::AssertionFailure() << "not created" << Reasons();
        if (!Write(*image, picture, form)) return testing::AssertionFailure() << "not written" << Reasons();
        SImage_Close(image);
        if (SImage_imgError != imgNone) return testing::AssertionFailure() << "not closed" << Reasons();
        return testing::AssertionSuccess();
    }

    Owned<SImage> Open(SImageScanOrder order, bool expand = true) const {
        return driver.open(name, expand, SImageAccess::Read, order);
    }

    testing::AssertionResult Shows(const Picture& picture, SImageScanOrder order,
                                   const Reading& how = {}) const {
        auto image = Open(order);
        if (!image) return testing::AssertionFailure() << "not opened" << Reasons();
        Picture got;
        if (!Read(*image, got, how)) return testing::AssertionFailure() << "not read" << Reasons();
        SImage_Close(image);
        if (SImage_imgError != imgNone) return testing::AssertionFailure() << "not closed" << Reasons();
        return Same(got, picture, driver.tolerance);
    }
    testing::AssertionResult Shows(const Picture& picture) {
        return Shows(picture, First(SImageAccess::Read));
    }

    // Does all that can be done with a damaged file; TRUE when no error has shown.
    bool ReadsAnyway(SImageScanOrder order, Picture& got) const {
        const ErrorLevel quiet;
        auto image = Open(order);
        if (!image || double(image->horiRes) * image->vertRes * image->channels > 2e6 || !Read(*image, got))
            return false;
        SImage_Close(image);
        return SImage_imgError == imgNone;
    }

    const DriverCase& driver;
    std::string directory = "files/";
    std::string name = directory + driver.name;
    SImageCaps caps;
    ErrorLevel level;
};

std::string BytesOf(const std::string& name) {
    std::ifstream file(name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void Store(const std::string& name, const std::string& bytes) {
    std::ofstream(name, std::ios::binary) << bytes;
}

} // namespace

Picture SomePicture(int width, int height, int channels, int colours) {
    std::mt19937 random(7);
    const auto colour = [&] {
        std::vector<std::uint8_t> bytes(channels);
        for (auto& byte : bytes)
            byte = std::uint8_t(colours < 0 ? random() % 2 * 255 : colours ? random() % 253 + 1 : random());
        return bytes;
    };
    std::vector<std::vector<std::uint8_t>> palette(std::max(colours, 0));
    std::ranges::generate(palette, colour);

    Picture picture{width, height, channels};
    for (int pixel = 0; pixel < width * height;) {
        const auto bytes = colours > 0 ? palette[random() % palette.size()] : colour();
        int run = int(random() % 60 == 0 ? random() % 700 : random() % 2 ? random() % 6 : 0) + 1;
        for (; run > 0 && pixel < width * height; --run, ++pixel) {
            for (int c = 0; c < channels; ++c) picture.at(pixel % width, pixel / width, c) = bytes[c];
        }
    }
    return picture;
}

Picture ReadPicture(SImage& image) {
    Picture picture;
    EXPECT_TRUE(Read(image, picture)) << image.name;
    return picture;
}

void WritePicture(SImage& image, const Picture& picture) {
    EXPECT_TRUE(Write(image, picture)) << image.name;
}

Picture LoadPicture(const std::string& name) {
    const auto image = SImage_Open(name, true, SImageAccess::Read, TopBottom);
    EXPECT_TRUE(image) << name << Reasons();
    return image ? ReadPicture(*image) : Picture{};
}

void SavePicture(const std::string& name, const Picture& picture, const std::string& options) {
    SImage_SetLineRes(picture.linesCMx, picture.linesCMy);
    auto image = SImage_Create(name, picture.width, picture.height, picture.channels, SImageAccess::Write,
                               TopBottom, options);
    ASSERT_TRUE(image) << name << Reasons();
    WritePicture(*image, picture);
    SImage_Close(image);
    EXPECT_EQ(SImage_imgError, imgNone) << name;
}

TEST_P(Contract, ReadsInEveryOrder) {
    Trying trying(GetParam());
    const Picture picture = trying.Some();
    ASSERT_TRUE(trying.Make(picture));
    const auto orders = trying.Orders(SImageAccess::Read);
    ASSERT_FALSE(orders.empty());
    for (const SImageScanOrder order : orders) {
        SCOPED_TRACE("order " + std::to_string(int(order)));
        ASSERT_TRUE(trying.Shows(picture, order));
        EXPECT_TRUE(trying.Shows(picture, order, {.form = Form::Runs}));
        if (!trying.driver.without.has(Trial::FewChannels))
            EXPECT_TRUE(trying.Shows(ChannelsOf(picture, {0}), order, {.channels = 1}));
        if (InSequence(order)) EXPECT_TRUE(trying.Shows(picture, order, {.skipped = &picture}));
        if (trying.driver.colours < 0) EXPECT_TRUE(trying.Shows(picture, order, {.form = Form::Bits}));

        const auto image = trying.Open(order);
        if (trying.driver.keepsResolution) {
            EXPECT_NEAR(image->linesCMx, picture.linesCMx, 1);
            EXPECT_NEAR(image->linesCMy, picture.linesCMy, 1);
        }
        std::vector<int> selected(picture.channels);
        std::iota(selected.begin(), selected.end(), 0);
        if (image->channelSelectable && picture.channels > 1) {
            selected.erase(selected.end() - 2);
            ChannelSet set;
            for (const int channel : selected) set.add(channel);
            SImage_SelectChannels(image, set);
        }
        EXPECT_TRUE(Same(ReadPicture(*image), ChannelsOf(picture, selected), trying.driver.tolerance));
        Get(*image, {false, picture.width, picture.height, 1},
            ScanFor(*image, picture.channels, Form::Pixels));
        EXPECT_NE(SImage_imgError, imgNone) << "behind the end";
    }
}

TEST_P(Contract, WritesInEveryOrder) {
    Trying trying(GetParam());
    if (trying.driver.make) return;
    const auto orders = trying.Orders(SImageAccess::Write);
    ASSERT_FALSE(orders.empty());
    int height = 40; // no file of an earlier trial passes for this one
    for (const SImageScanOrder order : orders) {
        for (const Form form : {Form::Pixels, Form::Runs, Form::Bits}) {
            if (form == Form::Bits && trying.driver.colours >= 0) continue;
            SCOPED_TRACE("order " + std::to_string(int(order)) + ", form " + std::to_string(int(form)));
            const Picture picture = trying.Some(301, ++height);
            ASSERT_TRUE(trying.Make(picture, order, form));
            EXPECT_TRUE(trying.Shows(picture));
        }
    }
}

TEST_P(Contract, ExchangesIndices) {
    Trying trying(GetParam());
    const Picture picture = trying.Some();
    ASSERT_TRUE(trying.Make(picture));
    auto image = trying.Open(trying.First(SImageAccess::Read), false);
    ASSERT_TRUE(image) << Reasons();
    if (!image->indexed || trying.driver.without.has(Trial::Indices)) return;
    ASSERT_EQ(image->channels, 1);
    std::size_t colours = 0, channels = 0;
    SImageLUT lut{};
    image->getLUT(*image, colours, channels, lut);
    ASSERT_EQ(int(channels), picture.channels);
    const Picture indices = ReadPicture(*image);
    SImage_Close(image);
    Picture got{indices.width, indices.height, picture.channels};
    for (int pixel = 0; pixel < got.width * got.height; ++pixel) {
        ASSERT_LT(indices.bytes[pixel], colours);
        for (int c = 0; c < got.channels; ++c)
            got.at(pixel % got.width, pixel / got.width, c) = lut[indices.bytes[pixel]][c];
    }
    EXPECT_TRUE(Same(got, picture, trying.driver.tolerance));

    if (trying.driver.make) return;
    image = trying.Create(picture, trying.First(SImageAccess::Write));
    if (image->setLUT == SImage_NullSetLUTproc) return;
    image->setLUT(*image, colours, channels, lut);
    ASSERT_TRUE(Write(*image, indices, Form::Runs)) << Reasons();
    SImage_Close(image);
    EXPECT_TRUE(trying.Shows(picture));
}

TEST_P(Contract, TakesWideRowsOrRefusesThem) {
    Trying trying(GetParam());
    if (trying.driver.without.has(Trial::Wide)) return;
    const Picture picture = trying.Some(70001, 3);
    if (!trying.driver.make && !trying.Create(picture, trying.First(SImageAccess::Write))) {
        EXPECT_NE(SImage_imgError, imgNone);
        EXPECT_EQ(FilesIn("files"), std::set<std::string>{});
        return;
    }
    ASSERT_TRUE(trying.Make(picture));
    EXPECT_TRUE(trying.Shows(picture));
}

TEST_P(Contract, SurvivesDamagedFiles) {
    Trying trying(GetParam());
    const Picture picture = trying.Some(61, 23);
    ASSERT_TRUE(trying.Make(picture));
    const auto orders = trying.Orders(SImageAccess::Read);
    ASSERT_FALSE(orders.empty());
    std::mt19937 random(3);
    Picture got;
    for (const std::string& file : FilesIn("files")) {
        const std::string whole = BytesOf(file);
        if (whole.empty()) continue;
        for (std::size_t i = 0; i < 16 && !trying.driver.without.has(Trial::CutFiles); ++i) {
            const std::size_t size =
                i < 4 ? std::min(i * i, whole.size()) : (whole.size() - 1) * (i - 3) / 12;
            Store(file, whole.substr(0, size));
            if (trying.ReadsAnyway(orders[i % orders.size()], got))
                EXPECT_TRUE(Same(got, picture, trying.driver.tolerance))
                    << file << " cut to " << size << " of " << whole.size();
        }
        for (std::size_t i = 0; i < 60 && !trying.driver.without.has(Trial::ChangedBytes); ++i) {
            std::string changed = whole;
            const std::size_t at =
                random() % (i % 3 == 0 ? whole.size() : std::min<std::size_t>(whole.size(), 200));
            changed[i % 3 == 2 ? whole.size() - 1 - at : at] = char(i % 4 == 0   ? 255
                                                                    : i % 4 == 1 ? 0
                                                                                 : random());
            Store(file, changed);
            trying.ReadsAnyway(orders[i % orders.size()], got);
        }
        Store(file, whole);
    }
}

TEST_P(Contract, NamesOnlyWholeFiles) {
    Trying trying(GetParam());
    if (trying.driver.make) return;
    const Picture picture = trying.Some();
    const SImageScanOrder order = trying.First(SImageAccess::Write);
    auto image = trying.Create(picture, order);
    ASSERT_TRUE(image) << Reasons();
    ASSERT_TRUE(Write(*image, picture, Form::Pixels, 10));
    if (!trying.driver.without.has(Trial::TemporaryName)) {
        EXPECT_FALSE(fs::exists(trying.name));
        SImage_Discard(image);
        EXPECT_EQ(FilesIn("files"), std::set<std::string>{});
        image = trying.Create(picture, order);
        ASSERT_TRUE(Write(*image, picture, Form::Pixels, 10));
    }
    SImage_Close(image);
    if (trying.driver.without.has(Trial::EarlyClose)) return;
    EXPECT_EQ(SImage_imgError, imgNone) << Reasons();
    Picture got;
    EXPECT_TRUE(trying.ReadsAnyway(trying.First(SImageAccess::Read), got));
}

TEST_P(Contract, TellsOfAFullDisk) {
    Trying trying(GetParam());
    if (trying.driver.make || trying.driver.without.has(Trial::FullDisk)) return;
    const Picture picture = trying.Some(900, 500);
    ASSERT_TRUE(trying.Make(picture));
    std::size_t pages = 0;
    for (const std::string& file : FilesIn("files")) {
        struct stat status;
        stat(file.c_str(), &status);
        pages += std::size_t(status.st_blocks) / 8;
    }
    const SImageScanOrder order = trying.First(SImageAccess::Write);
    for (const std::size_t room : {std::size_t{1}, pages / 2, pages - 2}) {
        if (room == 0 || room >= pages) continue;
        trying.directory = "disk" + std::to_string(room) + "/";
        if (!MountSmallDisk(trying.directory, ("size=" + std::to_string(room * 4096)).c_str()))
            GTEST_SKIP() << "no disk can be mounted";
        if (auto image = trying.Create(picture, order)) {
            Write(*image, picture);
            SImage_Close(image);
        }
        if (SImage_imgError == imgNone) { // it takes less room here
            EXPECT_TRUE(trying.Shows(picture)) << room << " of " << pages << " pages";
            continue;
        }
        EXPECT_EQ(FilesIn(trying.directory), std::set<std::string>{}) << room << " of " << pages << " pages";
    }
}
