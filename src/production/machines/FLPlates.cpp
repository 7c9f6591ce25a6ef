#include "production/machines/FLPlates.h"

#include "base/files/DirAcces.h"
#include "base/numbers/SunitsOM.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "containers/text/SDataIOFields.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

void PlateFields(SDataIOFields& io, FLPlatesPlate& plate) {
    io("MANUFACTURER", plate.manufacturer);
    io("PLATETYPE", plate.plateType);
    io("THICKNESS", plate.thickness);
    io("STRETCHVALUE", plate.stretchValue);
    io.each("SCALEFACTOR_X", plate.scaleFactorX);
}

void CylinderFields(SDataIOFields& io, FLPlatesVacuumCylinder& cylinder) {
    io("DESCRIPTION", cylinder.description);
    io("DIAMETER", cylinder.diameter);
}

std::string InCurrentUnit(double centimetres) {
    std::string unit;
    if (!SunitsOM_GetUnitString(LengthKind::Length, SunitsOM_GetCurrentUnit(), unit)) unit.clear();
    return SPrintf_Format("%4.2f %s", SunitsOM_CMtoUnit(centimetres), unit);
}

// Of equal ones the later in the file comes first.
template <class Record> void Arrange(std::vector<Record>& list, void (*buildInfo)(Record&)) {
    std::ranges::for_each(list, buildInfo);
    std::ranges::reverse(list);
    std::ranges::stable_sort(list, {}, [](const Record& record) { return record.info.view(); });
}

struct Catalogue {
    std::vector<FLPlatesPlate> plates;
    std::vector<FLPlatesVacuumCylinder> cylinders;

    Catalogue() {
        std::string path, message;
        if (!DirAcces_AccessSpecial(SpecialPath::SearchPath, "rezizPlates.cfg", AccessMode::Read, path))
            return;
        const auto fields = [&](SDataIOFields& io) {
            std::int32_t version = 0;
            io("VERSION", version);
            if (FLPlatesPlate plate; io.old("PLATE", plate, PlateFields)) plates.push_back(plate);
            if (FLPlatesVacuumCylinder cylinder; io.old("VACUUMCYLINDER", cylinder, CylinderFields))
                cylinders.push_back(cylinder);
        };
        SDataIO_LoadFields(path, fields, message); // what is whole in front of a damage counts
        std::erase_if(plates, [](const FLPlatesPlate& plate) {
            return plate.stretchValue < 0 || plate.thickness < 0 || plate.manufacturer.empty() ||
                   plate.plateType.empty();
        });
        std::erase_if(cylinders,
                      [](const FLPlatesVacuumCylinder& cylinder) { return cylinder.diameter < 0; });
        Arrange(plates, FLPlates_BuildPlateInfo);
        Arrange(cylinders, FLPlates_BuildVacuumCylinderInfo);
    }
};
constinit Lasting<Catalogue> catalogue;

} // namespace

std::vector<FLPlatesPlate> FLPlates_CreatePlateList() {
    return catalogue->plates;
}

std::vector<FLPlatesVacuumCylinder> FLPlates_CreateVacuumCylinderList() {
    return catalogue->cylinders;
}

const FLPlatesPlate* FLPlates_GetNthPlate(std::span<const FLPlatesPlate> list, std::size_t n) {
    return n < list.size() ? &list[n] : nullptr;
}

const FLPlatesVacuumCylinder* FLPlates_GetNthVacuumCylinder(std::span<const FLPlatesVacuumCylinder> list,
                                                            std::size_t n) {
    return n < list.size() ? &list[n] : nullptr;
}

void FLPlates_BuildPlateInfo(FLPlatesPlate& plate) {
    plate.info.set(
        SPrintf_Format("%s %s  %s", plate.manufacturer, plate.plateType, InCurrentUnit(plate.thickness)));
}

void FLPlates_BuildVacuumCylinderInfo(FLPlatesVacuumCylinder& cylinder) {
    cylinder.info.set(SPrintf_Format("%s  %s", cylinder.description, InCurrentUnit(cylinder.diameter)));
    StringOp_LStrip(cylinder.info);
}

void FLPlates_ParsePlate(FLPlatesPlate& plate) {
    SDataIO_Parse(plate = {}, PlateFields);
}

void FLPlates_GeneratePlate(SIdPoolId key, const FLPlatesPlate& plate) {
    SDataIO_Generate(key, plate, PlateFields);
}

void FLPlates_ParseVacuumCylinder(FLPlatesVacuumCylinder& cylinder) {
    SDataIO_Parse(cylinder = {}, CylinderFields);
}

void FLPlates_GenerateVacuumCylinder(SIdPoolId key, const FLPlatesVacuumCylinder& cylinder) {
    SDataIO_Generate(key, cylinder, CylinderFields);
}

bool FLPlates_GetCircumference(const std::optional<FLPlatesVacuumCylinder>& cylinder,
                               const std::optional<FLPlatesPlate>& plate, double& circumference) {
    circumference =
        cylinder ? (2 * (plate ? plate->thickness : 0) + cylinder->diameter) * std::numbers::pi : 0;
    return cylinder.has_value();
}

double FLPlates_DistortionY(const std::optional<FLPlatesPlate>& plate, double length) {
    return plate && std::abs(length) >= 1e-8 ? plate->stretchValue / (length * 10) + 1 : 1;
}

bool FLPlates_GetScaleFacX(const std::optional<FLPlatesPlate>& plate, double& factor) {
    factor = plate ? plate->scaleFactorX.value_or(1) : 1;
    return plate && plate->scaleFactorX;
}
