// Opens a VI by its path: into memory, and as far as the caller wants it, to the user. For the UI thread.
#pragma once
#include "linker/LoadState.h"
#include "qxrt/Windows.h"

class PathRef;
class VirtualInstrument;

// Options besides those of LoadState.h, by their bits there. kLoadOpensPanel shows the panel.
constexpr uint64_t kOpenRuns = 0x8;            // also a VI that does not run when it is opened
constexpr uint64_t kOpenTellsRunsEnd = 0x10;   // weCloseBox to the panel's window, when the run that this starts ends
constexpr uint64_t kOpenRunsNot = 0x20;        // not even a VI that runs when it is opened
constexpr uint64_t kOpenActivatesNot = 0x400;  // the panel's window comes behind the others

// A path that isn't absolute only gives a name, which is searched for. window: for the panel, or null for a new one.
// 7: no such file; 13: it is no VI; 1: another kind of document; 1532: the context is closing. Without a panel, which
// the user has been told: 1003: it should run, but can't; 1000: it waits for a user to start it.
MgErr OpenInstrument(uint64_t context, const PathRef& path, VirtualInstrument** vi, uint64_t flags,
                     WindHandle window = nullptr);

// Those that start with the application: its resource file lists their paths ("PTH#" 200), maybe with symbolic folders.
void CallAutoLaunchVIs(uint64_t context);

bool RunsWithoutPanel();  // a program that this has started, and that had no panel to show
