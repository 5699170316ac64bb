// An array on a panel whose element is a cluster, or other controls that contain some.
#pragma once
#include "actions/PanelClick.h"
#include "controls/Array.h"
#include "heapobjs/ClusterPane.h"
#include "heapobjs/Cosmetic.h"
#include "tdcore/TDArray.h"

template <class T>
T* MakeInside(BasicObject* owner, int32_t classId, const TDImpPtr& type, Rect place) {
    auto* const control = static_cast<T*>(NewObject(owner->heap, 0, classId));
    control->owner = owner;
    control->bounds = place;
    control->typeDesc = AddTypeToVI(owner->heap, type);
    return control;
}

// The place is that of the first cell; the others lie below it.
inline IndexArray* AddArrayOfClusters(SuperCluster* panel, const TDImpPtr& element, Rect cell, int16_t rows,
                                      int32_t classId = kClusterClass) {
    const Rect cells = {cell.top, cell.left, int16_t(cell.top + rows * RectHeight(&cell)), cell.right};
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, MakeArrayTD(1, element), cells);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, cells);
    array->lastCell = {int16_t(rows - 1), 0};
    auto* const cluster = MakeInside<StdCluster>(array, classId, element, cell);
    array->element = cluster;
    AddPart<Cosmetic>(cluster, kCosmeticClass, kContentPart, cell);
    GivePane(cluster, cell);
    return array;
}
// In coordinates of the cluster.
template <class T>
T* AddToClusters(IndexArray* array, int32_t classId, const TDImpPtr& field, Rect place) {
    auto* const cluster = static_cast<StdCluster*>(array->element);
    auto* const pane = static_cast<Pane*>(cluster->paneHierarchy);
    T* const control = MakeInside<T>(pane, classId, field, place);
    for (ObjList** const list : {&cluster->ddoList, &pane->zPlaneList})
        EXPECT_EQ(0, ObjListInsert(list, control, ObjList::kAtEnd));
    return control;
}
