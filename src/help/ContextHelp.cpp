/*
 * Follows the mouse over panels and shows, in a floating window, the title, description and online
 * help link of what it rests on. FollowContextHelp stores a candidate and starts a timer; when
 * that runs out, Show turns the candidate into an Explanation, lays it out as a Page, fits the
 * window to it and raises an event for programs that listen. The state sits in gHelp, and drawing,
 * scrolling and clicking all work from its page size and origin. Locking stops new candidates.
 * Closing only hides the window, and ForgetContextHelp drops what belongs to a heap.
 */
#include "help/ContextHelp.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "controls/TabControl.h"
#include "dialogs/Above.h"
#include "dialogs/Dialogs.h"
#include "events/EventRecords.h"
#include "execsys/UIThreadCall.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SuperCluster.h"
#include "help/OnlineHelp.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/HelpTexts.h"
#include "panel/VIDescription.h"
#include "panel/VIWindows.h"
#include "qxrt/Help.h"
#include "qxrt/ScrollBars.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"
#include "windows/ManagerSettings.h"
#include "windows/TipStrips.h"
#include "windows/Windows.h"

namespace {

constexpr int16_t kBar = 17, kMargin = 8, kLeastSize = 100;
constexpr int32_t kTimer = 2, kTipTimer = 9, kLinkTexts = 11118;
constexpr uint32_t kRestMs = 600;
constexpr char kPlaceSetting[] = "contextHelpWindow";

// A text, laid out at the page's corner. Below it, what has online help has a line that leads there.
class Page {
public:
    ~Page() { Clear(); }
    void Clear() {
        for (TextRecord* const record : m_records) TDispose(record);
        m_records.clear();
        m_size = {};
        // No row reaches this value, so IsLink is false until LayOut has added a link line.
        m_linkTop = INT16_MAX;
    }
    void LayOut(const std::string& title, const std::string& text, bool hasLink, int32_t mostWidth);
    // Moves each record to where the page is scrolled, draws it and moves it back. The records
    // thus keep their layout coordinates and can be drawn again at another origin.
    void Draw(Point origin) const {
        for (TextRecord* const record : m_records) {
            TOffset(record, origin);
            DDrawTextRecPlain(record);
            TOffset(record, {int16_t(-origin.v), int16_t(-origin.h)});
        }
    }
    Point Size() const { return m_size; }
    // Here v counts from the top of the page, not of the window: Click takes off the scroll origin
    // and the margin first.
    bool IsLink(int32_t v) const { return v >= m_linkTop && v < m_size.v; }

private:
    void AddLine(const std::string& text, bool isLink);
    std::vector<TextRecord*> m_records;
    Point m_size = {};
    int16_t m_linkTop = INT16_MAX;
};

void Page::AddLine(const std::string& text, bool isLink) {  // else it is the title
    constexpr int16_t kBoldWeight = 700;
    constexpr uint32_t kLinkColor = 0x0000FF;
    const int32_t font = TModifyFont(gStandardFonts.application, nullptr, 0, isLink ? kUnderline : 0,
                                     isLink ? 0 : kBoldWeight, isLink ? kAddStyle : kChangeWeight);
    // An empty strip below what is there already, as the line's height isn't known before it is
    // measured. The measured bounds then become the record's place and the page's new bottom.
    const Rect place = {m_size.v, 0, m_size.v, 1};
    if (TextRecord* const record = TNew(&place, kUnwrapped, reinterpret_cast<const uint8_t*>(text.data()),
                                        int32_t(text.size()), font, isLink ? kLinkColor : 0, kNoColor)) {
        Rect outer;
        TGetTextBounds(record, nullptr, &outer);
        TSetRect(record, &outer);
        m_records.push_back(record);
        m_size.v = outer.bottom;
        m_size.h = std::max(m_size.h, outer.right);
    }
    TDisposeFont(font);
}

// Broader than high, as far as there is room.
void Page::LayOut(const std::string& title, const std::string& text, bool hasLink, int32_t mostWidth) {
    constexpr int32_t kMore = 1;
    constexpr double kShape = 1.62;
    Clear();
    if (!title.empty()) AddLine(title, false);
    Point32 line;
    TMeasureText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), gStandardFonts.application,
                 &line);
    // The area of the text on its unwrapped lines, reshaped to 1.62 times as broad as high. A line
    // of 4000 by 15 gives the root of 97200, so 311 wide and some 193 high.
    const double shaped = std::sqrt(kShape * line.h * line.v);
    // A short text takes just its own width, but never less than the title or kLeastSize. The
    // upper bound is raised to kLeastSize as well, since std::clamp needs a range that isn't
    // upside down.
    const int32_t width = std::clamp(std::max(int32_t{m_size.h}, std::min(line.h + 1, int32_t(shaped))),
                                     int32_t{kLeastSize}, std::max(mostWidth, int32_t{kLeastSize}));
    // Goes in as the extent of the title. The page's size is read from it afterwards, so an empty
    // text leaves the title alone.
    Rect all = {0, 0, m_size.v, m_size.h};
    if (!text.empty())
        for (TextRecord* const record : LayoutHelpParagraphs(text, width, mostWidth, &all)) m_records.push_back(record);
    m_size = {all.bottom, std::max(m_size.h, all.right)};
    if (!hasLink) return;
    // Taken before the line is added: the link reaches from the end of the text to the page's new
    // bottom.
    m_linkTop = m_size.v;
    AddLine(GetAppIndString(kLinkTexts, kMore), true);
}

struct HelpWindow {
    WindHandle window = nullptr;
    // isActive says that the user or a program has switched the window on. It stays true while
    // PlaceHelpWindowForDialog hides the window for a dialog.
    bool isActive = false, isLocked = false;
    // The page explains shown; candidate is what the mouse reached last, and becomes shown when
    // the timer runs out or the window is opened.
    KeptObject shown, candidate;
    Point pointedAt = {};  // in the candidate
    Page page;
    // Zero or negative: scrolled down by 40, its v is -40.
    Point origin = {};                         // how far it is scrolled
    Rect place = {};                           // that the engine gave it; the user may have moved it since
    uint32_t keepsBottom = 0, keepsRight = 0;  // as that place lies on the screen
};
// Allocated and not deleted, so no destructor runs for it at exit. The handler of weWindDestroy
// empties it instead.
HelpWindow& gHelp = *new HelpWindow;

// Whose documents explain it: a type definition's what comes from there.
VirtualInstrument* OwnerOf(BasicObject* object) {
    if (!object) return nullptr;
    BasicObject* const typeDef = FindOwningTypeDefFrom(object);
    // Without a VI for the type definition, the VI that holds the object answers.
    VirtualInstrument* const definition = typeDef ? typeDef->GetReferencedVI() : nullptr;
    return definition ? definition : HeapGetVI(object->heap);
}
bool IsPanelItself(const BasicObject* object) {
    const OHExtension* const extension = HeapExtension(object->heap);
    return extension && extension->root == object;
}
bool HasOwnDescription(const BasicObject* object) {
    const LStr* const text = GetObjDescriptionString(object, kDescriptionText);
    return text && text->cnt > 0;
}

// Of the controls and pages that lie in each other, the innermost that its author has described. Beside all controls it
// is the panel, also that in a subpanel.
BasicObject* FindExplained(ObjectHeap* heap, DoitStep path, Point where) {
    // The path is walked from the outside in and later finds replace earlier ones, so each of the
    // two ends up as the deepest of its sort.
    BasicObject *described = nullptr, *innermost = nullptr;
    for (; path && path->kind; path = path.Peek()) {
        BasicObject* const object = path->object ? DescribedAt(path, where) : nullptr;
        if (ObjIsKindOf(object, kPageClass) && HasOwnDescription(object)) described = object;
        if (path->kind == FourCC("FPSC")) innermost = path->object;
        if (path->kind != kDDOKind || !object || !object->IsKindOf(kDDOClass)) continue;
        // A part such as a slide's display, or the name in a reference, has no label: its control is explained.
        const bool isPart = object->owner == innermost && static_cast<DDO*>(object)->partID;
        if (!isPart || GetMainDDO(object) != object) innermost = object;
        if (HasOwnDescription(object)) described = object;
    }
    // A description wins over depth: for a plain number in a described cluster, the cluster is
    // explained. Only when nothing on the way has a description does the innermost control count.
    if (described || innermost) return described ? described : innermost;
    const OHExtension* const extension = HeapExtension(heap);
    return extension ? extension->root : nullptr;
}

// As the panel shows it: what a type definition wraps has no label of its own.
std::string TitleOf(BasicObject* control, bool preferCaption = true) {
    const BasicObject* const labelled = GetMainDDO(control);
    return DDOName(labelled ? labelled : control, preferCaption);
}
// ::Page is a page of a tab control, not the laid out Page of this namespace. Outside a tab
// control, or when the page isn't among its pages, the caption is empty.
std::string CaptionOf(const ::Page* page) {
    TabControl* const tabs = page->Tabs();
    for (int32_t i = 0; tabs && i < tabs->PageCount(); i++)
        if (tabs->PageAt(i) == page) return tabs->Pages()[size_t(i)].caption;
    return {};
}

struct Explanation {
    std::string title, text;
    OnlineHelp online;
    bool hasOnline = false;
};
// Tells three cases apart: a tab page gives its caption and own description, a control its title
// and what DDOHelpMethAllocDesc writes, and the panel itself the name and description of its VI.
// Online help is looked up the same way for all, through the VI that OwnerOf finds.
Explanation Explain(BasicObject* object) {
    Explanation its;
    if (ObjIsKindOf(object, kPageClass)) {
        its.title = CaptionOf(static_cast<const ::Page*>(object));
        const LStr* const text = GetObjDescriptionString(object, kDescriptionText);
        if (text) its.text.assign(reinterpret_cast<const char*>(text->str), size_t(text->cnt));
    } else if (!IsPanelItself(object)) {
        its.title = TitleOf(object);
        DDOHelpMethAllocDesc(object, &its.text);
    } else if (VirtualInstrument* const vi = HeapGetVI(object->heap)) {
        // Comes before the settings are read, as the description is taken from them two lines on.
        LoadVIDescription(*vi);
        its.title = NameForUsers(*vi);
        its.text = LStrHandleToStdString(vi->Settings().description.Get());
    }
    VirtualInstrument* const vi = OwnerOf(object);
    its.hasOnline = vi && FindOnlineHelp(*vi, &its.online);
    return its;
}

// The window without the strips for the scroll bars. In a window smaller than a bar it shrinks to
// nothing instead of turning inside out.
Rect PageRect(WindHandle window) {
    Rect r;
    WGetRect(window, &r);
    return {r.top, r.left, int16_t(std::max(r.top, int16_t(r.bottom - kBar))),
            int16_t(std::max(r.left, int16_t(r.right - kBar)))};
}
// What a scroll bar is told: the first position that shows, how many do, and how many there are.
struct BarState {
    int32_t value, visible, total;
};
BarState StateOf(int16_t origin, int32_t size, int32_t room) {
    // The total is never less than the room, so the range of positions can't be negative. A page
    // 300 high in a room of 200 has a total of 316 and positions from 0 to 116.
    const int32_t total = std::max(size + 2 * kMargin, room);
    return {std::clamp<int32_t>(-origin, 0, total - room), room, total};
}
struct Bars {
    Rect vertical, horizontal, corner;  // which opens the online help
    BarState down, across;
};
// Works everything out anew from the window and the page, so drawing, clicking and tracking agree
// on it. The corner lies at the bottom left, which is why the horizontal bar starts kBar further
// right.
Bars BarsOf(const HelpWindow& help) {
    const Rect page = PageRect(help.window);
    const Point size = help.page.Size();
    return {{page.top, page.right, page.bottom, int16_t(page.right + kBar)},
            {page.bottom, int16_t(page.left + kBar), int16_t(page.bottom + kBar), page.right},
            {page.bottom, page.left, int16_t(page.bottom + kBar), int16_t(page.left + kBar)},
            StateOf(help.origin.v, size.v, RectHeight(&page)),
            StateOf(help.origin.h, size.h, RectWidth(&page))};
}

// Looked up again at each use rather than kept with the page, so the corner and a click go by what
// is found at that moment.
bool HasOnlineHelp(OnlineHelp* online) {  // what shows
    VirtualInstrument* const vi = OwnerOf(gHelp.shown.Get());
    return vi && FindOnlineHelp(*vi, online);
}
void DrawCorner(const Rect& corner) {
    OnlineHelp online;
    DSelectNormPen(0xFFFFFF, 0xFFFFFF);
    DPaintRect(&corner);
    DSelectNormPen(0, 0);
    DFrameRect(&corner);
    const uint64_t colors = kBlackOnWhite | (HasOnlineHelp(&online) ? 0x0000FF : 0xB0B0B0);
    DDrawTextInRect(&corner, kAlignCenter | kCenterVertically, reinterpret_cast<const uint8_t*>("?"), 1,
                    gStandardFonts.application, colors);
}

void Draw() {
    const WSetupScope setup(gHelp.window);
    const Rect page = PageRect(gHelp.window);
    Rect whole;
    WGetRect(gHelp.window, &whole);
    DSelectNormPen(0xFFFFFF, 0xFFFFFF);
    DPaintRect(&whole);
    // The text is clipped to the page, as a scrolled line would otherwise run into the bars. These
    // are drawn once the clip is restored.
    WClipSave clip;
    WLimitClip(&page, &clip);
    gHelp.page.Draw({int16_t(gHelp.origin.v + kMargin), int16_t(gHelp.origin.h + kMargin)});
    WRestoreClip(&clip);
    const Bars bars = BarsOf(gHelp);
    DrawSBar(&bars.vertical, bars.down.value, bars.down.visible, bars.down.total, nullptr, nullptr, 1, 0);
    DrawSBar(&bars.horizontal, bars.across.value, bars.across.visible, bars.across.total, nullptr, nullptr, 0, 0);
    DrawCorner(bars.corner);
}

void KeepInRange() {  // where there is more room now, or less to show
    if (!gHelp.window) return;
    // StateOf has already clamped the positions to the present size, so writing them back is
    // enough.
    const Bars bars = BarsOf(gHelp);
    gHelp.origin = {int16_t(-bars.down.value), int16_t(-bars.across.value)};
}

// Stays in its loop until TrackSBar answers zero. Each round takes the state afresh, because the
// round before may have scrolled the page.
void TrackBar(Point where, bool isVertical) {
    constexpr int32_t kStep = 32, kPosition = 0x3FFFFFFF;
    enum Answer : int32_t { kNothing = 1, kBack = 2, kForth = 3, kLeft = 4, kRight = 5, kPageBack = 6 };
    const PackedPoint start = PackPoint(where);
    for (;;) {
        const Bars bars = BarsOf(gHelp);
        const BarState& state = isVertical ? bars.down : bars.across;
        const int32_t answer = TrackSBar(isVertical ? &bars.vertical : &bars.horizontal, start, state.value,
                                         state.visible, state.total, nullptr, nullptr, isVertical, 0, 1);
        // The window can be gone after tracking, and what follows would still use it.
        if (!answer || !gHelp.window) return;
        int32_t value = state.value;
        // A negative answer carries a position in its low 30 bits. Of the others, odd ones go
        // forward and even ones back: 3 adds 32, while 7 adds as much as is visible.
        if (answer < 0)
            value = answer & kPosition;
        else if (answer != kNothing)
            value += (answer % 2 ? 1 : -1) * (answer < kPageBack ? kStep : state.visible);
        value = std::clamp(value, 0, state.total - state.visible);
        (isVertical ? gHelp.origin.v : gHelp.origin.h) = int16_t(-value);
        // At either end nothing changes, and a redraw would be wasted.
        if (value == state.value) continue;
        WInvalRect(gHelp.window, nullptr);
        // Draws at once, so that the page follows while the button is still down.
        WUpdate(gHelp.window);
    }
}

void Click(Point where) {
    const Bars bars = BarsOf(gHelp);
    if (DPtInRect(PackPoint(where), &bars.vertical)) return TrackBar(where, true);
    if (DPtInRect(PackPoint(where), &bars.horizontal)) return TrackBar(where, false);
    OnlineHelp online;
    // Undoes the offset that Draw adds. Only the height counts, so the link's whole row can be
    // clicked.
    const bool isLink = gHelp.page.IsLink(where.v - gHelp.origin.v - kMargin);
    if ((isLink || DPtInRect(PackPoint(where), &bars.corner)) && HasOnlineHelp(&online)) OpenOnlineHelp(online);
}

// A tip says what the corner is for, when the mouse rests there.
void Hover(const WEvent& move) {
    constexpr uint32_t kDelayMs = 800;
    // Each move starts the wait again, so the tip comes only after 800 ms without one. Leaving the
    // window stops the wait and starts none.
    WKillTimer(gHelp.window, kTipTimer);
    if (WTipStripOwner() == gHelp.window) WMenuBarState();
    const Rect corner = BarsOf(gHelp).corner;
    if (move.what == weMouseMove && DPtInRect(PackPoint(move.input.where), &corner))
        WStartTimer(gHelp.window, kDelayMs, kTipTimer);
}
void ShowCornerTip() {
    constexpr int32_t kTips = 11116, kCornerTip = 5;
    constexpr uint32_t kTimeMs = 10000;
    const std::string text = GetAppIndString(kTips, kCornerTip);
    const Rect corner = BarsOf(gHelp).corner;
    Point first = {corner.top, corner.left}, last = {corner.bottom, corner.right};
    WLocalToGlobal(gHelp.window, &first);
    WLocalToGlobal(gHelp.window, &last);
    const Rect place = {first.v, first.h, last.v, last.h};
    // Stopped here, so that one rest of the mouse brings one tip.
    WKillTimer(gHelp.window, kTipTimer);
    WShowHelpTip(gHelp.window, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), &place, nullptr,
                 kTimeMs);
}

// Takes the size of its page, but no more than a third of the screen, unless it is about right. The edges that lie near
// those of the screen stay.
void SizeToPage() {
    constexpr int32_t kSlack = 50;
    const Rect now = PageRect(gHelp.window);
    Rect place, screen;
    WGetScreenRect({}, &screen);
    // A third of the screen at most, but at least kLeastSize even where a third is less.
    const auto share = [](int32_t size, int32_t all) { return std::max<int32_t>(std::min(size, all / 3), kLeastSize); };
    const int32_t width = share(gHelp.page.Size().h, RectWidth(&screen)),
                  height = share(gHelp.page.Size().v, RectHeight(&screen));
    // Keeps the window still while its size is good enough: a room of 200 is left as it is for
    // sizes from 150 to 200.
    const auto fits = [](int32_t room, int32_t size) {
        return room >= size && size >= room / 2 && size >= room - kSlack;
    };
    if (fits(RectWidth(&now) - kMargin, width) && fits(RectHeight(&now) - kMargin, height)) return;
    WGetContentRect(gHelp.window, &place);
    // The place differs from the one set last when the user has moved or sized the window, and
    // only then are its edges judged again. Doing so each time could let the window wander as
    // pages change.
    if (!DEqualRect(&place, &gHelp.place)) WEdgeAnchors(&gHelp.keepsBottom, &gHelp.keepsRight, gHelp.window);
    // Adds margins and the bars' strips: a page 100 high and 200 wide asks for 133 by 241. This
    // leaves enough room for the same page to pass the test above next time.
    const Point size = {PinnedAdd16(height, 2 * kMargin + kBar), PinnedAdd16(width, 3 * kMargin + kBar)};
    Point corner;
    WAnchoredGlobalPoint(&corner, gHelp.keepsBottom, gHelp.keepsRight, gHelp.window, size);
    WGetScreenRect(corner, &screen);
    // Cut off at the edges of the screen that the corner lies on, which need not be the one
    // measured first.
    const Rect wanted = {corner.v, corner.h, int16_t(std::min<int32_t>(corner.v + size.v, screen.bottom)),
                         int16_t(std::min<int32_t>(corner.h + size.h, screen.right))};
    WSize(gHelp.window, &wanted, 0, 0);
    WGetContentRect(gHelp.window, &gHelp.place);
}

// Sends the label, then the caption; for the panel itself both are empty. Does nothing when no
// program has registered for the event.
void TellPrograms(BasicObject* object, const Explanation& its) {
    if (!IsEventRegistered(EventSource(), kContextHelpUpdatedEvent)) return;
    const auto text = [](const std::string& words) { return EventText(words.data(), words.size()); };
    const AutoPath document(its.online.document);
    const bool isControl = !IsPanelItself(object);
    RaiseEvent<ContextHelpUpdatedD>(EventSource(), kContextHelpUpdatedEvent, document.Get(), text(its.online.topic),
                                    text(isControl ? TitleOf(object, false) : ""),
                                    text(isControl ? TitleOf(object) : ""), text(its.text));
}

void LayOut(const Explanation& its) {
    Rect screen;
    WGetScreenRect({}, &screen);
    // Set back before the new page is drawn, so each explanation starts at its top.
    gHelp.origin = {};
    gHelp.page.LayOut(its.title, its.text, its.hasOnline, RectWidth(&screen) / 3);
    SizeToPage();
    WInvalRect(gHelp.window, nullptr);
}
// Forgets what was shown before the hint is laid out. The hint has neither title nor link, and
// programs aren't told of it.
void ShowNothing() {
    constexpr int32_t kPointAtSomething = 2;
    gHelp.shown = {};
    Explanation hint;
    hint.text = GetAppIndString(kLinkTexts, kPointAtSomething);
    LayOut(hint);
}
void Show(const KeptObject& what) {  // unless it shows already
    BasicObject* const object = what.Get();
    if (!object || !gHelp.window || gHelp.shown.Is(object)) return;
    const Explanation its = Explain(object);
    // Returns before shown is changed, so shown and the page still belong together.
    if (its.title.empty() && its.text.empty()) return;  // what shows stays
    gHelp.shown = what;
    LayOut(its);
    TellPrograms(object, its);
}

// What a key does, the panel decides that is in use.
void PassKeyOn(const WEvent& key) {
    const WindHandle panel = WActiveDocWind(0);
    // Sent to this window, the key would come back here and be passed on without end.
    if (!panel || panel == gHelp.window) return;
    WEvent event = key;
    event.window = panel;
    WSendEvent(&event);
}

void RememberPlace() {
    uint8_t name[256];
    CToPStr(kPlaceSetting, name);
    Rect place;
    WGetContentRect(gHelp.window, &place);
    // The place is kept only while the window is switched on; destroyed while hidden, it leaves no
    // setting behind.
    gHelp.isActive ? CfgWrite(FourCC("Rect"), name, &place) : CfgRemove(FourCC("Rect"), name);
}

int32_t HandleHelpWindow(WEvent* event, uint64_t, Wind_t*) {
    switch (event->what) {
        case weWindDestroy:
            // Must come first, as it still reads the window's place and isActive, which are
            // cleared below.
            RememberPlace();
            gHelp.page.Clear();
            gHelp.window = nullptr;
            gHelp.isActive = false;
            gHelp.shown = gHelp.candidate = {};
            break;
        case weMouseDown:
            Click(event->input.where);
            break;
        case weKey:
            PassKeyOn(*event);
            break;
        case weWindSize:
            KeepInRange();
            WInvalRect(gHelp.window, nullptr);
            break;
        case weWindDraw:
            Draw();
            break;
        case weCloseBox:
            // Only hides the window: the page, the candidate and the timers' window live on.
            ShowContextHelp(false);
            break;
        case weMouseMove:
        case weLeaveWindow:
            Hover(*event);
            break;
        case weTimer:
            if (event->timer == kTipTimer) ShowCornerTip();
            if (event->timer != kTimer) break;
            WKillTimer(gHelp.window, kTimer);
            // The dialog's own help handling goes first, and the usual explanation shows only if
            // it returns false.
            if (!DlgDispatchHelpEvent(gHelp.candidate.Get(), PackPoint(gHelp.pointedAt))) Show(gHelp.candidate);
            break;
        default:
            break;
    }
    return 0;
}

void Create() {
    constexpr int32_t kTitles = 301, kTitle = 16;
    constexpr uint32_t kStyle = kFloaterStyle | kDecoratedStyle | kCloseBoxStyle | kResizableStyle | kOnTopStyle;
    constexpr Point kSmallest = {kLeastSize, kLeastSize};
    Rect screen = {}, place = {};
    WStartUserInterface();
    WGetScreenInfo(1, &screen, nullptr);
    const int32_t width = RectWidth(&screen);
    // By default 130 high and 260 wide, near the top right. On a screen from 0 to 1920 its left
    // edge is at 1641 and its right one at 1901.
    place = {int16_t(screen.top + 50), 0, int16_t(screen.top + 180), int16_t(screen.right - width / 100)};
    place.left = int16_t(place.right - 260);
    Rect kept = place, seen;
    if (!CfgGetDefault(FourCC("Rect"), kPlaceSetting, &kept)) WGetScreenRect({kept.top, kept.left}, &screen);
    // A kept place that no longer touches a screen, as after a monitor is taken away, is dropped
    // for the default one.
    if (DSectRect(&kept, &screen, &seen)) place = kept;
    gHelp.window = WCreateEx(kStyle, AsPStr(GetAppIndString(kTitles, kTitle)), HandleHelpWindow, &place, 0, 0, 0, 0);
    if (!gHelp.window) return;
    WSetMinMaxSize(gHelp.window, &kSmallest, nullptr);
    WGetContentRect(gHelp.window, &gHelp.place);
    // Read once the window exists. SizeToPage, which ShowNothing leads to, relies on both the
    // place and these edges.
    WEdgeAnchors(&gHelp.keepsBottom, &gHelp.keepsRight, gHelp.window);
    ShowNothing();
}

}  // namespace

void ShowContextHelp(bool on) {
    if (on && !gManagerSettings.showsWindows) return;
    if (on && !gHelp.window) Create();
    if (!gHelp.window) return;
    gHelp.isActive = on;
    if (!on) return WHide(gHelp.window);
    WShowEx(gHelp.window, 0);
    // What the mouse reached while the window was off shows at once, without the wait. With no
    // candidate, the page stays as it is.
    Show(gHelp.candidate);
}
bool IsContextHelpShown() {
    return gHelp.isActive;
}
void LockContextHelp(bool on) {
    gHelp.isLocked = on;
    if (!on || !gHelp.window) return;
    WKillTimer(gHelp.window, kTimer);  // what the mouse has passed on its way here isn't shown any more
    // Otherwise opening the window again would show the candidate in spite of the lock.
    gHelp.candidate = gHelp.shown;
}
bool IsContextHelpLocked() {
    return gHelp.isLocked;
}

void FollowContextHelp(ObjectHeap* heap, DoitStep path, Point where) {
    if (gHelp.isLocked) return;
    if (!gHelp.isActive) {  // programs may want to know what it would show
        if (!IsEventRegistered(EventSource(), kContextHelpUpdatedEvent)) return;
        // Needed even while hidden, since the timer runs on the window and Show does nothing
        // without it.
        if (!gHelp.window) Create();
        if (!gHelp.window) return;
    }
    const BasicObject* const now = FindExplained(heap, path, where);
    // Moves within the same object don't start the timer again, so the mouse needn't be still,
    // only stay on that object for 600 ms.
    if (!now || gHelp.candidate.Is(now)) return;
    gHelp.candidate = KeptObject(now);
    gHelp.pointedAt = where;
    WKillTimer(gHelp.window, kTimer);
    WStartTimer(gHelp.window, kRestMs, kTimer);
}
void RefreshContextHelp(const BasicObject* object) {
    if (!gHelp.shown.Is(object)) return;
    if (!gHelp.isActive) {  // it is read anew when the window opens
        // Show skips what it takes to be shown already; emptied, it lets the changed text be read.
        gHelp.shown = {};
        return;
    }
    LayOut(Explain(gHelp.shown.Get()));
}
void ForgetContextHelp(const ObjectHeap* heap) {
    if (gHelp.candidate.Heap() == heap) gHelp.candidate = {};
    // Checked for a window first, because ShowNothing lays the hint out in it.
    if (gHelp.window && gHelp.shown.Heap() == heap) ShowNothing();
    WindHandle other = WFirstWindow();
    while (other && (HeapFromWindow(other) == heap || !HeapFromWindow(other))) other = WNextWindow(other);
    // With no window of another heap left, the help window is hidden.
    if (!other) PlaceHelpWindowForDialog(nullptr);
}

static bool ExplainsItsControls(ObjectHeap* dialog) {
    const SuperCluster* const root = dialog ? DialogRoot(dialog) : nullptr;
    for (int32_t item = 1; root && item <= root->ElementCount(); item++)
        if (const DDO* const control = DialogItem(dialog, item); control && HasOwnDescription(control)) return true;
    return false;
}
// The shorter way up or down; sideways when that leads off the screen.
static void MoveAsideFor(WindHandle dialog) {
    Rect help, covered, screen, both;
    if (!WGetFrameRect(gHelp.window, &help) || !WGetFrameRect(dialog, &covered) || !DSectRect(&help, &covered, &both))
        return;
    WGetScreenRect({covered.top, covered.left}, &screen);
    // Keeps the sign, which is the direction; of two equal ways it takes the first, so up or left.
    const auto shorter = [](int32_t a, int32_t b) { return std::abs(a) > std::abs(b) ? b : a; };
    // A help window from 100 to 230 and a dialog from 200 to 500 give -30 or 400, so it goes up by
    // 30.
    int32_t down = shorter(covered.top - help.bottom, covered.bottom - help.top), across = 0;
    Rect moved = help;
    DOffsetRect(&moved, 0, int16_t(down));
    if (moved.top < screen.top || moved.bottom > screen.bottom) {
        down = 0;
        across = shorter(covered.left - help.right, covered.right - help.left);
        moved = help;
        DOffsetRect(&moved, int16_t(across), 0);
        if (!DSectRect(&moved, &screen, &both)) across /= 2;  // the dialog fills the screen
    }
    Rect place;
    WGetContentRect(gHelp.window, &place);
    // The distances were measured between frames, but a shift is the same for the content's
    // corner.
    WMove(gHelp.window, int16_t(place.left + across), int16_t(place.top + down));
}
void PlaceHelpWindowForDialog(WindHandle front) {
    if (!gHelp.isActive) return;
    ObjectHeap* const heap = front ? HeapFromWindow(front) : nullptr;
    const VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
    const bool isDialog = !vi || vi->GetKind() == kDialogVI;
    // A modal dialog hides the window unless one of its controls has a description. isActive isn't
    // touched, so a later call for another front window brings it back.
    if (!front || (isDialog && WGetStyle(front) & kModalStyle && !ExplainsItsControls(heap)))
        return WHide(gHelp.window);
    if (!WIsVisible(gHelp.window)) WShowEx(gHelp.window, 0);
    if (isDialog) MoveAsideFor(front);
}

void ControlHelpWindow(const Point* position, const uint8_t* show) {
    CallOnUIThread([&]() -> MgErr {
        // Comes before the move because it may create the window. A null pointer leaves that
        // property alone.
        if (show) ShowContextHelp(*show != 0);
        if (position && gHelp.window) WMove(gHelp.window, position->h, position->v);
        return kErrNone;
    });
}
void GetHelpWindowStatus(Point* position, uint8_t* isShown) {
    CallOnUIThread([&]() -> MgErr {
        if (isShown) *isShown = gHelp.isActive;
        // Creates the window without switching it on, so the answer is the place where it would
        // open. If that fails, the position is zero.
        if (position && !gHelp.window) Create();
        Rect place = {};
        if (gHelp.window) WGetContentRect(gHelp.window, &place);
        if (position) *position = {place.top, place.left};
        return kErrNone;
    });
}
