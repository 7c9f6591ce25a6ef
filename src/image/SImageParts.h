// What the sources of the image object share.
#pragma once

#include "image/SImageFormat.h"

#include <string>
#include <vector>

struct SImageState {
    struct NewFile {
        std::string name, path; // the same when it is written under its name
        std::string older{};    // how an older file under that name was
    };
    std::vector<NewFile> newFiles{};
    std::vector<std::string> replaced{}; // that go when those have their names
    bool isNew = false;
    bool direct = false; // new files get no temporary names
    bool ready = false;  // opened or created, and not given up
    std::uint8_t failure = imgNone;
    SScan view{};  // what the driver sees of the caller's scan
    SScan spare{}; // channels that the caller's scan lacks, or has in another form
};
SImageState& SImage_StateOf(SImage& image);

// A driver is at work on a file for as long as this lives.
class SImageWork {
public:
    explicit SImageWork(const std::string& name);
    ~SImageWork();
    SImageWork(const SImageWork&) = delete;
    SImageWork& operator=(const SImageWork&) = delete;
};

// The list of rows that aren't engraved was an older image's: the new one may have ink there. TRUE also when
// there is none; a failure is raised.
bool SImage_RemoveSkipList(std::string_view name);

// Shows what has become of the inner image, which decides about its selection and position.
void SImage_Follow(SImage& image);

bool SImage_Inside(const SImage& image, const SImageSpan& span);
// The first channels of a scan of any form, as many pixels as the target's length says.
void SImage_MakePixels(const SScan& scan, std::size_t channels, SScan& pixels);

void SImage_InstallScanProcs(SImage& image);
void SImage_WriteRest(SImage& image); // of a new image

// A driver has answered FALSE: raises its own error, unless it has done so, or the usual one.
void SImage_DriverFailed(const SImage& image, std::uint8_t usual, std::uint32_t errorsBefore);
