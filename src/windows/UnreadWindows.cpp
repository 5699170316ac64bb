#include "windows/UnreadWindows.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "qxrt/Time.h"
#include "windows/Input.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

constexpr uint32_t kPauseMs = 500, kTypingMs = 1000;

struct Unread {
    WindHandle window;
    uint32_t sinceMs = 0;
    bool asks = false;  // other windows take clicks at once
    bool hasBeenRead = false;
    bool takesOthers = false;  // keys that come to a window behind it
    bool mayTakeText = false;  // he had paused before this character
};
std::vector<Unread> gUnread;
uint32_t gLastTime, gLastMs;  // at which a key of those that count went down: the X server's, and a MilliSecs() tick
uint32_t gTextMs;             // at which that was a character
bool gTypes = false;          // and nothing else came since

bool IsText(const InputEvent& key) {
    constexpr uint32_t kOfCommands = kControlModifier | kMenuModifier | kAltModifier;
    const bool isCharacter = key.virtualKey == vkAscii || key.virtualKey == vkUnicodeChar ||
                             key.virtualKey == vk2ByteChar || key.virtualKey == vk4ByteChar;
    return isCharacter && key.character >= ' ' && !(key.modifiers & kOfCommands);
}
bool IsBlank(const InputEvent& key) {
    return key.virtualKey == vkAscii && key.character == ' ';
}
bool Answers(const InputEvent& key) {
    return IsBlank(key) || key.virtualKey == vkReturn || key.virtualKey == vkEnter || key.virtualKey == vkEscape;
}
Unread* Find(WindHandle window) {
    const auto found =
        std::find_if(gUnread.begin(), gUnread.end(), [=](const Unread& one) { return one.window == window; });
    return found == gUnread.end() ? nullptr : &*found;
}
Unread& Add(WindHandle window) {
    Unread* const known = Find(window);
    Unread& its = known ? *known : gUnread.emplace_back(Unread{window});
    its.sinceMs = MilliSecs();
    its.hasBeenRead = false;
    return its;
}

// How long no key had gone down. The texts of input methods come without a time. Escape doesn't count: who hammers on
// it wants to stop something.
uint32_t NotePress(const XKeyEvent& key, bool isEscape) {
    const auto time = static_cast<uint32_t>(key.time);
    const uint32_t now = MilliSecs(), pause = time && gLastTime ? time - gLastTime : now - gLastMs;
    if (!isEscape) gLastTime = time, gLastMs = now;
    return pause;
}

}  // namespace

void WAwaitPause(WindHandle window) {
    Add(window).asks = true;
}
void ForgetUnread(WindHandle window) {
    std::erase_if(gUnread, [window](const Unread& one) { return one.window == window; });
}
void NoteNewWindow(WindHandle window) {
    ForgetUnread(window);
    NoteRaisedWindow(window);
}
void NoteRaisedWindow(WindHandle window) {
    if (const Unread* const its = Find(window); its && its->asks) return;  // his clicks and keys behind it do that
    const auto types = [] { return (gTypes && MilliSecs() - gTextMs < kTypingMs) || IsElsewhere(); };
    if (!(*window)->active && IsDocument(**window) && types()) Add(window);
}
bool IsClickOnUnread(const XEvent& press, WindHandle window) {
    const Unread* const clicked = Find(window);
    if (!press.xany.send_event && clicked && clicked->asks && MilliSecs() - clicked->sinceMs < kPauseMs) return true;
    for (Unread& one : gUnread) one.hasBeenRead |= !one.asks || &one == clicked;
    gTypes = false;
    return false;
}

bool IsAnswerToUnread(const XEvent& press, const WEvent& event) {
    const XKeyEvent& key = press.xkey;
    const bool isModifier = event.input.virtualKey >= vkShift && event.input.virtualKey <= vkScroll;
    if (key.send_event || isModifier) return false;  // another program's, or nothing yet
    const uint32_t pause = NotePress(key, event.input.virtualKey == vkEscape);
    // A blank alone presses a button, and may open a dialog by that.
    gTypes = IsText(event.input) && (gTypes || !IsBlank(event.input));
    if (gTypes) gTextMs = MilliSecs();
    const bool answers = Answers(event.input);
    Unread* const its = Find(event.window);
    // A modal window also gets the keys of those behind it. The first one only shows him that it is there: it has the
    // keys then, but not on every desktop.
    const bool isForAnother =
        event.window == gWM.frontModal && IsDocument(**event.window) && (*event.window)->xWindow != key.window;
    if (isForAnother && !(its && its->takesOthers)) {
        Unread& unread = its ? *its : Add(event.window);
        unread.takesOthers = true;
        unread.hasBeenRead = unread.mayTakeText = false;
        return answers;
    }
    if (!its || its->hasBeenRead) return false;
    // Who goes on with his text after a thought, or holds a key down, hasn't read it either.
    const bool hasPaused = pause >= kPauseMs && MilliSecs() - its->sinceMs >= kPauseMs && event.what != weKeyRepeat;
    its->mayTakeText = hasPaused && !its->asks && gTypes;
    its->hasBeenRead = hasPaused && (answers || !gTypes);
    return answers && !its->hasBeenRead;
}
void NoteTakenKey(WindHandle window) {
    if (Unread* const its = Find(window)) its->hasBeenRead |= its->mayTakeText;
}
