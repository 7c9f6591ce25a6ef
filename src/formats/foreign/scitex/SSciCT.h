// Scitex continuous tone in the handshake form: a header, then plain lines from the top.
//
// Names with ".xct" or ".Xct" lie on a disk (SciUFS.h). Nothing is raised.
#pragma once

#include "base/Owned.h"
#include "formats/foreign/scitex/SciSUPP.h"

struct SScan;

extern bool SSciCT_done; // the last operation has succeeded

struct SSciCT;
void Free(SSciCT* file) noexcept; // written files need SSciCT_Close

// A picture with ".Sct" or ".Xct" whose page is found is delivered as it lies there, with the page's size.
struct SSciCTOptions {
    std::string pageName{};        // empty: like the picture's
    std::int64_t headerOffset = 0; // its sign doesn't count
    bool noPlacement = false;
};
Owned<SSciCT> SSciCT_Open(std::string_view name, const SSciCTOptions& options, SciImage& image);

// The file is written under the path, and its header tells the name.
Owned<SSciCT> SSciCT_Create(std::string_view path, std::string_view name, const SciImage& image);
bool SSciCT_Close(Owned<SSciCT>& file); // FALSE when anything that was written is lost
std::string SSciCT_GetName(const SSciCT* file);

bool SSciCT_Read(SSciCT* file, SScan& scan); // where the file is cut: FALSE, and white
bool SSciCT_Skip(SSciCT* file);
bool SSciCT_Write(SSciCT* file, const SScan& scan, std::size_t firstChannel = 0);
inline void SSciCT_Padding(SSciCT*) {} // lines are padded as they are written
