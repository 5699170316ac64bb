// The main loop of the UI thread: it delivers posted events, runs the programs for the UI thread, and sleeps until it
// is signalled.
#pragma once
#include "windows/EventQueue.h"

class IServiceObject;
IServiceObject* GetMainLoopService();  // the event queue, and the signals for the loop

int32_t RunMainLoop();  // ends with QuitMainLoop; answers its code
void QuitMainLoop(int32_t code);
bool IsQuitRequested();
void DeliverWhatIsPosted();  // delivers posted events after the main loop has ended; runs no programs

inline uint32_t WMainLoop(bool wait) {
    return WMainLoop(wait, 1);
}
// Runs a loop until the variable is set, even if other loops end meanwhile.
void RunLoopUntil(const bool& hasEnded);

// Makes the loops inside the scope count as the main loop.
class NestedRootLoop {
public:
    NestedRootLoop();
    ~NestedRootLoop();
    NestedRootLoop(const NestedRootLoop&) = delete;
    NestedRootLoop& operator=(const NestedRootLoop&) = delete;

private:
    uint32_t m_nesting;
    int32_t m_dialogs;
    WSetupSave m_setup;
};
int32_t NestedRootLoops();  // the number of such scopes
inline bool IsInNestedRootLoop() {
    return NestedRootLoops() != 0;
}
uint32_t LoopNesting();  // the depth of loops: 1 during the work of the main loop itself

void SignalBGTask();  // wakes the main loop; for any thread

// Functions for loops that wait for the display themselves.
bool DoPostedWork();               // false when there was no work
void WaitForWork(int32_t mostMs);  // until there is work, or an event of the display

// Call this repeatedly while waiting on the UI thread, for a program's end or another machine's answer. It does posted
// work, and draws outdated areas, but leaves the user's input for later. It sleeps when there is nothing to do.
void WorkWhileWaiting(int32_t mostMs);

// Sets the function that handles events other than calls.
void SetEventDispatcher(void (*dispatch)(const WEvent& event));

// Write the state to the log, for developers.
void DumpEventQueue();
void DumpWindows();
