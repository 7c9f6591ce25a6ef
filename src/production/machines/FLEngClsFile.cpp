// rezizEngineClasses.cfg: reading it, and showing an administrator what was understood.

#include "production/machines/FLEngCls.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "containers/text/FollowedFile.h"
#include "containers/text/SDataIOFields.h"

#include <algorithm>

namespace {

constexpr std::string_view types[] = {"drovenka_laser", "pelgast", "mdc_electromechanical",
                                      "mdc_laser",      "mdc_rti", "ohio"};

void IdFields(SDataIOFields& io, FLEngClassID& id) {
    io("TYPE", id.type, types);
    io("IDENTIFIER", id.identifier);
}

void ProofFields(SDataIOFields& io, FLFileProof& proof) {
    io("TARGETFOLDER", proof.targetFolder);
    io("DATAFORMAT", proof.dataFormat);
    io("SPECIALOPTIONS", proof.specialOptions);
    io("DPI", proof.dpi);
}

void ClassFields(SDataIOFields& io, FLEngineClass& c) {
    if (io("TYPE", c.id.type, types)) FLEngCls_SetDataDefaults(c);
    io("IDENTIFIER", c.id.identifier);
    io("DESCRIPTION", c.description);
    if (bool high = false; io.old("HRDATA", high) || io.old("HR", high))
        c.oneupVersion = high ? FLOneupVersion::HighResolution : FLOneupVersion::Normal;
    io("SCREENTYPE", c.screenType, FLTypes_screenTypes);
    io("SEAMLESSDIVISOR_1BIT", c.seamlessDivisor.divisor1Bit);
    io("SEAMLESSDIVISOR_8BIT", c.seamlessDivisor.divisor8Bit);
    io("ROTATEDATA", c.rotation, FLTypes_rotations);
    if (bool on = false; io.old("ROTATE", on))
        c.rotation = on ? FLRotation::Counterclockwise : FLRotation::None;
    io("MIRRORY", c.mirrorY);
    io("DATAFORMAT", c.dataFormat);
    io.old("MAINSUFFIX", c.dataFormat);
    io("SPECIALOPTIONS_1BIT", c.specialOptions1Bit);
    io("SPECIALOPTIONS_8BIT", c.specialOptions8Bit);
    if (io.old("SPECIALOPTIONS", c.specialOptions1Bit)) c.specialOptions8Bit = c.specialOptions1Bit;
    io("DEFAULT", c.isDefault);
    if (io("DEFAULTFORIMPORT", c.defaultForImport)) StringOp_UpShift(c.defaultForImport);
    io("DOSFILENAMES", c.dosFilenames);
    io("SINGLEDATAFILE", c.singleDataFile);
    io("PARAMETEREDITABLE", c.parameterEditable);
    io("CONTROLFILEREQUIRED", c.controlFileRequired);
    io("DISTORTBYADAPTINGRESOLUTION", c.distortByAdaptingResolution);
    io("SENDCOMBINEDENABLED", c.sendCombinedEnabled);
    io("RECYCLEELONUMBER", c.recycleEloNumber);
    io("DATANAMESCHEME", c.dataNameScheme);
}

// The first along YOLTENV, be it a link to a share that isn't mounted.
std::string Path() {
    const std::string directories = DirAcces_EnvVar("YOLTENV");
    for (std::string_view list = directories, directory; DirAcces_GetPath(list, directory);)
        if (std::string path = DirAcces_IncludePath(directory, FLEngCls_cfgFile);
            FileStamp::Of(path).exists())
            return path;
    return "";
}

void DumpLine(BFileIO dump, std::string_view text) {
    if (BFileIO_LegalFileHandle(dump)) BOutIn_WriteStringLn(dump, text);
}

std::string Prefix(const FLEngineClass& engineClass, std::string_view form) {
    return engineClass.id.identifier.empty() ? "" : SPrintf_Format(form, engineClass.id.identifier);
}

FLEngineClass ParseClass(BFileIO dump) {
    FLEngineClass engineClass;
    bool okay = true;
    const auto tell = [&](const std::string& text) {
        DumpLine(dump, Prefix(engineClass, "Engine class %s: ") + text);
    };
    const auto readOrTell = [&](SIdPoolId field, SDataIOFieldList list) {
        if (SDataIO_TryField(field, list)) return true;
        SDataIO_UnknownAttribute(field);
        tell("Unknown attribute " + SIdPool_GetId(field));
        return false;
    };
    const auto proofFields = [&](SDataIOFields& io) { ProofFields(io, engineClass.fileProof); };
    const auto fields = [&](SDataIOFields& io) {
        ClassFields(io, engineClass);
        if (io.reads("FILEPROOFATEXPORT"))
            SDataIO_ReadSub([&](SIdPoolId field) { readOrTell(field, proofFields); });
        if (FLServer server; io.old("SERVER", server, FLServer_Parse, FLServer_Generate)) {
            if (FLServer_IsValid(server)) return engineClass.servers.push_back(server);
            tell("Invalid or incomplete server definition. Server " + FLServer_GetDesc(server) + " ignored.");
            okay = false;
        }
    };
    SDataIO_ReadSub([&](SIdPoolId field) {
        if (!readOrTell(field, fields)) okay = false;
    });
    if (engineClass.id.type == FLEngClassType::DrovenkaLaser && !engineClass.dataNameScheme.empty()) {
        engineClass.dataNameScheme.clear();
        tell("No data name scheme allowed for type 'Drovenka Laser'");
    }
    if (okay && SDataIO_error == SDataIOError::None) tell("okay");
    FLEngCls_SetSpecialOpts(engineClass);
    return engineClass;
}

void DumpClass(BFileIO dump, const FLEngineClass& c) {
    constexpr std::string_view typeNames[] = {"Drovenka Laser", "Pelgast", "MDC DTG (electromechanical)",
                                              "MDC Laser",      "MDC RTI", "Ohio electromechanical"};
    constexpr std::string_view rotations[] = {"no rotation", "clockwise", "conterclockwise"};
    constexpr std::string_view screenTypes[] = {"no screen", "halftone screen", "master screen"};
    const auto text = [&](std::string_view label, std::string_view value) {
        DumpLine(dump, Prefix(c, "%s: ") + SPrintf_Format("%s = %s", label, value));
    };
    const auto flag = [&](std::string_view label, bool on) { text(label, on ? "true" : "false"); };

    DumpLine(dump, "");
    text("Type", typeNames[static_cast<std::size_t>(c.id.type)]);
    flag("Default", c.isDefault);
    text("Data format", c.dataFormat);
    flag("Single data file", c.singleDataFile);
    text("Data name scheme", c.dataNameScheme);
    text("Special options (1-bit output)", c.specialOptions1Bit);
    text("Special options (8-bit output)", c.specialOptions8Bit);
    flag("MS-DOS file names (8+3 chars)", c.dosFilenames);
    flag("High resolution data", c.oneupVersion == FLOneupVersion::HighResolution);
    text("Rotate", rotations[static_cast<std::size_t>(c.rotation)]);
    flag("MirrorY", c.mirrorY);
    text("Screen type", screenTypes[static_cast<std::size_t>(c.screenType)]);
    flag("Control parameter editable", c.parameterEditable);
    flag("Control file required", c.controlFileRequired);
    flag("Circumferential distortion by adapting resolution", c.distortByAdaptingResolution);
    flag("Send combined enabled", c.sendCombinedEnabled);
    if (c.id.type == FLEngClassType::MDCrti) flag("Recycle ELO number", c.recycleEloNumber);
    text("Seamless divisor (1-bit output)", std::to_string(c.seamlessDivisor.divisor1Bit));
    if (const FLFileProof& proof = c.fileProof; !proof.targetFolder.empty()) {
        text("File proof at export",
             SPrintf_Format("folder:%s, format:%s, specialOpts:%s, resolution:%.1f dpi", proof.targetFolder,
                            proof.dataFormat, proof.specialOptions, proof.dpi));
    }
}

} // namespace

void FLEngCls_ParseEngineClassID(FLEngClassRef& id) {
    SDataIO_Parse(id.emplace(), IdFields);
}

void FLEngCls_GenerateEngineClassID(SIdPoolId key, const FLEngClassRef& id) {
    if (id && !FLEngCls_DefaultConfiguration()) SDataIO_Generate(key, *id, IdFields);
}

bool FLEngCls_LoadConfiguration(FLEngineClassList& list, BFileIO dump) {
    list.clear();
    FLEngCls_error = FLEngClsError::None;
    const std::string path = Path();
    if (path.empty()) return false;
    DumpLine(dump, "Reading configuration " + path + " ...");
    const ErrorLevel level;
    const FileIO file = FileIO_Open(path, FileAccessMode::Read);
    if (!file) {
        FLEngCls_error = FLEngClsError::Damaged;
        OutIn_WriteStringLn(FileIO_stderr, "Cannot open: " + path);
        return true;
    }

    const auto fields = [&](SDataIOFields& io) {
        std::int32_t version = 0;
        io("VERSION", version);
        if (!io.reads("ENGINECLASS")) return;
        FLEngineClass engineClass = ParseClass(dump);
        if (SDataIO_error == SDataIOError::None) list.insert(list.begin(), std::move(engineClass));
    };
    SDataIO_StartParse(file);
    SDataIO_ParseFields([&](SIdPoolId field) { SDataIO_ReadField(field, fields); });
    if (std::string fault; !SDataIO_FinishParseEnhanced(true, true, fault)) {
        FLEngCls_error = FLEngClsError::Damaged;
        OutIn_WriteStringLn(FileIO_stderr, fault);
    }
    return true;
}

void FLEngCls_DumpConfiguration(BFileIO dump) {
    FLEngineClassList list;
    if (!FLEngCls_LoadConfiguration(list, dump))
        return DumpLine(dump, "No configuration found. Assuming default configuration = Drovenka Laser");
    DumpLine(dump, "");
    DumpLine(dump, "Configured engine classes:");
    for (const FLEngineClass& engineClass : list) DumpClass(dump, engineClass);
}
