// The record CYLINDERFILE. A separation has no record of its own there: its fields follow its name.
#include "production/layouts/FLCylInf.h"

#include "containers/text/SDataIOFields.h"
#include "production/FLDirs.h"

namespace {

void CropFields(SDataIOFields& io, FLCropValues& crop) {
    io("BRUTTOWIDTH", crop.bruttoWidth);
    io("BRUTTOHEIGHT", crop.bruttoHeight);
    io("CROPLEFT", crop.left);
    io("CROPRIGHT", crop.right);
    io("CROPTOP", crop.top);
    io("CROPBOTTOM", crop.bottom);
}

void ScaleFields(SDataIOFields& io, FLScaleValues& scale) {
    io("SCALEX", scale.scaleX);
    io("SCALEY", scale.scaleY);
    io("AUTOYSCALE", scale.autoYScale);
    io("MAXDISTORTION", scale.maxDistortion);
    if (bool on = false; io.old("AUTOSCALEY", on))
        scale.autoYScale = on ? FLAutoYScale::ToCylinder : FLAutoYScale::None;
}

void SeparationFields(SDataIOFields& io, FLCylInfSeparation& values) {
    io("CROPVALUES", values.crop, CropFields);
    io("SCALEVALUES", values.scale, ScaleFields);
    io("OUTLINE", values.outline, SOutline2_Parse, SOutline2_Generate);
}

void PartnerFields(SDataIOFields& io, FLEngravingPartner& partner) {
    io("CYLINDERNAME", partner.cylinderName);
    io("ISMASTER", partner.isMaster);
}

void CylinderFields(SDataIOFields& io, FLCylInf& info) {
    if (io.each("PLATE", info.plate, FLPlates_ParsePlate, FLPlates_GeneratePlate))
        FLPlates_BuildPlateInfo(*info.plate);
    if (io.each("VACUUMCYLINDER", info.vacuumCylinder, FLPlates_ParseVacuumCylinder,
                FLPlates_GenerateVacuumCylinder))
        FLPlates_BuildVacuumCylinderInfo(*info.vacuumCylinder);
    io("ENGINECLASSID", info.engineClass, FLEngCls_ParseEngineClassID, FLEngCls_GenerateEngineClassID);
    if (io.when(!FLEngCls_DefaultConfiguration())) {
        io.each("ENGINECONTROL", info.engineControl, SEngCtrl_Parse, SEngCtrl_Generate);
        if (io.writing()) io.each("ENGRAVINGPARTNER", info.partners, PartnerFields);
        if (FLEngravingPartner partner; io.old("ENGRAVINGPARTNER", partner, PartnerFields))
            FLCylInf_AppendPartner(info, partner);
    }
    Text<128> number;
    if (io.writing())
        for (const std::string& whole : info.cylinderNumbers)
            if (number.set(whole)) io("CYLINDERNUMBER", number);
    if (io.old("CYLINDERNUMBER", number)) info.cylinderNumbers.push_back(number.str());
    FLAddInf_PositionFields(io, info);
}

void WriteSeparations(SDataIOFields& io, FLCylInf& info, bool clipPaths) {
    for (auto& [key, values] : info.separations) {
        std::string text = clipPaths ? FLGraSep_ConvertPath(key, FLDirs_ClipPrintlayoutPath) : key;
        io("SEPARATION", text);
        if (const FLCylInfScreen* entry = info.screens.find(FLGraSep_SepToImportStr(key))) {
            // The reader knows a separation by its screen, so something of that must be written.
            const FLScreen& screen = entry->screen;
            FLScreen_Generate(screen, FLEngCls_DefaultConfiguration() &&
                                          screen.type == FLScreenType::Halftone && !screen.halftone.empty());
        }
        SeparationFields(io, values);
    }
}

class Reader {
public:
    Reader(FLCylInf& info, bool completePaths) : info_(info), completePaths_(completePaths) {}

    void Read(SIdPoolId field) {
        if (FLScreen_KnownID(field)) return FLScreen_Parse(Screen(), field);
        SDataIO_ReadField(field, [this](SDataIOFields& io) { Fields(io); });
    }

private:
    FLScreen& Screen() {
        if (!entry_) entry_ = &FLCylInf_AddSeparation(info_, text_);
        return entry_->screen;
    }

    void Fields(SDataIOFields& io) {
        CylinderFields(io, info_);
        if (io("SEPARATION", text_)) {
            if (completePaths_) text_ = FLGraSep_ConvertPath(text_, FLDirs_CompletePrintlayoutPath);
            entry_ = nullptr;
        }
        if (io.reads("RASTER")) {
            FLScreen& screen = Screen();
            screen.type = FLScreenType::Halftone;
            SHlfScr_Parse(screen.halftone);
            screen.name = screen.halftone.descriptor.name;
        }
        if (FLCylInfSeparation* values = info_.separations.find(text_)) {
            SeparationFields(io, *values);
        } else if (io.reads("CROPVALUES") || io.reads("SCALEVALUES") || io.reads("OUTLINE")) {
            SDataIO_SyntaxErrorExpected("the separation's screen");
        }
    }

    FLCylInf& info_;
    bool completePaths_;
    std::string text_; // of the current separation
    FLCylInfScreen* entry_ = nullptr;
};

} // namespace

void FLCylInf_Parse2(FLCylInf& info, bool completePaths) {
    Reader reader(info = {}, completePaths);
    SDataIO_ReadSub([&](SIdPoolId field) { reader.Read(field); });
    if (FLEngCls_DefaultConfiguration()) {
        info.engineClass.reset();
        info.engineControl.reset();
        info.engravingShift = info.passPosition = FLAddInf_notSet;
        FLCylInf_SetAllScreenTypes(info, FLScreenType::Halftone);
    } else {
        FLCylInf_SetEngineClassID(info, info.engineClass);
    }
}

void FLCylInf_Generate2(SIdPoolId key, const FLCylInf& info, bool clipPaths) {
    SDataIO_Generate(key, info, [clipPaths](SDataIOFields& io, FLCylInf& written) {
        CylinderFields(io, written);
        WriteSeparations(io, written, clipPaths);
    });
}
