// Measuring images, and the pages of PostScript and PDF files, which have no pixels of their own.
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "formats/common/ShellWords.h"
#include "image/SImage.h"
#include "ipc/SPipes.h"
#include "raster/SL3RDict.h"

namespace {

constexpr double cmPerPoint = 0.0352777777777778;

struct Size {
    std::int32_t width = 0, height = 0, channels = 4;
    double linesCMx = 120, linesCMy = 120;
    double widthCM = 0, heightCM = 0;

    bool known() const { return width > 0 && height > 0; }
};

std::string Stem(std::string_view name) {
    return std::string(name.substr(0, name.size() - SFilMisc_SuffixOf(name).size()));
}

bool MeasureImage(std::string_view name, Size& size) {
    const auto image = SImage_OpenStored(name, true, SImageAccess::Read, SImageScanOrder::TopBottom);
    if (!image) return false;
    size = {image->horiRes,
            image->vertRes,
            image->channels,
            image->linesCMx,
            image->linesCMy,
            image->horiRes / image->linesCMx,
            image->vertRes / image->linesCMy};
    return true;
}

std::string FirstLineOf(const std::string& command) {
    std::string line;
    if (BFileIO pipe = SPipes_BPipeOpen(command, FileAccessMode::Read)) {
        BOutIn_ReadString(pipe, line);
        SPipes_BPipeClose(pipe);
    }
    return line;
}

void MeasureSide(double points, double linesCM, double& length, std::int32_t& pixels) {
    if (!(points > 1e-7 && points * cmPerPoint * linesCM < 2147483647)) return;
    length = points * cmPerPoint;
    pixels = static_cast<std::int32_t>(length * linesCM + 0.5);
}

// The line has the corners of the bounding box; an overview beside the file tells the channels.
void MeasureBox(std::string_view name, std::string_view line, Size& size) {
    line.remove_prefix(std::min(line.find_first_of("-0123456789"), line.size()));
    double box[4] = {};
    for (double& number : box) BConvert_StrToReal(line, number);
    MeasureSide(box[2] - box[0], size.linesCMx, size.widthCM, size.width);
    MeasureSide(box[3] - box[1], size.linesCMy, size.heightCM, size.height);
    for (const char* ending : {".1.qif", ".1.k5v", ".qif", ".k5v"}) {
        if (Size overview; MeasureImage(Stem(name) + ending, overview)) {
            size.channels = overview.channels;
            return;
        }
    }
}

// The renderer works on a copy, and leaves an image beside that.
bool Render(std::string_view name, const std::string& copy, const std::string& renderer,
            std::string_view ending, Size& size) {
    std::string directory, file;
    DirAcces_ExcludePath(copy, directory, file);
    const bool measured =
        !Processe_System(SPrintf_Format("cp %s %s ; chmod 664 %s ; cd %s ; %s 1>/dev/null 2>&1 ; exit 0",
                                        ShellPath(name), ShellPath(copy), ShellPath(copy),
                                        ShellPath(directory), renderer)) &&
        MeasureImage(Stem(copy).append(ending), size);
    return !Processe_System(SPrintf_Format("rm -f %s.*", ShellPath(Stem(copy)))) && measured;
}

bool MeasurePostScript(std::string_view name, Size& size) {
    if (const std::string line = FirstLineOf("Pirelk -b " + ShellPath(name)); !line.empty()) {
        MeasureBox(name, line, size);
        return true;
    }
    std::string copy;
    SFilMisc_CreateTmpName(copy, ".eps");
    return Render(name, copy, "Vandrup " + ShellPath(copy), ".qif", size);
}

bool MeasurePdf(std::string_view name, Size& size) {
    MeasureBox(name,
               FirstLineOf(SPrintf_Format("Morvith -bbox %s 2>/dev/null || echo 'FEHLER'", ShellPath(name))),
               size);
    if (size.known()) return true;

    std::string copy, directory, file, parameters;
    SFilMisc_CreateTmpName(copy, ".pdf");
    DirAcces_ExcludePath(copy, directory, file);
    const auto dictionary = SL3RDict_Create();
    SL3RDict_SetStringItem(*dictionary, "INPUTFILE", file);
    SL3RDict_SetStringItem(*dictionary, "INPUTPATH", directory);
    SL3RDict_SetStringItem(*dictionary, "OUTPUTPATHCT", directory);
    SL3RDict_SetRawItem(*dictionary, "/SeparationFallBack", "/Composite");
    SL3RDict_SetRawItem(*dictionary, "/UseFallBack", "true");
    SL3RDict_SetRawItem(*dictionary, "/SelectPage", "{ 1 eq }");
    SL3RDict_DictToString(*dictionary, parameters);
    return Render(name, copy, "Pelvino -ps " + ShellQuote(parameters), ".1.qif", size);
}

bool Measure(std::string_view name, Size& size) {
    const std::string_view suffix = SFilMisc_SuffixOf(name);
    const bool pdf = suffix == ".pdf" || suffix == ".PDF";
    if (!pdf && suffix != ".eps" && suffix != ".EPS" && suffix != ".ps" && suffix != ".PS")
        return MeasureImage(name, size);
    return DirAcces_Access(name, AccessMode::Read) && (pdf ? MeasurePdf : MeasurePostScript)(name, size);
}

} // namespace

bool SImage_GetResolution(std::string_view name, std::int32_t& width, std::int32_t& height,
                          std::int32_t& channels, double& linesCMx, double& linesCMy, double& widthCM,
                          double& heightCM) {
    const ErrorLevel level;
    Size size;
    const bool measured = Measure(UpToNul(name), size);
    width = size.width;
    height = size.height;
    channels = size.channels;
    linesCMx = size.linesCMx;
    linesCMy = size.linesCMy;
    widthCM = size.widthCM;
    heightCM = size.heightCM;
    SImage_imgError = !measured ? imgOpenFailed : size.known() ? imgNone : imgNoSize;
    return SImage_imgError == imgNone;
}
