// Paths as the engravers' DOS controllers see them, by the table "unixdos.Quelor" of the customer directory:
//
//     /data/jobs        D:\JOBS
//     /nfs/m1/work      W:
//
// The first entry that fits counts. One below "/nfs/" also fits the local paths of the machine that it names.
#pragma once

#include <string>
#include <string_view>

void SUnixDos_Init(); // reads the table; the first conversion to DOS does it, too

// FALSE, and an empty result, when no entry fits.
bool SUnixDos_UnixToDosPath(std::string_view unixPath, std::string& dosPath); // the empty path stays empty
bool SUnixDos_DosToUnixPath(std::string_view dosPath, std::string& unixPath); // never reads the table
