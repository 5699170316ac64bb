// The pane of a test's cluster, on which its elements lie.
#pragma once
#include "heapobjs/Cluster.h"
#include "panes/Pane.h"

inline Pane* GivePane(StdCluster* cluster, Rect bounds = {}) {
    auto* const pane = static_cast<Pane*>(NewObject(cluster->heap, 0, kPaneClass));
    pane->owner = cluster;
    pane->bounds = bounds;
    pane->zPlaneList = NewObjList(cluster->heap, 0);
    cluster->paneHierarchy = pane;
    cluster->ddoList = NewObjList(cluster->heap, 0);
    return pane;
}
