// Converts X's events for keys, buttons and moves of the mouse.
#include "windows/Input.h"

#include <X11/keysym.h>
#include <poll.h>

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <string>
#include <utility>
#include <vector>

#include "QXManager/support.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Strings.h"
#include "qxrt/Time.h"
#include "windows/Display.h"
#include "windows/PostWork.h"
#include "windows/TipStrips.h"
#include "windows/TrackingLoop.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

// Turns X's key, button, wheel and motion events into WEvents, and dispatches them or hands them
// to a tracking loop. Keys go through TranslateKey, which takes the text from the window's input
// context; buttons go through TakePress and FillInButton. Both paths share the last mouse event,
// and clicks and repetitions are remembered between events. IsAutoRepeat has to see a release
// before the press that follows is translated, because it leaves the note by which SetKeyCode
// knows a repetition. The last part opens, renews and closes the input method, and asks its
// process with a time limit before calls that could hang.
WEvent gXLastMouseEvent;

namespace {

// Sun keyboards have their own codes for some function keys.
constexpr KeySym kSunF36 = 0x1005FF10, kSunF37 = 0x1005FF11;

// Some symbols have two rows. KeyOf stops at the first, so XK_F20 gives vkF20, and its later row
// for vkCut serves only searches by key, as in WIsMappedVKey. A second meaning for a symbol
// therefore has to go below the first.
constexpr struct {  // keys and their codes; the first matching row counts
    KeySym symbol;
    VirtualKey key;
} kKeys[] = {
    {XK_Return, vkReturn},
    {XK_KP_Enter, vkEnter},
    {XK_Up, vkUp},
    {XK_Down, vkDown},
    {XK_Left, vkLeft},
    {XK_Right, vkRight},
    {XK_KP_Up, vkUp},
    {XK_KP_Down, vkDown},
    {XK_KP_Left, vkLeft},
    {XK_KP_Right, vkRight},
    {XK_Insert, vkInsert},
    {XK_KP_Insert, vkInsert},
    {XK_Delete, vkDelete},
    {XK_KP_Delete, vkDelete},
    {XK_Home, vkHome},
    {XK_KP_Home, vkHome},
    {XK_F27, vkHome},
    {XK_End, vkEnd},
    {XK_KP_End, vkEnd},
    {XK_F33, vkEnd},
    {XK_Prior, vkPageUp},
    {XK_KP_Prior, vkPageUp},
    {XK_F29, vkPageUp},
    {XK_Next, vkPageDown},
    {XK_KP_Next, vkPageDown},
    {XK_F35, vkPageDown},
    {XK_KP_Begin, vkClear},
    {XK_Help, vkHelp},
    {XK_Escape, vkEscape},
    {XK_F1, vkF1},
    {XK_F2, vkF2},
    {XK_F3, vkF3},
    {XK_F4, vkF4},
    {XK_F5, vkF5},
    {XK_F6, vkF6},
    {XK_F7, vkF7},
    {XK_F8, vkF8},
    {XK_F9, vkF9},
    {XK_F10, vkF10},
    {XK_F11, vkF11},
    {kSunF36, vkF11},
    {XK_F12, vkF12},
    {kSunF37, vkF12},
    {XK_F13, vkF13},
    {XK_F14, vkF14},
    {XK_F15, vkF15},
    {XK_F16, vkF16},
    {XK_F17, vkF17},
    {XK_F18, vkF18},
    {XK_F19, vkF19},
    {XK_F20, vkF20},
    {XK_F21, vkF21},
    {XK_F22, vkF22},
    {XK_F23, vkF23},
    {XK_F24, vkF24},
    {XK_Shift_L, vkShift},
    {XK_Shift_R, vkShift},
    {XK_Control_L, vkCtrl},
    {XK_Control_R, vkCtrl},
    {XK_Alt_L, vkAlt},
    {XK_Alt_R, vkAlt},
    {XK_Mode_switch, vkAlt},
    {XK_Caps_Lock, vkCaps},
    {XK_Num_Lock, vkNum},
    {XK_Pause, vkPause},
    {XK_Scroll_Lock, vkScroll},
    {XK_F20, vkCut},
    {XK_F16, vkCopy},  // the last four rows are only for finding a key's symbol
    {XK_F18, vkPaste},
    {XK_F14, vkUndo},
};

// The answer vkAscii also stands for a symbol without a row; TranslateKey then keeps the kind of
// key that it found from the text.
VirtualKey KeyOf(KeySym symbol) {
    for (const auto& row : kKeys)
        if (row.symbol == symbol) return row.key;
    return vkAscii;
}

// These keys are recognised by their hardware code alone, before any symbol is looked up. A
// character of 0 means that the key types nothing.
struct SunKey {
    unsigned code;
    VirtualKey key;
    char character;
};
constexpr SunKey kSunKeys[] = {{27, vkUp, 0},        {31, vkLeft, 0},    {34, vkDown, 0},    {35, vkRight, 0},
                               {51, vkInsert, 0},    {59, vkHome, 0},    {103, vkPageUp, 0}, {81, vkEnd, 0},
                               {130, vkPageDown, 0}, {53, vkAscii, '/'}, {54, vkAscii, '*'}};

bool IsOnKeypad(KeySym symbol) {
    // The range takes in the keypad's operators, arrows and Enter as well as its digits.
    // XK_KP_Equal lies behind XK_KP_9 and needs its own test.
    return symbol == XK_Num_Lock || (symbol >= XK_KP_Space && symbol <= XK_KP_9) || symbol == XK_KP_Equal;
}
bool IsModifier(KeySym symbol) {
    return symbol == XK_Mode_switch || symbol == XK_Num_Lock || (symbol >= XK_Shift_L && symbol <= XK_Hyper_R);
}

uint32_t When(bool is, uint32_t bits) {
    return is ? bits : 0;
}
uint32_t ControlBits() {
    return kControlModifier | (GetSetting("useControlAsMeta") ? kMenuModifier | kOptionModifier : 0);
}
constexpr uint32_t kAltBits = kAltModifier | kMenuModifier | kOptionModifier;

// The codes and times of automatic repetitions whose press hasn't been handled: an input method has it, or has used it.
std::vector<std::pair<unsigned, Time>> gRepetitions;
// The last press, with its place in global coordinates and the server's time. A count of 0 means
// that there was none yet. isDouble stays until the next press, so that the release can carry the
// same bit.
struct {
    unsigned button = 0;
    int32_t count = 0;
    uint32_t time = 0;
    Point where = {};
    bool isDouble = false;
} gClicks;
Point gLastMousePoint;
bool gKeepsPointer;
unsigned long gUserTime;
XModifierKeymap* gModifierMap;
XIM gInputMethod;
XFontSet gInputFonts;

void GrabPointer(unsigned long xWindow, unsigned long time) {
    // The 1 lets moves over the program's other windows still be reported to those; everything
    // else goes to xWindow. The server ignores the request if its time is older than that of the
    // last grab.
    XGrabPointer(gDisplay, xWindow, 1, ButtonPressMask | ButtonReleaseMask | PointerMotionMask, GrabModeAsync,
                 GrabModeAsync, 0, 0, time);
}

// The modifier bits that a key sets while it is held.
uint32_t BitsOfModifierKey(unsigned code) {
    if (!gModifierMap) gModifierMap = XGetModifierMapping(gDisplay);
    // Unused places in the map hold 0, so a code of 0 would match one of them.
    if (!gModifierMap || !code) return 0;
    const int perRow = gModifierMap->max_keypermod;
    // The map has eight rows, one for each modifier, with perRow codes in each. With four in a
    // row, index 9 lies in row 9 / 4 = 2, which is ControlMapIndex.
    for (int i = 0; i < 8 * perRow; i++) {
        if (gModifierMap->modifiermap[i] != code) continue;
        switch (i / perRow) {
            case ShiftMapIndex:
                return kShiftModifier;
            case LockMapIndex:
                return kCapsLockModifier;
            case ControlMapIndex:
                return ControlBits();
            case Mod1MapIndex:
                return kAltBits;
            default:
                return 0;
        }
    }
    return 0;
}

// Counts clicks in the same place: the bits of a press for the button, and for a second or third click.
uint32_t CountClick(uint32_t time, Point where, unsigned button) {
    const uint32_t bit = button == Button1 ? kLeftButton : button == Button2 ? kMiddleButton : kRightButton;
    // WIsWherePressed compares with gClicks, so this must come before gClicks is replaced. The
    // unsigned difference stays right when the server's clock wraps around to 0.
    const bool follows =
        gClicks.count && button == gClicks.button && time - gClicks.time <= kDoubleClickTime && WIsWherePressed(where);
    const int32_t count = follows ? gClicks.count + 1 : 1;
    // Quick presses in one place alternate: the second is a double click, the third only a triple
    // one, and the fourth is both.
    gClicks = {button, count, time, where, count % 2 == 0};
    return bit | When(gClicks.isDouble, kDoubleClick) | When(count >= 3, kTripleClick);
}

void SetPoints(WEvent* event, WindHandle window, int x, int y) {
    const Wind_t& w = **window;
    event->window = window;
    event->input.target = window == WTipStripWindow() && WTipStripOwner() ? WTipStripOwner() : window;
    // Points hold the vertical part first. X counts from the corner of the X window, so the origin
    // of the contents is added: x = 10 with contentRect.left = 5 gives 15.
    event->input.where = {static_cast<int16_t>(y + w.contentRect.top), static_cast<int16_t>(x + w.contentRect.left)};
    event->input.globalWhere = event->input.where;
    WLocalToGlobal(window, &event->input.globalWhere);
    gLastMousePoint = event->input.globalWhere;
}

void SendMouseIdle(uint32_t modifiers) {  // lets cursors react to modifier keys
    // The modifiers are kept even when the window is gone and no event can be sent, since later
    // events start from this record.
    gXLastMouseEvent.input.modifiers = modifiers;
    if (!gXLastMouseEvent.window || !WIsWindow(gXLastMouseEvent.window)) return;
    WEvent idle = gXLastMouseEvent;
    idle.what = weMouseIdle;
    idle.input.modifiers = modifiers;
    WDispatchEvent(&idle);
}

// Finds the text and the symbol for a key.
std::string LookUpKey(XKeyEvent* key, XIC context, KeySym* symbol) {
    *symbol = 0;
    std::string text(64, 0);
    // Xlib allows XmbLookupString only for presses, so releases get their text without the input
    // method.
    if (!context || key->type == KeyRelease) {
        const int length = XLookupString(key, text.data(), static_cast<int>(text.size()), symbol, nullptr);
        text.resize(static_cast<size_t>(std::max(length, 0)));
        return text;
    }
    int status;
    int length = XmbLookupString(context, key, text.data(), static_cast<int>(text.size()), symbol, &status);
    // Nothing has been copied in this case, and length is the size needed. The second call gets
    // the text with a buffer that fits.
    if (status == XBufferOverflow) {
        text.resize(static_cast<size_t>(length) + 1);
        length = XmbLookupString(context, key, text.data(), static_cast<int>(text.size()), symbol, &status);
    }
    // For the other answers, such as a symbol alone, length doesn't describe any text in the
    // buffer.
    const bool hasText = status == XLookupChars || status == XLookupBoth;
    text.resize(hasText ? static_cast<size_t>(length) : 0);
    return text;
}

// Puts the bytes of the character at `at` into the event, the first byte lowest. Answers their number.
size_t TakeCharacter(const std::string& text, size_t at, WEvent* event) {
    mbstate_t state = {};
    const size_t found = mbrlen(text.data() + at, text.size() - at, &state);
    // mbrlen answers 0 for a zero byte and huge numbers for bytes that are broken or incomplete.
    // All of these count as one byte, so the loop in TranslateKey moves on with each call. A
    // character of two bytes gives vk2ByteChar, and one of three or four gives vk4ByteChar.
    const size_t length = found && found <= 4 ? found : 1;
    uint32_t character = 0;
    memcpy(&character, text.data() + at, length);
    event->input.character = character;
    event->input.virtualKey = length == 1 ? vkAscii : length == 2 ? vk2ByteChar : vk4ByteChar;
    return length;
}

void ApplyNumLock(const XKeyEvent& key, KeySym symbol, WEvent* event) {  // for Sun keyboards
    constexpr struct {
        KeySym symbol;
        char character;
    } kDigits[] = {{XK_Insert, '0'}, {XK_KP_Insert, '0'}, {XK_F33, '1'},   {XK_Down, '2'}, {XK_F35, '3'},
                   {XK_Left, '4'},   {XK_F31, '5'},       {XK_Right, '6'}, {XK_F27, '7'},  {XK_Up, '8'},
                   {XK_F29, '9'},    {XK_F24, '='},       {XK_F25, '/'},   {XK_F26, '*'}};
    if (key.keycode == 97) event->input.modifiers |= kKeypadModifier;
    // Once this key has given the decimal point, the rows below can't replace it.
    char character = key.keycode == 57 ? static_cast<char>(GetDecimalPointChar()) : char{0};
    for (const auto& row : kDigits)
        if (!character && row.symbol == symbol) character = row.character;
    if (!character) return;
    event->input.character = static_cast<uint8_t>(character);
    event->input.virtualKey = vkAscii;
}

void SetKeyCode(const XKeyEvent& key, WEvent* event) {
    event->input.scanCode = static_cast<uint16_t>(key.keycode);
    if (key.type == KeyRelease) {
        event->what = weKeyUp;
        return;
    }
    // A repetition can't be recognised by counting keys: a key that closes a window is released in another one, which
    // may belong to another program.
    const auto its = std::find(gRepetitions.begin(), gRepetitions.end(), std::pair(key.keycode, key.time));
    event->what = its == gRepetitions.end() ? weKey : weKeyRepeat;
    // Notes are added in the order of the events. Those before the match belong to presses that
    // never came here, because the input method used them, so they go as well.
    if (event->what == weKeyRepeat) gRepetitions.erase(gRepetitions.begin(), its + 1);
}

// Fills in a key event. When an input method makes several characters from one key, sends all but the last.
void TranslateKey(XKeyEvent* key, WEvent* event) {
    if (const WindHandle typedIn = WFindWindowForXWindow(key->window)) {
        SetPoints(event, typedIn, key->x, key->y);
    }
    const uint32_t modifiers = WXStateToModifiers(key->state);
    event->input.modifiers = modifiers;
    if (GetSetting("sunKeyboard")) {
        for (const SunKey& sun : kSunKeys) {
            if (sun.code != key->keycode) continue;
            event->input.virtualKey = sun.key;
            event->input.character = static_cast<uint8_t>(sun.character);
            return SetKeyCode(*key, event);
        }
    }
    // The event belongs to the caller, so its state is changed only for the lookup and then put
    // back.
    const unsigned state = key->state;
    // The text is looked up without these modifiers, to get the plain character.
    key->state &= ~(Mod1Mask | (GetSetting("useControlAsMeta") ? ControlMask : 0u));
    KeySym symbol;
    const Wind_t* const w = WindowRecord(event->window);
    const std::string text = LookUpKey(key, w ? w->inputContext : nullptr, &symbol);
    key->state = state;

    // X reports the modifiers as they were before the event. So a press of Shift arrives without
    // its bit, which is added here, and its release arrives with the bit, which is removed.
    if (IsModifier(symbol)) {
        const uint32_t bits = BitsOfModifierKey(key->keycode);
        event->input.modifiers = key->type == KeyPress ? modifiers | bits : modifiers & ~bits;
        // For releases, WHandleKeyRelease has already sent this.
        if (key->type == KeyPress) SendMouseIdle(event->input.modifiers);
    }
    if (IsOnKeypad(symbol)) event->input.modifiers |= kKeypadModifier;
    const WindHandle window = event->window;
    size_t at = 0;
    event->input.virtualKey = vkAscii;
    if (!text.empty()) at = TakeCharacter(text, 0, event);
    // Only the kind of key changes; the character from the text stays. So Return has vkReturn and
    // still carries the character that X gave for it.
    if (symbol && KeyOf(symbol) != vkAscii) event->input.virtualKey = KeyOf(symbol);
    if (symbol == XK_ISO_Left_Tab) event->input.character = '\t';
    if (GetSetting("sunKeyboard") && state & Mod3Mask) ApplyNumLock(*key, symbol, event);
    // Has to come before the loop, whose copies take over the kind of event and the scan code.
    SetKeyCode(*key, event);
    // For the text "ab", the event already holds "a" here. The loop sends that and fills in "b";
    // then at is 2 and the loop ends, leaving "b" to the caller. Text of one character skips the
    // loop.
    while (at < text.size()) {
        WEvent one = *event;
        WDispatchEvent(&one);
        event->window = window;
        at += TakeCharacter(text, at, event);
    }
}

WindHandle WindowForKey(const XKeyEvent& key) {
    // While a modal window is in front, it gets the keys typed into the other windows, and comes
    // forward to show this. Next comes a focused window that isn't a document, and only then the
    // window that X named.
    if (gWM.frontModal && (*gWM.frontModal)->xWindow != key.window) {
        WBringToFront(gWM.frontModal);
        return gWM.frontModal;
    }
    if (gWM.focus && !IsDocument(**gWM.focus)) return gWM.focus;
    return WFindWindowForXWindow(key.window);
}

// True means that the key was used up. The question mark only prints help and answers false, so it
// still reaches the window.
bool HandleDebugKey(const WEvent& event) {
    if (!GetSetting("debugkeys") || event.what != weKey || !(event.input.modifiers & kAltModifier) ||
        !(event.input.modifiers & kShiftModifier))
        return false;
    static bool isSynchronous;
    switch (event.input.character) {
        case 'X':
            gWM.printsXEvents = !gWM.printsXEvents;
            DbgMsg(kDPrintf) << "turning XEvent printing " << (gWM.printsXEvents ? "on" : "off");
            return true;
        case 'Y':
            isSynchronous = !isSynchronous;
            XSynchronize(gDisplay, isSynchronous);
            DbgMsg(kDPrintf) << "turning XSynchronize " << (isSynchronous ? "on" : "off") << ".";
            return true;
        case '?':
            DbgMsg(kDPrintf) << "XWindows options\n Y  toggle XSynchronize. currently "
                             << (isSynchronous ? "on" : "off") << "\n X  toggle XEvent printing. currently "
                             << (gWM.printsXEvents ? "on" : "off");
            return false;
        default:
            return false;
    }
}

}  // namespace

// Whether an event is the release in an automatic repetition: X then sends a release and a press with the same time.
// Events that programs send have no time.
bool IsAutoRepeat(const XEvent& event) {
    const XKeyEvent& released = event.xkey;
    if (event.type != KeyRelease || released.time == CurrentTime) return false;
    struct Search {
        XKeyEvent key;
        bool isOver;  // the key's next event has been seen
    } search = {released, false};
    // XCheckIfEvent calls this for the queued events from the oldest on, and takes out the one it
    // accepts. Only the first key event after the release is judged; isOver rejects the rest, so a
    // later press can't be mistaken for the repetition.
    const auto isPressedAgain = [](Display*, XEvent* next, XPointer given) -> int {
        auto& its = *reinterpret_cast<Search*>(given);
        if (its.isOver || (next->type != KeyPress && next->type != KeyRelease)) return false;
        its.isOver = true;
        return next->type == KeyPress && next->xkey.time == its.key.time && next->xkey.keycode == its.key.keycode;
    };
    XEvent press;
    const auto find = [&] {
        return XCheckIfEvent(gDisplay, &press, isPressedAgain, reinterpret_cast<XPointer>(&search)) != 0;
    };
    if (!find()) {
        if (search.isOver) return false;  // quick typing doesn't wait for a slow display
        XSync(gDisplay, 0);               // a busy server may not have sent the press yet
        if (!find()) return false;
    }
    // The search took the press out of the queue. It goes back to the front, ahead of events that
    // came before it, so it is the next one read.
    XPutBackEvent(gDisplay, &press);
    gRepetitions.emplace_back(released.keycode, released.time);
    return true;
}

uint32_t WXStateToModifiers(uint32_t state) {
    // With both settings, Control takes over the role of Alt, and the Alt key itself gives no
    // bits.
    const bool controlAlone = GetSetting("exclusiveMetaKey") && GetSetting("useControlAsMeta");
    return When(state & ShiftMask, kShiftModifier) | When(state & LockMask, kCapsLockModifier) |
           When(state & Mod1Mask && !controlAlone, kAltBits) | When(state & ControlMask, ControlBits()) |
           When(state & Button1Mask, kLeftButton) | When(state & Button2Mask, kMiddleButton) |
           When(state & Button3Mask, kRightButton);
}

void WGetLastMousePoint(Point* out) {
    *out = gLastMousePoint;
}
void SetLastMousePoint(Point p) {
    gLastMousePoint = p;
}
bool WIsMappedVKey(uint16_t key) {
    return key == vkAscii ||
           std::any_of(std::begin(kKeys), std::end(kKeys), [key](const auto& row) { return row.key == key; });
}
// With a window, the mouse stays with it, and WHandleButton no longer lets go at a release. With
// null, the mouse is set free, unless a button is still down.
void WKeepPointer(WindHandle window) {
    gKeepsPointer = window;
    if (!gDisplay) return;
    if (window && (*window)->xWindow) return GrabPointer((*window)->xWindow, CurrentTime);
    // While a button is held, its window keeps the mouse. The server is asked, since the last event may be outdated:
    // the release can be in the queue, for a window that is gone.
    ::Window root, child;
    int h, v, localH, localV;
    unsigned state = 0;
    XQueryPointer(gDisplay, DefaultRootWindow(gDisplay), &root, &child, &h, &v, &localH, &localV, &state);
    if (!(state & (Button1Mask | Button2Mask | Button3Mask))) XUngrabPointer(gDisplay, CurrentTime);
}
bool WUsesControlAsMeta() {
    return GetSetting("useControlAsMeta");
}
uint32_t WLatinLetterOf(const InputEvent& key) {
    constexpr unsigned kLayouts = 4, kLayoutShift = 13;
    const bool isCharacter =
        key.virtualKey == vkAscii || key.virtualKey == vk2ByteChar || key.virtualKey == vk4ByteChar;
    // A character of 0 passes this test, for a key may have typed nothing; one below 0x80 is plain
    // already and needs no search.
    if (!gDisplay || !isCharacter || (key.character && key.character < 0x80) || !key.scanCode) return 0;
    for (unsigned layout = 0; layout < kLayouts; layout++) {
        XKeyEvent typed = {};
        typed.type = KeyPress;
        typed.display = gDisplay;
        typed.keycode = key.scanCode;
        // The keyboard extension keeps the number of the layout in bits 13 and 14 of the state, so
        // layout 2 becomes 0x4000. No other modifier is set, so a letter comes out small.
        typed.state = layout << kLayoutShift;
        char letter;
        if (XLookupString(&typed, &letter, 1, nullptr, nullptr) == 1 && letter >= 'a' && letter <= 'z')
            return static_cast<uint32_t>(letter);
    }
    return 0;
}
void NoteUserTime(unsigned long time) {
    gUserTime = time;
}
unsigned long LastUserTime() {
    return gUserTime;
}

bool WHandleKeyPress(XEvent* xEvent, WEvent* out, bool tracking) {
    XKeyEvent& key = xEvent->xkey;
    NoteUserTime(key.time);
    const WindHandle window = tracking ? gCurWind : WindowForKey(key);
    if (!window) return false;
    // WSetFocus can lead to the window's end. The check after it keeps the code below from using a
    // window that has closed.
    const HeldWindow held(window);
    if (!tracking) WSetFocus(window);
    if (held.IsGone()) return false;
    *out = MakeEvent(weKey, window);
    out->reserved = MilliSecs();  // when it was typed: its panel may take it later
    TranslateKey(&key, out);
    // TranslateKey has put in the window where X reported the key, which may differ from the one
    // that has the focus.
    out->window = window;
    if (tracking) return true;
    if (!HandleDebugKey(*out)) WDispatchEvent(out);
    return true;
}

bool WHandleKeyRelease(XEvent* xEvent, WEvent* out, bool tracking) {
    XKeyEvent& key = xEvent->xkey;
    NoteUserTime(key.time);
    // The release of a key over another window is dropped while a modal window is in front, but
    // its time has been noted.
    if (!tracking && gWM.frontModal && (*gWM.frontModal)->xWindow != key.window) return false;
    const WindHandle window = WFindWindowForXWindow(key.window);
    if (!window) return false;
    const HeldWindow held(window);
    const uint32_t released = BitsOfModifierKey(key.keycode);
    // The state of a release still contains the released key itself: letting go of Shift arrives
    // with ShiftMask. Its bits are taken out so that cursors change at once.
    const uint32_t modifiers = WXStateToModifiers(key.state) & ~released;
    if (gXLastMouseEvent.window != window) {  // the mouse hasn't moved
        gXLastMouseEvent.what = weMouseIdle;
        gXLastMouseEvent.window = gXLastMouseEvent.input.target = window;
        gXLastMouseEvent.input.where = gXLastMouseEvent.input.globalWhere;
        WGlobalToLocal(window, &gXLastMouseEvent.input.where);
    }
    gXLastMouseEvent.input.modifiers = modifiers;
    if (!tracking) {
        if (released & kMenuModifier) StopCycler();
        SendMouseIdle(modifiers);
        if (held.IsGone()) return false;
    }
    *out = MakeEvent(weKeyUp, window);
    TranslateKey(&key, out);
    if (!tracking) WDispatchEvent(out);
    return true;
}

// The number of the last press. A release has the number of its press. Events from programs have no number.
static uint32_t gPresses;

// Whether a button was down before the last event: an event's modifiers tell the state before it.
static bool IsButtonDown() {
    const WEvent& last = gXLastMouseEvent;
    // A release is excluded first, because its modifiers still show the button that it lets go.
    return last.what == weMouseDown || (last.what != weMouseUp && last.input.modifiers & kLeftButton);
}
bool WIsHeldDown(const WEvent& press) {
    // A press that a program made has no number, so for it the state of the button alone decides.
    return IsButtonDown() && (!press.reserved || press.reserved == gPresses);
}
bool WIsReleaseOf(const WEvent& release, const WEvent& press) {
    return release.what == weMouseUp && release.reserved == press.reserved;
}
// Measured up to the last input that was noted, not up to now. The time doesn't grow while nothing
// arrives.
uint32_t WHeldMs() {
    return static_cast<uint32_t>(gUserTime) - gClicks.time;
}
bool WIsWherePressed(Point global) {
    constexpr int kNear = 2;
    // After a press at 100, the places from 98 to 102 count as the same one, in each direction.
    return std::abs(global.h - gClicks.where.h) <= kNear && std::abs(global.v - gClicks.where.v) <= kNear;
}

bool WIsOfOtherButton(const XEvent& event) {
    const unsigned its = event.xbutton.button, first = gClicks.button;
    // True for another of the three buttons while the first one is still down. If the right button
    // came first, Button1Mask moves by two places and becomes Button3Mask. The wheel's buttons
    // have higher numbers and never count.
    return first && its != first && its <= Button3 && event.xbutton.state & Button1Mask << (first - Button1);
}

constexpr unsigned kWheelLeft = 6, kWheelRight = 7;  // missing in the headers of X

// The button that an event is about; for a move the one that is held, or 0.
static unsigned ButtonOf(const XButtonEvent& mouse) {
    if (mouse.type != MotionNotify) return mouse.button;
    // When several buttons are held, the right one wins, then the middle one.
    return mouse.state & Button3Mask   ? Button3
           : mouse.state & Button2Mask ? Button2
           : mouse.state & Button1Mask ? Button1
                                       : 0;
}
// The pressed window keeps the mouse until the release, and gets the keys. False: it has closed meanwhile.
static bool TakePress(WindHandle window, const XButtonEvent& press, bool tracking) {
    const HeldWindow held(window);
    // From here on, moves and the release arrive even when the mouse has left the program's
    // windows, so the end of a drag isn't missed.
    GrabPointer(press.window, press.time);
    if (!(*window)->active && !tracking) {
        const WindHandle active = WActiveDocWind(0);
        if (active && active != window && IsDocument(**window)) WActivateForFocus(active, false);
        // The focus is asked for with the time of the press, so the server can ignore it if the
        // focus has changed since. Activating the window may close it, hence the checks on both
        // sides.
        if (!held.IsGone() && WActivateForFocus(window, true)) FocusXWindow(**window, press.time);
        if (held.IsGone()) return false;
    }
    if (!tracking && (*window)->assimilated && (*window)->active) FocusClicked(**window, press.time);
    StopCycler();
    return true;
}
static void FillInWheel(unsigned button, WEvent* event) {
    const bool isForward = button == Button4 || button == kWheelRight;
    event->what = weMouseWheel;
    event->input.wheelAxis = button >= kWheelLeft;
    // The button gives the direction and Shift makes the step five times as large: Button5 gives
    // -1, and with Shift -5.
    event->input.wheelDelta = (isForward ? 1.0f : -1.0f) * (event->input.modifiers & kShiftModifier ? 5.0f : 1.0f);
}
static void FillInButton(unsigned button, const XButtonEvent& mouse, WEvent* event) {
    uint32_t& modifiers = event->input.modifiers;
    if (mouse.type == ButtonPress) {
        event->what = button == Button3 ? wePopupClick : weMouseDown;
        modifiers |= CountClick(static_cast<uint32_t>(mouse.time), event->input.globalWhere, button);
        gPresses++;
    } else if (mouse.type == ButtonRelease && gClicks.isDouble) {
        modifiers |= kDoubleClick;
    }
    if (button == Button2) modifiers |= kOptionModifier;
    // X numbers the middle button 2 and the right one 3; here it is the other way round. A move
    // without a button gives 0.
    event->input.character = button == Button2 ? 3 : button == Button3 ? 2 : button;
    // Read after the count has gone up, so a press, the moves after it and its release all carry
    // the same number.
    event->reserved = gPresses;
}

bool WHandleButton(XEvent* xEvent, WEvent* out) {
    const XButtonEvent& mouse = xEvent->xbutton;  // moves begin with the same fields
    const bool isPress = mouse.type == ButtonPress, isRelease = mouse.type == ButtonRelease;
    const unsigned button = ButtonOf(mouse);
    const bool isWheel = button >= Button4;
    // Comes before the search for the window, so the mouse is set free even when its window has
    // closed.
    if (isRelease && !isWheel && !gKeepsPointer) XUngrabPointer(gDisplay, mouse.time);
    const WindHandle window = WFindWindowForXWindow(mouse.window);
    // X reports each step of the wheel as a press and a release. Only the press counts, otherwise
    // everything would scroll twice.
    if (!window || button > kWheelRight || (isWheel && !isPress)) return false;
    const HeldWindow held(window);
    // The difference of both positions is the window's corner on the screen: 500 on the screen and
    // 20 in the window give 480. Events sent by programs are left out, since their positions may
    // not fit together.
    if (isPress && !mouse.send_event) {
        // Some window managers move windows without telling, such as when they restore an icon. Menus and dialogs that
        // the click opens need the right place.
        WSetGlobalPos(window, mouse.x_root - mouse.x, mouse.y_root - mouse.y);
        if (held.IsGone()) return false;
    }
    if (isPress && !isWheel && !TakePress(window, mouse, out != nullptr)) return false;

    WEvent event = MakeEvent(isRelease ? weMouseUp : weMouseMove, window);
    SetPoints(&event, window, mouse.x, mouse.y);
    // Must come before the next step, which reads Shift for the wheel and adds bits for clicks.
    event.input.modifiers = WXStateToModifiers(mouse.state);
    isWheel ? FillInWheel(button, &event) : FillInButton(button, mouse, &event);
    // During tracking, the tracked window gets the events of the other windows too. The global
    // place stays, and the local one is worked out anew for it.
    const WindHandle tracked = WTrackingWindow();
    if (tracked && tracked != window && WIsWindow(tracked)) {
        event.window = tracked;
        event.input.where = event.input.globalWhere;
        WGlobalToLocal(tracked, &event.input.where);
    }
    // Stored before the event goes out, so that its handler can already ask WIsHeldDown about it.
    gXLastMouseEvent = event;
    if (out) {
        *out = event;
    } else if ((event.what == weMouseDown || event.what == wePopupClick) && (*window)->style >= kOnTopStyle) {
        WSendEvent(&event);
    } else {
        WDispatchEvent(&event);
    }
    return true;
}

void WHandleMappingNotify(XEvent* event) {
    if (event->xmapping.request != MappingModifier && event->xmapping.request != MappingKeyboard) return;
    XRefreshKeyboardMapping(&event->xmapping);
    // The old map would give wrong bits. BitsOfModifierKey fetches a new one when it next needs
    // it.
    if (gModifierMap) XFreeModifiermap(gModifierMap);
    gModifierMap = nullptr;
}

// Input methods make a character from several keys. Without one, windows get the plain characters. Those of desktops
// run in a separate process, and the X library waits for its answers without a limit. So the process is asked here
// first; while it doesn't answer, keys work without it.

static unsigned long gMethodServer;  // the selection of the input method's process; 0: there is none
static ::Window gAskingWindow;       // receives the process's answers, even late ones
// Set while a question is unanswered after the time limit. Until the late answer comes, further
// calls fail at once instead of waiting again.
static bool gIsSilent;

bool InputMethodAnswers() {
    constexpr int32_t kMostMs = 250;
    if (!gMethodServer) return true;
    if (!gAskingWindow) gAskingWindow = XCreateSimpleWindow(gDisplay, DefaultRootWindow(gDisplay), 0, 0, 1, 1, 0, 0, 0);
    XEvent answer;
    const auto hasAnswered = [&answer] {
        return XCheckTypedWindowEvent(gDisplay, gAskingWindow, SelectionNotify, &answer) != 0;
    };
    // A late answer shows that the process works again. It is taken from the queue here, and then
    // a new question is asked.
    if (gIsSilent && !hasAnswered()) return false;
    const Atom question = XInternAtom(gDisplay, "LOCALES", 0);  // the question with which the X library begins, too
    // Any reply will do, even one that refuses the conversion: only a process that handles its
    // events can send it. If the selection has no owner, the server replies itself.
    XConvertSelection(gDisplay, gMethodServer, question, question, gAskingWindow, CurrentTime);
    const uint32_t start = MilliSecs();
    // Any X event can wake poll, so the loop checks for the answer again and waits only for the
    // rest of the time: after 100 ms, at most 150 more. At 250 ms it gives up.
    for (gIsSilent = false; !gIsSilent && !hasAnswered();) {
        const auto waitedMs = static_cast<int32_t>(MilliSecs() - start);
        pollfd input = {DisplayFile(), POLLIN, 0};
        gIsSilent = waitedMs >= kMostMs;
        if (!gIsSilent) poll(&input, 1, kMostMs - waitedMs);
    }
    return !gIsSilent;
}

static unsigned long ServerOfMethod(const std::string& modifiers) {
    constexpr char kMark[] = "@im=";
    const size_t at = modifiers.find(kMark);
    if (at == modifiers.npos) return 0;
    const std::string name = modifiers.substr(at + strlen(kMark));
    // For "@im=demo@x=y" this asks for the owner of the selection "@server=demo". Without an
    // owner, the process isn't running and the answer is 0.
    const Atom server = XInternAtom(gDisplay, ("@server=" + name.substr(0, name.find('@'))).c_str(), 0);
    return XGetSelectionOwner(gDisplay, server) ? server : 0;
}
static XIM OpenMethod(const char* modifiers) {
    const char* const all = XSetLocaleModifiers(modifiers);
    // Has to be set before InputMethodAnswers, which asks this very process.
    gMethodServer = all ? ServerOfMethod(all) : 0;
    return all && InputMethodAnswers() ? XOpenIM(gDisplay, nullptr, nullptr, nullptr) : nullptr;
}
static void RenewInputMethod() {
    if (!gDisplay) return;
    // The contexts belong to the method, so they go before it. Each window with an X window gets a
    // new one below.
    for (WindHandle at = gWM.first; at; at = (*at)->next) DisposeInputContext(**at);
    if (gInputMethod) XCloseIM(gInputMethod);
    OpenInputMethod();
    const ::Window focus = XFocus();
    for (WindHandle at = gWM.first; at; at = (*at)->next) {
        if (!(*at)->xWindow) continue;
        CreateInputContext(**at);
        if ((*at)->xWindow == focus) FocusInputContext(**at, true);
    }
}
// Called after the process of the input method has ended. The X library has closed the method and its contexts.
static void ForgetInputMethod(XIM, XPointer, XPointer) {
    // The pointers are only cleared, since closing or destroying here would free things twice. The
    // new method is opened later, not within the X library's own callback.
    gInputMethod = nullptr;
    gMethodServer = 0;
    for (WindHandle at = gWM.first; at; at = (*at)->next) (*at)->inputContext = nullptr;
    PostWork(RenewInputMethod);
}
void NoteInputMethods() {
    // Looks for a process only while none is in use, so one that starts after this program still
    // gets its chance.
    const char* const all = UsesFontSets() && !gMethodServer ? XSetLocaleModifiers("") : nullptr;
    if (all && ServerOfMethod(all)) RenewInputMethod();
}
void OpenInputMethod() {
    if (!XSupportsLocale()) {
        fprintf(stderr, "Warning:  X does not support locale '%s'\n", setlocale(LC_CTYPE, nullptr));
        return;
    }
    gInputMethod = OpenMethod("");                             // the method that the environment names
    if (!gInputMethod) gInputMethod = OpenMethod("@im=none");  // the X library's own method, for accents
    if (!gInputMethod) {
        fprintf(stderr, "Warning:  XOpenIM failed;  no input method will be available.\n");
        return;
    }
    // Without this call, gInputMethod and the windows' contexts would point to freed memory once
    // the process has ended.
    XIMCallback ended = {nullptr, ForgetInputMethod};
    XSetIMValues(gInputMethod, XNDestroyCallback, &ended, nullptr);
}
void CloseInputMethod() {
    if (gInputFonts) XFreeFontSet(gDisplay, gInputFonts);
    // XCloseIM would wait for a silent process and keep the program from ending, so the method is
    // then left open.
    if (gInputMethod && InputMethodAnswers()) XCloseIM(gInputMethod);
    if (gAskingWindow) XDestroyWindow(gDisplay, gAskingWindow);
    if (gModifierMap) XFreeModifiermap(gModifierMap);
    gInputFonts = nullptr;
    gInputMethod = nullptr;
    // All numbers and times from this display are reset, so that nothing of them is left if
    // another one is opened.
    gMethodServer = gAskingWindow = 0;
    gIsSilent = false;
    gModifierMap = nullptr;
    gRepetitions = {};
    gClicks = {};
    gUserTime = 0;
    gXLastMouseEvent = {};
}

// Loads the fonts only for input methods that need them: few do, and this takes seconds on remote displays.
static bool HasInputFonts() {
    if (gInputFonts) return true;
    char** missing = nullptr;
    int count = 0;
    // A set that lacks some character sets is still used. A failure isn't remembered, so the next
    // context tries again.
    gInputFonts = XCreateFontSet(gDisplay, "-*-*-*-R-Normal--14-*-*-*-*-*", &missing, &count, nullptr);
    if (missing) XFreeStringList(missing);
    if (!gInputFonts) DbgMsg(kDDump) << "Could not create a font set for the input context!";
    return gInputFonts != nullptr;
}

// When the process is silent the context isn't destroyed, but the window forgets it all the same
// and falls back to plain characters.
void DisposeInputContext(Wind_t& w) {
    if (w.inputContext && InputMethodAnswers()) XDestroyIC(w.inputContext);
    w.inputContext = nullptr;
}
void CreateInputContext(Wind_t& w) {
    if (!gInputMethod || !InputMethodAnswers()) return;
    constexpr XIMStyle kOverTheSpot = XIMPreeditArea | XIMStatusArea, kRoot = XIMPreeditNothing | XIMStatusNothing;
    XIMStyles* styles = nullptr;
    XIMStyle style = kRoot;
    // XGetIMValues answers null when it succeeds, and otherwise the name of the value that it
    // couldn't get.
    if (!XGetIMValues(gInputMethod, XNQueryInputStyle, &styles, nullptr) && styles) {
        // The method lists its styles, and the first of the two known here decides. If that is the
        // one with areas but no fonts can be loaded, the plain style stays, and later entries
        // aren't looked at.
        for (int i = 0; i < styles->count_styles; i++) {
            if (styles->supported_styles[i] != kOverTheSpot && styles->supported_styles[i] != kRoot) continue;
            if (styles->supported_styles[i] == kOverTheSpot && HasInputFonts()) style = kOverTheSpot;
            break;
        }
        XFree(styles);
    }
    if (style == kOverTheSpot) {
        XRectangle preedit = {0, 0, 200, 20}, status = {0, 21, 200, 20};
        // The lists hold pointers to the rectangles, not copies, so both must last until XCreateIC
        // has returned.
        XVaNestedList preeditList = XVaCreateNestedList(0, XNArea, &preedit, XNFontSet, gInputFonts, nullptr);
        XVaNestedList statusList = XVaCreateNestedList(0, XNArea, &status, XNFontSet, gInputFonts, nullptr);
        w.inputContext =
            XCreateIC(gInputMethod, XNInputStyle, style, XNClientWindow, w.xWindow, XNFocusWindow, w.xWindow,
                      XNPreeditAttributes, preeditList, XNStatusAttributes, statusList, nullptr);
        XFree(preeditList);
        XFree(statusList);
    } else {
        w.inputContext =
            XCreateIC(gInputMethod, XNInputStyle, style, XNClientWindow, w.xWindow, XNFocusWindow, w.xWindow, nullptr);
    }
    if (!w.inputContext) {
        DbgMsg(kDPrintf) << "Could not create input context.";
        return;
    }
    // An input method may need events that the window hasn't asked for. They are added to the
    // present mask, because XSelectInput would otherwise drop the rest.
    unsigned long wanted = 0;
    XWindowAttributes attributes;
    if (!XGetICValues(w.inputContext, XNFilterEvents, &wanted, nullptr) && wanted &&
        XGetWindowAttributes(gDisplay, w.xWindow, &attributes))
        XSelectInput(gDisplay, w.xWindow, attributes.your_event_mask | static_cast<long>(wanted));
}
void FocusInputContext(const Wind_t& w, bool hasKeys) {
    if (!w.inputContext || !InputMethodAnswers()) return;  // XSetICFocus and XUnsetICFocus wait for the process
    if (hasKeys)
        XSetICFocus(w.inputContext);
    else
        XUnsetICFocus(w.inputContext);
}
// Shows the unfinished text at the top left of the window.
void PlaceInputContext(const Wind_t& w) {
    XIMStyle style = 0;
    if (!w.inputContext || !InputMethodAnswers() || XGetICValues(w.inputContext, XNInputStyle, &style, nullptr) ||
        !(style & XIMPreeditArea))
        return;
    const auto width = static_cast<unsigned short>(w.contentRect.right - w.contentRect.left);
    XRectangle area = {0, 0, width, 0}, *needed = nullptr;
    XVaNestedList list = XVaCreateNestedList(0, XNAreaNeeded, &needed, nullptr);
    XGetICValues(w.inputContext, XNPreeditAttributes, list, nullptr);
    XFree(list);
    // The method's wish counts, but not beyond the contents: 500 by 18 in a window 300 wide
    // becomes 300 by 18. Without an answer, the area has the full width and gets the height 20
    // below.
    if (needed) area = {0, 0, std::min(needed->width, width), needed->height};
    if (needed) XFree(needed);
    if (!area.height) area.height = 20;
    list = XVaCreateNestedList(0, XNArea, &area, nullptr);
    XSetICValues(w.inputContext, XNPreeditAttributes, list, nullptr);
    XFree(list);
}
