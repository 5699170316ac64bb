/*
 * Keeps and paints what lies over a panel's own drawing: a notice in the middle, a status text in
 * the row of the bottom scroll bar, and a picture in the lower right corner. The notice is stored
 * in the alert of one observer, which NoticeHolder picks; SetAlertString and ShowPanelAlert change
 * it and invalidate the panel, and DrawPanelNotice paints it later. The status and the picture
 * aren't stored but derived again from observers, flags and bounds at every question and every
 * drawing. So after a change of viewers someone has to call RedrawAfterRemoteChange, or the old
 * status stays on the screen.
 */
#include "protocols/PanelNotices.h"

#include <algorithm>

#include "QXManager/Fonts.h"
#include "QXManager/SystemLook.h"
#include "QXManager/TextRecord.h"
#include "context/QXContext.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PanelImages.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "panel/Above.h"
#include "panel/PanelOpening.h"
#include "panel/Toolbar.h"
#include "panel/VIWindows.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "protocols/PanelConnection.h"
#include "protocols/RTTargets.h"
#include "qxrt/Images.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kNotices = 27000, kStatusTexts = 27001;
constexpr uint32_t kBackground = 0x0100002B, kTextColor = 0x0100002C;  // the colours of the desktop's tips
// The frame reaches this far beyond the text. LayOut also uses these as the least distance from
// the top left, so the frame starts inside the content there.
constexpr int32_t kMarginH = 8, kMarginV = 15;
constexpr int32_t kStatusMargin = 3;

// Arguments replace the places marked %s from left to right. Surplus arguments are dropped, and
// surplus marks stay in the text.
std::string Fill(std::string text, std::initializer_list<std::string> arguments) {
    size_t at = 0;
    for (const std::string& one : arguments) {
        at = text.find("%s", at);
        if (at == std::string::npos) break;
        text.replace(at, 2, one);
        // Goes on behind the inserted text, so a %s inside an argument, such as a machine's name,
        // isn't taken for the next mark.
        at += one.size();
    }
    return text;
}
std::string StatusText(int32_t entry, std::initializer_list<std::string> arguments = {}) {
    return Fill(GetAppIndString(kStatusTexts, entry), arguments);
}

// Can be null, so callers have to check it.
FPObserver* NoticeHolder(const VirtualInstrument& vi) {  // the observer whose alert the panel shows
    if (ShowsAnother(vi)) return FindViewerHere(vi);
    return FindOwnObserver(vi);
}
void Invalidate(const VirtualInstrument& vi) {
    if (ObjectHeap* const heap = vi.GetFPHeap()) InvalidateHeap(HeapGetTop(heap));
}

const uint8_t* Bytes(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}
// Lets a temporary text record do the layout and answers the height in v and the width in h. If no
// record can be made, the size is 0 by 0.
Point Measure(const std::string& text, const Rect& within, uint32_t layout) {
    TextRecord* const record =
        TNew(&within, layout, Bytes(text), int32_t(text.size()), gStandardFonts.application, kTextColor, kBackground);
    Rect r = {};
    if (record) TGetTextBounds(record, nullptr, &r);
    TDispose(record);
    return {int16_t(r.bottom - r.top), int16_t(r.right - r.left)};
}
// Places the text in the middle of the panel, with some distance to its corner.
void LayOut(PanelAlert* alert, const Rect& content) {
    // In a content of 200 by 100 at 0, 0, a text of 120 by 16 gets top 42 and left 40. A text 300
    // wide is wrapped in a column of 192; its left would be 4 and is raised to 8.
    const int32_t width = content.right - content.left;
    const Rect nowhere = {};
    Point size = Measure(alert->text, nowhere, kFitToText);
    alert->isWrapped = size.h > width;
    if (alert->isWrapped) {
        // At least 1 pixel wide, however narrow the window is.
        const Rect column = {0, 0, 0, int16_t(std::max(width - kMarginH, 1))};
        // Takes the column's width, not that of the longest line, so that drawing breaks the lines
        // where measuring did.
        size = {Measure(alert->text, column, kWrapWords).v, column.right};
    }
    const int32_t top = (content.top + content.bottom - size.v) / 2, left = (content.left + content.right - size.h) / 2;
    // A text too large for the window keeps its beginning visible and runs out at the bottom or
    // the right.
    const auto v = int16_t(std::max(top, content.top + kMarginV)), h = int16_t(std::max(left, content.left + kMarginH));
    alert->place = {v, h, int16_t(v + size.v), int16_t(h + size.h)};
}

Rect FrameOf(const PanelAlert& alert) {
    Rect frame = alert.place;
    // Negative distances enlarge the rectangle: top 42 and left 40 become 27 and 32.
    DInsetRect(&frame, -kMarginH, -kMarginV);
    return frame;
}

}  // namespace

std::string PanelNotice(PanelText text, std::initializer_list<std::string> arguments) {
    return Fill(GetAppIndString(kNotices, text), arguments);
}
std::string DurationText(uint32_t seconds) {
    // 93605 seconds give 1, 2, 0 and 5. The zero minutes are left out, while the seconds are told
    // even when they are zero.
    const uint32_t parts[] = {seconds / 86400, seconds / 3600 % 24, seconds / 60 % 60, seconds % 60};
    std::string text;
    for (int32_t i = 0; i < 4; i++) {
        const bool isLast = i == 3;
        if (!parts[i] && !isLast) continue;
        const bool isOne = parts[i] == 1 || (isLast && !parts[i]);
        if (!text.empty()) text += ' ';
        // Every unit has two neighbouring texts, the second for a single one: 1 day takes index
        // 20, 2 hours take 21, 5 seconds take 25.
        text += std::to_string(parts[i]) + ' ' + GetAppIndString(kNotices, kFirstUnit + 2 * i + isOne);
    }
    return text;
}

void SetAlertString(VirtualInstrument& vi, const std::string& text) {
    FPObserver* const holder = NoticeHolder(vi);
    if (!holder) {
        DbgMsg(kDWarnInternal) << "SetAlertString: can't find FP Observer !!!";
        return;
    }
    // Clears text, place and visibility together, so an empty text leaves nothing that
    // ShowPanelAlert could bring back.
    holder->alert = {};
    ObjectHeap* const heap = vi.GetFPHeap();
    if (!text.empty()) {
        holder->alert.text = text;
        holder->alert.isShown = true;
        // HidePanelNotice may need the place before the first drawing. Without a window there is
        // nothing to measure against, and DrawPanelNotice lays the text out anyway.
        if (heap && HeapGetWindow(HeapGetTop(heap))) LayOut(&holder->alert, HeapWindowRect(heap));
    }
    Invalidate(vi);
}
void ShowPanelAlert(VirtualInstrument& vi, bool on) {
    FPObserver* const holder = NoticeHolder(vi);
    // Leaving early when nothing changes saves a redraw. The text is kept while hidden, so it can
    // be shown again.
    if (!holder || holder->alert.isShown == on) return;
    holder->alert.isShown = on;
    Invalidate(vi);
}
bool HidePanelNotice(VirtualInstrument* vi, Point click) {
    const FPObserver* const holder = vi ? NoticeHolder(*vi) : nullptr;
    if (!holder || !holder->alert.isShown) return false;
    // Clicks on the margin around the text count as clicks on the notice.
    const Rect frame = FrameOf(holder->alert);
    ShowPanelAlert(*vi, false);
    return DPtInRect(PackPoint(click), &frame);
}
void ShowControlTimeLeft(VirtualInstrument& vi) {
    const RemoteFPObserver* const viewer = FindViewerHere(vi);
    if (!viewer) return;
    const uint32_t ends = viewer->controlEnds, now = MonotonicSeconds();
    // The value for no limit is tested first, since it isn't a time. The subtraction is reached
    // only when ends is greater, so it can't wrap around; with ends 500 and now 435, 65 seconds
    // are told.
    SetAlertString(vi, ends == kNoControlLimit ? PanelNotice(kControlWithoutLimit)
                       : ends > now            ? PanelNotice(kControlFor, {DurationText(ends - now)})
                                               : PanelNotice(kTimeIsOver));
}

// The scroll bar at the bottom of the panel, in whose row the status text has its place.
static Rect StatusBarOf(ObjectHeap* heap) {
    // Heaps inside another panel have no status row. They, and panels whose bar is missing or
    // hidden, get an empty rectangle.
    const Pane* const pane = HeapGetTop(heap) == heap ? GetBottomLeftPane(heap) : nullptr;
    Part* const bar = pane ? FindPart(pane, kHorizontalBarPart) : nullptr;
    Rect r = {};
    if (!bar || bar->IsHidden()) return r;
    r = bar->bounds;
    ObjLocalToGlobalRect(bar, &r);
    return r;
}
// StatusOf gives either both a text and a place, or neither.
struct PanelStatus {
    std::string text;
    Rect place = {};  // empty without a text
};
static PanelStatus StatusOf(ObjectHeap* heap) {
    constexpr int32_t kLeast = 20;  // pixels that stay for the bar
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi || !(VIHasRemoteClients(vi) || vi->flags7 & vi7ShowsRemoteVI)) return {};
    PanelStatus status = {GetRemotePanelStatusText(heap), StatusBarOf(heap)};
    Rect& place = status.place;
    if (status.text.empty() || DEmptyRect(&place)) return {};
    const int32_t width = Measure(status.text, {}, kFitToText).h + 2 * kStatusMargin;
    // In a bar 300 wide, a text of 100 takes 107 pixels; in a bar 100 wide it is cut to 81. The
    // inner max keeps the upper limit from falling below 0, which std::clamp doesn't allow.
    place.right = int16_t(place.left + std::clamp(width, 0, std::max(place.right - place.left - kLeast, 0)) + 1);
    return status;
}
int32_t WidthOfPanelStatus(const Pane* pane) {
    // The status lies in the bar of the bottom left pane, so other panes get 0.
    const Rect place = StatusOf(pane->heap).place;
    return DEmptyRect(&place) || GetBottomLeftPane(pane->heap) != pane ? 0 : RectWidth(&place);
}
bool IsOnPanelStatus(ObjectHeap* heap, Point where) {
    const Rect place = StatusOf(heap).place;
    return DPtInRect(PackPoint(where), &place);
}
static void DrawStatus(ObjectHeap* heap, const Rect& outdated) {
    PanelStatus status = StatusOf(heap);
    Rect& place = status.place;
    // Also ends here without a status, as an empty place meets nothing.
    if (!DSectRect(&place, &outdated, nullptr)) return;
    SysPaintRect(&place, kBackground);
    DInsetRect(&place, kStatusMargin, 0);
    // The background goes into the upper 32 bits and the text colour into the lower. The value
    // must be widened before the shift, as 32 bits can't be shifted by 32.
    DDrawTextInRect(&place, kUnwrapped, Bytes(status.text), int32_t(status.text.size()), gStandardFonts.application,
                    uint64_t{kBackground} << 32 | kTextColor);
}

// The picture in the lower right corner of a panel, which tells of its file or its viewers; 0 for none.
static int32_t OverlayNumber(const ObjectHeap* heap, const VirtualInstrument& vi) {
    enum Picture : int32_t { kStar = 11000, kDiamond, kTriangle, kScreen };
    // The first match wins, and this flag counts even in private contexts and for hosted heaps,
    // which the next test excludes.
    if (vi.flags5 & MakeVIFlags5(0x10)) return kTriangle;
    const QXContext* const context = QXContext::Find(ContextOfVI(&vi));
    if (!context || context->IsPrivate() || HeapGetHost(heap) || heap->kind != kPanelHeap ||
        !IsStandardLikeVI(uint16_t(vi.GetKind())) || vi.GetMasterVI()->flags2 & vi2PartOfApplication)
        return 0;
    if (HasRTHostConnection(context->GetNumber())) return kScreen;
    return vi.flags & MakeVIFlags(0x10000000) ? kStar : vi.flags & MakeVIFlags(0x8000000) ? kDiamond : 0;
}
bool GetOverlayImage(ObjectHeap* heap, Rect* place, int32_t* image) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    const int32_t number = vi ? OverlayNumber(heap, *vi) : 0;
    *image = number ? GetPanelImage(number) : 0;
    *place = {};
    if (!*image) return false;
    PaneHWGetBiggestPane biggest;
    biggest.Walk(heap);
    Rect within = HeapWindowRect(heap), its = {};
    if (biggest.found) {
        within = biggest.found->bounds;
        ObjLocalToGlobalRect(biggest.found, &within);
    }
    IGetRect(*image, &its);
    // Shrinks the picture to fit but never enlarges it: one of 40 by 40 in a pane 20 wide and 100
    // high gets share 0.5 and takes 20 by 20 in the corner. The max with 1 avoids dividing by
    // zero.
    const double share = std::min({1.0, double(RectWidth(&within)) / std::max(RectWidth(&its), 1),
                                   double(RectHeight(&within)) / std::max(RectHeight(&its), 1)});
    *place = {int16_t(within.bottom - int32_t(RectHeight(&its) * share)),
              int16_t(within.right - int32_t(RectWidth(&its) * share)), within.bottom, within.right};
    return true;
}

static FPObserver* ShownNoticeHolder(const VirtualInstrument* vi) {
    FPObserver* const holder = vi ? NoticeHolder(*vi) : nullptr;
    // ShowPanelAlert can switch on an alert that has no text; that one doesn't count as shown.
    return holder && holder->alert.isShown && !holder->alert.text.empty() ? holder : nullptr;
}
bool HasPanelNotice(const ObjectHeap* heap) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // The status text isn't counted here.
    return ShownNoticeHolder(vi) || (vi && OverlayNumber(heap, *vi));
}
void DrawPanelNotice(ObjectHeap* heap, const Rect& outdated) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // The order is the stacking: the picture may cover the status, and the notice covers both.
    DrawStatus(heap, outdated);
    int32_t overlay;
    if (Rect place; GetOverlayImage(heap, &place, &overlay) && DSectRect(&place, &outdated, nullptr))
        IDraw(overlay, nullptr, &place, kBlackOnWhite, kBlackOnWhite);
    FPObserver* const holder = ShownNoticeHolder(vi);
    if (!holder) return;
    PanelAlert& alert = holder->alert;
    LayOut(&alert, HeapWindowRect(heap));  // the window may have changed its size
    Rect both;
    const Rect frame = FrameOf(alert);
    if (!DSectRect(&outdated, &frame, &both)) return;
    // Paints the whole frame even if just a part is outdated.
    SysPaintRect(&frame, kBackground);
    DDrawTextInRect(&alert.place, alert.isWrapped ? kWrapWords : kUnwrapped, Bytes(alert.text),
                    int32_t(alert.text.size()), gStandardFonts.application, uint64_t{kBackground} << 32 | kTextColor);
}

std::string GetRemotePanelStatusText(const ObjectHeap* heap) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi) return {};
    const FPObservers& its = ObserversOf(*vi);
    if (ShowsAnother(*vi)) {
        if (its.empty()) return {};
        const FPObserver& first = *its.front();
        // Speaks from the viewer's side here: the first observer's state picks entry 1, 2 or 3,
        // and the machine's name follows.
        const int32_t entry = first.GetState() == kControls ? 1 : first.GetState() == kViews ? 2 : 3;
        const FPConnection* const connection = first.IsActive() ? first.GetConnection() : nullptr;
        return StatusText(entry) + StatusText(8, {connection ? connection->peerName : "localhost"});
    }
    std::string text;
    uint32_t viewing = 0;
    for (const auto& one : its) {
        if (!one->IsActive()) continue;
        if (one->HasControl())
            text = StatusText(9, {one->GetConnection()->peerName});
        else
            viewing++;
    }
    // Who has control is named, while the others are merely counted: one in control and two
    // watching give entry 9 with the name, a comma, and entry 10 with 2.
    if (viewing) text += (text.empty() ? "" : ", ") + StatusText(10, {std::to_string(viewing)});
    const LocalFPObserver* const own = FindOwnObserver(*vi);
    return own && own->GetState() == kControls ? text + StatusText(11) : text;
}

void RedrawAfterRemoteChange(VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    if (!heap || HeapGetTop(heap) != heap || !HeapGetWindow(heap)) return;
    UpdateVIWindowTitle(&vi);
    InvalidateToolbar(heap);
    // Takes the bar's whole row, not the place of the new text, since the old text may have been
    // longer or the status may have gone.
    const Rect status = StatusBarOf(heap);
    WInvalRect(HeapGetWindow(heap), &status);
}
