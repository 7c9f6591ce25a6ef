#include "Bench.h"

#include "base/files/BFileIO.h"
#include "containers/streams/InputStream.h"

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace {

constexpr std::size_t fileSize = 1 << 30, portion = 64 << 10;
constexpr int count = 100'000;

// A file in the system's cache, read from its start. It is one hole, so that no disk gets busy with it.
class Source {
public:
    Source() {
        const std::ofstream file(name, std::ios::app);
        std::filesystem::resize_file(name, fileSize);
    }
    template <class Work> void WithStream(Work work) const {
        const auto stream =
            InputStream_CreateFromFile(BFileIO_Open(name, FileAccessMode::Read), StreamFile::IsClosed);
        work(stream.get());
    }
    template <class Work> void WithFile(Work work) const {
        BFileIO file = BFileIO_Open(name, FileAccessMode::Read);
        work(file);
        BFileIO_Close(file);
    }

private:
    std::string name = "bytes";
};

const Row portions("stream: 1 GB in portions of 64 KiB", "the buffered file alone", 1.05, [] {
    const Source source;
    std::vector<char> buffer(portion);
    Compare(
        [&] {
            source.WithStream([&](InputStream* stream) {
                for (std::size_t at = 0; at < fileSize; at += portion) InputStream_Read(stream, buffer);
            });
        },
        [&] {
            source.WithFile([&](BFileIO file) {
                for (std::size_t at = 0; at < fileSize; at += portion)
                    BFileIO_Read(file, buffer.data(), portion);
            });
        });
});

const Row integers("stream: 100,000 integers", "the buffered file alone, byte swap", 1.5, [] {
    const Source source;
    Compare(
        [&] {
            source.WithStream([](InputStream* stream) {
                InputStream_SetByteOrder(stream, ByteOrder::BigEndian);
                std::int32_t value = 0;
                for (int i = 0; i < count; ++i) InputStream_ReadInt(stream, value);
                Keep(value);
            });
        },
        [&] {
            source.WithFile([](BFileIO file) {
                for (int i = 0; i < count; ++i) {
                    std::uint32_t value = 0;
                    BFileIO_Read(file, &value, sizeof value);
                    Keep(__builtin_bswap32(value));
                }
            });
        });
});

} // namespace
