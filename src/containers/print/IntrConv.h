// How the older conversions place texts, and the words and characters that they write and read.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string_view>

struct IntrConvModifiers {
    char fill = ' ';
    char digitFill = '0';
    char quote = '"'; // a single quote opens a quoted item as well
    Text<8> truePattern = "TRUE";
    Text<8> falsePattern = "FALSE";
    char inSet = 'I';
    char notInSet = 'O';
    Text<8> white = "\t ";
    Text<8> separators = ",";
};
extern IntrConvModifiers IntrConv_modifiers;
void IntrConv_InitModifiers();

// Appends the text, justified in a field. The width: to 1000 fills on the left, above 1000 centres in what is
// above it, negative fills on the right. A text is never cut by its field, only by the end of the room.
bool IntrConv_PutNumber(TextOut output, std::string_view text, std::int32_t width);

bool IntrConv_SSkipWhite(std::string_view& text); // is something left?
