#include "base/files/POutIn.h"

#include "base/files/BinaryFiles.h"

namespace {

struct Layer {
    using File = FileIO;
    static std::size_t Read(File file, void* buffer, std::size_t count) {
        FileIO_Read(file, buffer, count);
        return FileIO_bytesTransferred;
    }
    static void Write(File file, const void* buffer, std::size_t count) { FileIO_Write(file, buffer, count); }
};
using Files = BinaryFiles<Layer>;

} // namespace

void POutIn_ReadInt16(FileIO file, std::int32_t& value) {
    Files::ReadField<2>(file, value, BTypes_Int16ToInt);
}

void POutIn_ReadCard16(FileIO file, std::uint32_t& value) {
    Files::ReadField<2>(file, value, BTypes_Card16ToCard);
}

void POutIn_ReadInt32(FileIO file, double& value) {
    Files::ReadField<4>(file, value, BTypes_Int32ToLReal);
}

void POutIn_ReadCard32(FileIO file, double& value) {
    Files::ReadField<4>(file, value, BTypes_Card32ToLReal);
}

void POutIn_Read32Int32(FileIO file, std::int32_t& value) {
    Files::ReadField<4>(file, value, BTypes_Int32ToInt);
}

void POutIn_Read32Card32(FileIO file, std::uint32_t& value) {
    Files::ReadField<4>(file, value, BTypes_Card32ToCard);
}

void POutIn_ReadInt64(FileIO file, std::int64_t& value) {
    Files::ReadField<8>(file, value, BTypes_Int64ToInt);
}

void POutIn_ReadCard64(FileIO file, std::uint64_t& value) {
    Files::ReadField<8>(file, value, BTypes_Card64ToCard);
}

void POutIn_ReadReal(FileIO file, double& value) {
    Files::ReadReal(file, value);
}

void POutIn_ReadStr(FileIO file, void* buffer, std::size_t count) {
    Layer::Read(file, buffer, count);
}

void POutIn_ReadBytes(FileIO file, void* bytes, std::size_t count) {
    Layer::Read(file, bytes, count);
}

void POutIn_ReadString(FileIO file, TextOut text) {
    Files::ReadString(file, text);
}

void POutIn_WriteInt16(FileIO file, std::int32_t value) {
    Files::WriteField<2>(file, [value](void* field) { BTypes_IntToInt16(value, field); });
}

void POutIn_WriteCard16(FileIO file, std::uint32_t value) {
    Files::WriteField<2>(file, [value](void* field) { BTypes_CardToCard16(value, field); });
}

void POutIn_WriteInt32(FileIO file, double value) {
    Files::WriteField<4>(file, [value](void* field) { BTypes_LRealToInt32(field, value); });
}

void POutIn_WriteCard32(FileIO file, double value) {
    Files::WriteField<4>(file, [value](void* field) { BTypes_LRealToCard32(field, value); });
}

void POutIn_Write32Int32(FileIO file, std::int32_t value) {
    Files::WriteField<4>(file, [value](void* field) { BTypes_IntToInt32(value, field); });
}

void POutIn_Write32Card32(FileIO file, std::uint32_t value) {
    Files::WriteField<4>(file, [value](void* field) { BTypes_CardToCard32(value, field); });
}

void POutIn_WriteInt64(FileIO file, std::int64_t value) {
    Files::WriteField<8>(file, [value](void* field) { BTypes_IntToInt64(value, field); });
}

void POutIn_WriteCard64(FileIO file, std::uint64_t value) {
    Files::WriteField<8>(file, [value](void* field) { BTypes_CardToCard64(value, field); });
}

void POutIn_WriteReal(FileIO file, double value) {
    Layer::Write(file, &value, sizeof value);
}

void POutIn_WriteStr(FileIO file, const void* buffer, std::size_t count) {
    Layer::Write(file, buffer, count);
}

void POutIn_WriteBytes(FileIO file, const void* bytes, std::size_t count) {
    Layer::Write(file, bytes, count);
}

void POutIn_WriteString(FileIO file, std::string_view text) {
    Files::WriteString(file, text);
}
