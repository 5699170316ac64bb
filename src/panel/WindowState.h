// What the window of a panel looks like while its program runs, and where it is. For the UI thread.
#pragma once
#include "qxrt/CookieManager.h"
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

// Where a program's window goes when the program starts: OHExtension::pRuntimeType. Files have these numbers.
enum RunTimePosition : int16_t {
    kRunAsItIs = 0,
    kRunCentered = 1,  // on the screen pRuntimeMonitor; 0: where the user is
    kRunMaximized = 2,
    kRunMinimized = 3,
    kRunAtPlace = 4,
};

constexpr uint32_t kRunWindowWhileIdle = 0x800000;  // of heaps: asked for by a program; all panels have it

struct WindowLook {
    uint16_t frame;  // FrameFlags of panel/WindowAreas.h
    uint32_t style;  // WindowStyle
};
extern bool gNoneIsModal;  // of the programs' windows, since a call was suspended
// As the VI was saved with it, and whatever may not be left out.
WindowLook ComputeWindowLook(const ObjectHeap* heap);

enum WindowStateChange : uint8_t {
    kRefreshLook,   // the window stays in its place
    kEnterRunLook,  // the program begins: the window goes where it was told to, and its panes to their beginning
    kLeaveRunLook,  // back to where it was before
};
// Nothing happens without a window. Within another change it is put off, a refresh left out.
void SetVIWindowState(ObjectHeap* heap, WindowStateChange change);

void ShowMenuBar(ObjectHeap* heap, bool show);                       // of a program that has one
void SetHiddenByHost(ObjectHeap* heap, bool menuBar, bool toolbar);  // in the next window that opens

// Window and buttons follow the program from now on; soon after it begins, ends or waits.
void ShowRunState(VirtualInstrument& vi);
// Where nobody opens panels by hand: that of each program that is run opens, as long as the notifier lives.
MagicCookie OpenPanelsOfRuns();

void CenterOnItsScreen(WindHandle window);
void MaximizeOnScreenForRun(ObjectHeap* heap);  // that on which the panel's runs are to be; it has a window
// The screen with the middle of the window, from 1.
int16_t ScreenOfWindow(WindHandle window);
