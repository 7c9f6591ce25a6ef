// The bytes of a file that is taken apart.
//
// After a short read ok() stays off and all bytes are 0, so a decoder tests once for a header or a line, and
// in every loop that zeros would keep going. Only the open raises an error.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

// Where they come from: a file, a pipe, a file inside a disk image.
class FormatSource {
public:
    virtual ~FormatSource() = default;
    virtual std::int64_t Size() = 0;
    virtual std::size_t ReadAt(std::int64_t position, BytesOut bytes) = 0; // some of them; 0: none are there
};
inline void Free(FormatSource* source) noexcept {
    FreeRecord(source);
}

class FormatInput {
public:
    bool Open(std::string_view name); // the reason of a failure is raised by FileIO, and in its variable
    bool Take(FileIO file);           // to close it; FALSE for null
    bool Take(Owned<FormatSource> source);
    void Close();

    bool Read(BytesOut bytes); // all of them
    std::uint8_t Byte() { return next_ < filled_ ? buffer_[next_++] : FirstOfMore(); }
    template <std::integral T> T Number(ByteOrder order) {
        std::uint8_t bytes[sizeof(T)];
        Read(bytes);
        return LoadNumber<T>(bytes, order);
    }
    void Seek(std::int64_t position); // from 0 to the size; anything else fails
    void Skip(std::int64_t count);

    bool ok() const { return ok_; }
    std::int64_t size() const { return size_; }
    std::int64_t position() const { return start_ + static_cast<std::int64_t>(next_); }
    std::int64_t left() const { return ok_ ? size_ - position() : 0; } // test counts by it before allocating

private:
    bool Fill();
    bool Fail();
    std::uint8_t FirstOfMore();

    Owned<FormatSource> source_;
    std::vector<std::uint8_t> buffer_;
    std::int64_t start_ = 0; // of the buffer in the file
    std::size_t next_ = 0, filled_ = 0;
    std::size_t ahead_ = 0; // what the next filling asks for: little after a jump, then more and more
    std::int64_t size_ = 0;
    bool ok_ = false;
};
