// Flexographic plates, and the vacuum cylinders on which they are engraved. The site lists its own in
// rezizPlates.cfg, which is read once; a cylinder's layout keeps those that were chosen.
#pragma once

#include "base/Text.h"
#include "containers/tables/SIdPool.h"

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

struct FLPlatesPlate {
    Text<127> info; // for the user, in the current unit
    Text<128> manufacturer;
    Text<128> plateType;
    double thickness = -1.0;    // cm
    double stretchValue = -1.0; // mm around the cylinder
    std::optional<double> scaleFactorX;
};

struct FLPlatesVacuumCylinder {
    Text<127> info;
    Text<128> description;
    double diameter = -1.0; // cm
};

// The site's complete ones, sorted by their info.
std::vector<FLPlatesPlate> FLPlates_CreatePlateList();
std::vector<FLPlatesVacuumCylinder> FLPlates_CreateVacuumCylinderList();
const FLPlatesPlate* FLPlates_GetNthPlate(std::span<const FLPlatesPlate> list, std::size_t n); // or null
const FLPlatesVacuumCylinder* FLPlates_GetNthVacuumCylinder(std::span<const FLPlatesVacuumCylinder> list,
                                                            std::size_t n);

void FLPlates_BuildPlateInfo(FLPlatesPlate& plate);
void FLPlates_BuildVacuumCylinderInfo(FLPlatesVacuumCylinder& cylinder);

// Parsing leaves the info empty.
void FLPlates_ParsePlate(FLPlatesPlate& plate);
void FLPlates_GeneratePlate(SIdPoolId key, const FLPlatesPlate& plate);
void FLPlates_ParseVacuumCylinder(FLPlatesVacuumCylinder& cylinder);
void FLPlates_GenerateVacuumCylinder(SIdPoolId key, const FLPlatesVacuumCylinder& cylinder);

// Over the mounted plate; FALSE and 0 without a cylinder.
bool FLPlates_GetCircumference(const std::optional<FLPlatesVacuumCylinder>& cylinder,
                               const std::optional<FLPlatesPlate>& plate, double& circumference);
double FLPlates_DistortionY(const std::optional<FLPlatesPlate>& plate, double length); // a factor; cm
bool FLPlates_GetScaleFacX(const std::optional<FLPlatesPlate>& plate, double& factor); // FALSE: 1
