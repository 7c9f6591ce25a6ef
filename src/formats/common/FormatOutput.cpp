#include "formats/common/FormatOutput.h"

#include "base/messages/Messages.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::size_t bufferSize = 65536;

// Did an operation of BFileIO succeed? Whoever owns the output raises the failure.
template <class Operation> bool Quietly(Operation operation) {
    ErrorLevel level;
    operation();
    const bool done = BFileIO_ioError == ioNone;
    level.End();
    return done;
}

} // namespace

bool FormatOutput::Create(std::string_view name) {
    Close();
    return Take(BFileIO_CreateLargeFile(name, FileAccessMode::Write));
}

bool FormatOutput::Take(BFileIO file) {
    Close();
    file_ = file;
    start_ = 0;
    filled_ = 0;
    return ok_ = bool(file);
}

void FormatOutput::Send(const void* bytes, std::size_t count) {
    start_ += static_cast<std::int64_t>(count);
    if (!ok_ || count == 0) return;
    if (file_) BFileIO_Write(file_, bytes, count);
    ok_ = file_ && BFileIO_ioError == ioNone;
}

void FormatOutput::MakeRoom() {
    Send(buffer_.data(), std::exchange(filled_, 0));
    buffer_.resize(bufferSize);
}

bool FormatOutput::Write(BytesIn bytes) {
    if (bytes.size() >= bufferSize / 4) {
        MakeRoom();
        Send(bytes.data(), bytes.size());
    } else if (!bytes.empty()) {
        if (bytes.size() > buffer_.size() - filled_) MakeRoom();
        std::memcpy(buffer_.data() + filled_, bytes.data(), bytes.size());
        filled_ += bytes.size();
    }
    return ok_;
}

bool FormatOutput::Fill(std::size_t count, std::uint8_t byte) {
    while (count > 0 && ok_) {
        if (filled_ == buffer_.size()) MakeRoom();
        const std::size_t some = std::min(count, buffer_.size() - filled_);
        std::memset(buffer_.data() + filled_, byte, some);
        filled_ += some;
        count -= some;
    }
    return ok_;
}

bool FormatOutput::Seek(std::int64_t position) {
    if (position == this->position()) return ok_;
    ok_ = Flush() && Quietly([&] { BFileIO_Seek64(file_, position, SeekOrigin::Start); });
    start_ = position;
    return ok_;
}

bool FormatOutput::Flush() {
    Send(buffer_.data(), std::exchange(filled_, 0));
    return ok_ = ok_ && file_ && Quietly([&] { BFileIO_Flush(file_); });
}

bool FormatOutput::Close() {
    if (!file_) return ok_;
    BFileIO file = Release();
    return ok_ = Quietly([&] { BFileIO_Close(file); }) && ok_;
}

BFileIO FormatOutput::Release() {
    if (file_) Flush();
    return std::exchange(file_, {});
}
