// What the formats have in common that are a text with the names of other images.
#pragma once

#include "base/files/BFileIO.h"
#include "base/messages/Messages.h"
#include "image/SImageFormat.h"

#include <cstdint>
#include <string>
#include <string_view>

// The lines of a list. They are never cut: a cut name is another file's.
class ListText {
public:
    explicit ListText(std::string_view name); // FALSE, with the reason raised, when it can't be opened
    explicit operator bool() const { return file_ && !BFileIO_FError(file_); } // also FALSE: a read failed

    bool Next(std::string& line);
    bool Next(std::int32_t& number); // the one that the next line begins with
    bool Next(double& number);

private:
    BFileIO_Guard file_;
};

// One of the listed images, read line by line. Its failures are the list's business: they leave their
// reasons behind for the error that the list raises, and SImage_imgError stays clear.
class ListMember {
public:
    ListMember() = default;
    ListMember(ListMember&&) = default;
    ListMember& operator=(ListMember&& other) noexcept;
    ~ListMember() { Close(); }

    bool Open(std::string_view name, SImageScanOrder order = SImageScanOrder::TopBottom,
              bool expandLUT = true);
    void Close();
    explicit operator bool() const { return bool(image_); }
    SImage& operator*() const { return *image_; }
    SImage* operator->() const { return image_.get(); }

    // The next row, in a scan of its own width that the caller may change. Null behind the last, and when it
    // can't be read. The first call decides between bytes and bits.
    enum class Depth : bool { Bytes, Bits };
    SScan* Read(Depth depth = Depth::Bytes);
    bool Skip();
    bool damaged() const { return damaged_; } // a row that it should have had didn't come

private:
    bool GaveRow(ErrorLevel& level);

    bool damaged_ = false;
    Owned<SImage> image_;
    Owned<SScan> row_;
};

std::string_view List_WithoutIndent(std::string_view line);
std::string List_Beside(std::string_view list, std::string_view name); // a relative name is in its directory
bool List_Round(double pixels, std::int32_t& size); // FALSE unless it is from 1 to 2^31 - 1

// Cuts what is too wide, and fills with white what is too narrow.
void List_CopyRow(const std::uint8_t* source, std::size_t count, std::uint8_t* target, std::size_t width);
void List_KeepDarker(const std::uint8_t* source, std::size_t count, std::uint8_t* target);
void List_KeepLighter(const std::uint8_t* source, std::size_t count, std::uint8_t* target);

// For the drivers: lists are only read.
bool List_Create(SImage& image, std::string_view options);
void List_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps);
