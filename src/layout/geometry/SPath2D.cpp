#include "layout/geometry/SPath2D.h"

#include "base/numbers/SMath.h"
#include "layout/geometry/LayTrans.h"
#include "layout/geometry/SFlatCur.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

using Points = std::span<const SPath2DPoint>;

template <class Begins> std::vector<Points> SplitBefore(const SPath2D& path, Begins begins) {
    std::vector<Points> pieces;
    for (auto from = path.begin(); from != path.end();) {
        const auto to = std::find_if(from + 1, path.end(), begins);
        pieces.emplace_back(from, to);
        from = to;
    }
    return pieces;
}

std::vector<Points> Subpaths(const SPath2D& path) {
    return SplitBefore(path, [](const SPath2DPoint& point) { return !SPath2D_Continues(point.flags); });
}

int Quadrant(SGeo2DPoint a, SGeo2DPoint origin) {
    if (a.x > origin.x && a.y >= origin.y) return 0;
    if (a.x <= origin.x && a.y > origin.y) return 1;
    if (a.x < origin.x && a.y <= origin.y) return 2;
    return 3;
}

double LeftOf(const SGeo2DLine& line, SGeo2DPoint point) { // positive there
    return (line.to.x - line.from.x) * (point.y - line.from.y) -
           (line.to.y - line.from.y) * (point.x - line.from.x);
}

// Cuts a flat path at a line. Along the line, the edges that cross it enter and leave the figure in turns;
// so each pair of crossings is a new edge, which joins two kept stretches of the outline.
class Clipper {
public:
    Clipper(const SPath2D& path, const SGeo2DLine& line) : path_(path), line_(line), links_(path.size()) {
        for (std::size_t i = 0; i < path.size(); ++i) links_[i].kept = LeftOf(line, path[i]) <= 0;
    }

    bool cuts() const { return !std::ranges::all_of(links_, &Link::kept); }

    SPath2D clip() {
        const std::vector<Points> subpaths = Subpaths(path_);
        for (const Points subpath : subpaths) link(subpath);
        findCrossings();
        for (std::size_t k = 0; k < crossings_.size(); k += 2)
            if (!crossings_[k].used) walkFrom(k);
        for (const Points subpath : subpaths) {
            if (!std::ranges::all_of(std::span(links_).subspan(startOf(subpath), subpath.size()),
                                     &Link::kept))
                continue;
            result_.insert(result_.end(), subpath.begin(), subpath.end());
        }
        return std::move(result_);
    }

private:
    struct Link { // of a point, and of the edge from it to the next one
        bool kept = false;
        std::size_t previous = 0, next = 0;
        std::size_t crossing = 0;
    };
    struct Crossing {
        double t; // along the line
        std::size_t edge;
        bool used = false;
    };

    std::size_t startOf(Points subpath) const {
        return static_cast<std::size_t>(subpath.data() - path_.data());
    }

    void link(Points subpath) {
        const std::size_t start = startOf(subpath);
        for (std::size_t i = 0; i < subpath.size(); ++i) {
            const std::size_t next = start + (i + 1) % subpath.size();
            links_[start + i].next = next;
            links_[next].previous = start + i;
        }
    }

    // A closed subpath crosses an even number of times.
    void findCrossings() {
        const double dx = line_.to.x - line_.from.x, dy = line_.to.y - line_.from.y;
        for (std::size_t i = 0; i < path_.size(); ++i) {
            if (links_[i].kept == links_[links_[i].next].kept) continue;
            const SGeo2DLine edge{path_[i], path_[links_[i].next]};
            SGeo2DPoint at = SFlatCur_V2Mid(edge.from, edge.to);
            SGeo2D_IntersectLines(at, edge, line_);
            const double t = ((at.y - line_.from.y) * dy + (at.x - line_.from.x) * dx) / (dx * dx + dy * dy);
            crossings_.push_back({std::isnan(t) ? 0 : t, i});
        }
        std::ranges::stable_sort(crossings_, {}, &Crossing::t);
        for (std::size_t k = 0; k < crossings_.size(); ++k) links_[crossings_[k].edge].crossing = k;
    }

    void appendCrossing(std::size_t k, std::uint32_t flags) {
        const double t = crossings_[k].t;
        crossings_[k].used = true;
        result_.push_back(
            {{line_.from.x + t * (line_.to.x - line_.from.x), line_.from.y + t * (line_.to.y - line_.from.y)},
             flags});
    }

    // From one crossing over the kept points to the next one.
    std::size_t appendStretch(std::size_t k) {
        const std::size_t edge = crossings_[k].edge;
        const bool forward = !links_[edge].kept;
        std::size_t i = forward ? links_[edge].next : edge;
        for (; links_[i].kept; i = forward ? links_[i].next : links_[i].previous)
            result_.push_back({path_[i], pathLineTo});
        return links_[forward ? links_[i].previous : i].crossing;
    }

    void walkFrom(std::size_t first) {
        for (std::size_t k = first; !crossings_[k].used; k = appendStretch(k ^ 1)) {
            appendCrossing(k, k == first ? pathMoveTo : pathLineTo);
            appendCrossing(k ^ 1, pathLineTo);
        }
        result_.back().flags |= pathClose;
    }

    const SPath2D& path_;
    const SGeo2DLine line_;
    std::vector<Link> links_;
    std::vector<Crossing> crossings_;
    SPath2D result_;
};

// Control points must not be cut as if they were corners.
SPath2D WithoutCurves(const SPath2D& path) {
    if (std::ranges::none_of(path, [](const SPath2DPoint& point) { return point.flags & pathCurve; }))
        return path;
    const SGeo2DRect extent = SGeo2D_BoxToRect(SPath2D_BBox(path));
    return SFlatCur_FlattenPath(path, 1e-4 * std::max(extent.width, extent.height));
}

bool ClipAtLines(SPath2D& target, std::initializer_list<SGeo2DLine> lines, const SPath2D& source) {
    SPath2D path = WithoutCurves(source);
    bool cut = false;
    for (const SGeo2DLine& line : lines) {
        Clipper clipper(path, line);
        if (!clipper.cuts()) continue;
        path = clipper.clip();
        cut = true;
    }
    target = cut ? path : source;
    return cut;
}

} // namespace

SPath2D SPath2D_QuadToPath(const SGeo2DQuad& quad) {
    return {{quad[0], pathMoveTo},
            {quad[1], pathLineTo},
            {quad[2], pathLineTo},
            {quad[3], pathLineTo | pathClose}};
}

void SPath2D_Grow(SPath2D& path, std::size_t extra) {
    const std::size_t needed = path.size() + extra;
    if (needed > path.capacity())
        path.reserve(std::max(needed + 16, std::min(2 * path.capacity(), needed + 128000)));
}

void SPath2D_Insert(SPath2D& path, std::size_t position, SPath2D points) {
    path.insert(path.begin() + std::min(position, path.size()), points.begin(), points.end());
}

void SPath2D_Delete(SPath2D& path, std::size_t position, std::size_t count) {
    if (position >= path.size()) return;
    const auto from = path.begin() + position;
    path.erase(from, from + std::min(count, path.size() - position));
}

SGeo2DBox SPath2D_BBox(const SPath2D& path) {
    if (path.empty()) return {};
    SGeo2DBox box{path[0].x, path[0].y, path[0].x, path[0].y};
    for (const SPath2DPoint& point : path) box = SGeo2D_UnionBox(box, {point.x, point.y, point.x, point.y});
    return box;
}

SPath2D SPath2D_TransformPath(const STrans2DMatrix& matrix, SPath2D path) {
    for (SGeo2DPoint& point : path) point = LayTrans_Point(matrix, point);
    return path;
}

SPath2DIPath SPath2D_PathToIPath(const SPath2D& path) {
    SPath2DIPath rounded;
    rounded.reserve(path.size());
    for (const SPath2DPoint& point : path)
        rounded.push_back({SMath_DRou(point.x), SMath_DRou(point.y), point.flags});
    return rounded;
}

SPath2D SPath2D_Prune(const SPath2D& path, const SGeo2DBox& box) {
    const auto moves = [](const SPath2DPoint& point) { return (point.flags & pathMoveTo) != 0; };
    const auto leadsIn = [&](const SPath2DPoint& point) {
        return !moves(point) && SGeo2D_PointInBox(box, point);
    };
    SPath2D pruned;
    for (const Points subpath : SplitBefore(path, moves))
        if (std::ranges::any_of(subpath, leadsIn))
            pruned.insert(pruned.end(), subpath.begin(), subpath.end());
    return pruned;
}

bool SPath2D_PointInPolygon(SGeo2DPoint point, const SPath2D& path) {
    bool inside = false;
    for (const Points subpath : Subpaths(path)) {
        std::int64_t quarters = 0; // that the outline turns around the point
        SGeo2DPoint from = subpath.back();
        for (const SGeo2DPoint& to : subpath) {
            const int step = (Quadrant(to, point) - Quadrant(from, point) + 4) % 4;
            if (step == 2) {
                const double side = LeftOf({from, to}, point);
                if (side <= 0 && side > -1e-7) return false;
                quarters += side > 0 ? 2 : -2;
            } else {
                quarters += step == 3 ? -1 : step;
            }
            from = to;
        }
        inside ^= quarters != 0;
    }
    return inside;
}

bool SPath2D_PointOnPolygon(double& distance, SGeo2DPoint point, const SPath2D& path, double tolerance) {
    if (path.empty()) return false;
    distance = tolerance;
    SGeo2DPoint from = path.back();
    for (const SPath2DPoint& to : path) {
        if (to.flags & (pathLineTo | pathClose))
            distance = std::min(distance, SGeo2D_PointToSegmentDist(point, {from, to}, tolerance));
        from = to;
    }
    return distance < tolerance;
}

bool SPath2D_ClipPathAtLine(SPath2D& target, const SGeo2DLine& line, const SPath2D& source) {
    return ClipAtLines(target, {line}, source);
}

bool SPath2D_ClipPathAtRect(const STrans2DMatrix& matrix, SPath2D& target, const SGeo2DBox& box,
                            const SPath2D& source) {
    SGeo2DQuad corners = SGeo2D_BoxToQuad(SGeo2D_BoundingBox(SGeo2D_BoxToQuad(box))); // clockwise
    for (SGeo2DPoint& corner : corners) corner = LayTrans_Point(matrix, corner);
    if (STrans2D_IsMirroring(matrix)) std::swap(corners[1], corners[3]);
    const auto [a, b, c, d] = corners;
    return ClipAtLines(target, {{a, b}, {b, c}, {c, d}, {d, a}}, source);
}
