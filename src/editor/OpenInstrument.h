// Opens a VI by its path: loads it, and shows or runs it as the caller wants. For the UI thread.
#pragma once
#include "linker/LoadState.h"
#include "qxrt/Windows.h"

class PathRef;
class VirtualInstrument;

// Options in addition to those of LoadState.h, with the same bits as there. kLoadOpensPanel shows the panel.
constexpr uint64_t kOpenRuns = 0x8;            // runs even a VI that isn't set to run when it is opened
constexpr uint64_t kOpenTellsRunsEnd = 0x10;   // sends weCloseBox to the panel's window when this run ends
constexpr uint64_t kOpenRunsNot = 0x20;        // doesn't run even a VI that is set to run when it is opened
constexpr uint64_t kOpenActivatesNot = 0x400;  // the panel's window opens behind the others

// A path that isn't absolute is only a name to search for. window: shows the panel; null: a new window. Error
// kErrNotFound: no such file; kErrWrongFileType: it is no VI; kErrBadArg: it is another kind of document;
// kErrAppCloses: the context is closing. Two errors of VIs without a panel, which the user has been told:
// kErrNotExecutable: it should run, but can't; kErrNotInThisState: it waits for a user to start it.
MgErr OpenInstrument(uint64_t context, const PathRef& path, VirtualInstrument** vi, uint64_t flags,
                     WindHandle window = nullptr);

// Starts the VIs that begin with the application. Its resource file lists their paths ("PTH#" 200), which may begin
// with symbolic folders.
void CallAutoLaunchVIs(uint64_t context);

bool RunsWithoutPanel();  // a program runs that was opened here, and has no panel to show
