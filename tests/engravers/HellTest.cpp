#include "engravers/EngraverTest.h"
#include "engravers/hell/HellSCSI.h"
#include "engravers/hell/HellTools.h"
#include "support/HellDisk.h"

#include <numeric>

using namespace hell;

namespace {

using Line = std::vector<std::uint8_t>;

NewElementInfo Picture(std::string_view name, std::uint16_t lines = 10, std::uint16_t pixels = 100) {
    NewElementInfo info{.lineCount = lines, .pixelsPerLine = pixels, .pixelFormat = fourBytePixels};
    info.name.set(name);
    return info;
}

Line LineOf(std::size_t y, std::size_t pixels) {
    Line line(4 * pixels);
    for (std::size_t i = 0; i < line.size(); ++i) line[i] = std::uint8_t(i * 7 + y);
    return line;
}

void Add(Job* job, const NewElementInfo& info) {
    Element* element = NewElement(job, info);
    ASSERT_TRUE(element) << LastError;
    for (std::size_t y = 0; y < info.lineCount; ++y)
        ASSERT_EQ(PutScan(element, 0, y, info.pixelsPerLine, LineOf(y, info.pixelsPerLine)),
                  info.pixelsPerLine);
    ASSERT_EQ(CloseElement(element), 0);
}

bool IsWhole(Job* job, std::string_view name) {
    Element* element = OpenElement(job, name, 0);
    ElementInfo info;
    bool whole = GetElementInfo(element, info) == 0;
    Line line(4 * info.pixelsPerLine);
    for (std::size_t y = 0; whole && y < info.lineCount; ++y)
        whole = GetScan(element, 0, y, info.pixelsPerLine, line) > 0 && line == LineOf(y, info.pixelsPerLine);
    CloseElement(element);
    return whole;
}

std::string Names(Job* job, std::string_view pattern = "*") {
    std::string names;
    ElementInfo info;
    for (int result = GetFirstElement(job, pattern, info); result == 0; result = GetNextElement(job, info))
        names += info.name.str() + " ";
    return names;
}

class HellDisk : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(MakeHellDisk()); // cylinders of 1600 sectors
        device = OpenConnection("PLSK");
        job = NewJob(device, {"JOB", 100, 200, 60});
        ASSERT_TRUE(job);
    }
    void Reopen(std::int64_t position = 0, const std::string& bytes = "") {
        ASSERT_EQ(CloseJob(job), 0);
        ASSERT_EQ(CloseConnection(device), 0);
        PokeDisk(position, bytes);
        device = OpenConnection("PLSK");
        job = OpenJob(device, "JOB", 0);
    }

    Device* device = nullptr;
    Job* job = nullptr;
};

} // namespace

TEST(HellDevice, IsFoundInTheTable) {
    DeviceInfo info;
    deviceTables = {"first", "second"};
    EXPECT_EQ(GetDeviceInfo("PLSK", info), noDeviceTable);
    Put("second", "PLSK1:/one:1:50:\nPLSK:/zero:7:x\nPLSK2:/two:2\n");
    ASSERT_EQ(GetDeviceInfo("PLSK", info), 0);
    EXPECT_EQ(std::tie(info.path, info.number, info.cylinders), std::tuple("/zero", 7, 765));
    ASSERT_EQ(GetDeviceInfo("PLSK1", info), 0);
    EXPECT_EQ(info.cylinders, 50);
    EXPECT_EQ(GetDeviceInfo("PLSK2", info), noDeviceLine);
    EXPECT_EQ(GetDeviceInfo("PLSK3", info), noDeviceLine);
}

TEST(HellDevice, ShowsWhatWasWrittenUpToItsShortLastBlock) {
    MakeHellDevice("PLSK", "disk", 60);
    std::string wanted(60 * 1024, '\0');
    std::iota(wanted.begin(), wanted.end(), 0);
    for (std::size_t i = 0; i < wanted.size(); i += 512) wanted[i] = char(i / 512);
    PokeDisk(0, wanted);
    DeviceFile file;
    ASSERT_EQ(GetDeviceData("PLSK", file) + OpenDevice(file), 0);
    for (std::size_t i = 0; i < 400; ++i) {
        const std::size_t at = i % 2 ? i * 7919 % wanted.size() : i * 31 % 120 * 512;
        std::string bytes(std::min(i % 5 ? 512 : i * 97 + 1, wanted.size() - at), char(i));
        mylseek(file, std::int64_t(at));
        ASSERT_EQ(i % 3 ? myread(file, bytes) : mywrite(file, bytes), std::ssize(bytes));
        if (i % 3 == 0) wanted.replace(at, bytes.size(), bytes);
        ASSERT_TRUE(bytes == wanted.substr(at, bytes.size())) << i;
    }
    Bytes<1024> two = {};
    EXPECT_EQ(WriteSec(file, 119, two), failed);
    EXPECT_EQ(ReadSec(file, 119, two), failed);
    EXPECT_EQ(CloseDevice(file), 0);
    EXPECT_TRUE(Contents("disk") == wanted);
}

TEST(HellLayout, FollowsTheSizeOfTheDisk) {
    struct Case {
        int size, cylinders, clusters, code;
        bool cap = false;
    };
    for (const Case& c : {Case{40000, 50, 50, 278},
                          {278784, 99, 176, 276},
                          {557568, 198, 176, 276},
                          {954720, 78, 765, 278},
                          {1024000, 50, 1280, 278},
                          {2000000, 50, 765, 278},
                          {1024000, 50, 765, 278, true},
                          {700000, 50, 765, 278}}) {
        MakeHellDevice("PLSK", "disk", c.size);
        EXPECT_EQ(HellSCSI_QueryDeviceSize(0), c.size);
        ASSERT_EQ(HellSCSI_FormatDisk(0, "LABEL", 0, 0, c.cap), 0);
        EXPECT_EQ(PeekDisk(24, 4) + PeekDisk(478, 2), DiskWords({c.clusters, c.cylinders, c.code})) << c.size;
    }
    EXPECT_EQ(PeekDisk(0, 512), DiskWords({40, 400, 7, 47, 10, 0, 0, 38240, 0, 0, 0, 32, 765, 50, 1}) +
                                    "LABEL" + std::string(431, '\0') + "\x29\x25\xCA\xAD\x94\xE9" +
                                    DiskWords({5, 2}) + "3C" + DiskWords({278}) +
                                    "DN::llllllllll::DNCH3C20CC-DATz" + '\0');
    MakeHellDevice("PLSK", "disk", 100);
    EXPECT_EQ(InitDsk("PLSK", "", 0, 0), noDevice);
}

TEST_F(HellDisk, TwoJobsSurviveADeletionBetweenThem) {
    Job* turned = NewJob(device, {"TURNED", 100, 200, 60, 0, 0, 0, 1});
    Add(job, Picture("A"));
    Add(turned, Picture("A"));
    Add(job, Picture("B"));
    Add(turned, Picture("B"));
    Add(job, Picture("C"));
    ASSERT_EQ(CloseJob(turned), 0);
    Reopen(EntryAt(1) + 42, DiskWords({0, 77}));

    turned = OpenJob(device, "", 1);
    ASSERT_EQ(DestroyElement(job, "B", 0), 0);
    ASSERT_EQ(RenameElement(turned, "A*", "FIRST"), 0);
    Add(turned, Picture("LAST"));
    ASSERT_EQ(CloseJob(turned), 0);
    Reopen();

    EXPECT_EQ(PeekDisk(JobAt(0) + 52, 14), DiskWords({11, 54, 109, 0, 0, 1200, 600}));
    EXPECT_EQ(PeekDisk(JobAt(1) + 52, 14), DiskWords({11, 109, 54, 0, 0, 600, 1200}));
    EXPECT_EQ(PeekDisk(EntryAt(1) + 42, 4), DiskWords({0, 77}));
    EXPECT_EQ(PeekDisk(EntryAt(0) + 10, 28), DiskWords({1, 0, 0, 4, 9, 11, 5, 0, 1, 2, 17, 10, 100, 61440}));
    EXPECT_EQ(PeekDisk(EntryAt(4) + 10, 8), DiskWords({3, 4, 0, 0}));
    EXPECT_EQ(PeekDisk(EntryAt(2), 128), "\xFF" + std::string(127, '\0'));
    EXPECT_EQ(PeekDisk(10, 4), DiskWords({6, 1}));
    EXPECT_EQ(PeekDisk(ClusterAt(0) + 10 * 512, 3), std::string("\0\x40\0", 3));
    turned = OpenJob(device, "TURNED", 0);
    EXPECT_EQ(Names(job), "A C ");
    EXPECT_EQ(Names(turned), "FIRST B LAST ");
    EXPECT_EQ(Names(turned, "?AS?") + Names(turned, "?AS") + Names(turned, "B*"), "LAST B ");
    EXPECT_TRUE(IsWhole(job, "A") && IsWhole(job, "C") && IsWhole(turned, "FIRST") && IsWhole(turned, "B"));
    EXPECT_EQ(DestroyElement(job, "", 3), elementNotDeleted) << "it is the other job's";
}

TEST_F(HellDisk, ElementsThatAreOpenKeepTheirChain) {
    Element* first = NewElement(job, Picture("A"));
    Element* second = NewElement(job, Picture("B"));
    EXPECT_EQ(OpenElement(job, "A", 0), first);
    EXPECT_EQ(CloseElement(first) + CloseElement(second), 0);
    EXPECT_EQ(DestroyElement(job, "A", 0), elementInUse);
    EXPECT_EQ(CloseElement(first), 0);
    Reopen();
    EXPECT_EQ(Names(job), "A B ");

    const std::string before = PeekDisk(0, ClusterAt(0));
    for (const auto& [info, code] : {std::pair(Picture("A"), elementExists),
                                     {Picture("BIG", 60000, 60000), diskFull},
                                     {Picture("NONE", 0), noElementEntry}}) {
        EXPECT_FALSE(NewElement(job, info));
        EXPECT_EQ(LastError, std::uint16_t(code));
    }
    EXPECT_FALSE(NewJob(device, {"JOB"}));
    EXPECT_EQ(DestroyJob(device, "JOB", 0), jobInUse);
    Reopen();
    EXPECT_TRUE(PeekDisk(0, ClusterAt(0)) == before);

    EXPECT_EQ(DestroyElement(job, "A", 0) + CloseJob(job), 0);
    EXPECT_EQ(DestroyJob(device, "JOB", 0), jobNotDeleted);
    job = OpenJob(device, "JOB", 0);
    EXPECT_EQ(DestroyElement(job, "B", 0) + CloseJob(job) + DestroyJob(device, "JOB", 0), 0);
    EXPECT_EQ(PeekDisk(10, 4) + PeekDisk(JobAt(0), 512), std::string(516, '\0'))
        << "all clusters are free again";
}

TEST_F(HellDisk, NoLineCrossesACylinderNorDoesItInACopy) {
    Add(job, Picture("WIDE", 400, 800)); // 7 sectors a line from 320 on: line 182 is at 1594
    const Line line = LineOf(182, 800);
    EXPECT_EQ(PeekDisk(1600 * 512, 3200), std::string(line.begin(), line.end()));

    MakeHellDevice("PLSK1", "other", 50000);
    ASSERT_EQ(InitDsk("PLSK1", "", 0, 0), 0);
    Device* other = OpenConnection("PLSK1");
    Element* wide = OpenElement(job, "WIDE", 0);
    ASSERT_EQ(CopyElement(wide, job, "AGAIN"), 0);
    Add(job, Picture("SMALL"));
    ASSERT_EQ(CopyJob(job, other, "COPY"), 0);
    Job* copy = OpenJob(other, "COPY", 0);
    for (const char* name : {"WIDE", "AGAIN", "SMALL"})
        EXPECT_TRUE(IsWhole(job, name) && IsWhole(copy, name)) << name;

    Line wanted = LineOf(5, 800), got(3200);
    for (const std::size_t x : {10, 0}) {
        ASSERT_EQ(GetScan(wide, 0, 9, 800, got), 800u);
        ASSERT_EQ(PutScan(wide, x, 5, 2, Line(8, 1)), 2u);
        std::fill_n(&wanted[4 * x], 8, 1);
    }
    ASSERT_EQ(GetScan(wide, 0, 5, 800, got), 800u);
    EXPECT_EQ(got, wanted);
    EXPECT_EQ(GetScan(wide, 0, 400, 1, got) + GetScan(wide, 800, 0, 1, got), 0u);
}

TEST_F(HellDisk, ReadsAndCopiesLinesBetweenTheTrailersOfOtherSystems) {
    Add(job, Picture("FOREIGN", 40)); // a sector for each line, and room for the trailers
    Reopen(EntryAt(0) + 32, DiskWords({25, 100, fourBytePixels, 0, 0, 300, 200})); // of 3 or 2 sectors
    for (const auto& [orientation, trailer] : {std::pair(0, 2), {1, 3}}) {
        for (int y = 0; y < 25; ++y) {
            const Line line = LineOf(y, 100);
            PokeDisk(ClusterAt(0) + (y + y / 11 * trailer) * 512, std::string(line.begin(), line.end()));
        }
        Reopen(JobAt(0) + 72, DiskWords({orientation}));
        EXPECT_TRUE(IsWhole(job, "FOREIGN")) << orientation;
    }
    Job* other = NewJob(device, {"OTHER", 100, 200, 60}); // of orientation 0
    ASSERT_EQ(CopyElement(OpenElement(job, "FOREIGN", 0), other, ""), 0);
    EXPECT_TRUE(IsWhole(other, "FOREIGN"));
}

TEST_F(HellDisk, LinesOfLineworkGrow84Times) {
    Element* text = NewElement(job, {"TEXT", lineworkType, 0, 200, 60000, 0, {}, {}, 2});
    const auto runs = [](int line) {
        return std::vector<std::uint16_t>(255 + 256 * line, std::uint16_t(line));
    };
    ASSERT_EQ(PutFirstTextLine(text, runs(0), 10), 0);
    EXPECT_FALSE(NewElement(job, Picture("BETWEEN"))) << "it would get the same clusters";
    for (int line = 1; line <= 84; ++line) ASSERT_EQ(PutNextTextLine(text, runs(line)), 0);
    EXPECT_EQ(PutNextTextLine(text, runs(85)), failed);
    ASSERT_EQ(PutNextTextLine(text, runs(3)) + TerminatePutTextLine(text) + CloseElement(text), 0);
    const int sectors = 4 + 85 * 86 / 2 + 85;
    EXPECT_EQ(PeekDisk(ClusterAt(0), 18), DiskWords({1, 1, 84, 1, 0, 2, 2, 0, 3}));
    EXPECT_EQ(PeekDisk(ClusterAt(0) + 5 * 512, 4), DiskWords({512, 1}));
    EXPECT_EQ(PeekDisk(EntryAt(0) + 92, 4) + PeekDisk(10, 2), DiskWords({sectors, 0, sectors / 32 + 1}));
    EXPECT_EQ(PeekDisk(ClusterAt(0) + sectors * 512 + 1, 1), "\x40");

    Reopen(ClusterAt(0) + 4 * 512, DiskWords({257})); // a run more than line 0 has room for
    text = OpenElement(job, "TEXT", 0);
    ASSERT_EQ(GetTextLineLen(text), 85u * 512);
    for (const int line : {1, 50, 84, 85}) {
        std::vector<std::uint16_t> got(85 * 256);
        EXPECT_EQ(GetTextLine(text, 0, got), 0u);
        got.resize(GetTextLine(text, line, got));
        EXPECT_TRUE(got == runs(line == 85 ? 3 : line)) << line;
    }
    EXPECT_EQ(PutFirstTextLine(text, runs(0), 10), failed);
}

TEST_F(HellDisk, DamageEndsInAnError) {
    for (const char* name : {"A", "B", "C"}) Add(job, Picture(name));
    Reopen(EntryAt(2) + 16, DiskWords({1}));
    EXPECT_FALSE(OpenElement(job, "D", 0));
    EXPECT_FALSE(NewElement(job, Picture("D")));
    EXPECT_EQ(DestroyElement(job, "B", 0), elementNotDeleted);
    EXPECT_EQ(CopyJob(job, device, "COPY"), jobNotCopied);
    EXPECT_EQ(Names(job), "A B C ");

    Job* flat = NewJob(device, {"NO RESOLUTION"});
    EXPECT_FALSE(NewElement(flat, Picture("A")));
    EXPECT_EQ(CloseJob(flat) + CloseJob(job) + CloseConnection(device), 0);
    const std::string sound = PeekDisk(0, 512);
    for (const int field : {22, 26}) {
        PokeDisk(0, sound);
        PokeDisk(field, DiskWords({0}));
        EXPECT_FALSE(OpenConnection("PLSK"));
    }
}

TEST_F(HellDisk, SurvivesChangedBytes) {
    Add(job, Picture("A"));
    Element* text = NewElement(job, {"TEXT", lineworkType, 0, 2, 900});
    ASSERT_EQ(PutFirstTextLine(text, std::vector<std::uint16_t>(3), 900), 0);
    ASSERT_EQ(PutNextTextLine(text, std::vector<std::uint16_t>(900)) + TerminatePutTextLine(text), 0);
    ASSERT_EQ(CloseElement(text) + CloseJob(job) + CloseConnection(device), 0);
    std::filesystem::resize_file("disk", ClusterAt(8));
    const std::string sound = Contents("disk");
    const std::pair<std::int64_t, int> records[] = {
        {0, 28}, {JobAt(0) + 20, 20}, {EntryAt(0) + 10, 56}, {EntryAt(1) + 10, 28}, {ClusterAt(1), 12}};
    for (const auto& [start, size] : records) {
        for (int i = 0; i < size; ++i) { // each word becomes 0, and the largest
            PokeDisk(0, sound);
            PokeDisk(start + i / 2 * 2, DiskWords({i % 2 * 0xFFFF}));
            device = OpenConnection("PLSK");
            if (!device) continue;
            job = OpenJob(device, "JOB", 0);
            std::vector<std::uint16_t> runs(900);
            Line pixels(400);
            for (const char* name : {"A", "TEXT"}) {
                Element* element = OpenElement(job, name, 0);
                GetScan(element, 0, 9, 100, pixels);
                GetContourData(element, "contours");
                GetTextLineLen(element);
                EXPECT_LE(GetTextLine(element, 1, runs), runs.size());
                CloseElement(element);
            }
            CopyJob(job, device, "COPY");
            CloseElement(NewElement(job, Picture("NEW")));
            DestroyElement(job, "A", 0);
            CloseJob(job);
            ASSERT_NE(CloseConnection(device), jobInUse) << start << " + " << i;
            ASSERT_EQ(std::filesystem::file_size("disk"), sound.size());
        }
    }
}

TEST(HellSCSI, RaisesFailuresAndNotesEnds) {
    ASSERT_TRUE(MakeHellDisk());
    const ErrorLevel level;
    EXPECT_FALSE(HellSCSI_OpenConnection(7));
    EXPECT_EQ(HellSCSI_scsiError, HellSCSIError::Failed);
    EXPECT_TRUE(Holds(Reasons(), "no Hell shuttle drive"));
    std::string name;
    HellSCSI_LegalizeElementName("a.b-c_", name);
    EXPECT_EQ(name, "AXBXC_");
    HellSCSI_LegalizeJobName("1 job_", name);
    EXPECT_EQ(name, "1 JOBX");
    EXPECT_TRUE(Holds(Reasons(), "begin with a letter"));

    HellSCSIConnection connection = HellSCSI_OpenConnection(0);
    HellSCSIJob job = HellSCSI_NewJob(connection, {"JOB", 10, 10, 100});
    HellSCSIElementInfo info;
    HellSCSI_GetFirstElement(job, "*", info);
    EXPECT_EQ(HellSCSI_scsiError, HellSCSIError::NoElement);
    HellSCSIElement element = HellSCSI_NewElement(job, {"A", scanType, 0, 5, 6, 0, 6553600});
    HellSCSI_CloseElement(element);
    HellSCSI_BrowseFirstElement(connection, "A", info);
    EXPECT_EQ(std::tie(info.lineCount, info.pixelsPerLine, info.valueF), std::tuple(5u, 6u, 100u));
    HellSCSIJobInfo jobInfo;
    HellSCSI_GetFirstJob(connection, "J*", jobInfo);
    EXPECT_EQ(jobInfo.resolution, 100);
    HellSCSI_GetNextJob(connection, jobInfo);
    EXPECT_EQ(HellSCSI_scsiError, HellSCSIError::NoJob);
    EXPECT_EQ(Reasons(), "");
    EXPECT_FALSE(HellSCSI_OpenJob(connection, ""));
}

TEST(HellTools, ReportsButNotBehindALink) {
    if (!MountOwnTmp()) GTEST_SKIP() << "no disk can be mounted";
    DebugInt(7, "size");
    DebugOut("text");
    EXPECT_EQ(Contents("/tmp/report"), "size \t=>\t 7\ntext\n");
    std::filesystem::rename("/tmp/report", "/tmp/precious");
    std::filesystem::create_symlink("precious", "/tmp/report");
    DebugOut("more");
    EXPECT_EQ(Contents("/tmp/precious"), "size \t=>\t 7\ntext\n");
}

TEST(HellTools, SwapFieldByField) {
    std::string entries = "abcdefghijkl";
    swapQLFLineDir(BytesOut(entries));
    EXPECT_EQ(entries, "dcbafejihglk");
}
