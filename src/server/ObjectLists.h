// Which objects lie on a panel, in a pane or in a cluster: programs get references to them. Each function appends to
// what the list has, and what it gives up with an error stays in it. For the UI thread.
#pragma once
#include <vector>

#include "panel/PaneHierarchy.h"

class ObjList;
class QXObjRef;
class StdCluster;
struct PropCall;

using ObjRefnums = std::vector<uint32_t>;

// Groups are gone through. through: the reference by which the program has come, or null.
MgErr GetRefArrayOfListObjects(const ObjList* objects, const QXObjRef* through, ObjRefnums* refs);
MgErr GetRefArrayOfListControls(const ObjList* objects, const QXObjRef* through, ObjRefnums* refs);
MgErr GetRefArrayOfListDecorations(const ObjList* objects, const QXObjRef* through, ObjRefnums* refs);
MgErr GetRefArrayOfControls(const StdCluster* cluster, const QXObjRef* through, ObjRefnums* refs);  // in its order

// All panes of a panel: give the walker to Walk.
class PaneHWGetRefArrayOfObjects : public PaneHierarchyWalker {
public:
    explicit PaneHWGetRefArrayOfObjects(const QXObjRef* itsThrough) : through(itsThrough) {}
    void VisitPane(Pane& pane) override;
    const QXObjRef* const through;
    ObjRefnums refs;
    MgErr error = kErrNone;
};
class PaneHWGetRefArrayOfDecorations final : public PaneHWGetRefArrayOfObjects {
public:
    using PaneHWGetRefArrayOfObjects::PaneHWGetRefArrayOfObjects;
    void VisitPane(Pane& pane) override;
};
class PaneHWGetRefArrayOfSubPanelControls final : public PaneHWGetRefArrayOfObjects {
public:
    using PaneHWGetRefArrayOfObjects::PaneHWGetRefArrayOfObjects;
    void VisitPane(Pane& pane) override;
};

// Answers a property with them, or fails it.
uint32_t GiveRefs(PropCall& call, const ObjRefnums& refs, MgErr err);
