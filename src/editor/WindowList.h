// The windows of the application's documents. Documents and windows may go at any time, so the list is made anew for
// each use. For the UI thread.
#pragma once
#include <span>
#include <vector>

#include "qxrt/Windows.h"

class VirtualInstrument;

struct WindowFilter {
    std::span<const uint32_t> kinds;  // kinds of windows; empty: all
    bool exclude = false;             // lists all windows except these kinds
};
class QXWindowList {
public:
    enum Kind : uint32_t { kPanelWindow = 0, kProjectWindow = 6 };
    enum Key : int32_t { kNoKey = -1, kByTitle, kByVIName, kByItemName, kByPath, kAsListed, kByStacking };
    struct Window {
        WindHandle window;
        uint32_t kind;
    };

    void Rebuild(const WindowFilter& filter = {});                                      // lists them from front to back
    void AddWindow(WindHandle window, uint32_t kind, const WindowFilter& filter = {});  // a window is listed only once
    // Texts are compared without regard to case. False, with the order unchanged, when a key is given twice, or
    // kByStacking together with another key.
    bool Sort(Key primary, Key secondary = kNoKey, Key tertiary = kNoKey, bool reverse = false);
    const std::vector<Window>& Windows() const { return m_windows; }

private:
    std::vector<Window> m_windows;
};

class AutoSuspendAllNonModalInput {  // While a modal window is open, it holds back the events of panels.
public:
    AutoSuspendAllNonModalInput();
    ~AutoSuspendAllNonModalInput();
    AutoSuspendAllNonModalInput(const AutoSuspendAllNonModalInput&) = delete;
    AutoSuspendAllNonModalInput& operator=(const AutoSuspendAllNonModalInput&) = delete;

private:
    std::vector<VirtualInstrument*> m_suspended;  // their windows may be closed meanwhile
};

// Lists the panels at the end of the application's menu "Window".
void RebuildWindowsMenu();
bool ActivateWindowOfMenu(int32_t position);  // false when the item stands for no window
