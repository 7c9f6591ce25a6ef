// Gravure data made and read by the Python tools, which share nothing with the code under test.
#pragma once

#include "Python.h"
#include "base/Bytes.h"
#include "base/messages/Messages.h"
#include "image/SScan.h"
#include "ipc/Socket.h"
#include "server/qgf/SQGF.h"
#include "support/Loopback.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>
#include <string>
#include <vector>

inline std::string Contents(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

inline void SetContents(const std::string& path, std::string_view bytes) {
    std::ofstream(path, std::ios::binary) << bytes;
}

// "make FOLDER" or "check FILE".
inline bool GravureTool(const std::string& arguments) {
    return std::system(PythonCommand("gravure_data.py " + arguments).c_str()) == 0;
}

struct GravureFile {
    std::string base; // with ".qgf", ".stream" and ".pixels"
    std::int32_t version;
    bool grey;
    std::vector<std::string> lines;
};

inline std::vector<std::string> LinesOf(const std::string& pixels, std::size_t width) {
    std::vector<std::string> lines;
    for (std::size_t at = 0; at < pixels.size(); at += width) lines.push_back(pixels.substr(at, width));
    return lines;
}

inline std::vector<GravureFile> MakeGravureFiles() {
    std::vector<GravureFile> files;
    std::filesystem::create_directory("gravure");
    EXPECT_TRUE(GravureTool("make gravure"));
    for (std::int32_t version = 2; version <= 5; ++version) {
        for (const bool grey : {false, true}) {
            const std::string base = "gravure/v" + std::to_string(version) + (grey ? "-grey" : "-bilevel");
            files.push_back({base, version, grey, LinesOf(Contents(base + ".pixels"), 700)});
        }
    }
    return files;
}

inline std::string LineOf(const SScan* scan) {
    const std::uint8_t* bytes = scan->channels[0];
    std::string line(bytes, bytes + scan->entries);
    if (scan->uniChannels.has(0)) EXPECT_EQ(line, std::string(line.size(), line[0]));
    return line;
}

// The lines from the current one on, until one can't be read.
inline std::vector<std::string> ReadLines(SQGF* qgf) {
    const ErrorLevel level;
    std::vector<std::string> lines;
    auto scan = SScan_Create(1, static_cast<std::size_t>(SQGF_VertRes(qgf)), false);
    while (SQGF_ReadScan(qgf, scan)) lines.push_back(LineOf(scan));
    return lines;
}

inline Owned<SScan> ScanOf(std::string_view line) {
    auto scan = SScan_Create(1, line.size(), false);
    std::copy(line.begin(), line.end(), static_cast<std::uint8_t*>(scan->channels[0]));
    return scan;
}

inline void Write(SQGF* qgf, std::string_view line) {
    SQGF_WriteScanLeftRight(qgf, ScanOf(line));
    EXPECT_EQ(SQGF_error, qgfNone);
}

// Both ends of a connection.
class Line {
public:
    Line() {
        const std::uint16_t port = FreePort();
        service_ = Socket_SetupService(port, 4'000'000);
        peer.emplace(port);
        Socket_WaitForRequests(*service_, 60000);
        connection = Socket_AcceptConn(*service_);
    }
    std::string received() {
        Socket_CloseConn(connection);
        return peer->receive(100'000'000);
    }
    Owned<SocketConnection> connection;
    std::optional<Peer> peer;

private:
    Owned<SocketService> service_;
};

inline std::vector<std::int32_t> CodesBehindHeader(const std::string& bytes) {
    std::vector<std::int32_t> codes;
    for (std::size_t at = 1024; at + 4 <= bytes.size(); at += 4)
        codes.push_back(LoadNumber<std::int32_t>(&bytes[at], ByteOrder::BigEndian));
    return codes;
}
