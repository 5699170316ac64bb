#include "windows/Composing.h"

#include <algorithm>
#include <cstring>
#include <cwchar>

#include "QXManager/ComposedText.h"
#include "mgcore/Time.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

static constexpr size_t kMostCharacters = 10000;  // another process sends them

static struct {
    unsigned long xWindow;  // whose context it is
    WindHandle window;      // that gets the keys typed there
    std::wstring text;
    bool isUntold;            // there may be another one that only the method knows
    bool isUnderWay;          // what the method makes of its last key
    std::string handedOver;   // the last, until there is another text
    int64_t handedOverUntil;  // by MonotonicMs(): later, the user has typed the same again
    bool isShown;
} gComposed;

// The X library calls these while it handles an event: nothing can be asked of the method then.

static int HasNoLimit(XIC, XPointer, XPointer) {
    return -1;
}
static int HasEnded(XIC, XPointer xWindow, XPointer) {
    ForgetComposing(reinterpret_cast<unsigned long>(xWindow));
    return 0;
}
static std::wstring Wide(const XIMText& text) {
    if (text.encoding_is_wchar) return {text.string.wide_char, text.length};
    const char* next = text.string.multi_byte;
    std::wstring wide(strlen(next), 0);
    mbstate_t state = {};
    const size_t length = mbsrtowcs(wide.data(), &next, wide.size(), &state);
    wide.resize(length == static_cast<size_t>(-1) ? 0 : length);
    return wide;
}
static void BeginComposing(unsigned long xWindow) {
    gComposed.text.clear();
    gComposed.xWindow = xWindow;
    gComposed.window = WindowWithKeysOf(xWindow);
}
void NoteKeyOfMethod(unsigned long xWindow) {
    gComposed.isUnderWay = true;
    if (!InputMethodShowsText()) return;
    if (!gComposed.isUntold || xWindow != gComposed.xWindow) BeginComposing(xWindow);
    gComposed.isUntold = true;
}
void ChangeComposing(unsigned long xWindow, int32_t first, int32_t length, const std::wstring& more) {
    std::wstring& text = gComposed.text;
    if (xWindow != gComposed.xWindow || text.empty()) BeginComposing(xWindow);
    const size_t at = std::min(text.size(), static_cast<size_t>(std::max(first, 0)));
    text.replace(at, static_cast<size_t>(std::max(length, 0)), more);
    text.resize(std::min(text.size(), kMostCharacters));
    if (!text.empty()) gComposed.handedOver.clear();
}
static int HasChanged(XIC, XPointer xWindow, XPointer given) {
    const auto& change = *reinterpret_cast<const XIMPreeditDrawCallbackStruct*>(given);
    if (change.text && !change.text->string.multi_byte) return 0;  // it only looks different
    ChangeComposing(reinterpret_cast<unsigned long>(xWindow), change.chg_first, change.chg_length,
                    change.text ? Wide(*change.text) : L"");
    return 0;
}
static int CaretMoves(XIC, XPointer, XPointer) {
    return 0;
}

_XIC* CreateComposingContext(_XIM* method, unsigned long xWindow) {
    const auto window = reinterpret_cast<XPointer>(xWindow);
    XICCallback start = {window, HasNoLimit}, done = {window, HasEnded}, draw = {window, HasChanged},
                caret = {window, CaretMoves};
    XVaNestedList callbacks =
        XVaCreateNestedList(0, XNPreeditStartCallback, &start, XNPreeditDoneCallback, &done, XNPreeditDrawCallback,
                            &draw, XNPreeditCaretCallback, &caret, nullptr);
    const XIC context = XCreateIC(method, XNInputStyle, XIMPreeditCallbacks | XIMStatusNothing, XNClientWindow, xWindow,
                                  XNFocusWindow, xWindow, XNPreeditAttributes, callbacks, nullptr);
    XFree(callbacks);
    return context;
}

static bool FilterInputMethodMessage(XEvent* message) {
    Atom types[] = {XInternAtom(gDisplay, "_XIM_PROTOCOL", 0), XInternAtom(gDisplay, "_XIM_MOREDATA", 0)};
    const auto isMessage = [](Display*, XEvent* event, XPointer given) -> int {
        const auto* const wanted = reinterpret_cast<const Atom*>(given);
        const Atom type = event->type == ClientMessage ? event->xclient.message_type : 0;
        return type && (type == wanted[0] || type == wanted[1]);
    };
    if (!XCheckIfEvent(gDisplay, message, isMessage, reinterpret_cast<XPointer>(types))) return false;
    XFilterEvent(message, 0);
    return true;
}

// What the method makes of a key comes before the next key, and before a click elsewhere. Also, the X library may wait
// for ever when it asks the method for something while several of its messages are there.
bool HandleInputMethodMessage(XEvent* message) {
    constexpr uint32_t kLatestMs = 60000;  // of what the method gives back; the time wraps
    static uint32_t lastMs;
    if (!gComposed.isUnderWay && !gComposed.isUntold && gComposed.text.empty()) return false;
    XEvent next;
    XPeekEvent(gDisplay, &next);
    const bool isKey = next.type == KeyPress || next.type == KeyRelease;
    if (!isKey && next.type != ButtonPress) return false;
    const auto timeMs = static_cast<uint32_t>(isKey ? next.xkey.time : next.xbutton.time);
    const bool isReturned = (isKey && !next.xkey.keycode) || lastMs - timeMs < kLatestMs;  // by the method
    if (isReturned || !InputMethodAnswers()) return false;
    if (FilterInputMethodMessage(message)) return true;
    lastMs = timeMs;
    gComposed.isUnderWay = false;
    return false;
}

void ForgetComposing(unsigned long xWindow) {
    if (xWindow != gComposed.xWindow) return;
    gComposed.text.clear();
    gComposed.isUntold = false;
}

static std::string WithoutControls(std::string text) {  // a tab would be a key of its own
    std::erase_if(text, [](char c) { return static_cast<uint8_t>(c) < ' ' || c == 0x7F; });
    return text;
}
static std::string ComposedText(size_t most) {  // the end of it
    std::string text;
    for (const wchar_t c : gComposed.text.substr(gComposed.text.size() - std::min(gComposed.text.size(), most))) {
        std::string bytes(MB_CUR_MAX, 0);
        mbstate_t state = {};
        const size_t length = wcrtomb(bytes.data(), c, &state);
        if (length <= bytes.size()) text.append(bytes, 0, length);
    }
    return WithoutControls(text);
}
void ShowComposing() {
    constexpr size_t kMostShown = 100;
    if (gComposed.text.empty() && !gComposed.isShown) return;
    if (!WIsWindow(gComposed.window)) gComposed.text.clear();
    gComposed.isShown = !gComposed.text.empty();
    ShowComposedText(gComposed.window, ComposedText(kMostShown));
}

std::vector<WEvent> TakeComposedKeys(WindHandle window) {
    if ((gComposed.text.empty() && !gComposed.isUntold) || gComposed.window != window) return {};
    XEvent message;
    while (gComposed.isUnderWay && InputMethodAnswers() && FilterInputMethodMessage(&message)) continue;
    std::string text = ComposedText(kMostCharacters);
    const unsigned long xWindow = gComposed.xWindow;
    ForgetComposing(xWindow);
    const Wind_t* const w = WindowRecord(WFindWindowForXWindow(xWindow));
    const XIC context = w ? w->inputContext : nullptr;
    bool isGivenBack = false;
    gComposed.isUnderWay = true;  // it may send more than the answer
    if (char* const latest = context && InputMethodAnswers() ? XmbResetIC(context) : nullptr) {
        isGivenBack = *latest;  // others only forget it, or commit it
        if (isGivenBack) text = WithoutControls(latest);
        XFree(latest);
    }
    ForgetComposing(xWindow);
    ShowComposing();
    constexpr int64_t kLatestMs = 1000;
    gComposed.handedOver = isGivenBack ? "" : text;
    gComposed.handedOverUntil = MonotonicMs() + kLatestMs;
    return KeysOfText(text, window);
}
bool WasHandedOver(const std::string& text) {
    if (text.empty() || text != gComposed.handedOver || MonotonicMs() > gComposed.handedOverUntil) return false;
    gComposed.handedOver.clear();
    return true;
}
void FinishComposing() {
    const WindHandle window = gComposed.window;
    for (WEvent& key : TakeComposedKeys(window))
        if (WIsWindow(window)) WDispatchEvent(&key);  // a key may close it
}
