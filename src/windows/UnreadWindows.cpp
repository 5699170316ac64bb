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
    WindHandle window;  // may be gone
    uint32_t sinceMs;
    bool asks;  // other windows take clicks at once
};
std::vector<Unread> gUnread;
uint32_t gLastTime;   // of the X server, at which a key went down
uint32_t gTextMs;     // a MilliSecs() tick, at which that was a character
bool gTypes = false;  // and nothing else came since

bool IsText(const InputEvent& key) {
    constexpr uint32_t kOfCommands = kControlModifier | kMenuModifier | kAltModifier;
    const bool isCharacter = key.virtualKey == vkAscii || key.virtualKey == vkUnicodeChar ||
                             key.virtualKey == vk2ByteChar || key.virtualKey == vk4ByteChar;
    return isCharacter && key.character >= ' ' && !(key.modifiers & kOfCommands);
}
bool Answers(const InputEvent& key) {
    const bool isBlank = key.virtualKey == vkAscii && key.character == ' ';
    return isBlank || key.virtualKey == vkReturn || key.virtualKey == vkEnter || key.virtualKey == vkEscape;
}
void Forget(WindHandle window) {
    std::erase_if(gUnread, [window](const Unread& one) { return one.window == window || !WIsWindow(one.window); });
}

void Add(WindHandle window, bool asks) {
    Forget(window);
    gUnread.push_back({window, MilliSecs(), asks});
}

}  // namespace

void WAwaitPause(WindHandle window) {
    Add(window, true);
}
void NoteNewWindow(WindHandle window) {
    Forget(window);
    NoteRaisedWindow(window);
}
void NoteRaisedWindow(WindHandle window) {
    const auto types = [] { return (gTypes && MilliSecs() - gTextMs < kTypingMs) || IsElsewhere(); };
    if (!(*window)->active && IsDocument(**window) && types()) Add(window, false);
}
bool IsClickOnUnread(const XEvent& press, WindHandle window) {
    const auto isTooEarly = [window](const Unread& one) {
        return one.window == window && one.asks && MilliSecs() - one.sinceMs < kPauseMs;
    };
    if (!press.xany.send_event && std::any_of(gUnread.begin(), gUnread.end(), isTooEarly)) return true;
    gUnread.clear();
    gTypes = false;
    return false;
}

bool IsAnswerToUnread(const XEvent& press, const WEvent& event) {
    const XKeyEvent& key = press.xkey;
    if (key.send_event) return false;  // another program's
    const uint32_t pause = static_cast<uint32_t>(key.time) - std::exchange(gLastTime, static_cast<uint32_t>(key.time));
    const bool isModifier = event.input.virtualKey >= vkShift && event.input.virtualKey <= vkScroll;
    if (!isModifier) gTypes = IsText(event.input);
    if (gTypes) gTextMs = MilliSecs();
    // A modal window also gets the keys of those behind it.
    const bool isForAnother =
        event.window == gWM.frontModal && IsDocument(**event.window) && (*event.window)->xWindow != key.window;
    const auto found =
        std::find_if(gUnread.begin(), gUnread.end(), [&](const Unread& one) { return one.window == event.window; });
    const bool isUnread = found != gUnread.end();
    if (isUnread && !isForAnother && pause >= kPauseMs && MilliSecs() - found->sinceMs >= kPauseMs) {
        gUnread.erase(found);
        return false;
    }
    return (isUnread || isForAnother) && Answers(event.input);
}
