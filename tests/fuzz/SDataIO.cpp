// Text records: all of a file as unknown fields, written and read again, and by typed readers.

#include "containers/text/SDataIO.h"
#include "base/messages/Messages.h"
#include "image/ChannelSet.h"

#include <array>
#include <cstdint>
#include <cstdlib>
#include <fstream>

namespace {

struct Values {
    std::int32_t integer;
    std::uint32_t cardinal, set;
    std::int64_t large;
    double real;
    Text<8> text;
    bool yes;
    ChannelSet channels;
    std::array<double, 3> list;
};

// The name's last letter chooses the reader, so that every name does for each.
void read(Values& values, SIdPoolId field) {
    std::string name;
    SIdPool_GetId(field, name);
    switch (name.back()) {
    case 'a':
        return SDataIO_ReadInt(values.integer);
    case 'b':
        return SDataIO_ReadCard(values.cardinal);
    case 'c':
        return SDataIO_ReadInt64(values.large);
    case 'd':
        return SDataIO_ReadReal(values.real);
    case 'e':
        return SDataIO_ReadStr(values.text);
    case 'f':
        return SDataIO_ReadBool(values.yes);
    case 'g':
        return SDataIO_ReadBitset(values.set);
    case 'h':
        return SDataIO_ReadChannelSet(values.channels);
    case 'i':
        return SDataIO_ReadRealArray(values.list);
    case 'j':
        return SDataIO_ReadSub([&](SIdPoolId inner) { read(values, inner); });
    default:
        return SDataIO_UnknownAttribute(field);
    }
}

bool load(const char* name, SDataIOUnknownList& fields) {
    std::string message;
    return SDataIO_Load(
        name, [&](SIdPoolId field) { SDataIO_ReadUnknown(fields, field); }, message);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::ofstream("record", std::ios::binary)
        .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
    const ErrorLevel level;
    Values values{};
    std::string message;
    SDataIO_Load(
        "record", [&](SIdPoolId field) { read(values, field); }, message);

    // What could be read is the same after it was written.
    SDataIOUnknownList fields, again;
    if (!load("record", fields)) return 0;
    if (!SDataIO_Save("copy", [&] { SDataIO_WriteUnknown(fields); }) || !load("copy", again)) std::abort();
    if (fields.size() != again.size()) std::abort();
    return 0;
}
