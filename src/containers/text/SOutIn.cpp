#include "containers/text/SOutIn.h"

#include "base/files/OutIn.h"
#include "base/numbers/BConvert.h"
#include "base/numbers/SMath.h"

#include <string>

constinit bool SOutIn_done = false;

namespace {

// FALSE at the end of the file.
bool SkipBlanks(FileIO file, char& c) {
    do {
        FileIO_ReadChar(file, c);
    } while (FileIO_ioError == ioNone && (c == ' ' || c == '\n'));
    return FileIO_ioError == ioNone;
}

std::string Pretty(double value) {
    std::string text;
    BConvert_PrettyRealToStr(text, value);
    return text;
}

bool Write(FileIO file, const std::string& text) {
    return SOutIn_done = OutIn_WriteString(file, text);
}

} // namespace

bool SOutIn_WritePrettyReal(FileIO file, double value) {
    std::string text;
    return SOutIn_done = BConvert_PrettyRealToStr(text, value) && OutIn_WriteString(file, text);
}

bool SOutIn_WriteVector(FileIO file, const SVector& vector) {
    return Write(file, "<<" + Pretty(vector.x) + ", " + Pretty(vector.y) + ", " + Pretty(vector.z) + ">>");
}

bool SOutIn_WriteVector2D(FileIO file, const SVector& vector) {
    return Write(file, "<<" + Pretty(vector.x) + ", " + Pretty(vector.y) + ">>");
}

bool SOutIn_ReadVector(FileIO file, SVector& vector) {
    SOutIn_done = false;
    char c = ' ';
    if (!SkipBlanks(file, c)) return false;
    if (c == '<') {
        FileIO_ReadChar(file, c);
        if (FileIO_ioError != ioNone || c != '<' || !SkipBlanks(file, c)) return false;
    }
    bool found = false;
    for (double* component : {&vector.x, &vector.y, &vector.z}) {
        if (component != &vector.x) {
            if (!SkipBlanks(file, c) || (c == ',' && !SkipBlanks(file, c))) return SOutIn_done = found;
        }
        FileIO_UngetChar(file);
        found = OutIn_ReadReal(file, *component) || found;
    }
    do {
        FileIO_ReadChar(file, c);
    } while (FileIO_ioError == ioNone && c == ' ');
    if (FileIO_ioError == ioNone && c == '>') FileIO_ReadChar(file, c);
    if (FileIO_ioError == ioNone && c != '>') FileIO_UngetChar(file);
    return SOutIn_done = found;
}

bool SOutIn_WriteColor(FileIO file, SOutInColor kind, const SVector& color) {
    const auto component = [](double value, bool whole) {
        const std::uint32_t decimals = whole ? 0 : 2;
        std::string text;
        BConvert_RealToStr(text, whole ? 3 : 4, static_cast<std::int32_t>(decimals),
                           SMath_Round(decimals, value));
        return text;
    };
    const bool firstWhole = kind != SOutInColor::Fractions, allWhole = kind == SOutInColor::Whole;
    return Write(file, "<<" + component(color.x, firstWhole) + ", " + component(color.y, allWhole) + ", " +
                           component(color.z, allWhole) + ">>");
}
