// The bytes of a file that is put together.
//
// The first failure is remembered and nothing is written after it. Bytes wait in a buffer, so it may show
// late: only Close tells that all has arrived. Only Create raises an error.
#pragma once

#include "base/Bytes.h"
#include "base/files/BFileIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

class FormatOutput {
public:
    FormatOutput() = default;
    ~FormatOutput() { Close(); }
    FormatOutput(const FormatOutput&) = delete;
    FormatOutput& operator=(const FormatOutput&) = delete;

    bool Create(std::string_view name); // the reason of a failure is raised by BFileIO, and in its variable
    bool Take(BFileIO file);            // at its start, to close it; FALSE for null

    bool Write(BytesIn bytes);
    bool WriteText(std::string_view text) { return Write(text); }
    void Byte(std::uint8_t byte) {
        if (filled_ == buffer_.size()) MakeRoom();
        buffer_[filled_++] = byte;
    }
    template <std::integral T> bool Number(T value, ByteOrder order) {
        std::uint8_t bytes[sizeof(T)];
        StoreNumber(bytes, value, order);
        return Write(bytes);
    }
    bool Fill(std::size_t count, std::uint8_t byte = 0);
    bool Seek(std::int64_t position);

    bool Flush();
    bool Close();
    BFileIO Release(); // flushed, for somebody else to close

    bool ok() const { return ok_; }
    std::int64_t position() const { return start_ + static_cast<std::int64_t>(filled_); }

private:
    void MakeRoom();
    void Send(const void* bytes, std::size_t count);

    BFileIO file_;
    std::vector<std::uint8_t> buffer_;
    std::int64_t start_ = 0; // of the buffer in the file
    std::size_t filled_ = 0;
    bool ok_ = false;
};
