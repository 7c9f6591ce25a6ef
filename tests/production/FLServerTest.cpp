#include "production/machines/FLServer.h"

#include "production/Site.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;
using enum FLServerConnection;

namespace {

const std::string awkward = "a b$(touch x)\"%s'.qgf";

FLServer Server(FLServerConnection connection, const std::string& folder) {
    return {.connection = connection, .host = "H", .folder = folder, .user = "U", .password = "se$cret"};
}

// They copy on this machine. Like the real one, rcp hands its target to a shell.
void InstallTools() {
    fs::create_directory("bin");
    for (const auto& [name, script] : {std::pair{"bin/rcp", R"(sh -c "cat > ${2#H:}" < "$1")"},
                                       {"bin/scp", R"([ "$1" = -oBatchMode=yes ] && cp "$2" "${3#U@H:}")"},
                                       {"bin/Ostrev", R"([ "$1 $2 $3" = 'H U se$cret' ] && cp "$4" "$5")"}}) {
        std::ofstream(name) << "#!/bin/sh\n" << script << "\n";
        fs::permissions(name, fs::perms::owner_all);
    }
    site::PutInFrontOfPath(fs::absolute("bin"));
}

} // namespace

TEST(FLServer, AnyNameArrivesAsItIs) {
    InstallTools();
    std::ofstream(awkward) << "data";
    const FLFilelist file = FLTypes_CreateFile(awkward, "", "", FLFileType::Data);
    const struct {
        FLServerConnection connection;
        std::string destination;
        std::int32_t failure;
    } cases[] = {{Nfs, "", 2}, {Rcp, "rcp://H:", 3}, {Scp, "scp://H:", 3}, {Ftp, "ftp://H/", 3}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.destination);
        const FLServer server = Server(c.connection, "to");
        std::string destination;
        std::optional<FLError> error;
        EXPECT_FALSE(FLServer_TransferFile(server, *file, "AB12", destination, error));
        EXPECT_EQ(error.value().number, c.failure);
        EXPECT_EQ((FLError_ToString(*error) + FLError_GetText(*error)).find("cret"), npos);

        fs::create_directory("to");
        EXPECT_TRUE(FLServer_TransferFile(server, *file, "AB12", destination, error));
        EXPECT_FALSE(error);
        EXPECT_EQ(destination, c.destination + "to/" + awkward);
        EXPECT_EQ(ReadFile("to/" + awkward), "data");
        EXPECT_EQ(fs::remove_all("to"), 2u);
        EXPECT_FALSE(fs::exists("x"));
    }
}

TEST(FLServer, KeepsTheGoodFileUntilTheNewOneIsWhole) {
    if (!MountSmallDisk("disk", "size=64k")) GTEST_SKIP() << "no disk can be mounted here";
    WriteFile("data", std::string(200'000, 'n'));
    const std::string good(20'000, 'g');
    WriteFile("disk/data", good);
    std::string destination;
    std::optional<FLError> error;
    const FLFilelist file = FLTypes_CreateFile("data", "", "", FLFileType::Data);
    EXPECT_FALSE(FLServer_TransferFile(Server(Nfs, "disk"), *file, "AB12", destination, error));
    EXPECT_EQ(error.value().number, 2);
    EXPECT_EQ(ReadFile("disk/data"), good);
    WriteFile("data", "new");
    EXPECT_TRUE(FLServer_TransferFile(Server(Nfs, "disk"), *file, "AB12", destination, error));
    EXPECT_EQ(ReadFile("disk/data"), "new");
    fs::create_symlink("disk", "link");
    EXPECT_FALSE(FLServer_TransferFile(Server(Nfs, "link"),
                                       *FLTypes_CreateFile("disk/data", "", "", FLFileType::Data), "AB12",
                                       destination, error)); // onto itself
    EXPECT_EQ(std::distance(fs::directory_iterator("disk"), {}), 1);
}

TEST(FLServer, ProvesACopyByItsDigest) {
    DirAcces_SetFlag("REZIZ_CHECKNFSCOPY", true);
    std::ofstream("source") << "abc";
    FLServer server = Server(Nfs, ".");
    server.subfolder = FLServerSubfolder::Order;
    std::string copy;
    std::optional<FLError> error;
    const std::string name = "-\\" + awkward;
    ASSERT_TRUE(FLServer_TransferFile(server, *FLTypes_CreateFile("source", name, "", FLFileType::Data),
                                      "AB12", copy, error));
    EXPECT_NE(ReadFile("AB12/" + name + ".md5").find("900150983cd24fb0d6963f7d28e17f72"), npos);

    EXPECT_FALSE(FLServer_CheckMD5sum("missing", copy, error));
    EXPECT_EQ(error.value().number, 6);
    std::ofstream(copy) << "abd";
    EXPECT_FALSE(FLServer_CheckMD5sum("source", copy, error));
    EXPECT_EQ(error.value().number, 5);
    EXPECT_EQ(ReadFile("AB12/DEFEKT_" + name), "abd");
}
