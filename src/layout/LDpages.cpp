#include "layout/LDpages.h"

#include "base/messages/Messages.h"
#include "layout/LRparts.h"
#include "layout/geometry/SFlatCur.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

constinit LDpagesPartReleased partReleased = nullptr;

void Release(LDpagesNode& node) {
    if (partReleased) partReleased(node);
}

bool MayChange(const LDpagesNode& node) {
    return node.selected && !node.part->locked;
}

template <class Node, class Test> std::list<Node> TakeOut(std::list<Node>& list, Test test) {
    std::list<Node> taken;
    for (auto next = list.begin(); next != list.end();)
        if (const auto node = next++; test(*node)) taken.splice(taken.end(), list, node);
    return taken;
}

LDpagesNodes::iterator NodeOf(LDpages& page, const LDparts* part) {
    return std::ranges::find_if(page.parts, [&](const LDpagesNode& node) { return node.part.get() == part; });
}

LDparts* SelectedFrom(LDpages& page, LDpagesNodes::iterator from) {
    const auto found = std::ranges::find_if(from, page.parts.end(), &LDpagesNode::selected);
    return found == page.parts.end() ? nullptr : found->part.get();
}

template <class Iterator> void MoveTowardsFirst(Iterator first, Iterator end) {
    for (Iterator node = first; node != end; ++node)
        if (node != first && MayChange(*node)) std::iter_swap(node, std::prev(node));
}

} // namespace

void Free(LDpages* page) noexcept {
    for (LDpagesNode& node : page->parts) Release(node);
    FreeRecord(page);
}

Owned<LDpages> LDpages_Create() {
    auto page = MakeOwned<LDpages>();
    SColSepa_Default(4, page->separations);
    return page;
}

Owned<LDpages> LDpages_Copy(const LDpages* page) {
    if (!page) return nullptr;
    LDpagesNodes parts;
    for (const LDpagesNode& node : page->parts)
        parts.push_back({LDparts_Copy(node.part), node.selected, 0, node.words});
    return MakeOwned<LDpages>(page->fileName, page->backplane, std::move(parts), page->alignments,
                              page->separations, page->addon);
}

void LDpages_Destroy(Owned<LDpages>& page) {
    page = nullptr;
}

void LDpages_SetPartReleasedProc(LDpagesPartReleased procedure) {
    partReleased = procedure;
}

// ---- The parts ---------------------------------------------------------------------------------------

LDpagesNode& LDpages_Add(LDpages& page, Owned<LDparts> part) {
    return page.parts.emplace_back(LDpagesNode{std::move(part)});
}

LDpagesNode& LDpages_Insert(LDpages& page, const LDpagesNode* after, Owned<LDparts> part) {
    auto place = after ? NodeOf(page, after->part) : page.parts.begin();
    if (after && place != page.parts.end()) ++place;
    return *page.parts.insert(place, {std::move(part)});
}

void LDpages_Append(LDpagesNodes& list, LDpagesNodes chain) {
    list.splice(list.end(), chain);
}

LDpagesNodes LDpages_Split(LDpagesNodes& list) {
    return TakeOut(list, [](const LDpagesNode& node) { return node.selected; });
}

std::size_t LDpages_Size(const LDpages& page) {
    return page.parts.size();
}

std::size_t LDpages_NumSelected(const LDpages& page) {
    return static_cast<std::size_t>(std::ranges::count_if(page.parts, &LDpagesNode::selected));
}

void LDpages_Unselect(LDpages& page) {
    for (LDpagesNode& node : page.parts) node.selected = false;
}

LDparts* LDpages_FirstSelected(LDpages* page) {
    return page ? SelectedFrom(*page, page->parts.begin()) : nullptr;
}

LDparts* LDpages_NextSelected(LDpages* page, const LDparts* part) {
    if (!page) return nullptr;
    const auto node = NodeOf(*page, part);
    return node == page->parts.end() ? nullptr : SelectedFrom(*page, std::next(node));
}

void LDpages_SelectInBBox(LDpages& page, const SGeo2DBox& box) {
    for (LDpagesNode& node : page.parts) {
        const SGeo2DBox own = LDparts_BBox(node.part, LDpartsShape::Geometry);
        node.selected = SGeo2D_PointInBox(box, {own.x0, own.y0}) && SGeo2D_PointInBox(box, {own.x1, own.y1});
    }
}

void LDpages_SelectInterBBox(LDpages& page, const SGeo2DBox& box) {
    for (LDpagesNode& node : page.parts)
        node.selected = SFlatCur_BoxOverlap(box, LDparts_BBox(node.part, LDpartsShape::Geometry)) !=
                        SFlatCurOverlap::Disjoint;
}

std::size_t LDpages_BBox(const LDpages* page, SGeo2DBox& box, LDpartsShape shape, LDpagesWhich which) {
    if (!page) return 0;
    std::size_t count = 0;
    std::optional<SGeo2DBox> all;
    for (const LDpagesNode& node : page->parts) {
        if (which == LDpagesWhich::Selected && !node.selected) continue;
        ++count;
        if (node.part->outline.empty()) continue;
        const SGeo2DBox own = LDparts_BBox(node.part, shape);
        all = SGeo2D_UnionBox(all.value_or(own), own);
    }
    if (count > 0) box = all.value_or(SGeo2DBox{});
    return count;
}

LDpagesNode* LDpages_WhatPicked(LDpages* page, const SGeo2DRect& view, LDpagesPick mode, SGeo2DPoint point) {
    if (!page) return nullptr;
    const double tolerance = (view.width + view.height) / 600;
    double nearest = 3 * tolerance, distance = 0;
    LDpagesNode* picked = nullptr;
    for (LDpagesNode& node : page->parts) {
        SFlatCur_SetClipRegion(SGeo2D_RectToBox(view));
        const SPath2D outline =
            SFlatCur_FlattenPath(SPath2D_TransformPath(node.part->geometry, node.part->outline), tolerance);
        if (mode == LDpagesPick::Inside) {
            if (SPath2D_PointInPolygon(point, outline) ||
                SPath2D_PointOnPolygon(distance, point, outline, 2 * tolerance))
                picked = &node;
        } else if (SPath2D_PointOnPolygon(distance, point, outline, 3 * tolerance) && distance < nearest) {
            nearest = distance;
            picked = &node;
        }
    }
    return picked;
}

bool LDpages_UsesFile(const LDpages* page, std::string_view fileName) {
    return page && std::ranges::any_of(page->parts, [&](const LDpagesNode& node) {
               return LDparts_UsesFile(node.part, fileName);
           });
}

void LDpages_DestroyParts(LDpages& page, LDpagesRemoval removal) {
    LDpagesNodes chain = LDpages_Split(page.parts);
    for (auto node = chain.end(); node != chain.begin();) {
        if ((--node)->part->locked) continue;
        Release(*node);
        if (removal == LDpagesRemoval::Mark) {
            node->part->kind = LDpartKind::Frame;
        } else {
            node = chain.erase(node);
        }
    }
    LDpages_Append(page.parts, std::move(chain));
}

void LDpages_RemovePart(LDpages& page, const LDparts* part) {
    for (LDpagesNode& node : page.parts) {
        node.selected = node.part.get() == part;
        if (node.selected) node.part->locked = false;
    }
    LDpages_DestroyParts(page, LDpagesRemoval::Destroy);
}

void LDpages_CopyParts(LDpages& page, LDpagesCopies place) {
    LDpagesNodes copies;
    for (LDpagesNode& node : page.parts) {
        if (!std::exchange(node.selected, false)) continue;
        Owned<LDparts> copy = LDparts_Copy(node.part);
        copy->locked = false;
        if (place == LDpagesCopies::Offset) {
            STrans2D_Translate2D(copy->geometry, 0.5, -0.5);
            STrans2D_Translate2D(copy->imageMatrix, 0.5, -0.5);
        }
        copies.push_back({std::move(copy)});
    }
    LDpages_Append(page.parts, std::move(copies));
}

void LDpages_MakeTop(LDpages& page) {
    LDpages_Append(page.parts, LDpages_Split(page.parts));
}

void LDpages_MakeBottom(LDpages& page) {
    LDpagesNodes chain = LDpages_Split(page.parts);
    page.parts.splice(page.parts.begin(), chain);
}

void LDpages_OneToTop(LDpages& page) {
    MoveTowardsFirst(page.parts.rbegin(), page.parts.rend());
}

void LDpages_OneToBottom(LDpages& page) {
    MoveTowardsFirst(page.parts.begin(), page.parts.end());
}

void LDpages_LockParts(LDpages& page, bool locked) {
    for (LDpagesNode& node : page.parts)
        if (node.selected) node.part->locked = locked;
    LDpages_MakeTop(page);
}

void LDpages_Unlock(LDpages& page) {
    for (LDpagesNode& node : page.parts) node.part->locked = false;
}

// ---- Alignment lines ---------------------------------------------------------------------------------

LDpagesAlignment& LDpages_AddAlignment(LDpages& page, const LDalignsLine& line) {
    return page.alignments.emplace_back(LDpagesAlignment{line});
}

void LDpages_RemoveAlignment(LDpages& page, const LDalignsLine* line) {
    page.alignments.remove_if([&](const LDpagesAlignment& node) { return &node.line == line; });
}

void LDpages_DestroyAll(LDpages& page, std::int32_t group) {
    LDpages_SplitAli(page.alignments, group, -1);
}

LDpagesAlignments LDpages_SplitAli(LDpagesAlignments& list, std::int32_t group, double angle) {
    constexpr double tiny = 1e-11;
    return TakeOut(list, [&](const LDpagesAlignment& node) {
        return (group == LDpages_anyGroup || node.line.group == group) &&
               (angle < tiny || std::fabs(node.line.angle - angle) < tiny);
    });
}

void LDpages_SetMagnetic(LDpages& page, bool magnetic) {
    for (LDpagesAlignment& node : page.alignments) node.magnetic = magnetic;
}

void LDpages_SetVisibility(LDpages& page, bool visible) {
    for (LDpagesAlignment& node : page.alignments) node.visible = visible;
}

// ---- Shared outlines ---------------------------------------------------------------------------------

bool LDpages_ShouldBeSameGeometry(const LDparts& a, const LDparts& b) {
    return !b.outlineName.empty() && a.outlineName == b.outlineName;
}

void LDpages_TransferGeometry(const LDparts& source, LDparts& target) {
    target.outlineName = source.outlineName;
    if (source.outlineFromFile) {
        if (target.kind == LDpartKind::Image) target.geometry = target.imageMatrix;
        target.outlineFromFile = true;
    } else {
        LDparts_ResetGeometry(&target);
    }
    target.outline = source.outline;
    target.unclippedOutline = source.unclippedOutline;
    target.clippedOutline = source.clippedOutline;
    target.outlineModified = source.outlineModified;
    target.outlineNotLoaded = source.outlineNotLoaded;
    target.outlineStamp = source.outlineStamp;
    LRparts_Discard(&target);
}

void LDpages_ReflectOutlineChange(LDpages& page, const LDparts& part) {
    for (LDpagesNode& node : page.parts)
        if (node.part.get() != &part && LDpages_ShouldBeSameGeometry(part, *node.part))
            LDpages_TransferGeometry(part, *node.part);
}

bool LDpages_UpdateOutlineFromChanges(LDparts& part, const LDpages& page) {
    for (const LDpagesNode& node : page.parts) {
        const LDparts& other = *node.part;
        if (&other == &part || !other.outlineModified || !LDpages_ShouldBeSameGeometry(part, other)) continue;
        LDpages_TransferGeometry(other, part);
        return true;
    }
    return false;
}

void LDpages_TransferOutlineChanges(const LDpages& source, LDpages& target) {
    for (LDpagesNode& node : target.parts) LDpages_UpdateOutlineFromChanges(*node.part, source);
}

bool LDpages_LoadGeometry(LDpages& page, std::string_view outlineName, const LDpages* other) {
    decltype(LDparts::outlineName) name;
    if (!name.set(outlineName)) return false;
    for (LDpagesNode& node : page.parts) {
        if (!MayChange(node)) continue;
        node.part->outlineName = name;
        node.part->outlineFromFile = true;
        if (other && LDpages_UpdateOutlineFromChanges(*node.part, *other)) continue;
        const ErrorLevel level;
        LDparts_GetOutlineGeo(node.part);
        if (LDparts_parError != LDpartsError::None) return false;
    }
    return true;
}
