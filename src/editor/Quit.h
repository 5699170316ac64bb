// How the application ends. Everything that wants it to end asks here: the programs are told and may refuse, and then
// the main loop ends. What happens in which order is said above QuitApplication. For the UI thread, but for the posts.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

void PostQuitRequest();    // any thread; served when no dialog is open and the mouse isn't held
void HandleQuitRequest();  // as if the user had chosen it in a menu

// asks: programs may still be told. force: neither told nor asked. keep: what programs find in the event.
void QuitApplication(bool asks, bool force, bool keep = false);

// After the main loop, when it has ended without any of this: programs may still save what they have.
void EndProgramsOfLostDisplay();

// A program that shows no panel has ended, or can't run. Without any panel an application of its own ends when no
// program runs, unless other machines may call some. Any thread.
void NotifyHiddenProgramEnded();
bool IsOpenToOtherMachines(uint64_t context);  // which may call its programs
void SetEndsWithLastPanel(bool on);  // from the end of its start
// A panel that is of use to others alone: it closes when they have. Of the UI thread.
void LetPanelGoWithOthers(VirtualInstrument& vi);
