// The end of the application. Whoever wants it to end asks here: programs are told and may refuse, and then the main
// loop ends. The order is described above QuitApplication. For the UI thread, except for the functions that post.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

void PostQuitRequest();    // any thread; waits while a dialog is open or the mouse is held
void HandleQuitRequest();  // as if the user had chosen it in a menu

// asks: programs are told, if they haven't been yet. force: nobody can refuse. keep: a value that programs get with the
// event.
void QuitApplication(bool asks, bool force, bool keep = false);

// The main loop ends with this code when no host needs the engine any more; with 1 when the display is lost.
constexpr int32_t kHostHasGone = 2;
// Call it after the main loop has ended with such a code: programs may still save their data.
void EndProgramsWithin(uint32_t mostMs);

void ForgetQuitNotifications();  // when the engine ends: programs may have left some

// Call it when a program without a panel has ended, or can't run. When no panel is left, an application that runs by
// itself ends, unless a program runs or other machines may call one. Any thread.
void NotifyHiddenProgramEnded();
bool IsOpenToOtherMachines(uint64_t context);  // other machines may call programs of the context
void SetEndsWithLastPanel(bool on);            // from now on the application ends when it isn't needed any more
// The panel only helps others, and closes when no others are left. For the UI thread.
void LetPanelGoWithOthers(VirtualInstrument& vi);
