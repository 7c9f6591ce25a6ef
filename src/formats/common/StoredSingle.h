// Reals of 32 bits in a fixed byte order, whatever the setting of IEEEreal is.
#pragma once

#include "base/Bytes.h"
#include "base/numbers/IEEEreal.h"

inline double StoredSingle_Load(const void* bytes, ByteOrder order) {
    return std::bit_cast<float>(LoadNumber<std::uint32_t>(bytes, order));
}

inline void StoredSingle_Store(void* bytes, double value, ByteOrder order) {
    const IEEEByteSex before = IEEEreal_GetByteSex();
    IEEEreal_SetByteSex(order == ByteOrder::BigEndian ? IEEEByteSex::BigEndian : IEEEByteSex::LittleEndian);
    IEEEreal_PutIEEE32(bytes, 0, value); // for its rounding
    IEEEreal_SetByteSex(before);
}
