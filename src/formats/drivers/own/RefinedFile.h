// What the drivers have in common that show a base image, refined by other files, at 8 times its resolution.
#pragma once

#include "image/SImageFormat.h"
#include "image/linework/ShrScan.h"

#include <optional>

class RefinedFile : public SImageFile {
public:
    // Either gives the image its sizes; with the second alone the base is white.
    bool OpenBase(SImage& image, std::string_view name);
    bool SetBase(SImage& image, std::int32_t width, std::int32_t height, std::int32_t channels,
                 double linesCMx, double linesCMy);

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) final;
    static bool NoCreate(SImage&, std::string_view) { return false; }

protected:
    virtual bool Fetch(const SImageSpan&) { return true; }        // when other base pixels are needed
    virtual bool Refine(const SImageSpan& span, SScan& scan) = 0; // it holds the enlarged base pixels

private:
    Owned<SImage> base_;
    Owned<SScan> baseLine_;
    std::optional<SImageSpan> fetched_;
};

// Refined by high-resolution lines, which Fetch puts into `line`.
class ContouredFile : public RefinedFile {
public:
    void MakeLine(const SImage& image);
    void LogColours(const SImage& image, std::string_view driver) const;

    Owned<ShrScan> line;

protected:
    bool Refine(const SImageSpan& span, SScan& scan) final;
};

std::string RefinedFile_Stem(const SImage& image); // its name without the suffix
