// Panels of an application in the windows of a host: see qxrt/HostWindows.h. For the UI thread.
#pragma once
#include <cstdint>

class ObjectHeap;

struct HostPlace {  // what a program says of the window that its host has for a panel
    uint64_t word = 0, context = 0;
};
struct HostedWindow {
    unsigned long xWindow = 0;  // 0: the panel has a window of its own
    uint32_t style = 0;
};
HostedWindow AttachPanelToHost(const ObjectHeap* panel, const HostPlace& place);
enum class HostedState : uint32_t { kNormal = 1, kMinimized = 2, kMaximized = 3, kClosed = 4 };
void TellHostOfWindow(const ObjectHeap* panel, HostedState state);
void ForgetAppServices(uint64_t context);  // its services end
