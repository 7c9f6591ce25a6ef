#include "containers/numbers/SVInterp.h"

#include <algorithm>
#include <iterator>

namespace {

constinit const SVInterpKPList* currentList = nullptr;
constinit SVInterpOrder currentOrder = SVInterpOrder::Linear;

bool Before(double t, const SVInterpKeyPoint& point) {
    return t < point.t;
}

} // namespace

std::size_t SVInterp_InsertKP(SVInterpKPList& list, const SVector& value, double t) {
    const auto place = list.insert(std::upper_bound(list.begin(), list.end(), t, Before), {t, value});
    return static_cast<std::size_t>(place - list.begin());
}

void SVInterp_DeleteKP(SVInterpKPList& list, std::size_t index) {
    if (index < list.size()) list.erase(list.begin() + static_cast<std::ptrdiff_t>(index));
}

void SVInterp_SetCurrentKPL(const SVInterpKPList& list, SVInterpOrder order) {
    currentList = &list;
    currentOrder = order;
}

SVector SVInterp_GetValueKPL(double t) {
    if (!currentList || currentList->empty()) return {};
    const auto next =
        std::lower_bound(currentList->begin(), currentList->end(), t,
                         [](const SVInterpKeyPoint& point, double wanted) { return point.t < wanted; });
    if (next == currentList->begin()) return next->value;
    const SVInterpKeyPoint& from = *std::prev(next);
    if (next == currentList->end() || next->t - from.t < 1e-5) return from.value;
    const double u = (t - from.t) / (next->t - from.t);
    if (currentOrder == SVInterpOrder::Linear)
        return SVector_VAdd(from.value, SVector_VMul(SVector_VSub(next->value, from.value), u));
    const double weight = 3 * u * u - 2 * u * u * u;
    return SVector_VAdd(SVector_VMul(next->value, weight), SVector_VMul(from.value, 1 - weight));
}
