// Characters or elements of a fixed size, a buffer at a time, on a file by descriptor.
//
// The errors are those of FileIO. The buffer stays the reader's or the writer's between start and end.
#pragma once

#include "base/Owned.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <vector>

struct FileBuf {
    FileIO file = FileIO_stdout;
    double start = 0; // where in the file the buffer's bytes stand
    std::size_t elementSize = 1;
    std::size_t filled = 0; // whole elements
    std::size_t index = 0;  // the next byte
    std::vector<char> bytes;
};
void Free(FileBuf* buffer) noexcept;

Owned<FileBuf> FileBuf_InitBuffer(std::size_t size); // at most 32000
void FileBuf_DisposeBuffer(Owned<FileBuf>& buffer);

void FileBuf_StartRead(FileBuf& buffer, FileIO file, std::size_t elementSize);
char FileBuf_ReadCh(FileBuf& buffer); // a TAB as a blank; a line feed and ioEndOfFile at the end
void FileBuf_Read(FileBuf& buffer, void* element);
void FileBuf_EndRead(FileBuf& buffer);

void FileBuf_StartWrite(FileBuf& buffer, FileIO file, std::size_t elementSize);
void FileBuf_WriteCh(FileBuf& buffer, char c);
void FileBuf_Write(FileBuf& buffer, const void* element);
void FileBuf_EndWrite(FileBuf& buffer);

double FileBuf_GetPos(const FileBuf& buffer); // in the file, of the character delivered last
