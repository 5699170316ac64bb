/*
 * Decides when a tip appears, moves on or goes, for two kinds of tip. For controls, FollowTips
 * notes the one under the mouse in gPending and starts a timer; ShowObjectTip then shows it and
 * Show records it in gShown. Texts that don't fit keep their state in gTextTip: ShowTextTip is to
 * be called during a mouse move and KeepTextTip after it. Before an old tip is ended, the strip's
 * owner is mostly checked, since it may show something else by now.
 */
#include "panel/ObjectTips.h"

#include <utility>

#include "QXManager/Fonts.h"
#include "bindings/BindingProperties.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "panel/HelpTexts.h"
#include "qxrt/Strings.h"
#include "windows/TipStrips.h"
#include "windows/Windows.h"

namespace {

// 800 ms of rest come before a first tip; for 200 ms after the mouse has left, the next tip needs
// no wait.
constexpr uint32_t kDelayMs = 800, kTimeMs = 10000, kStayMs = 200;

struct Tip {
    KeptObject object;
    Point where = {};  // a place in the window

    bool IsThere() const { return object.Uid() != 0; }
    bool IsFor(const BasicObject* control) const { return object.Is(control); }
    WindHandle Window() const { return object.Heap() ? HeapGetWindow(HeapGetTop(object.Heap())) : nullptr; }
};
// Never deleted, so no destructor runs for them when the program ends.
Tip& gPending = *new Tip;
Tip& gShown = *new Tip;
struct {
    bool isAskedFor, isShown;
} gTextTip;

std::string TipOf(const BasicObject* object) {
    // The tip of a binding goes before the object's own tip strip.
    const std::string ofSign = BindingTip(object);
    return ofSign.empty() ? LStrToStdString(GetObjDescriptionString(object, kTipStripText)) : ofSign;
}

// Finds the sign at that place which shows a control's connection to data on the network.
BasicObject* BindingSignAt(const BasicObject* control, Point where) {
    for (const int32_t id : {kKelvastSignPart, kVBXSignPart}) {
        Part* const sign = FindPart(control, id);
        if (!sign || sign->IsHidden()) continue;
        Rect place = sign->bounds;
        ObjLocalToGlobalRect(sign, &place);
        if (DPtInRect(PackPoint(where), &place)) return sign;
    }
    return nullptr;
}

// Finds the innermost control or tab on the path that has a tip.
BasicObject* FindTipped(DoitStep path, Point where) {
    // Deeper steps overwrite this, but only if they have a tip: over a plain control in a cluster
    // with a tip, the cluster's is found.
    BasicObject* found = nullptr;
    for (; path && path->kind; path = path.Peek()) {
        if (path->kind != kDDOKind || !path->object || !path->object->IsKindOf(kDDOClass)) continue;
        BasicObject* const sign = BindingSignAt(path->object, where);
        BasicObject* const object = sign ? sign : DescribedAt(path, where);
        if (!TipOf(object).empty()) found = object;
    }
    return found;
}
void Show(const Tip& tip) {
    const WindHandle window = tip.Window();
    const BasicObject* const object = window ? tip.object.Get() : nullptr;
    if (!object) return;
    // Read anew, as up to 800 ms may have passed since FindTipped saw it.
    const std::string text = TipOf(object);
    if (text.empty()) return;  // a program has removed it meanwhile
    Point at = tip.where;
    WLocalToGlobal(window, &at);
    const Rect place = {at.v, at.h, int16_t(at.v + 10), int16_t(at.h + 10)};
    gShown = tip;
    WShowHelpTip(window, reinterpret_cast<const uint8_t*>(text.data()), static_cast<int32_t>(text.size()), &place,
                 nullptr, kTimeMs);
}

}  // namespace

void FollowTips(ObjectHeap* heap, DoitStep path, const WEvent& move) {
    if (!GetSetting(kShowObjectTips)) return;
    const BasicObject* const now = FindTipped(path, move.input.where);
    const WindHandle window = HeapGetWindow(HeapGetTop(heap));
    if (!window || (!now && !gShown.IsThere() && !gPending.IsThere())) return;
    // Back on something with a tip, so the one that is showing must not be ended by the timer.
    if (now) WKillTimer(window, kObjectTipEndTimer);
    // Holds even if the strip has gone meanwhile: the same tip doesn't come again until the mouse
    // has been elsewhere.
    if (gShown.IsFor(now)) return;
    gPending = now ? Tip{KeptObject(now), move.input.where} : Tip();
    // Restarted at each move, so the delay counts from when the mouse comes to rest.
    WKillTimer(window, kObjectTipTimer);
    const bool showedOne = gShown.IsThere() && WTipStripOwner() == window;
    if (!now && showedOne) {  // it stays a moment: on the next control, that one's tip shows at once
        WStartTimer(window, kStayMs, kObjectTipEndTimer);
        // gShown is kept here; by it the next move knows that a tip was showing.
        return;
    }
    if (showedOne) WMenuBarState();
    gShown = {};
    if (now && showedOne)
        Show(gPending);
    else if (now)
        WStartTimer(window, kDelayMs, kObjectTipTimer);
}
void ShowObjectTip(ObjectHeap* heap) {
    // The pending tip may belong to another window than the one whose timer fired.
    if (gPending.IsThere() && gPending.Window() == HeapGetWindow(heap)) Show(gPending);
}
void RefreshObjectTip(const BasicObject* object) {
    if (!gShown.IsFor(object) || !WTipStripOwner() || WTipStripOwner() != gShown.Window()) return;
    // A copy, because Show assigns to gShown while it reads its argument.
    const Tip tip = gShown;
    if (!TipOf(object).empty()) return Show(tip);
    WMenuBarState();
    gShown = {};
}
void EndObjectTip() {
    // Pending and shown tip can be in different windows, so each timer is stopped in its own.
    if (const WindHandle window = gPending.Window()) WKillTimer(window, kObjectTipTimer);
    if (const WindHandle window = gShown.Window()) {
        WKillTimer(window, kObjectTipEndTimer);
        if (WTipStripOwner() == window) WMenuBarState();
    }
    gPending = gShown = {};
}
void EndTipWithoutWindow() {
    if (!gShown.IsThere() || gShown.Window()) return;
    WMenuBarState();
    gShown = {};
}

void ShowTextTip(BasicObject* object, Rect place, const uint8_t* text, int32_t length, int32_t font) {
    constexpr size_t kLongest = 255;
    const WindHandle window = HeapGetWindow(HeapGetTop(object->heap));
    if (!window || !GetSetting(kShowTips)) return;
    EndObjectTip();
    length = int32_t(MBCutLength(reinterpret_cast<const char*>(text), size_t(length), kLongest));
    if (font < 0) font = gStandardFonts.application;
    ObjLocalToGlobalRect(object, &place);
    Point corner = {place.top, place.left}, size;
    WLocalToGlobal(window, &corner);
    WMeasureTipStripText(&size, text, length, font);
    // For a corner at 100, 200 and a text 16 high and 300 wide this is 100, 200, 116, 500.
    place = {corner.v, corner.h, PinnedAdd16(corner.v, size.v), PinnedAdd16(corner.h, size.h)};
    Rect screen;
    WGetScreenRect(corner, &screen);
    PinRectInRect(&screen, &place);
    gTextTip = {true, !WShowTipStrip(window, text, length, &place, font, 0, 1)};
}
void EndTextTip() {
    // The state is cleared in any case, but a help tip that has taken over the strip stays.
    if (std::exchange(gTextTip, {}).isShown && WTipStripOwner() && !WTipStripIsHelp()) WMenuBarState();
}
bool KeepTextTip() {
    // Uses up the request: the move that called ShowTextTip keeps the text, and the next one
    // without such a call ends it.
    if (std::exchange(gTextTip.isAskedFor, false)) return true;
    EndTextTip();
    return false;
}
