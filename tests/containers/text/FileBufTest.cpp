#include "containers/text/FileBuf.h"

#include "support/Files.h"

#include <gtest/gtest.h>

TEST(FileBuf, MixesCharactersAndElements) {
    const auto buffer = FileBuf_InitBuffer(8);
    FileIO file = FileIO_Create("mixed", FileAccessMode::ReadWrite);
    FileBuf_StartWrite(*buffer, file, 4);
    FileBuf_WriteCh(*buffer, '\t');
    for (const char* element : {"ab\tc", "defg", "hijk"}) FileBuf_Write(*buffer, element);
    EXPECT_EQ(FileBuf_GetPos(*buffer), 12);
    FileBuf_EndWrite(*buffer);
    EXPECT_EQ(ReadFile("mixed"), "\tab\tcdefghijk");

    FileIO_Seek(file, SeekOrigin::Start, 0);
    FileBuf_StartRead(*buffer, file, 4);
    EXPECT_EQ(FileBuf_ReadCh(*buffer), ' ');
    for (const char* expected : {"ab\tc", "defg", "hijk"}) {
        char element[5] = {};
        FileBuf_Read(*buffer, element);
        EXPECT_STREQ(element, expected);
    }
    EXPECT_EQ(FileIO_ioError, ioNone);
    FileBuf_ReadCh(*buffer);
    EXPECT_EQ(FileIO_ioError, ioEndOfFile);
    FileIO_Close(file);
}
