// A target's input as a stream.
#pragma once

#include "containers/streams/InputStream.h"

#include <cstdint>
#include <cstring>

struct Input {
    const std::uint8_t* data;
    std::size_t size;

    // Goes on where the last stream over the same input has stopped.
    Owned<InputStream> Open() {
        const auto take = [](void* context, BytesOut buffer) {
            auto& input = *static_cast<Input*>(context);
            if (buffer.size() > input.size) return false;
            std::memcpy(buffer.data(), input.data, buffer.size());
            input.data += buffer.size();
            input.size -= buffer.size();
            return true;
        };
        return InputStream_CreateGeneric(take, InputStream_NoopSkip, InputStream_AlwaysAvailable,
                                         InputStream_NoopClose, this);
    }
};
