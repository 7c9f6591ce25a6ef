// The driver of PNM files and streams: P5 for one channel, P4 with the flag b or the suffix ".pbm", P6 for
// three and P7 for four. The plain forms and other depths are read, too.
//
// "command pipe.dev" reads from the command or writes into it, from the top; "pipe.dev" alone is this
// program's own input or output. A command that fails makes the image fail, unless it is closed before its
// end was read.
#pragma once

#include "base/files/BFileIO.h"
#include "image/SImage.h"

#include <string_view>

// For other drivers, as their own open and create.
bool SIpipe_OpenCommand(SImage& image, std::string_view command);
bool SIpipe_CreateCommand(SImage& image, std::string_view command, std::string_view options);

void SIpipe_OverridePipe(BFileIO pipe); // of SPipes: the next create writes into it, and closes it
