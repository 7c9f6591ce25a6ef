#include "base/messages/Messages.h"
#include "image/overviews/SMetaImg.h"
#include "production/FLDirs.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>

namespace fs = std::filesystem;

namespace {

// Each file holds the name that it was made with: "b.tif=a.tif" was "a.tif".
using Files = std::map<std::string, std::string>;

Files Named(std::string_view names) {
    Files files;
    std::istringstream words{std::string(names)};
    for (std::string word; words >> word;)
        files[word.substr(0, word.find('='))] = word.substr(word.find('=') + 1);
    return files;
}

Files Make(std::string_view names) {
    for (const auto& entry : fs::directory_iterator(".")) fs::remove(entry);
    const Files files = Named(names);
    for (const auto& [name, text] : files) WriteFile(name, text);
    return files;
}

Files Present() {
    Files files;
    for (const auto& entry : fs::directory_iterator("."))
        files[entry.path().filename()] = ReadFile(entry.path());
    return files;
}

// Both families that carry an image's companions along.
using Operation = bool (*)(const std::string& source, const std::string& target);

template <auto operation> bool Data(const std::string& source, const std::string& target) {
    return operation(source, target, true);
}
template <auto operation> bool Meta(const std::string& source, const std::string& target) {
    operation(source, target);
    return SMetaImg_imgError == imgNone;
}
bool RemoveData(const std::string& image, const std::string&) {
    return FLDirs_RemoveImage(image, true);
}
bool RemoveMeta(const std::string& image, const std::string&) {
    SMetaImg_Remove(image, "");
    return SMetaImg_imgError == imgNone;
}

const std::vector<Operation> copies{Data<FLDirs_CopyImage>, Meta<SMetaImg_Copy>},
    links{Data<FLDirs_LinkImage>, Meta<SMetaImg_Link>}, moves{Data<FLDirs_MoveImage>, Meta<SMetaImg_Move>},
    renames{Data<FLDirs_MoveImage>, Meta<SMetaImg_Move>, Meta<SMetaImg_Rename>},
    removes{RemoveData, RemoveMeta};

} // namespace

TEST(Companions, GoWithTheirImageAndNoOthersDo) {
    const std::string all =
        "a.qif a.QIf a.PXf a.QCf a.QKf a.jtf a.qof a.QHf a.CNf ab.QIf a.tif a.QIt a.svs a.TIF a.ct "
        "a.vct a.lw a.vlw a.ldf a.lfs a.raw a.raw.xml a.xml";
    const std::vector<std::pair<std::string, std::string>> cases[] = {
        {{"a.qif", "b.qtf"},
         {"a.QIf", "b.QIk"},
         {"a.PXf", "b.PXk"},
         {"a.QCf", "b.QCk"},
         {"a.QKf", "b.QKk"},
         {"a.jtf", "b.jtk"},
         {"a.qof", "b.qof"}},
        {{"a.tif", "b.tif"}, {"a.QIt", "b.QIt"}, {"a.qof", "b.qof"}, {"a.svs", "b.svs"}},
        {{"a.ct", "b.ct"}, {"a.QIt", "b.QIt"}, {"a.qof", "b.qof"}, {"a.vct", "b.vct"}},
        {{"a.lw", "b.lw"}, {"a.qof", "b.qof"}, {"a.vlw", "b.vlw"}},
        {{"a.ldf", "b.ldf"}, {"a.qof", "b.qof"}, {"a.lfs", "b.lfs"}},
        {{"a.raw", "b.dat"}, {"a.qof", "b.qof"}, {"a.raw.xml", "b.dat.xml"}},
        {{"a.tif", "b.ct"}, {"a.QIt", "b.QIt"}, {"a.qof", "b.qof"}},
        {{"a.ct", "b.vct"}, {"a.QIt", "b.QIt"}, {"a.qof", "b.qof"}},
        {{"a.qif", "b"}}};
    for (const auto& moves : cases) {
        const auto& [name, target] = moves[0];
        for (const auto operation : {SMetaImg_Rename, SMetaImg_Move, SMetaImg_Copy, SMetaImg_Link}) {
            Files wanted = Make(all);
            for (const auto& [from, to] : moves) {
                wanted[to] = from;
                if (operation == SMetaImg_Rename || operation == SMetaImg_Move) wanted.erase(from);
            }
            operation(name, target);
            EXPECT_EQ(SMetaImg_imgError, imgNone);
            EXPECT_EQ(Present(), wanted) << name << " to " << target;
        }
    }
    for (const auto& moves : std::span(cases).first(6)) {
        Files wanted = Make(all);
        for (const auto& move : moves) wanted.erase(move.first);
        SMetaImg_Remove(moves[0].first, "");
        EXPECT_EQ(Present(), wanted) << moves[0].first;
    }
}

TEST(Companions, OfAReplacedImageGo) {
    for (const auto operation : {SMetaImg_Move, SMetaImg_Copy}) {
        Make("a.qif a.PXf b.qif b.QIf b.PXf b.QKf b.qof b.QHf");
        operation("a.qif", "b.qif");
        Files files = Present();
        std::erase_if(files, [](const auto& file) { return file.first.starts_with('a'); });
        EXPECT_EQ(files, (Files{{"b.qif", "a.qif"}, {"b.PXf", "a.PXf"}, {"b.QHf", "b.QHf"}}));
    }
    const Files shared = Make("a.tif a.ct a.QIt a.qof");
    SMetaImg_Copy("a.tif", "./a.ct");
    EXPECT_EQ(Present().size(), shared.size());
}

// One order's image may be linked into another order.
TEST(Companions, AnImageLeavesTheOtherNamesOfTheReplacedOneAlone) {
    const auto link = [](const std::string& suffix, int mode) {
        Make("a" + suffix + " old" + suffix);
        fs::permissions("old" + suffix, fs::perms(mode));
        ASSERT_TRUE(FLDirs_LinkImage("old" + suffix, "b" + suffix, true));
    };
    for (const Operation operation : {copies[0], copies[1], moves[0], moves[1]}) {
        link(".tif", 0640);
        EXPECT_TRUE(operation("a.tif", "b.tif"));
        EXPECT_EQ(ReadFile("b.tif") + ReadFile("old.tif"), "a.tifold.tif");
    }
    const Operation create = [](const std::string&, const std::string& name) {
        return bool(SImage_Create(name, 2, 1, 1, SImageAccess::Write, SImageScanOrder::TopBottom, "z"));
    };
    for (const auto& [copy, suffix] : {std::pair{copies[0], ".tif"}, {copies[1], ".tif"}, {create, ".qif"}}) {
        link(suffix, 0444);
        const Files files = Present();
        const ErrorLevel level;
        EXPECT_FALSE(copy(std::string("a") + suffix, std::string("b") + suffix));
        EXPECT_EQ(Present(), files);
    }
    for (const auto& [suffix, options] :
         {std::pair<std::string, const char*>{".eps", ""}, {".pre", ""}, {".tif", "z"}, {".qif", "f"}}) {
        for (const int mode : {0640, 0444}) { // root may write over both
            link(suffix, mode);
            const ErrorLevel level;
            auto image = SImage_Create("b" + suffix, 20, 10, 4, SImageAccess::Write,
                                       SImageScanOrder::TopBottom, options);
            SImage_Close(image);
            EXPECT_EQ(ReadFile("old" + suffix), "old" + suffix);
            EXPECT_EQ(fs::status("b" + suffix).permissions(), fs::perms(mode));
            if (mode == 0640) EXPECT_GT(fs::file_size("b" + suffix), 100u);
        }
    }
}

// An engraver would pass over the new image's ink.
TEST(Companions, ListsOfSkippedRowsGoWithTheOlderImage) {
    const std::string all = "a.svs a.lfs aC.svs aM.svs aY.svs a.tif a.vct b.tif";
    const auto create = [](const char* name, std::int32_t channels, const char* options) {
        return SImage_Create(name, 2, 1, channels, SImageAccess::Write, SImageScanOrder::TopBottom, options);
    };
    const struct {
        const char *name, *options;
        std::vector<std::string> lists;
    } cases[] = {{"a.tif", "", {"a.svs"}},
                 {"a.ldf", "", {"a.lfs"}},
                 {"a.tif", "f", {"aC.svs", "aM.svs", "aY.svs"}},
                 {"a.TIF", "", {}}, // the overview of "a.tif"
                 {"a.qif", "", {}}};
    for (const auto& [name, options, lists] : cases) {
        Files wanted = Make(all);
        {
            const ErrorLevel level;
            EXPECT_FALSE(create(name, 128 + 1, options)); // it is refused
        }
        EXPECT_EQ(Present(), wanted);
        auto image = create(name, 3, options);
        for (const std::string& list : lists) {
            EXPECT_FALSE(fs::exists(list)) << list;
            WriteFile(list, "the new image's own");
            wanted[list] = "the new image's own";
        }
        SImage_Close(image);
        for (const auto& [file, text] : wanted) {
            if (!file.ends_with(".tif")) EXPECT_EQ(ReadFile(file), text) << name << options;
        }
    }

    Make("a.tif");
    fs::create_directory("a.svs"); // no list that can be removed
    {
        const ErrorLevel level;
        EXPECT_FALSE(create("a.tif", 3, ""));
        std::string reasons;
        for (std::string reason; Messages_ErrorReason(reason);) reasons += reason;
        EXPECT_NE(reasons.find("a.svs"), npos) << reasons;
        EXPECT_EQ(ReadFile("a.tif"), "a.tif");
    }

    for (const auto operation : {SMetaImg_Move, SMetaImg_Copy}) {
        for (const auto& [name, target, files, left] :
             {std::tuple{"a.tif", "b.tif", "a.tif b.tif b.svs", ""},
              {"a.tif", "b.tif", "a.tif b.svs", ""}, // a removed image's
              {"a.tif", "b.tif", "a.tif a.svs b.tif b.svs", "a.svs"},
              {"a.qif", "b.ldf", "a.qif a.lfs b.ldf b.lfs", ""}}) {
            Make(files);
            operation(name, target);
            EXPECT_EQ(SMetaImg_imgError, imgNone);
            EXPECT_EQ(ReadFile(target), name);
            EXPECT_EQ(ReadFile("b.svs") + ReadFile("b.lfs"), left) << files;
        }
    }
}

TEST(Companions, StayWhenTheImageDoes) {
    const Files files = Make("a.qif a.QIf a.QIt b.qif");
    const ErrorLevel level;
    SMetaImg_Rename("a.qif", "b.qif");
    EXPECT_EQ(SMetaImg_imgError, 3);
    EXPECT_EQ(Present(), files);

    SMetaImg_ChMod("a.qif", 0604);
    EXPECT_EQ(fs::status("a.QIf").permissions(), fs::perms(0604));
    EXPECT_NE(fs::status("a.QIt").permissions(), fs::perms(0604));
}

TEST(Companions, AreNoFineImages) {
    for (const char* name : {"a.qif", "d/a.tif", "a.qtf", "a.pmf"})
        EXPECT_TRUE(SMetaImg_IsFineSuffix(name)) << name;
    for (const char* name : {"a.QIf", "a.PXf", "a.k5v", "a.qof", "a"})
        EXPECT_FALSE(SMetaImg_IsFineSuffix(name)) << name;
}

// "a.tif" and "a.ct" have the same, "a.QKt".
TEST(Companions, InksStayForAnotherImageAndGoWithTheirOwn) {
    WriteFile("imgExtern.cfg", ".jpg:By a site's converters:\\.(jpg|png)$:cat:cat:cat:cat");
    ASSERT_NE(SImage_FormatOfName("a.jpg"), SImageFormatCode::None); // reads it, once
    const struct {
        std::vector<Operation> operations;
        std::vector<std::string> images; // "a" becomes "b", one after the other
        const char *before, *after;
    } cases[] = {
        {removes, {".tif"}, "a.tif a.ct a.QKt", "a.ct a.QKt"},
        {removes, {".tif", ".ct"}, "a.tif a.ct a.QKt", ""},
        {removes, {".Ct"}, "a.Ct a.TIFF a.QKt", "a.TIFF a.QKt"},
        {removes, {".eps"}, "a.eps a.ldf a.QKu", "a.ldf a.QKu"},
        {removes, {".rc1"}, "a.rc1 a.rc2 a.QKu", "a.rc2 a.QKu"},
        {removes, {".jpg"}, "a.jpg a.png a.QKu", "a.png a.QKu"},
        {removes, {".QHt"}, "a.QHt a.tif a.QKt", "a.tif a.QKt"},
        {removes, {".tif"}, "a.tif a.vct a.eps ab.ct a.QKt", "a.vct a.eps ab.ct"},
        {removes, {".eps"}, "a.eps a.cct a.tif a.txt ab.eps a.QKu", "a.cct a.tif a.txt ab.eps"},

        {removes, {".ps"}, "a.ps a.ldl a.qks", "a.ldl a.qks"}, // they are the layout's
        {renames, {".ps"}, "a.ps a.ldl a.qks", "a.ldl a.qks b.ps=a.ps b.qks=a.qks"},
        {copies, {".ps"}, "a.ps a.qks b.ps b.ldl b.qks", "a.ps a.qks b.ps=a.ps b.ldl b.qks"},
        {moves, {".ps"}, "a.ps a.qks b.ps b.qks", "b.ps=a.ps b.qks=a.qks"},

        {renames, {".tif"}, "a.tif a.ct a.QKt", "a.ct a.QKt b.tif=a.tif b.QKt=a.QKt"},
        {renames, {".tif", ".ct"}, "a.tif a.ct a.QKt", "b.tif=a.tif b.ct=a.ct b.QKt=a.QKt"},
        {{Data<FLDirs_MoveImage>}, // the other family takes the overview along
         {".ct", ".vct"},
         "a.ct a.vct a.QKt b.ct b.vct b.QKt",
         "b.ct=a.ct b.vct=a.vct b.QKt=a.QKt"},
        {{Data<FLDirs_MoveImage>}, {".tif"}, "a.ct a.QKt b.tif b.QKt", "a.ct a.QKt b.tif b.QKt"}, // none came
        {renames, {".tif"}, "a.tif a.QKt b.QKt", "b.tif=a.tif b.QKt=a.QKt"},
        {renames, {".tif"}, "a.tif b.ct b.QKt", "b.tif=a.tif b.ct b.QKt"},
        {links, {".tif"}, "a.tif a.QKt b.QKt", "a.tif a.QKt b.tif=a.tif b.QKt=a.QKt"},
        {copies, {".tif"}, "a.tif a.QKt b.QKt", "a.tif a.QKt b.tif=a.tif b.QKt=a.QKt"},

        {moves, {".tif"}, "a.tif b.tif b.ct b.QKt", "b.tif=a.tif b.ct b.QKt"},
        {moves, {".tif"}, "a.tif b.tif b.vct b.QKt", "b.tif=a.tif b.vct"},
        {moves, {".ct", ".tif"}, "a.tif a.ct a.QKt b.tif b.ct b.QKt", "b.tif=a.tif b.ct=a.ct b.QKt=a.QKt"},
        {copies, {".tif"}, "a.tif b.tif b.ct b.QKt", "a.tif b.tif=a.tif b.ct b.QKt"},
    };
    for (const auto& [operations, images, before, after] : cases) {
        for (std::size_t i = 0; i < operations.size(); ++i) {
            Make(before);
            const ErrorLevel level;
            for (const std::string& suffix : images) EXPECT_TRUE(operations[i]("a" + suffix, "b" + suffix));
            EXPECT_EQ(Present(), Named(after)) << images[0] << " of " << before << ", " << i;
        }
    }
}

TEST(Companions, InksThatStayKeepTheirModeAndLinks) {
    for (const auto& operations : {renames, removes}) {
        for (const Operation operation : operations) {
            Make("a.tif a.QKt b.ct");
            fs::create_symlink("b.ct", "a.ct");
            fs::create_hard_link("a.QKt", "b.QKt");
            fs::permissions("a.QKt", fs::perms(0640));
            EXPECT_TRUE(operation("a.tif", "b.tif"));
            EXPECT_TRUE(fs::equivalent("a.QKt", "b.QKt"));
            EXPECT_EQ(fs::status("a.QKt").permissions(), fs::perms(0640));
        }
    }
    for (const Operation operation : renames) { // nobody else uses them
        Make("a.tif a.QKt");
        fs::create_hard_link("a.QKt", "b.QKt");
        EXPECT_TRUE(operation("a.tif", "b.tif"));
        EXPECT_EQ(Present(), Named("b.tif=a.tif b.QKt=a.QKt"));
    }
}
