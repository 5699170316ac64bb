// The windows that users see of the application's documents. For the UI thread; documents and windows may go at any
// time, so the list is made for each use.
#pragma once
#include <span>
#include <vector>

#include "qxrt/Windows.h"

class VirtualInstrument;

struct WindowFilter {
    std::span<const uint32_t> kinds;  // none: all
    bool exclude = false;             // those kinds
};
class QXWindowList {
public:
    enum Kind : uint32_t { kPanelWindow = 0, kProjectWindow = 6 };
    enum Key : int32_t { kNoKey = -1, kByTitle, kByVIName, kByItemName, kByPath, kAsListed, kByStacking };
    struct Window {
        WindHandle window;
        uint32_t kind;
    };

    void Rebuild(const WindowFilter& filter = {});                                      // front to back
    void AddWindow(WindHandle window, uint32_t kind, const WindowFilter& filter = {});  // once
    // Texts without regard to case. False, and the order stays: keys are given twice, or kByStacking with another one.
    bool Sort(Key primary, Key secondary = kNoKey, Key tertiary = kNoKey, bool reverse = false);
    const std::vector<Window>& Windows() const { return m_windows; }

private:
    std::vector<Window> m_windows;
};

class AutoSuspendAllNonModalInput {  // of panels, whose events wait while something else is modal
public:
    AutoSuspendAllNonModalInput();
    ~AutoSuspendAllNonModalInput();
    AutoSuspendAllNonModalInput(const AutoSuspendAllNonModalInput&) = delete;
    AutoSuspendAllNonModalInput& operator=(const AutoSuspendAllNonModalInput&) = delete;

private:
    std::vector<VirtualInstrument*> m_suspended;  // their windows may be closed meanwhile
};

// The panels at the end of the application's menu "Window".
void RebuildWindowsMenu();
bool ActivateWindowOfMenu(int32_t position);  // false: that item is none of them
