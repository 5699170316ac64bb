// The methods that programs call on panes.
#include <algorithm>
#include <vector>

#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjList.h"
#include "heapobjs/ObjectProperties.h"
#include "panes/Pane.h"
#include "panes/PaneObjects.h"
#include "panes/PaneScaling.h"
#include "panes/PaneSizing.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"

// A parameter that the caller has not wired has no type and no data.
static QXDataPtr Parameter(const MethodCall& call, int32_t index) {
    // The index is compared with the count before the parameter is read. Callers test only the
    // data of the result.
    const bool isThere = index < call.count && call.parameters[index].type && call.parameters[index].data;
    return isThere ? QXDataPtr{call.parameters[index].type, call.parameters[index].data} : QXDataPtr{};
}
// Null when the value can't be a refnum.
static uint32_t* RefnumIn(const QXDataPtr& value) {
    // Four bytes are needed because callers read and write through the pointer as a uint32_t.
    const bool canBe = value.data && (value.type.IsRefnum() || value.type.IsNumeric()) && value.type.DataSize() == 4;
    return canBe ? static_cast<uint32_t*>(value.data) : nullptr;
}
static BasicObject* ObjectIn(const QXDataPtr& value) {
    const uint32_t* const refnum = RefnumIn(value);
    return refnum ? ObjectOfRefnum(*refnum) : nullptr;
}

enum ScalingMode : int32_t { kNothingScales, kAllScale, kOneFollows };

// All checks come before the first change, so a refused call leaves the pane as it was. The modes
// exclude each other: kAllScale drops the followed object, and kOneFollows clears the flag for
// all. A missing mode becomes -1 and is refused.
static uint32_t SetScaling(Pane* pane, MethodCall& call) {
    const QXDataPtr wanted = Parameter(call, 1), its = Parameter(call, 2);
    const int32_t mode = wanted.data ? wanted.GetInt32() : -1;
    if (mode < kNothingScales || mode > kOneFollows) return call.Fail(kErrBadMethodArg);
    BasicObject* follows = nullptr;
    if (mode == kOneFollows) {
        if (!its.data) return call.Fail(kErrMissingParameter);
        follows = ObjectIn(its);
        if (!follows) return call.Fail(kErrNoObject);
        const int32_t place = PlaceAmongObjects(pane, pane->zPlaneList, follows);
        if (place < 0) return call.Fail(kErrNotOnPane);
        // The list has the group around a subpanel and not the subpanel, so the pane follows the
        // group. GetScaling turns it back into the subpanel.
        if (ObjClassId(follows) == kSubPanelClass) follows = pane->ObjectAt(place);
    }
    pane->paneFlags =
        (pane->paneFlags & ~uint32_t{Pane::kScalesObjects}) | (mode == kAllScale ? uint32_t{Pane::kScalesObjects} : 0);
    SetPaneGrowObject(pane, follows);
    return 0;
}
static uint32_t GetScaling(Pane* pane, MethodCall& call) {
    BasicObject* follows = GetPaneGrowObject(pane);
    if (BasicObject* const subPanel = SubPanelInGroup(follows)) follows = subPanel;
    const QXDataPtr its = Parameter(call, 2);
    QXDataPtr mode = Parameter(call, 1);
    // The flag for all objects counts first, even if the pane also has an object to follow.
    if (mode.data)
        mode.SetInt32(pane->paneFlags & Pane::kScalesObjects ? kAllScale : follows ? kOneFollows : kNothingScales);
    uint32_t* const refnum = RefnumIn(its);
    if (!refnum) return 0;
    *refnum = 0;
    // The refnum was set to 0 before, which is the answer when no object follows.
    return follows ? call.Fail(GetObjRefnum(follows, 0, -1, 0, call.objRef, refnum)) : 0;
}

// Converts between the coordinates of the pane's objects and those of the panel.
static uint32_t ConvertPoint(Pane* pane, bool toPanel, MethodCall& call) {
    if (call.count < 2 || !call.parameters[0].data || !call.parameters[1].data) return call.Fail(kErrBadArg);
    const QXDataPtr out{call.parameters[0].type, call.parameters[0].data},
        in{call.parameters[1].type, call.parameters[1].data};
    const auto coordinate = [&in](int32_t i) {
        // A coordinate of 40000 becomes 32767, and one of -40000 becomes -32767.
        return int16_t(std::clamp(in.Element(i).GetInt32(), -INT16_MAX, INT16_MAX));
    };
    // Programs give the horizontal part first, while Point begins with the vertical one.
    Point p = {coordinate(1), coordinate(0)};
    if (toPanel) {
        pane->PointToParentCoords(&p);
        pane->LocalToGlobal(&p);
    } else {
        // The way back undoes both steps above in reverse order.
        pane->GlobalToLocal(&p);
        pane->ParentPointToObjCoords(&p);
    }
    out.Element(0).SetInt32(p.h);
    out.Element(1).SetInt32(p.v);
    return 0;
}

static uint32_t Reorder(Pane* pane, MethodCall& call) {
    // The address of the list is passed on because inserting may replace the list.
    return ReorderObjects(pane, &pane->zPlaneList, call);
}

// The second argument of By is bound to the function, so ConvertPoint serves both directions from
// two rows.
static constexpr MethodRow kMethods[] = {
    {0x64AFA402, 0x64AFA407, RefuseCall<kErrNotServed>},
    {0x64AFA408, By<SetScaling>, kMethodForViewers},
    {0x64AFA409, By<GetScaling>},
    {0x64AFA40A, By<ConvertPoint, true>},
    {0x64AFA40B, By<ConvertPoint, false>},
    {0x64AFA40C, By<Reorder>},
    {0x6327400, RefuseCall<kErrNotOfPanels>},
};
static const MethodRows gMethods(kPaneRefClass, kMethods);
