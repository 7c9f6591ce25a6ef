// What the two drivers of Ohio engravers share. An image is one OEE file, or one for each separation with a
// letter behind its name: "jobC.oct", "jobM.oct". The top row is the first revolution.
//
// Options of a new image: "p" as the first letter, each scan is one revolution that is compressed already;
// ":f=3", a single separation is named like the one of that number.
#pragma once

#include "engravers/ohio/SOeeComp.h"
#include "image/SImageFormat.h"

#include <vector>

inline constexpr std::int32_t OeeFile_mostSeparations = 16;

std::string OeeFile_SepName(std::string_view name, std::size_t separation, std::string_view suffix);
void OeeFile_Capabilities(SImageAccess access, std::string_view suffix, SImageCaps& caps);
std::vector<std::string> OeeFile_Remove(std::string_view name); // what is gone

class OeeFile : public SImageFile {
public:
    explicit OeeFile(std::string_view suffix) : suffix_(suffix) {}

    bool Open(SImage& image);
    void Create(SImage& image, std::string_view options); // the files come with the first row

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override;
    bool Skip(SImage&, const SImageSpan&) override { return true; }
    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override;
    bool Finish(SImage& image) override;
    void Outside(SImage& image, bool writing) override;

protected:
    struct Separation {
        std::size_t number = 0;
        std::string name; // of its file
        Owned<SOeeComp> file;
    };
    std::vector<Separation> separations;

    bool ReadRow(const SImage& image, std::size_t index, std::int32_t y, std::uint8_t* row);

    // For each row: how many separations it has, then each of them.
    bool BeginRow(SImage& image, std::size_t count);
    virtual bool WriteRevolution(SImage& image, std::size_t index, SOeeBytes revolution);
    virtual bool WritePrepared(SImage& image, SOeeBytes compressed);
    // The new image is whole, and will replace these files.
    virtual bool FinishLists(const std::vector<std::string>&) { return true; }

    std::vector<std::uint8_t> revolution; // of the row at hand

private:
    std::string suffix_;
    std::int32_t forcedNumber_ = -1;
    ChannelSet selected_; // when the files were made
};
