// Methods by which programs open, place and close the windows of panels.
#include <algorithm>
#include <cstring>

#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "panel/KeyFocus.h"
#include "panel/PanelOpening.h"
#include "panel/WindowState.h"
#include "panelmenus/WindowMenus.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneSizing.h"
#include "server/Above.h"
#include "server/ReferencesPriv.h"
#include "server/VIMethodsPriv.h"
#include "server/VIProperties.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VIState.h"
#include "vicontrols/SubPanel.h"
#include "windows/Display.h"
#include "windows/Windows.h"

MgErr ResetToDefaults(VIRef& ref, MethodRequest&) {
    VirtualInstrument& vi = *ref.TargetVI();
    if (vi.GetInstrState() & viShowsOtherValues) return kErrNotInThisState;
    return RevertPanelToDefaults(vi.GetFPHeap(), false) & kReplyFailed ? MgErr{kErrNoMemory} : MgErr{kErrNone};
}

MgErr CallTopLeftPane(VIRef& ref, MethodRequest& request) {
    constexpr uint32_t kFirstId = 1028, kPaneMethod = 1689232392;
    Pane* const pane = GetTopLeftPane(ref.TargetVI()->GetFPHeap());
    if (!pane) return kErrBadArg;
    MethodCall call;
    call.id = kPaneMethod + (request.id - kFirstId);
    call.parameters = request.parameters;
    call.count = request.count;
    pane->Method(call);
    return call.error;
}

// Windows.

static WindHandle WindowOf(const VirtualInstrument& vi) {
    return vi.GetFPHeap() ? HeapGetWindow(HeapGetTop(vi.GetFPHeap())) : nullptr;
}

bool OpenPanelOrLeaveItToViewer(VirtualInstrument& vi, bool show, bool isSeenByViewer) {
    if (isSeenByViewer && !IsDisplayNamed()) return true;
    return OpenFrontPanel(&vi, show) || isSeenByViewer;
}
MgErr SetPanelWindowState(VirtualInstrument& vi, PanelWindowState state, bool activate,
                          const VirtualInstrument* program) {
    if (state > kPanelMaximized) return kErrNone;
    if (state == kPanelUnset || state == kPanelClosed) return kErrNoWindowState;
    const VIHold hold(vi);
    const bool isSeen = state != kPanelMinimized && ShowDynamicPanelToViewer(vi, IsOnScreen(state), program, activate);
    // Only the window's state tells whether it takes the keys, so a panel that doesn't is shown by that.
    const bool shows = activate && state != kPanelHidden;
    if (!WindowOf(vi) && !OpenPanelOrLeaveItToViewer(vi, shows, isSeen)) return kErrNoPanel;
    static constexpr int32_t kStates[] = {0, kNormalWindow, 0, kHiddenWindow, kMinimizedWindow, kMaximizedWindow};
    if (const WindHandle window = WindowOf(vi)) WSetWindowState(window, kStates[state], activate);
    return kErrNone;
}
MgErr OpenPanelInState(VIRef& ref, MethodRequest& request) {
    constexpr uint32_t kOnlyWhenClosed = 1060;
    const MethodParameters given(request);
    VirtualInstrument& vi = *ref.TargetVI();
    if (MgErr err = EnsurePanel(vi)) return err;
    if (request.id == kOnlyWhenClosed && WindowOf(vi)) return kErrPanelIsOpen;
    const auto state = PanelWindowState(given.Number(2, kPanelNormal));
    return SetPanelWindowState(vi, state, given.Bool(1, true), request.program);
}
MgErr CloseItsPanel(VIRef& ref, MethodRequest& request) {
    VirtualInstrument& vi = *ref.TargetVI();
    const bool wasSeen = ShowDynamicPanelToViewer(vi, false, request.program);
    if (!WindowOf(vi)) return wasSeen ? MgErr{kErrNone} : kErrPanelHasNoWindow;
    ClosePanel(vi.GetFPHeap());  // the window of a panel in a subpanel belongs to another panel
    return kErrNone;
}
// Opens the panel in a window of the host; one of the two words is the window's number.
MgErr OpenPanelForHost(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    const auto word = [&](int32_t i) {
        uint64_t its = 0;
        const QXDataPtr value = given.Value(i);
        if (value.data) std::memcpy(&its, value.data, std::min<size_t>(value.type.DataSize(), sizeof its));
        return its;
    };
    PanelOpenOptions options;
    options.hostWords[0] = word(1);
    options.hostWords[1] = word(3);
    return OpenFrontPanel(ref.TargetVI(), options) ? MgErr{kErrNone} : MgErr{kErrBadArg};
}

MgErr CenterWindow(VIRef& ref, MethodRequest&) {
    if (const WindHandle window = WindowOf(*ref.TargetVI())) CenterOnItsScreen(window);
    return kErrNone;
}

MgErr AddWindowHold(VIRef& ref, MethodRequest& request) {
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        its.vis[ref.VI()].windowHolds++;
    }
    MethodParameters(request).Give(0, 0);
    return kErrNone;
}
MgErr RemoveWindowHold(VIRef& ref, MethodRequest& request) {
    bool wasLast = false;
    int32_t left;
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        uint32_t& holds = its.vis[ref.VI()].windowHolds;
        if (holds) wasLast = !--holds;
        left = static_cast<int32_t>(holds);
    }
    MethodParameters(request).Give(0, left);
    const WindHandle window = wasLast ? WindowOf(*ref.VI()) : nullptr;
    if (window) WSendCloseBox(window);
    return kErrNone;
}

// The place of the window while the program runs.

namespace {

struct RunTimePlace {
    explicit RunTimePlace(OHExtension* of) : its(*of) { Take(its, saved); }
    void TakeBack() { Take(saved, its); }

    struct Fields {
        int16_t pRuntimeType, pRuntimeMonitor, pRuntimeTop, pRuntimeLeft, pRuntimeWidth, pRuntimeHeight;
        uint8_t pUseStoredPos, pUseStoredSize;
    };
    template <class From, class To>
    static void Take(const From& from, To& to) {
        to.pRuntimeType = from.pRuntimeType;
        to.pRuntimeMonitor = from.pRuntimeMonitor;
        to.pRuntimeTop = from.pRuntimeTop;
        to.pRuntimeLeft = from.pRuntimeLeft;
        to.pRuntimeWidth = from.pRuntimeWidth;
        to.pRuntimeHeight = from.pRuntimeHeight;
        to.pUseStoredPos = from.pUseStoredPos;
        to.pUseStoredSize = from.pUseStoredSize;
    }
    OHExtension& its;
    Fields saved;
};

struct Pair {
    int32_t first = 0, second = 0;
};
Pair TakePair(const QXDataPtr& value) {
    if (!value.data || !value.type || value.ArrayElementCount() < 2) return {};
    return {value.Element(0).GetInt32(), value.Element(1).GetInt32()};
}
void GivePair(const QXDataPtr& value, Pair pair) {
    if (!value.data || !value.type || value.ArrayElementCount() < 2) return;
    value.Element(0).SetInt32(pair.first);
    value.Element(1).SetInt32(pair.second);
}

}  // namespace

MgErr GetRunTimePosition(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    const OHExtension& its = *HeapExtension(ref.TargetVI()->GetFPHeap());
    given.Give(1, int32_t{its.pRuntimeType});
    GivePair(given.Value(2), {its.pRuntimeLeft, its.pRuntimeTop});
    GivePair(given.Value(3), {its.pRuntimeWidth, its.pRuntimeHeight});
    given.Give(4, int32_t{its.pRuntimeMonitor});
    given.Give(5, !its.pUseStoredPos);
    given.Give(6, !its.pUseStoredSize);
    return kErrNone;
}
MgErr SetRunTimePosition(VIRef& ref, MethodRequest& request) {
    constexpr uint32_t kFirstId = 1094;
    const MethodParameters given(request);
    ObjectHeap* const heap = ref.TargetVI()->GetFPHeap();
    RunTimePlace place(HeapExtension(heap));
    OHExtension& its = place.its;
    const auto type = static_cast<RunTimePosition>(request.id - kFirstId);
    its.pRuntimeType = type;
    bool isGood = true;
    if (type == kRunCentered || type == kRunMaximized || type == kRunMinimized) {
        const int32_t monitor = given.Number(1);
        isGood = monitor >= 0 && monitor <= WScreenCount();
        its.pRuntimeMonitor = static_cast<int16_t>(monitor);
    }
    if (type == kRunCentered || type == kRunAtPlace) {
        const Pair size = TakePair(given.Value(2));
        its.pUseStoredSize = given.Has(2);
        if (its.pUseStoredSize) {
            const bool fits = size.first > 0 && size.first >= its.minPanelSize.h && size.first <= INT16_MAX &&
                              size.second > 0 && size.second >= its.minPanelSize.v && size.second <= INT16_MAX;
            isGood = isGood && fits;
            its.pRuntimeWidth = static_cast<int16_t>(size.first);
            its.pRuntimeHeight = static_cast<int16_t>(size.second);
        }
    }
    if (type == kRunAtPlace) {
        const Pair point = TakePair(given.Value(1));
        its.pUseStoredPos = given.Has(1);
        if (its.pUseStoredPos) {
            its.pRuntimeLeft = static_cast<int16_t>(std::clamp(point.first, INT16_MIN, INT16_MAX));
            its.pRuntimeTop = static_cast<int16_t>(std::clamp(point.second, INT16_MIN, INT16_MAX));
        }
    }
    if (!isGood) {
        place.TakeBack();
        return kErrBadArg;
    }
    if (type != kRunAsItIs && place.saved.pRuntimeType != type && HeapGetWindow(heap))
        SetVIWindowState(heap, kEnterRunLook);
    return kErrNone;
}

// Keys.

MgErr EndTextEntry(VIRef& ref, MethodRequest&) {
    if (ObjectHeap* const heap = ref.TargetVI()->GetFPHeap()) FinishKeyFocusEdit(heap);
    return kErrNone;
}
static BasicObject* FocusWithin(const ObjectHeap* panel) {  // null also while the panel itself has the focus
    const OHExtension* const its = HeapExtension(panel);
    return its->keyFocus == its->root ? nullptr : its->keyFocus;
}
// The control with the focus, also in a panel that a subpanel shows. Controls that are made of VIs don't tell their
// inside.
static BasicObject* ControlWithFocus(const ObjectHeap* panel) {
    BasicObject* focus = FocusWithin(panel);
    while (focus && ObjClassId(focus) == kSubPanelClass) {
        const ObjectHeap* const inner = SubPanelGetVIHeap(static_cast<StdSubPanel*>(focus));
        if (!inner || !FocusWithin(inner)) break;
        focus = FocusWithin(inner);
    }
    BasicObject* const owner = focus ? focus->owner : nullptr;  // digits are a part of their slide, names of a reference
    const bool isOfParts = ObjIsKindOf(owner, kSlideClass) || ObjIsKindOf(owner, kRefNumClass);
    return isOfParts && IsDirectPart(owner, focus) ? owner : focus;
}
MgErr GetKeyFocusControl(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    BasicObject* const focus = ControlWithFocus(ref.TargetVI()->GetFPHeap());
    uint32_t refnum = 0;
    if (focus && given.Has(0))
        if (MgErr err = GetObjRefnum(focus, 0, -1, 0, nullptr, &refnum)) return err;
    given.Give(0, static_cast<int32_t>(refnum));
    given.Give(1, focus != nullptr);
    return kErrNone;
}

// Viewers of the panel on other machines.

static ATime128 StampOf(int64_t seconds) {
    ATime128 stamp = {};
    stamp.seconds = seconds;
    return stamp;
}
MgErr ListRemoteClients(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    given.Give(2, -1);
    QXDataPtr clients = given.Value(1);
    if (!clients.data || !clients.type.IsArray()) return kErrNone;
    const std::vector<ViewerInfo> viewers = ListPanelViewers(*ref.TargetVI());
    if (const MgErr err = clients.SetArraySize(static_cast<int32_t>(viewers.size()))) return err;
    const std::string name = GetVIDisplayName(ref.TargetVI());
    for (size_t i = 0; i < viewers.size(); i++) {
        const ViewerInfo& one = viewers[i];
        const QXDataPtr element = clients.Element(static_cast<int32_t>(i));
        if (element.type.NumElts() < 8) return kErrBadArg;
        const std::string* const texts[] = {&name, &one.address, &one.user};
        for (int32_t k = 0; k < 3; k++)
            if (const MgErr err = element.Element(k).SetString(*texts[k])) return err;
        element.Element(3).SetInt32(one.connectionState);
        element.Element(4).SetInt32(static_cast<int32_t>(one.control));
        const int64_t times[] = {one.since, one.changed, one.ends};
        for (int32_t k = 0; k < 3; k++) element.Element(5 + k).SetTimestamp(StampOf(times[k]));
        if (one.hasControl) given.Give(2, static_cast<int32_t>(i));
    }
    return kErrNone;
}
MgErr DisconnectRemoteClient(VIRef& ref, MethodRequest& request) {
    constexpr int32_t kUsualPort = 8000;
    const MethodParameters given(request);
    if (!given.Has(1)) return kErrBadArg;
    return DisconnectPanelViewer(*ref.TargetVI(), given.Text(1), static_cast<uint16_t>(given.Number(2, kUsualPort)));
}
MgErr ToggleRemoteControl(VIRef& ref, MethodRequest& request) {
    constexpr uint32_t kKeepsIt = 1070;
    TogglePanelControl(*ref.TargetVI(), request.id == kKeepsIt);
    return kErrNone;
}
