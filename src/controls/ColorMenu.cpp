// The menu of colors for those who open it: what they hear while the user looks for a color, and the colors that it
// keeps from one run of the application to the next.
#include "controls/ColorMenu.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <tuple>
#include <utility>

#include "QXManager/Colors.h"
#include "QXManager/Rectangles.h"
#include "actions/Requests.h"
#include "controls/ColorPanel.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "menus/MenuManager.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/AppMenus.h"
#include "windows/Desktop.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

// With kPicksByLetters either color may change, so it counts for both sides.
constexpr uint32_t kForeMayChange = kPicksForeground | kPicksByLetters,
                   kBackMayChange = kPicksBackground | kPicksByLetters;

// Gives colorHistoryItemA for 0, colorHistoryItemB for 1 and so on. Loading and saving both use
// these keys, and 0 is the oldest color, so the order survives a restart.
std::string RecentKey(size_t i) {
    return std::string("colorHistoryItem") + char('A' + i);
}

uint32_t ParseColor(const std::string& text) {  // kUnused for what is no color
    char* end = nullptr;
    const auto color = static_cast<uint32_t>(strtoul(text.c_str(), &end, 16));
    uint8_t isValid = 0;
    DColorToPenColor(color, &isValid);
    // At least one hexadecimal digit must be read, and nothing but spaces may follow: "FF0000 " is
    // a color, "FF00x" and an empty text are not.
    const bool isNumber = end != text.c_str() && !end[strspn(end, " ")];
    return isNumber && isValid ? color : ColorHistory::kUnused;
}
void LoadStandardColors(ColorHistory* colors) {
    constexpr int32_t kStandard = 1280;
    AutoDSHandle<CPStrHandle> own(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
    const bool hasOwn = own && !CfgGetDefault(FourCC("CPSt"), "colorUserItem", own.Get());
    const auto text = [&](size_t i) {
        // The user's own list replaces the standard one as a whole. The application's texts count
        // from 1, the own list from 0; places past its end give an empty text, which has no '='
        // and is skipped below.
        if (!hasOwn) return GetAppIndString(kStandard, int32_t(i) + 1);
        return i < size_t((*own.Get())->cnt) ? PStrToStdString(CPStrIndex(own.Get(), int32_t(i))) : std::string();
    };
    for (size_t i = 0; i < colors->Capacity(); i++) {
        const std::string entry = text(i);
        const size_t end = entry.find('=');
        if (end == entry.npos) continue;
        const std::string value = entry.substr(end + 1);
        const bool isTransparent = StdStringCaseEqual(value.substr(0, 11), "transparent");
        // "Red=FF0000" is stored as 0xFF0000 with the name "Red". A value that is no color arrives
        // as kUnused, which Push ignores.
        colors->Push(isTransparent ? kNoColor : ParseColor(value), entry.substr(0, end));
    }
}

// The dialog for more colors. Its number fields and its color box show the same color.
enum ColorItem : int32_t { kOK = 1, kCancel = 2, kRed = 3, kGreen = 4, kBlue = 5, kSample = 6 };

void ShowNumbers(ObjectHeap* dialog, uint32_t color) {
    for (int32_t i = 0; i < 3; i++) {
        // Takes red, green and blue from the top byte down: 0x336699 fills the fields with 51, 102
        // and 153.
        const double value = color >> (16 - 8 * i) & 0xFF;
        DlgSetCtrlVal(dialog, kRed + i, kNumberValue, &value);
    }
}
void ShowSample(ObjectHeap* dialog, uint32_t color) {
    const double value = color & 0xFFFFFF;
    DlgSetCtrlVal(dialog, kSample, kNumberValue, &value);
}
// Works on the color that AskForColor owns. A change in a number field rebuilds the color and
// shows it in the sample; a change in the sample fills the number fields.
int32_t ColorDialogProc(WEvent* event, ObjectHeap* dialog, void* data) {
    auto& color = *static_cast<uint32_t*>(data);
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    if (item == kOK || item == kCancel || event->what == weDlgCancel) {
        DlgQuit(dialog, item == kOK);
    } else if (item >= kRed && item <= kBlue) {
        color = 0;
        for (int32_t i = kRed; i <= kBlue; i++) {
            double value = 0;
            DlgGetCtrlVal(dialog, i, kNumberValue, &value);
            // Each field is limited to one byte so that it can't spill into its neighbor. 51, 102
            // and 153 join to 0x336699.
            color = color << 8 | uint32_t(std::clamp(value, 0.0, 255.0));
        }
        ShowSample(dialog, color);
    } else if (item == kSample) {
        double value = 0;
        DlgGetCtrlVal(dialog, kSample, kNumberValue, &value);
        color = uint32_t(std::clamp(value, 0.0, 16777215.0));
        ShowNumbers(dialog, color);
    }
    return 0;
}
bool AskForColor(uint32_t* color) {
    constexpr uint32_t kColorDialog = 1200;
    constexpr int32_t kNoPicker = 1;
    // The work is done on a copy, so the caller's color changes only after a confirmed choice.
    uint32_t chosen = *color;
    DResolveColor(&chosen);
    // An answer of kNoPicker, also used when the setting is off, leads on to the dialog below.
    // Otherwise 0 means that a color was chosen, and other answers mean that none was.
    if (const int32_t answer =
            GetSetting("useDesktopColorPicker") ? NativeColorPicker(nullptr, chosen, &chosen) : kNoPicker;
        answer != kNoPicker) {
        if (!answer) *color = chosen;
        return !answer;
    }
    ObjectHeap* const dialog = LoadEngineDialog(kColorDialog, ColorDialogProc, &chosen);
    if (!dialog) {
        DbgMsg(kDWarn) << "We failed to load the little rbg color dialog!";
        return false;
    }
    ShowNumbers(dialog, chosen);
    ShowSample(dialog, chosen);
    DlgSetKbdFocus(dialog, kRed, 0, 32767);
    SetReturnButton(dialog, kOK);
    const bool isChosen = DlgBoxLoop(dialog) != 0;
    DlgUnload(dialog);
    if (isChosen) *color = chosen;
    return isChosen;
}

// Starts from the initial color of the side being picked, the foreground if both are. Without a
// choice both sides are removed from the flags, which tells the callback that nothing was picked.
void PickMoreColors(uint32_t* flags) {
    constexpr uint32_t kSides = kPicksForeground | kPicksBackground;
    ColorPick& pick = GetColorPick();
    uint32_t color = *flags & kPicksForeground ? pick.initialFore : *flags & kPicksBackground ? pick.initialBack : 0;
    const auto before = std::pair(pick.fore, pick.back);  // the color box in the dialog changes these
    const bool isChosen = AskForColor(&color);
    // Restored even after a choice, so that just the sides named in the flags get the new color.
    std::tie(pick.fore, pick.back) = before;
    // TellObject ignores a final call without kColorWasShown, so a color chosen here must set it
    // even if none was shown before.
    if (isChosen) {
        *flags |= kColorWasShown;
        // The dialog offers all colors, so the limit has to be applied afterwards.
        if (*flags & kOnlyOfDepth) color = ReduceToDepth(color);
        if (*flags & kPicksForeground) pick.fore = color;
        if (*flags & kPicksBackground) pick.back = color;
    } else {
        *flags &= ~kSides;
    }
    pick.flags = *flags;
}

// Tells the object of each color.
int32_t TellObject(uint32_t fore, uint32_t back, uint32_t flags, void* data) {
    auto* const context = static_cast<ColorPickContext*>(data);
    if (!HeapWatcherGetHeap(&context->watcher)) return 0;                   // a program has deleted the panel
    if ((flags & (kColorFinal | kColorWasShown)) == kColorFinal) return 0;  // the user has chosen nothing
    context->record.colors = {flags, fore, back};
    // The action may delete the panel, so the event is sent only if its root object still exists.
    const ObjWatcher root(HeapExtension(context->heap)->root);
    const uint32_t reply = HeapDoitEx(context->heap, context->path, kColorAction, context->record);
    if (root) DlgDispatchEvent(context->heap, context->path, reply, &context->record, kColorAction);
    return int32_t(reply);
}

}  // namespace

MgErr ColorMenuCreate(int32_t menuID, const uint32_t (&colors)[4], uint32_t flags) {
    ColorPick& pick = GetColorPick();
    pick.flags = flags;
    gMenuManager.StoreMenu(menuID, new ColorPanel(menuID, colors));
    // Filled lists are kept when the menu is created again. ColorMenuShutdown empties them, and a
    // later creation then loads them anew.
    if (pick.standard.Count()) return kErrNone;
    for (size_t i = 0; i < pick.recent.Capacity(); i++) {
        uint32_t color = 0;
        // A result of 0 means the key was found; missing keys are passed over and leave no gap.
        if (!CfgGetDefault(FourCC("Colr"), RecentKey(i).c_str(), &color)) pick.recent.Push(color);
    }
    LoadStandardColors(&pick.standard);
    constexpr int32_t kTexts = 306, kFirstName = 10;
    // The order must match the texts: the first color takes its name from text 10, the sixth from
    // text 15.
    static constexpr uint32_t kDesktopColors[] = {0x1000016, 0x1000006, 0x100000A, 0x100000C, 0x1000008, 0x1000009};
    for (size_t i = 0; i < std::size(kDesktopColors); i++)
        pick.user.Push(kDesktopColors[i], GetAppIndString(kTexts, kFirstName + int32_t(i)));
    return kErrNone;
}
void ColorMenuShutdown() {
    if (!gMenuManager.GetMenu(kColorMenu)) return;  // no menu was needed, so the last colors weren't read
    ColorPick& pick = GetColorPick();
    for (size_t i = 0; i < pick.recent.Capacity(); i++) {
        uint8_t key[256];
        CToPStr(RecentKey(i).c_str(), key);
        // Unused places are removed, so that colors from an earlier run don't return. With three
        // recent colors, A to C are written and the keys from D on are deleted.
        i < pick.recent.Count() ? CfgWrite(FourCC("Colr"), key, &pick.recent.Get(i).color)
                                : CfgRemove(FourCC("Colr"), key);
    }
    for (ColorHistory* const list : {&pick.standard, &pick.recent, &pick.user}) list->Clear();
}
void ColorHistoryAdd(uint32_t color) {
    GetColorPick().recent.Push(color);
}

void ColorMenuSetup(uint32_t fore, uint32_t back, uint32_t flags, ColorMenuCallback callback, void* context,
                    int32_t depth) {
    MenuResetBounds(MenuMgrGetMenu(kColorMenu));  // comes first: creating the menu sets the flags
    ColorPick& pick = GetColorPick();
    pick.callback = callback;
    pick.context = context;
    // The start is kept beside the current colors, because ColorMenuFinish tells a change by
    // comparing the two.
    pick.initialFore = pick.fore = fore;
    pick.initialBack = pick.back = back;
    // These three flags describe the progress of a run, so a caller can't bring them in.
    pick.startFlags = pick.flags = flags & ~(kColorFinal | kColorWasShown | kColorFirst);
    pick.depth = depth;
    pick.part = kNoColorPart;
    pick.swatch = -1;
}

void ColorMenuNotifyPreview(int32_t part, int32_t oldPart, bool force) {
    const auto isColor = [](int32_t p) { return p >= 1 && p != kMoreColors && p != kPanelItself; };
    // Leaving a color is reported as well as reaching one; moves between other parts are not,
    // unless forced.
    if (!isColor(part) && !isColor(oldPart) && !force) return;
    ColorPick& pick = GetColorPick();
    // Must be read before the flag is set in the next line, so that kColorFirst goes out with the
    // first report of a run and not with later ones.
    const uint32_t first = pick.flags & kColorWasShown ? 0u : uint32_t{kColorFirst};
    pick.flags |= kColorWasShown;
    if (pick.callback) pick.callback(pick.fore, pick.back, pick.flags | first, pick.context);
}

int32_t ColorMenuFinish(int32_t menuID, int32_t item) {
    ColorPick& pick = GetColorPick();
    // Taken out before anything else runs: the color box in the dialog for more colors may set up
    // the same ColorPick again. The context often lives on the caller's stack, so no pointer to it
    // may stay behind either.
    const ColorMenuCallback callback = std::exchange(pick.callback, nullptr);
    void* const context = std::exchange(pick.context, nullptr);
    const uint32_t wasShown = pick.flags & kColorWasShown;
    uint32_t flags = pick.flags;
    const bool foreChanged = flags & kForeMayChange && pick.fore != pick.initialFore;
    const bool backChanged = flags & kBackMayChange && pick.back != pick.initialBack;
    const bool isColorMenu = MenuGetItemMenuID(MenuMgrGetMenu(menuID)) == kColorMenu;  // or a copy of it
    // Item 0 still counts as a choice if a color that may change has changed. Otherwise the flags
    // are cleared, so the final call names no side.
    if (!isColorMenu || ((!item || item == kPanelItself) && !foreChanged && !backChanged)) {
        flags = 0;
    } else {
        if (item == kMoreColors) PickMoreColors(&flags);
        // Opening the standard or user colors adds nothing to the recent ones.
        if (item != kStandardColors && item != kUserColors) {
            if (flags & kForeMayChange) ColorHistoryAdd(pick.fore);
            if (flags & kBackMayChange) ColorHistoryAdd(pick.back);
        }
    }
    const uint32_t first = wasShown ? 0u : uint32_t{kColorFirst};
    // The callback hears the end even without a choice, and wasShown is kept for that case, so
    // that an object which has shown a color in advance can go back.
    return callback ? callback(pick.fore, pick.back, wasShown | kColorFinal | flags | first, context) : 0;
}

// Colors for objects.

static BasicObject* ObjectOf(DoitStep path) {  // the last object on the path; null for the panel itself
    while (path.Peek() && path.Peek()->kind) path = path.Peek();
    return path ? path->object : nullptr;
}

ColorPickContext::ColorPickContext(ObjectHeap* objectHeap, DoitStep objectPath, ActionRecord& request)
    : heap(objectHeap), path(objectPath), record(request) {
    const BasicObject* const object = ObjectOf(path);
    // Watches the last object on the path, or the whole heap if the path names none. TellObject
    // asks this watcher before it uses the heap.
    InitHeapWatcher(&watcher, object ? object->heap : heap, reinterpret_cast<uintptr_t>(object));
}
ColorPickContext::~ColorPickContext() {
    ReleaseHeapWatcher(&watcher);
}
// The menu keeps a bare pointer to the context, which must therefore live until ColorMenuFinish
// has returned.
void ColorMenuSetupForObject(ColorPickContext* context) {
    const auto& colors = context->record.colors;
    ColorMenuSetup(colors.fore, colors.back, colors.mask, TellObject, context);
}

// Puts the menu above or below the point, with the point at its middle.
static Point PlaceColorMenu(BaseMenu* menu, Point where) {
    constexpr int32_t kDistance = 30, kMargin = 5;
    Rect screen;
    WGetScreenRect(where, &screen);
    MenuCalcMenuDimensions(menu, &screen);
    const Rect bounds = *MenuGetBounds(menu);
    const int32_t width = RectWidth(&bounds), height = RectHeight(&bounds);
    // With a height of 200, a point at 400 puts the top at 170, above the point. A point at 150
    // would give -80, so on a screen that starts at 0 the menu goes below, at 180.
    const int32_t above = where.v - kDistance - height, below = where.v + kDistance;
    // The lower limit is applied last, so a menu larger than the screen keeps its top left corner
    // visible. std::clamp would be undefined there, as the limits are then reversed.
    const auto pin = [](int32_t x, int32_t low, int32_t high) { return int16_t(std::max(std::min(x, high), low)); };
    return {pin(above > screen.top ? above : below, screen.top, screen.bottom - height),
            pin(where.h - width / 2, screen.left, screen.right - kMargin - width)};
}
int32_t ColorMenuPopUpForObject(ObjectHeap* heap, DoitStep path, ActionRecord& request, bool* cancelled) {
    ColorPickContext context(heap, path, request);
    BaseMenu* const menu = MenuMgrGetMenu(kColorMenu);
    const WindHandle window = HeapGetWindow(HeapGetTop(heap));
    ColorMenuSetupForObject(&context);
    Point where = request.where;
    // The point goes from the object to the window and on to the screen, where the menu is placed,
    // and then back to the window's coordinates for MenuPopUp.
    if (BasicObject* const object = ObjectOf(path)) object->LocalToGlobal(&where);
    if (window) WLocalToGlobal(window, &where);
    if (!(request.colors.mask & kMenuAtPoint)) where = PlaceColorMenu(menu, where);
    if (window) WGlobalToLocal(window, &where);
    int32_t menuID = 0, item = 0;
    {
        // Ends before ColorMenuFinish, whose callback may run actions or open a dialog.
        const WSetupScope setup(window);
        const bool isChosen = MenuPopUp(menu, where, &menuID, &item);
        if (cancelled) *cancelled = !isChosen;
    }
    return ColorMenuFinish(kColorMenu, item);
}
