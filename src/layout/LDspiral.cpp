#include "layout/LDspiral.h"

#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/numbers/RealText.h"
#include "base/numbers/SMath.h"
#include "base/texts/SPrintf.h"
#include "containers/settings/SImgInfo.h"
#include "layout/LDparts.h"
#include "layout/geometry/LayRects.h"
#include "layout/geometry/LayTrans.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

namespace {

using enum LDspiralOrient;

constexpr std::int32_t lowBorder = -1, highBorder = -2;
constexpr std::size_t mostChanges = 8;
constexpr double tiny = 1e-6;

constinit Lasting<std::list<LDspiral>> spirals;

auto& EdgesOf(auto& spiral, LDspiralOrient orientation) {
    return orientation == Horizontal ? spiral.horizontal : spiral.vertical;
}

SGeo2DPoint Direction(double degrees) {
    return {std::cos(LDspiral_DegToRad(degrees)), std::sin(LDspiral_DegToRad(degrees))};
}

double Modulo(double angle, double period) {
    const double rest = std::fmod(angle, period);
    return rest >= 0 ? rest : rest + period < period ? rest + period : 0;
}

std::int32_t After(std::int32_t id) {
    return id < INT32_MAX ? id + 1 : id;
}

LDspiralEdge* FindById(LDspiral* spiral, LDspiralOrient orientation, std::int32_t id) {
    if (!spiral) return nullptr;
    auto& list = EdgesOf(*spiral, orientation).list;
    const auto found = std::ranges::find(list, id, &LDspiralEdge::id);
    return found == list.end() ? nullptr : &*found;
}

LDspiralEdge* First(LDspiral* spiral, LDspiralOrient orientation) {
    return spiral && !EdgesOf(*spiral, orientation).list.empty() ? &EdgesOf(*spiral, orientation).list.front()
                                                                 : nullptr;
}

LDspiralEdge* Nearest(LDspiral* spiral, LDspiralOrient orientation, double value) {
    if (!First(spiral, orientation)) return nullptr;
    return &*std::ranges::min_element(EdgesOf(*spiral, orientation).list, {}, [&](const LDspiralEdge& edge) {
        return std::fabs(edge.value - value);
    });
}

void FitRange(LDspiralEdges& edges, double low, double high) {
    for (LDspiralEdge& edge : edges.list) {
        if (edge.id == lowBorder) edge.value = low;
        if (edge.id == highBorder) edge.value = high;
    }
    if (!edges.list.empty()) {
        const auto [least, most] = std::ranges::minmax_element(edges.list, {}, &LDspiralEdge::value);
        edges.min = least->value;
        edges.max = most->value;
    }
    if (edges.list.empty() || edges.max - edges.min < 0.2 * (high - low)) {
        edges.min = low;
        edges.max = high;
    }
}

// After an edit: the places of the edge, and what the range has won or lost.
void RecordChange(LDspiral& spiral, LDspiralOrient orientation, std::initializer_list<double> values) {
    const LDspiralEdges& edges = EdgesOf(spiral, orientation);
    const double min = edges.min, max = edges.max;
    LDspiral_FindEdgeExtrema(spiral);
    spiral.changes.clear();
    spiral.changeOrientation = orientation;
    for (const double value : values) LDspiral_JoinEdgeSpans(spiral, value, value);
    if (std::fabs(edges.min - min) > tiny) LDspiral_JoinEdgeSpans(spiral, min, edges.min);
    if (std::fabs(edges.max - max) > tiny) LDspiral_JoinEdgeSpans(spiral, max, edges.max);
}

std::int32_t TakeId(LDspiralEdges& edges) {
    return std::exchange(edges.nextId, After(edges.nextId));
}

LDspiralEdge& CreateEdge(LDspiral& spiral, LDspiralOrient orientation, double value) {
    LDspiralEdges& edges = EdgesOf(spiral, orientation);
    LDspiralEdge& edge = edges.list.emplace_front(LDspiralEdge{&spiral, orientation, 0, value, {}});
    edge.name.set(LDspiral_GetNextDefaultName(spiral, orientation));
    edge.id = TakeId(edges);
    RecordChange(spiral, orientation, {value});
    return edge;
}

// ---- In the image's information ----------------------------------------------------------------------

std::string EdgePrefix(LDspiralOrient orientation) {
    return orientation == Horizontal ? "__SPIRAL_HEDGE_" : "__SPIRAL_VEDGE_";
}

// Positions are stored as cm from the other axis, at right angles to it.
double StoredUnit(const LDspiralFactors& factors, LDspiralOrient orientation) {
    return factors.shear * (orientation == Horizontal ? factors.y : factors.x);
}

void AddReal(SImgInfo& info, std::string_view key, double value) {
    std::string text;
    BConvert_PrettyRealToStr(text, value);
    SImgInfo_Add(info, key, text);
}

void SkipBlanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
}

// Takes a real off the text, and a comma behind it.
double TakeReal(std::string_view& text, double otherwise) {
    RealReader reader;
    SkipBlanks(text);
    while (!text.empty() && reader.Take(text.front())) text.remove_prefix(1);
    SkipBlanks(text);
    if (text.starts_with(',')) text.remove_prefix(1);
    return reader.Found() && std::isfinite(reader.Value()) ? reader.Value() : otherwise;
}

double RealOf(std::string_view text, double otherwise) {
    return TakeReal(text, otherwise);
}

std::string ValueOf(const SImgInfo& info, std::string_view key) {
    std::string value;
    return SImgInfo_Lookup(&info, key, value) ? value : "";
}

// The keys are walked, not the numbers: the count may be anything.
void LoadEdges(LDspiral& spiral, SImgInfo& info, LDspiralOrient orientation, double unit) {
    const std::string prefix = EdgePrefix(orientation);
    const double count = RealOf(ValueOf(info, prefix + "COUNT"), 0);
    std::map<double, std::string, std::greater<>> stored;
    std::string key, value;
    for (bool first = true; SImgInfo_Browse(&info, first, key, value); first = false) {
        const double number = key.starts_with(prefix) ? RealOf(key.substr(prefix.size()), 0) : 0;
        if (number >= 1 && number <= count) stored[number] = value;
    }
    std::int32_t largest = 0;
    for (const auto& [number, text] : stored) {
        std::string_view rest = text;
        const std::int32_t id = SMath_DRou(TakeReal(rest, 0));
        const double position = TakeReal(rest, 0);
        for (int unused = 0; unused < 2; ++unused) TakeReal(rest, 0);
        LDspiralEdge& edge = CreateEdge(spiral, orientation, position / unit);
        edge.id = id;
        edge.name.set(rest);
        largest = std::max(largest, id);
    }
    EdgesOf(spiral, orientation).nextId = After(largest);
}

} // namespace

LDspiral* LDspiral_CreateDesc(std::string_view imageName) {
    LDspiral& spiral = spirals->emplace_front();
    spiral.imageName = UpToNul(imageName);
    LDpartsImageSize size;
    LDparts_GetResolution(imageName, size);
    if (size.width > 0 && size.height > 0) {
        spiral.shape.xSize = size.width / size.xResolution;
        spiral.shape.ySize = size.height / size.yResolution;
    }
    std::uint32_t message = 0;
    for (const LDspiralOrient orientation : {Vertical, Horizontal}) {
        for (const std::int32_t id : {lowBorder, highBorder}) {
            auto& border =
                EdgesOf(spiral, orientation).list.emplace_back(LDspiralEdge{&spiral, orientation, id, 0, {}});
            Messages_GetMsg("LDspiral", ++message, border.name);
        }
    }
    LDspiral_FindEdgeExtrema(spiral);
    return &spiral;
}

LDspiral* LDspiral_CopyDesc(const LDspiral* source) {
    if (!source) return nullptr;
    LDspiral* const copy = &spirals->emplace_front();
    LDspiral_AssignDesc(copy, source);
    return copy;
}

void LDspiral_AssignDesc(LDspiral* target, const LDspiral* source) {
    if (!target || !source) return;
    *target = *source;
    for (const LDspiralOrient orientation : {Vertical, Horizontal})
        for (LDspiralEdge& edge : EdgesOf(*target, orientation).list) edge.owner = target;
}

void LDspiral_DestroyDesc(LDspiral* spiral) {
    spirals->remove_if([&](const LDspiral& listed) { return &listed == spiral; });
}

LDspiral* LDspiral_FindDescFor(std::string_view imageName) {
    const auto found = std::ranges::find(*spirals, UpToNul(imageName), &LDspiral::imageName);
    return found != spirals->end() ? &*found : LDspiral_LoadDesc(imageName);
}

LDspiral* LDspiral_FindOrCreateDescFor(std::string_view imageName) {
    LDspiral* const found = LDspiral_FindDescFor(imageName);
    return found ? found : LDspiral_CreateDesc(imageName);
}

LDspiral* LDspiral_LoadDesc(std::string_view imageName) {
    const Owned<SImgInfo> info = SImgInfo_Retrieve(imageName);
    if (std::string empty; !SImgInfo_Lookup(info, "__SPIRAL", empty)) return nullptr;
    LDspiral* const spiral = LDspiral_CreateDesc(imageName);
    const std::string colour = ValueOf(*info, "__SPIRAL_COLOR");
    std::string_view rest = colour;
    for (double& component : spiral->displayColour) component = TakeReal(rest, component);

    // The edges keep their place in the image when that has another size by now.
    const LDspiralShape now = spiral->shape;
    const auto real = [&](std::string_view key, double otherwise) {
        return RealOf(ValueOf(*info, key), otherwise);
    };
    const LDspiralShape stored{real("__SPIRAL_AXIS1", 0), real("__SPIRAL_AXIS2", 90),
                               real("__SPIRAL_XSIZE", 1), real("__SPIRAL_YSIZE", 1)};
    LDspiral_SetSpiralShape(spiral, stored);
    const LDspiralFactors factors = LDspiral_GetOrigDistFactors(spiral);
    LDspiral_SetSpiralShape(spiral, {stored.axis1, stored.axis2, now.xSize, now.ySize});
    for (const LDspiralOrient orientation : {Vertical, Horizontal})
        LoadEdges(*spiral, *info, orientation, StoredUnit(factors, orientation));
    return spiral;
}

void LDspiral_SaveDesc(const LDspiral* spiral) {
    if (!spiral) return;
    const Owned<SImgInfo> info = SImgInfo_Retrieve(spiral->imageName);
    SImgInfo_Add(*info, "__SPIRAL", "");
    AddReal(*info, "__SPIRAL_AXIS1", spiral->shape.axis1);
    AddReal(*info, "__SPIRAL_AXIS2", spiral->shape.axis2);
    AddReal(*info, "__SPIRAL_XSIZE", spiral->shape.xSize);
    AddReal(*info, "__SPIRAL_YSIZE", spiral->shape.ySize);
    const auto [red, green, blue] = spiral->displayColour;
    SImgInfo_Add(*info, "__SPIRAL_COLOR", SPrintf_Format("%.4f,%.4f,%.4f", red, green, blue));
    for (const LDspiralOrient orientation : {Vertical, Horizontal}) {
        const double unit = StoredUnit(LDspiral_GetOrigDistFactors(spiral), orientation);
        int count = 0;
        for (const LDspiralEdge& edge : EdgesOf(*spiral, orientation).list) {
            if (!LDspiral_EdgeIsEditable(&edge)) continue;
            SImgInfo_Add(*info, EdgePrefix(orientation) + std::to_string(++count),
                         SPrintf_Format("%d,%.6f,,,%s", edge.id, edge.value * unit, edge.name));
        }
        SImgInfo_Add(*info, EdgePrefix(orientation) + "COUNT", std::to_string(count));
    }
    SImgInfo_Store(spiral->imageName, info);
}

// ---- The frame ---------------------------------------------------------------------------------------

void LDspiral_SetSpiralShape(LDspiral* spiral, const LDspiralShape& shape) {
    if (!spiral) return;
    spiral->shape = {shape.axis1, shape.axis2, shape.xSize != 0 ? shape.xSize : spiral->shape.xSize,
                     shape.ySize != 0 ? shape.ySize : spiral->shape.ySize};
    const SGeo2DPoint u = Direction(shape.axis1), v = Direction(shape.axis2);
    spiral->local = STrans2D_identityMat;
    STrans2D_Base2D({u.x, u.y, 0}, {v.x, v.y, 0}, spiral->local);
    spiral->inverseLocal = STrans2D_MatInvert2D(spiral->local);
    LDspiral_FindEdgeExtrema(*spiral);
}

LDspiralShape LDspiral_GetSpiralShape(const LDspiral* spiral) {
    return spiral ? spiral->shape : LDspiralShape{};
}

STrans2DMatrix LDspiral_GetLocalMat(const LDspiral* spiral) {
    return spiral ? spiral->local : STrans2D_identityMat;
}

STrans2DMatrix LDspiral_GetInvLocalMat(const LDspiral* spiral) {
    return spiral ? spiral->inverseLocal : STrans2D_identityMat;
}

void LDspiral_GetTransSpiralAngles(const LDspiral* spiral, const STrans2DMatrix& matrix, double& axis1,
                                   double& axis2) {
    const LDspiralShape shape = LDspiral_GetSpiralShape(spiral);
    axis1 = LDspiral_AngleTrans2D(matrix, shape.axis1);
    axis2 = LDspiral_AngleTrans2D(matrix, shape.axis2);
}

LDspiralFactors LDspiral_GetDistFactors(const LDspiral* spiral, const STrans2DMatrix& matrix) {
    const STrans2DMatrix both = STrans2D_MatMult(LDspiral_GetLocalMat(spiral), matrix);
    const double x = LayTrans_Length(both, {1, 0}), y = LayTrans_Length(both, {0, 1});
    return {x, y, std::fabs(both[0][0] * both[1][1] - both[0][1] * both[1][0]) / (x * y)};
}

LDspiralFactors LDspiral_GetOrigDistFactors(const LDspiral* spiral) {
    const LDspiralShape shape = LDspiral_GetSpiralShape(spiral);
    const double size = std::max(shape.xSize, shape.ySize);
    STrans2DMatrix matrix = STrans2D_identityMat;
    LayTrans_Scale(matrix, size, size);
    return LDspiral_GetDistFactors(spiral, matrix);
}

// ---- Edges -------------------------------------------------------------------------------------------

LDspiralEdge* LDspiral_GetFirstVertEdge(LDspiral* spiral) {
    return First(spiral, Vertical);
}

LDspiralEdge* LDspiral_GetFirstHoriEdge(LDspiral* spiral) {
    return First(spiral, Horizontal);
}

LDspiralEdge* LDspiral_GetNextEdge(const LDspiralEdge* edge) {
    if (!edge || !edge->owner) return nullptr;
    const LDspiralEdge* previous = nullptr;
    for (LDspiralEdge& next : EdgesOf(*edge->owner, edge->orientation).list)
        if (std::exchange(previous, &next) == edge) return &next;
    return nullptr;
}

LDspiralEdge* LDspiral_FindVertEdgeByID(LDspiral* spiral, std::int32_t id) {
    return FindById(spiral, Vertical, id);
}

LDspiralEdge* LDspiral_FindHoriEdgeByID(LDspiral* spiral, std::int32_t id) {
    return FindById(spiral, Horizontal, id);
}

LDspiralEdge* LDspiral_GetNearestVertEdge(LDspiral* spiral, double value) {
    return Nearest(spiral, Vertical, value);
}

LDspiralEdge* LDspiral_GetNearestHoriEdge(LDspiral* spiral, double value) {
    return Nearest(spiral, Horizontal, value);
}

bool LDspiral_EdgeIsEditable(const LDspiralEdge* edge) {
    return edge && edge->id != lowBorder && edge->id != highBorder;
}

SGeo2DLine LDspiral_GetEdgePoints(const LDspiralEdge& edge, const STrans2DMatrix& matrix) {
    const SGeo2DBox range = edge.owner ? LDspiral_GetEdgeExtrema(*edge.owner) : SGeo2DBox{0, 0, 1, 1};
    const STrans2DMatrix both = STrans2D_MatMult(LDspiral_GetLocalMat(edge.owner), matrix);
    const SGeo2DLine line = edge.orientation == Horizontal
                                ? SGeo2DLine{{range.x0, edge.value}, {range.x1, edge.value}}
                                : SGeo2DLine{{edge.value, range.y0}, {edge.value, range.y1}};
    return {LayTrans_Point(both, line.from), LayTrans_Point(both, line.to)};
}

SGeo2DBox LDspiral_GetEdgeExtrema(const LDspiral& spiral) {
    return {spiral.vertical.min, spiral.horizontal.min, spiral.vertical.max, spiral.horizontal.max};
}

void LDspiral_FindEdgeExtrema(LDspiral& spiral) {
    const SGeo2DPoint size = LayRects_NormalisedSize(spiral.shape.xSize, spiral.shape.ySize);
    const SGeo2DBox frame = SGeo2D_BoundingBox(
        LDparts_TransformQuad(spiral.inverseLocal, SGeo2D_BoxToQuad({0, 0, size.x, size.y})));
    FitRange(spiral.vertical, frame.x0, frame.x1);
    FitRange(spiral.horizontal, frame.y0, frame.y1);
}

std::string LDspiral_GetNextDefaultName(const LDspiral& spiral, LDspiralOrient orientation) {
    return SPrintf_Format(orientation == Horizontal ? "H%d" : "V%d", EdgesOf(spiral, orientation).nextId);
}

std::int32_t LDspiral_GetNextAvailVertID(LDspiral& spiral) {
    return TakeId(spiral.vertical);
}

std::int32_t LDspiral_GetNextAvailHoriID(LDspiral& spiral) {
    return TakeId(spiral.horizontal);
}

void LDspiral_SetEdgeID(LDspiralEdge& edge, std::int32_t id) {
    edge.id = id;
    if (!edge.owner) return;
    std::int32_t& next = EdgesOf(*edge.owner, edge.orientation).nextId;
    next = std::max(next, After(id));
}

LDspiralEdge& LDspiral_CreateVertEdge(LDspiral& spiral, double value) {
    return CreateEdge(spiral, Vertical, value);
}

LDspiralEdge& LDspiral_CreateHoriEdge(LDspiral& spiral, double value) {
    return CreateEdge(spiral, Horizontal, value);
}

void LDspiral_SetEdgeValue(LDspiralEdge& edge, double value) {
    const double old = std::exchange(edge.value, value);
    if (edge.owner) RecordChange(*edge.owner, edge.orientation, {old, value});
}

void LDspiral_RemoveEdge(LDspiral& spiral, const LDspiralEdge* edge) {
    if (!LDspiral_EdgeIsEditable(edge)) return;
    const LDspiralEdge old = *edge;
    if (EdgesOf(spiral, old.orientation).list.remove_if([&](const LDspiralEdge& listed) {
            return &listed == edge;
        }) > 0)
        RecordChange(spiral, old.orientation, {old.value});
}

bool LDspiral_JoinEdgeSpans(LDspiral& spiral, double start, double end) {
    if (start > end) std::swap(start, end);
    const std::vector<double>& old = spiral.changes;
    const auto placeOf = [&](double value) { // even: in a gap; odd: in an interval
        std::size_t i = 0;
        while (i < old.size() && value > old[i] + (i % 2 == 0 ? -tiny : tiny)) ++i;
        return i;
    };
    const std::size_t from = placeOf(start), to = placeOf(end);
    std::vector<double> joined(old.begin(), old.begin() + from);
    if (from % 2 == 0) joined.push_back(start);
    if (to % 2 == 0) joined.push_back(end);
    joined.insert(joined.end(), old.begin() + to, old.end());
    if (joined.size() > mostChanges) return false;
    spiral.changes = std::move(joined);
    return true;
}

bool LDspiral_GetChangeBBox(LDspiral& spiral, const STrans2DMatrix& matrix, SGeo2DBox& box) {
    if (spiral.changes.empty()) return false;
    SGeo2DBox local = LDspiral_GetEdgeExtrema(spiral);
    (spiral.changeOrientation == Horizontal ? local.y0 : local.x0) = spiral.changes[0];
    (spiral.changeOrientation == Horizontal ? local.y1 : local.x1) = spiral.changes[1];
    spiral.changes.erase(spiral.changes.begin(), spiral.changes.begin() + 2);
    box = SGeo2D_BoundingBox(
        LDparts_TransformQuad(STrans2D_MatMult(spiral.local, matrix), SGeo2D_BoxToQuad(local)));
    return true;
}

bool LDspiral_LinePicked(const SGeo2DLine& segment, double tolerance, SGeo2DPoint point) {
    return SGeo2D_PointToSegmentDist(point, segment, tolerance) <= tolerance;
}

double LDspiral_NormAngle180(double angle) {
    return Modulo(angle, 180);
}

double LDspiral_NormAngle360(double angle) {
    return Modulo(angle, 360);
}

double LDspiral_AngleTrans2D(const STrans2DMatrix& matrix, double angle) {
    const SGeo2DPoint direction = LayTrans_Vector(matrix, Direction(angle));
    return LDspiral_RadToDeg(SMath_Angle(direction.x, direction.y));
}

double LDspiral_DegToRad(double degrees) {
    return degrees * (std::numbers::pi / 180);
}

double LDspiral_RadToDeg(double radians) {
    return radians * SGeo2D_degreesPerRadian;
}
