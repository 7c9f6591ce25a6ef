// Shell commands as child processes, connected by pipes.
//
// Every command runs in a process group of its own. A close waits for the command's end: one that is read
// is ended by signals to its whole group, one that is written ends with its input. Failures are raised in
// section "SPipes" and left in SPipes_error.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

enum SPipesError : std::uint8_t {
    pipesNone = 0,
    pipesNotStarted = 1,
    pipesNoPipe = 2,
    pipesNoChild = 3 // closing what isn't a pipe of this module, or the child can't be waited for
};
extern std::uint8_t SPipes_error;

// Read takes the command's output, Write gives it input. Null on failure.
FileIO SPipes_PipeOpen(std::string_view command, FileAccessMode mode);
void SPipes_PipeClose(FileIO& file);
bool SPipes_PipeCloseWithStatus(FileIO& file); // without signals; did the command succeed?
void SPipes_PipeCloseAndKill(FileIO& file);    // a reader; kills after 2 s what ignored the signals

// The same with buffered files. What can't be written at the close is raised by BFileIO, and no success.
BFileIO SPipes_BPipeOpen(std::string_view command, FileAccessMode mode); // raises nothing outside a level
void SPipes_BPipeClose(BFileIO& file);
bool SPipes_BPipeCloseWithStatus(BFileIO& file);

// Both directions at once.
enum class SPipesEnding : std::uint8_t { Leave, Wait, Terminate, Kill }; // what becomes of the command
void SPipes_BiPipeOpen(std::string_view command, FileIO& output, FileIO& input);
void SPipes_BiPipeClose(FileIO& output, FileIO& input, SPipesEnding ending);

// Lines read while other work goes on: nothing here waits but the opening of a FIFO, for its writer. What
// doesn't fit the buffer or the caller's text is dropped up to the line's end.
struct SPipesAsync;
void Free(SPipesAsync* reader) noexcept; // as SPipes_AsyncPipeClose

Owned<SPipesAsync> SPipes_AsyncPipeOpen(std::string_view command, std::size_t bufferSize);
Owned<SPipesAsync> SPipes_AsyncFifoOpen(std::string_view path, std::size_t bufferSize);
Owned<SPipesAsync> SPipes_CreateAsync(FileIO file, std::size_t bufferSize); // closes the file at its end
bool SPipes_AsyncReadLine(SPipesAsync* reader, TextOut line);
bool SPipes_AsyncRead(SPipesAsync* reader, BytesOut buffer); // all of it, or nothing yet
bool SPipes_AsyncEOF(SPipesAsync* reader);                   // nothing more will come
void SPipes_AsyncPipeClose(Owned<SPipesAsync>& reader);
bool SPipes_AsyncPipeCloseWithStatus(Owned<SPipesAsync>& reader); // FALSE for a FIFO
