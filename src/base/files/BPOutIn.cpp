#include "base/files/BPOutIn.h"

#include "base/files/BinaryFiles.h"

namespace {

struct Layer {
    using File = BFileIO;
    static std::size_t Read(File file, void* buffer, std::size_t count) {
        BFileIO_Read(file, buffer, count);
        return BFileIO_bytesTransferred;
    }
    static void Write(File file, const void* buffer, std::size_t count) {
        BFileIO_Write(file, buffer, count);
    }
};
using Files = BinaryFiles<Layer>;

} // namespace

void BPOutIn_ReadInt16(BFileIO file, std::int32_t& value) {
    Files::ReadField<2>(file, value, BTypes_Int16ToInt);
}

void BPOutIn_ReadCard16(BFileIO file, std::uint32_t& value) {
    Files::ReadField<2>(file, value, BTypes_Card16ToCard);
}

void BPOutIn_ReadInt32(BFileIO file, double& value) {
    Files::ReadField<4>(file, value, BTypes_Int32ToLReal);
}

void BPOutIn_ReadCard32(BFileIO file, double& value) {
    Files::ReadField<4>(file, value, BTypes_Card32ToLReal);
}

void BPOutIn_Read32Int32(BFileIO file, std::int32_t& value) {
    Files::ReadField<4>(file, value, BTypes_Int32ToInt);
}

void BPOutIn_Read32Card32(BFileIO file, std::uint32_t& value) {
    Files::ReadField<4>(file, value, BTypes_Card32ToCard);
}

void BPOutIn_ReadInt64(BFileIO file, std::int64_t& value) {
    Files::ReadField<8>(file, value, BTypes_Int64ToInt);
}

void BPOutIn_ReadCard64(BFileIO file, std::uint64_t& value) {
    Files::ReadField<8>(file, value, BTypes_Card64ToCard);
}

void BPOutIn_ReadReal(BFileIO file, double& value) {
    Files::ReadReal(file, value);
}

void BPOutIn_ReadStr(BFileIO file, void* buffer, std::size_t count) {
    Layer::Read(file, buffer, count);
}

void BPOutIn_ReadBytes(BFileIO file, void* bytes, std::size_t count) {
    Layer::Read(file, bytes, count);
}

void BPOutIn_ReadString(BFileIO file, TextOut text) {
    Files::ReadString(file, text);
}

void BPOutIn_WriteInt16(BFileIO file, std::int32_t value) {
    Files::WriteField<2>(file, [value](void* field) { BTypes_IntToInt16(value, field); });
}

void BPOutIn_WriteCard16(BFileIO file, std::uint32_t value) {
    Files::WriteField<2>(file, [value](void* field) { BTypes_CardToCard16(value, field); });
}

void BPOutIn_WriteInt32(BFileIO file, double value) {
    Files::WriteField<4>(file, [value](void* field) { BTypes_LRealToInt32(field, value); });
}

void BPOutIn_WriteCard32(BFileIO file, double value) {
    Files::WriteField<4>(file, [value](void* field) { BTypes_LRealToCard32(field, value); });
}

void BPOutIn_Write32Int32(BFileIO file, std::int32_t value) {
    Files::WriteField<4>(file, [value](void* field) { BTypes_IntToInt32(value, field); });
}

void BPOutIn_Write32Card32(BFileIO file, std::uint32_t value) {
    Files::WriteField<4>(file, [value](void* field) { BTypes_CardToCard32(value, field); });
}

void BPOutIn_WriteInt64(BFileIO file, std::int64_t value) {
    Files::WriteField<8>(file, [value](void* field) { BTypes_IntToInt64(value, field); });
}

void BPOutIn_WriteCard64(BFileIO file, std::uint64_t value) {
    Files::WriteField<8>(file, [value](void* field) { BTypes_CardToCard64(value, field); });
}

void BPOutIn_WriteReal(BFileIO file, double value) {
    Layer::Write(file, &value, sizeof value);
}

void BPOutIn_WriteStr(BFileIO file, const void* buffer, std::size_t count) {
    Layer::Write(file, buffer, count);
}

void BPOutIn_WriteBytes(BFileIO file, const void* bytes, std::size_t count) {
    Layer::Write(file, bytes, count);
}

void BPOutIn_WriteString(BFileIO file, std::string_view text) {
    Files::WriteString(file, text);
}
