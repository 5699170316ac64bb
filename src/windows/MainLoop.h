// The life of the UI thread: it delivers posted events, runs the programs of the user interface's execution system, and
// sleeps until somebody signals it.
#pragma once
#include "windows/EventQueue.h"

class IServiceObject;
IServiceObject* GetMainLoopService();  // the queue, and the wake-ups

int32_t RunMainLoop();  // until QuitMainLoop; its code
void QuitMainLoop(int32_t code);
bool IsQuitRequested();
void DeliverWhatIsPosted();  // after the main loop's end; programs don't run

inline uint32_t WMainLoop(bool wait) {
    return WMainLoop(wait, 1);
}
// For who knows himself when it ends: whatever else runs in it and ends meanwhile, it goes on.
void RunLoopUntil(const bool& hasEnded);

// As long as it lives, the loops inside it count as the main one.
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
int32_t NestedRootLoops();  // how many there are
inline bool IsInNestedRootLoop() {
    return NestedRootLoops() != 0;
}
uint32_t LoopNesting();  // how many of these calls are under way, one in the work of the main loop

void SignalBGTask();  // from any thread: there is something to do

// For loops that wait for the display themselves.
bool DoPostedWork();               // what was signalled; false: nothing
void WaitForWork(int32_t mostMs);  // until there is some, or an event of the display

// One turn of who waits on the UI thread until a program has ended, or another machine has answered: does what was
// posted, and draws what has changed or was covered. What the user does comes afterwards. Sleeps when there was nothing
// to do.
void WorkWhileWaiting(int32_t mostMs);

// Gets the events that are no calls. Who owns the windows sets it.
void SetEventDispatcher(void (*dispatch)(const WEvent& event));

// For developers, as messages.
void DumpEventQueue();
void DumpWindows();
