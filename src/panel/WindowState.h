// The look and the place of a panel's window while its program runs. For the UI thread.
#pragma once
#include "qxrt/CookieManager.h"
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

// Where a window goes when its program starts: the values of OHExtension::pRuntimeType, as files have them.
enum RunTimePosition : int16_t {
    kRunAsItIs = 0,
    kRunCentered = 1,  // on the screen pRuntimeMonitor; 0: where the user works
    kRunMaximized = 2,
    kRunMinimized = 3,
    kRunAtPlace = 4,
};

constexpr uint32_t kRunWindowWhileIdle = 0x800000;  // a flag of heaps that programs set; all panels have this look

struct WindowLook {
    uint16_t frame;  // FrameFlags of panel/WindowAreas.h
    uint32_t style;  // WindowStyle
};
extern bool gNoneIsModal;  // set when a call has been suspended: no program's window is modal since
// The look that the VI was saved with, and the areas that its state requires.
WindowLook ComputeWindowLook(const ObjectHeap* heap);

enum WindowStateChange : uint8_t {
    kRefreshLook,   // the window stays in its place
    kEnterRunLook,  // the program starts: moves the window to its place for runs, and scrolls the panes back
    kLeaveRunLook,  // moves the window back to its place before
};
// Does nothing without a window. During another change it is put off, and a refresh is left out.
void SetVIWindowState(ObjectHeap* heap, WindowStateChange change);

void ShowMenuBar(ObjectHeap* heap, bool show);                       // for programs that have a menu bar
void SetHiddenByHost(ObjectHeap* heap, bool menuBar, bool toolbar);  // applies to the next window that opens

// Makes the panel's window and buttons follow the state of its program, soon after each change.
void ShowRunState(VirtualInstrument& vi);
// The closed panel goes to its place for runs again when it opens, unless a program has placed it since the last call.
void ForgetRunLook(ObjectHeap* heap);
void PlaceClosedPanel(ObjectHeap* heap, Point corner);  // for programs; the corner is that of the content
// Opens the panel of each program that starts, as long as the notifier lives. For machines where nobody opens panels by
// hand.
MagicCookie OpenPanelsOfRuns();

void CenterOnItsScreen(WindHandle window);
void MaximizeOnScreenForRun(ObjectHeap* heap);  // on the screen for the panel's runs; the panel needs a window
// The number of the screen with the middle of the window, from 1.
int16_t ScreenOfWindow(WindHandle window);
