// What POutIn and BPOutIn have in common: fields and texts on a file of either kind.
#pragma once

#include "base/Text.h"
#include "base/numbers/BTypes.h"

#include <algorithm>
#include <cstdint>
#include <string>

template <class Layer> struct BinaryFiles {
    using File = typename Layer::File;

    template <std::size_t size, class Value>
    static bool ReadField(File file, Value& value, Value (*convert)(const void*)) {
        unsigned char field[size] = {};
        if (Layer::Read(file, field, size) != size) return false;
        value = convert(field);
        return true;
    }

    template <std::size_t size> static void WriteField(File file, auto store) {
        unsigned char field[size] = {};
        store(static_cast<void*>(field));
        Layer::Write(file, field, size);
    }

    static void ReadReal(File file, double& value) {
        double read = 0;
        if (Layer::Read(file, &read, sizeof read) == sizeof read) value = read;
    }

    // The length comes from outside: memory is taken, and bytes are passed over, only as they arrive.
    static void ReadString(File file, TextOut text) {
        std::uint32_t left = 0;
        if (!ReadField<4>(file, left, BTypes_Card32ToCard)) return;
        std::string result;
        char block[4096];
        while (left > 0) {
            const std::size_t asked = std::min<std::size_t>(left, sizeof block);
            const std::size_t length = Layer::Read(file, block, asked);
            const std::size_t room = text.capacity() - std::min(text.capacity(), result.size());
            result.append(block, std::min(length, room));
            left -= static_cast<std::uint32_t>(length);
            if (length < asked) break;
        }
        text.set(result);
    }

    static void WriteString(File file, std::string_view text) {
        text = UpToNul(text);
        const auto length = static_cast<std::uint32_t>(text.size());
        WriteField<4>(file, [length](void* field) { BTypes_CardToCard32(length, field); });
        Layer::Write(file, text.data(), text.size());
    }
};
