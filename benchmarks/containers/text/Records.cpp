#include "Bench.h"

#include "base/Owned.h"
#include "containers/text/SDataIO.h"

#include <array>
#include <cstdio>
#include <string>

namespace {

constexpr const char* path = "records";
constexpr int count = 83'000; // 20 MB

struct Names {
    SIdPoolId plate = SIdPool_EnterId("plate"), name = SIdPool_EnterId("name"),
              width = SIdPool_EnterId("width"), lines = SIdPool_EnterId("numberOfLines"),
              marks = SIdPool_EnterId("marks"), mirrored = SIdPool_EnterId("mirrored");
};
Lasting<Names> names;

struct Plate {
    std::string name = "a plate of ordinary size, from the first press";
    double width = 1234.56;
    std::int32_t lines = 98765;
    std::array<double, 6> marks = {0.5, 12, 13.25, 1000, 2000.125, 7};
    bool mirrored = true;
};

void Write(const Plate& plate) {
    SDataIO_WriteStr(names->name, plate.name);
    SDataIO_WriteReal(names->width, plate.width);
    SDataIO_WriteInt(names->lines, plate.lines);
    SDataIO_WriteRealArray(names->marks, plate.marks);
    SDataIO_WriteBool(names->mirrored, plate.mirrored);
}

void Read(Plate& plate, SIdPoolId field) {
    if (field == names->name) return SDataIO_ReadStr(plate.name);
    if (field == names->width) return SDataIO_ReadReal(plate.width);
    if (field == names->lines) return SDataIO_ReadInt(plate.lines);
    if (field == names->marks) return SDataIO_ReadRealArray(plate.marks);
    if (field == names->mirrored) return SDataIO_ReadBool(plate.mirrored);
    SDataIO_UnknownAttribute(field);
}

void WriteFile() {
    const Plate plate;
    const auto write = [&] { Write(plate); };
    const bool written = SDataIO_Save(path, [&] {
        for (int i = 0; i < count; ++i) SDataIO_WriteSub(names->plate, write);
    });
    Require(written, "the records are written");
}

void CharacterLoop() {
    std::FILE* file = std::fopen(path, "rb");
    int sum = 0;
    for (int c; (c = std::getc(file)) != EOF;) sum += c;
    std::fclose(file);
    Keep(sum);
}

void Load(SDataIOFieldProc read) {
    std::string message;
    Require(SDataIO_Load(path, read, message), "the records are read");
}

const Row known("text records: 20 MB into their fields", "a loop over the characters", 5, [] {
    WriteFile();
    Plate plate;
    const auto read = [&](SIdPoolId field) { Read(plate, field); };
    Compare([&] { Load([&](SIdPoolId) { SDataIO_ReadSub(read); }); }, CharacterLoop);
});

const Row unknown("text records: 20 MB kept as they stand", "a loop over the characters", 5, [] {
    WriteFile();
    const auto load = [] {
        SDataIOUnknownList list;
        Load([&](SIdPoolId field) { SDataIO_ReadUnknown(list, field); });
    };
    Compare(load, CharacterLoop);
});

} // namespace
