#include "formats/common/FormatInput.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <unistd.h>

namespace {

constexpr std::size_t leastAhead = 4096;
constexpr std::size_t mostAhead = 65536;

class FileSource : public FormatSource {
public:
    explicit FileSource(FileIO file) : file_(file) {}

    // Devices tell their size in this way, too.
    std::int64_t Size() override { return lseek(FileIO_FileToInt(file_), 0, SEEK_END); }

    std::size_t ReadAt(std::int64_t position, BytesOut bytes) override {
        ssize_t count;
        do count = pread(FileIO_FileToInt(file_), bytes.data(), bytes.size(), position);
        while (count < 0 && errno == EINTR);
        return static_cast<std::size_t>(std::max<ssize_t>(count, 0));
    }

private:
    FileIO_Guard file_;
};

} // namespace

bool FormatInput::Open(std::string_view name) {
    return Take(FileIO_Open(name, FileAccessMode::Read));
}

bool FormatInput::Take(FileIO file) {
    return Take(Owned<FormatSource>(file ? MakeOwned<FileSource>(file).release() : nullptr));
}

bool FormatInput::Take(Owned<FormatSource> source) {
    Close();
    if (!source) return false;
    source_ = std::move(source);
    buffer_.resize(mostAhead);
    ahead_ = leastAhead;
    size_ = std::max<std::int64_t>(source_->Size(), 0);
    return ok_ = true;
}

void FormatInput::Close() {
    *this = {};
}

bool FormatInput::Fail() {
    next_ = filled_ = 0;
    return ok_ = false;
}

bool FormatInput::Fill() {
    if (left() <= 0) return Fail();
    const auto wanted = static_cast<std::size_t>(std::min(static_cast<std::int64_t>(ahead_), left()));
    start_ = position();
    next_ = 0;
    filled_ = source_->ReadAt(start_, {buffer_.data(), wanted});
    ahead_ = std::min(2 * ahead_, mostAhead);
    return filled_ > 0 || Fail();
}

std::uint8_t FormatInput::FirstOfMore() {
    return Fill() ? buffer_[next_++] : 0;
}

bool FormatInput::Read(BytesOut bytes) {
    if (bytes.size() > static_cast<std::uint64_t>(left())) Fail();
    for (std::span<std::byte> rest = bytes; ok_ && !rest.empty();) {
        std::size_t count = 0;
        if (next_ == filled_ && rest.size() >= ahead_ / 4) { // not worth a copy
            start_ = position();
            next_ = filled_ = 0;
            count = source_->ReadAt(start_, rest);
            start_ += static_cast<std::int64_t>(count);
            ahead_ = std::min(2 * ahead_, 4 * leastAhead);
            if (count == 0) Fail();
        } else if (next_ < filled_ || Fill()) {
            count = std::min(rest.size(), filled_ - next_);
            std::memcpy(rest.data(), buffer_.data() + next_, count);
            next_ += count;
        }
        rest = rest.subspan(count);
    }
    if (!ok_) std::ranges::fill(bytes, std::byte{0});
    return ok_;
}

void FormatInput::Seek(std::int64_t position) {
    if (!ok_ || position < 0 || position > size_) {
        Fail();
    } else if (position >= start_ && position - start_ <= static_cast<std::int64_t>(filled_)) {
        next_ = static_cast<std::size_t>(position - start_);
    } else {
        start_ = position;
        next_ = filled_ = 0;
        ahead_ = leastAhead;
    }
}

void FormatInput::Skip(std::int64_t count) {
    Seek(count > left() ? -1 : position() + count);
}
