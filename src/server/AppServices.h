// Panels of an application in the windows of a host: see qxrt/HostWindows.h. For the UI thread.
#pragma once
#include <cstdint>

class ObjectHeap;

struct HostedWindow {
    unsigned long xWindow = 0;  // 0: the panel has a window of its own
    bool hidesMenuBar = false, hidesToolbar = false;
};
// xWindow: the one that a program wants it to live in; for 0 the host is asked, which gets the word.
HostedWindow AttachPanelToHost(const ObjectHeap* panel, unsigned long xWindow, uint64_t word);
enum class HostedState : uint32_t { kNormal = 1, kMinimized = 2, kMaximized = 3, kClosed = 4 };
void TellHostOfWindow(const ObjectHeap* panel, HostedState state);
void ForgetAppServices(uint64_t context);  // its services end
