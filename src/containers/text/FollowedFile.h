// What a file holds, read again when the file has changed.
//
//     constinit Lasting<FollowedFile<Plates>> plates;
//     plates->Follow(path, [&](Plates& fresh) { return Read(path, fresh); });
//     for (const Plate& plate : plates->content()) ...
#pragma once

#include "base/FunctionRef.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>

// Differs after every change of a file, also within one second and when another file has taken its place.
struct FileStamp {
    // Unknown: its server doesn't answer. It counts as existing, so that opening it tells the reason.
    static constexpr std::int64_t missing = -1, unknown = -2;

    std::int64_t nanoseconds = 0;
    std::int64_t size = missing; // of a link to what is out of reach its own
    std::uint64_t inode = 0;

    static FileStamp Of(std::string_view path);
    bool exists() const { return size != missing; }
    bool IsOutdated(std::string_view path) const { // by another file, or by other contents
        const FileStamp now = Of(path);
        return now.size >= 0 && now != *this;
    }
    bool operator==(const FileStamp&) const = default;
};

template <class T> class FollowedFile {
public:
    // `read` fills a fresh record; it is also asked when the file is missing. When it answers FALSE, so does
    // this: the old content stays, and the next call tries again.
    bool Follow(std::string_view path, FunctionRef<bool(T& fresh)> read) {
        const FileStamp stamp = FileStamp::Of(path); // first: a change during the reading shows next time
        if (stamp == stamp_) return true;
        T fresh{};
        if (!read(fresh)) return false;
        content_ = std::move(fresh);
        stamp_ = stamp;
        return true;
    }
    void Forget() { stamp_.reset(); } // the next Follow reads
    bool wasRead() const { return stamp_.has_value(); }

    T& content() { return content_; }
    const T& content() const { return content_; }

private:
    T content_{};
    std::optional<FileStamp> stamp_;
};
