#include "base/messages/Debug.h"
#include "base/texts/SPrintf.h"
#include "engravers/ohio/SOeeComp.h"
#include "formats/common/StoredSingle.h"

#include <numeric>

namespace {

using Stored = std::array<std::uint8_t, SOeeComp_headerSize>;

// All fields in the file's order, each with its name and its byte order.
void ForEachField(auto& header, auto visit) {
    const auto field = [&](std::string_view name, auto& value) {
        visit("oee." + std::string(name), value, ByteOrder::BigEndian);
    };
    const auto pair = [&](const std::string& name, auto& value) {
        field(name + ".systemIdField", value.systemIdField);
        field(name + ".imageIdField", value.imageIdField);
    };
    auto& oee = header.oee;
    field("fileIdentification", oee.fileIdentification);
    field("versionOfHeader", oee.versionOfHeader);
    field("lengthOfHeader", oee.lengthOfHeader);
    field("creationDate", oee.creationDate);
    field("imageEncodingType", oee.imageEncodingType);
    field("imageOrientation", oee.imageOrientation);
    field("creationProcessOrDevice", oee.creationProcessOrDevice);
    field("creationSystemIdentification", oee.creationSystemIdentification);
    field("height", oee.height);
    field("width", oee.width);
    field("depth", oee.depth);
    field("mmPerPixelHorizontally", oee.mmPerPixelHorizontally);
    field("mmPerPixelVertically", oee.mmPerPixelVertically);
    field("maxDensity", oee.maxDensity);
    field("minDensity", oee.minDensity);
    field("parentImageName", oee.parentImageName);
    field("parentOffsetX", oee.parentOffsetX);
    field("parentOffsetY", oee.parentOffsetY);
    field("rescreened", oee.rescreened);
    field("densityMapped", oee.densityMapped);
    field("densityMapName", oee.densityMapName);
    pair("imageIdentificationNumber", oee.imageIdentificationNumber);
    pair("parentIdentificationNumber", oee.parentIdentificationNumber);
    pair("densityMapIdentificationNumber", oee.densityMapIdentificationNumber);
    pair("referenceIdentificationNumber", oee.referenceIdentificationNumber);
    field("referenceX", oee.referenceX);
    field("referenceY", oee.referenceY);
    pair("iconIdentificationNumber", oee.iconIdentificationNumber);
    field("packedDataSize", oee.packedDataSize);
    field("startOfImageData", oee.startOfImageData);
    field("tagSpace", oee.tagSpace);
    visit("publ.horizOffs", header.publ.horizOffs, ByteOrder::LittleEndian);
    visit("publ.vertOffs", header.publ.vertOffs, ByteOrder::LittleEndian);
    visit("publ.orientation", header.publ.orientation, ByteOrder::BigEndian);
    visit("reserved", header.reserved, ByteOrder::BigEndian);
    visit("checkSum", header.checkSum, ByteOrder::LittleEndian);
}

template <class T> constexpr std::size_t storedSize = std::same_as<T, double> ? 4 : sizeof(T);

Stored Store(const SOeeHeader& header) {
    Stored bytes;
    std::uint8_t* at = bytes.data();
    ForEachField(header, [&]<class T>(std::string_view, const T& value, ByteOrder order) {
        if constexpr (std::integral<T>) {
            StoreNumber(at, value, order);
        } else if constexpr (std::same_as<T, double>) {
            StoredSingle_Store(at, value, order);
        } else {
            std::memcpy(at, &value, sizeof value);
        }
        at += storedSize<T>;
    });
    return bytes;
}

} // namespace

bool SOeeComp_ReadHeader(FileIO file, SOeeHeader& header) {
    Stored bytes;
    FileIO_Read(file, bytes.data(), bytes.size());
    if (FileIO_ioError != ioNone) return false;
    const std::uint8_t* at = bytes.data();
    ForEachField(header, [&]<class T>(std::string_view, T& value, ByteOrder order) {
        if constexpr (std::integral<T>) {
            value = LoadNumber<T>(at, order);
        } else if constexpr (std::same_as<T, double>) {
            value = StoredSingle_Load(at, order);
        } else {
            std::memcpy(static_cast<void*>(&value), at, sizeof value);
        }
        at += storedSize<T>;
    });
    SOeeComp_DumpHeader(header, true);
    return true;
}

bool SOeeComp_WriteHeader(FileIO file, const SOeeHeader& header) {
    SOeeComp_DumpHeader(header, false);
    const Stored bytes = Store(header);
    FileIO_Write(file, bytes.data(), bytes.size());
    return FileIO_ioError == ioNone;
}

std::uint16_t SOeeComp_CreateCheckSum(const SOeeHeader& header) {
    const Stored bytes = Store(header);
    return static_cast<std::uint16_t>(
        std::accumulate(bytes.begin(), bytes.end() - sizeof header.checkSum, 0u));
}

void SOeeComp_DumpHeader(const SOeeHeader& header, bool afterReading) {
    if (!Debug_debug) return;
    Debug_WriteStringLn(afterReading ? "Header dump nach dem Einlesen :" : "Header dump beim Wegschreiben :");
    Debug_WriteStringLn("===============================");
    ForEachField(header, []<class T>(std::string_view name, const T& value, ByteOrder) {
        if constexpr (std::constructible_from<SPrintfValue, T>) {
            const char* line = std::integral<T>          ? "hdr^.%s = %d"
                               : std::same_as<T, double> ? "hdr^.%s = %.6f"
                                                         : "hdr^.%s = %s";
            Debug_WriteStringLn(SPrintf_Format(line, name, value));
        }
    });
}
