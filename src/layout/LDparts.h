// The parts of a layout: an image, a colour table or a flat colour, placed on the page and cut by an outline.
//
// Page coordinates are cm, y upwards. The geometry maps the unit square, and with it the outline, onto the
// page. The image matrix does that for the normalised image, whose physically longer side has the length 1.
// For a null part, operations do nothing and answer zeros or FALSE.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/FileIO.h"
#include "colour/SColSepa.h"
#include "containers/numbers/SDateAri.h"
#include "containers/numbers/STrans2D.h"
#include "image/SHypCol.h"
#include "layout/geometry/SPath2D.h"

#include <any>
#include <cstdint>
#include <numeric>
#include <string>
#include <string_view>

struct LDspiral;

enum class LDpartsError : std::uint8_t { None = 0, NoFill = 1, BadList = 2, NoScheme = 3, NoOutline = 4 };
extern LDpartsError LDparts_parError;  // reported as syntax errors, never raised
bool LDparts_Error(LDpartsError code); // FALSE

enum class LDpartKind : std::uint8_t {
    Colour = 0,
    ColourTable = 1,
    Image = 2,
    Frame = 3 // where a placed separation begins or ends; also what a marking removal leaves
};

// The classes PART and FILL of the scheme. Files leave out what has its default, so the defaults must stay.
struct LDpartsPlacement {
    bool outlineFromFile = false;
    double oldXOffset = 0, oldYOffset = 0; // of old files; reading folds them into the geometry
    double oldXScale = 1, oldYScale = 1;
    double oldRotation = 0;
    STrans2DMatrix geometry = STrans2D_identityMat;
    Text<1024> outlineName; // "file.qof|name of the path"
    bool locked = false;
    std::int32_t addonNumber = -1; // in the production model's table
};

struct LDpartsFill {
    double transparency = 0; // from 1 on the part isn't drawn
    bool whiteTransparent = false;
    SHypCol white{}; // what the image's white and black become
    SHypCol black = [] {
        SHypCol all{};
        all.fill(100);
        return all;
    }();
    LDpartKind kind = LDpartKind::Image;
    SHypCol colour{100};
    Text<1024> fileName; // of the image or colour table; what a frame refers to
    STrans2DMatrix imageMatrix = STrans2D_identityMat;
    SGeo2DRect oldImageBox{0, 0, -1, -1}; // of old files, too
    double oldImageRotation = 0;
    std::int32_t width = -1, height = -1; // pixels; -1: not yet known
    std::uint32_t channels = 4;
    bool reservedFlag = false;
    SGeo2DBox imageArea{0, 0, 1, 1}; // normalised
    SColSepaMap channelMap = [] {    // for each channel of the page that of the image; from 128 on none
        SColSepaMap same{};
        std::iota(same.begin(), same.end(), 0u);
        return same;
    }();
    bool reservedFlags[2] = {};
};

struct LDparts : LDpartsPlacement, LDpartsFill {
    LDparts();

    LDspiral* spiral = nullptr; // belongs to LDspiral's list
    SPath2D outline;            // at first the unit square; after changing it call LRparts_Discard
    SPath2D unclippedOutline;   // as it was before the part was clipped to the page
    SPath2D clippedOutline;     // what that left; another outline has been edited since
    SDateAriStamp outlineStamp; // of its file, when it was loaded or saved
    bool outlineModified = false;
    bool outlineNotLoaded = false; // since it was read from a layout; something else stands in for it
    SColSepaTable separations;     // of the image
    double xResolution = -1, yResolution = -1; // pixels per cm; -1: not yet known
    std::any addon;                            // the production model's
};
void Free(LDparts* part) noexcept;

Owned<LDparts> LDparts_Create(LDpartKind kind); // with the last saved colour, and the kind's default file
Owned<LDparts> LDparts_Copy(const LDparts* part);
void LDparts_Destroy(Owned<LDparts>& part);

extern SHypCol LDparts_lastSavedColor;
void LDparts_EstablishPersistency(); // makes it a setting of SrcFile

// ---- Placing ---------------------------------------------------------------------------------------

void LDparts_InitGeoMat(LDparts* part, const SGeo2DBox& box, double radians); // turned about its centre

struct LDpartsImageSize {
    std::int32_t width = 0, height = 0;
    std::uint32_t channels = 0;
    double xResolution = 0, yResolution = 0;
};
// FALSE when the image can't be opened, which is no error: 4 channels then, and sizes and resolutions that
// weren't known become 0 and 120.
bool LDparts_GetResolution(std::string_view fileName, LDpartsImageSize& size);

// A layout's file doesn't keep the resolutions, and its sizes in pixels are those that the image had then.
bool LDparts_KnowsResolutions(const LDparts& part);
void LDparts_SetImageSize(LDparts& part, const LDpartsImageSize& size); // but for the channels

// Centres the image on the geometry, turned as it is: so that it covers it, or at its own size. An x
// resolution of 0 takes the image's, a y resolution of 0 is that of x. An image of unknown size covers the
// geometry as a square.
enum class LDpartsFit : bool { Cover = false, OneToOne = true };
void LDparts_InitImageMat(LDpartsFit fit, LDparts* part, double xResolution, double yResolution);

// ---- Measuring -------------------------------------------------------------------------------------

enum class LDpartsShape : bool { Filling = false, Geometry = true }; // what has no image has only the second
SGeo2DQuad LDparts_GeoToQuad(const LDparts* part, LDpartsShape shape);
SGeo2DQuad LDparts_TransformQuad(const STrans2DMatrix& matrix, SGeo2DQuad quad);
SGeo2DBox LDparts_BBox(const LDparts* part, LDpartsShape shape); // the geometry's is that of the outline

// A left corner on the page, and the lengths of the sides.
enum class LDpartsCorner : bool { Top = false, Bottom = true };
SGeo2DRect LDparts_GetLocalGeometry(const LDparts* part, LDpartsCorner corner);
SGeo2DRect LDparts_GetLocalFilling(const LDparts* part, LDpartsCorner corner);

bool LDparts_InsideImageArea(const LDparts* part, SGeo2DPoint normalised);
SGeo2DBox LDparts_GeoBBoxInImageCoords(const LDparts* part);
bool LDparts_ImageIsCompletelyVisible(const LDparts* part); // it lies inside the geometry
SGeo2DPoint LDparts_ImageScaleFactor(LDparts* part);        // per cent; asks the image for its size again

// ---- The image -------------------------------------------------------------------------------------

void LDparts_MarkImageAsDHQimage(std::string_view imageName, bool marked);
bool LDparts_ImageIsMarkedForDHQ(std::string_view imageName);
bool LDparts_UsesFile(const LDparts* part, std::string_view fileName);

void LDparts_SetWhiteTransparent(LDparts* part);
bool LDparts_IsWhiteTransparent(const LDparts* part, std::uint32_t channels); // looks at 16 at least

// ---- Outlines in files -----------------------------------------------------------------------------

void LDparts_SplitGeoName(std::string_view outlineName, std::string& fileName, std::string& pathName);
bool LDparts_GetPathFileStamp(const LDparts* part, SDateAriStamp& stamp);

bool LDparts_HasStandIn(const LDparts* part); // for its outline, and nobody has changed that

const SPath2D& LDparts_WholeOutline(const LDparts& part); // before it was clipped

// FALSE when the file can't be read. A path that it lacks is raised by SQOF, and is empty.
bool LDparts_LoadQOF(LDparts* part);
bool LDparts_SaveQOF(LDparts* part);       // the file's other paths stay; never a mere stand-in
void LDparts_GetOutlineGeo(LDparts* part); // loads it, and fits the geometry to it
void LDparts_ResetGeometry(LDparts* part); // the unit square; for an image, all of that

// ---- The text form ---------------------------------------------------------------------------------

bool LDparts_Generate(FileIO file, const LDparts* part,
                      std::uint32_t pageChannels); // FALSE without the scheme
Owned<LDparts> LDparts_Parse(); // from the word PART on; loads its outline and its image's separations
void LDparts_CheckOldStyleLDL(LDparts& part);
