// The legends of plots and scales are arrays of clusters. Such an array has a single element object, which is moved
// from cell to cell. For the UI thread.
#pragma once
#include <algorithm>

#include "controls/Array.h"
#include "heapobjs/Cluster.h"

inline IndexArray* AsArrayLegend(BasicObject* part) {
    return ObjIsKindOf(part, kArrayClass) ? static_cast<IndexArray*>(part) : nullptr;
}
// Null when the row has no such part.
inline BasicObject* ElementOfLegendRow(const IndexArray& legend, int32_t element) {
    const DDO* const row = legend.Element();
    const ObjList* const elements =
        ObjIsKindOf(row, kClusterClass) ? static_cast<const StdCluster*>(row)->ddoList : nullptr;
    return elements && elements->count > element ? elements->At(element) : nullptr;
}
// Calls function(row) for each visible row, with the element object moved there. Ends when the function answers false.
// count: the number of all rows.
template <class Function>
void ForEachArrayRow(IndexArray* legend, int32_t count, const Function& function) {
    const Point saved = legend->cell;
    for (int16_t i = 0; i <= std::max(legend->lastCell.v, legend->lastCell.h); i++) {
        const Point cell = legend->lastCell.h ? Point{0, i} : Point{i, 0};
        const int64_t row = legend->IndexInCell(0, cell);
        if (row < 0 || row >= count) break;
        legend->GoToCell(cell);
        if (!function(int32_t(row))) break;
    }
    legend->GoToCell(saved);
}
