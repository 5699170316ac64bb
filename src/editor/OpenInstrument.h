// Opens a VI by its path: loads it, and shows or runs it as the caller wants. For the UI thread.
#pragma once
#include "linker/LoadState.h"
#include "qxrt/Windows.h"

class PathRef;
class VirtualInstrument;

// A path that isn't absolute is only a name to search for. flags: LoadStateFlags, of which kLoadOpensPanel shows the
// panel. window: shows it; null: a new window. Error kErrNotFound: no such file; kErrWrongFileType: it is no VI;
// kErrBadArg: it is another kind of document; kErrAppCloses: the context is closing. Two errors of VIs without a panel,
// which the user has been told: kErrNotExecutable: it should run, but can't; kErrNotInThisState: it waits for a user to
// start it.
MgErr OpenInstrument(uint64_t context, const PathRef& path, VirtualInstrument** vi, uint64_t flags,
                     WindHandle window = nullptr);

// Starts the VIs that begin with the application. Its resource file lists their paths ("PTH#" 200), which may begin
// with symbolic folders.
void CallAutoLaunchVIs(uint64_t context);

bool RunsWithoutPanel();  // a program runs that was opened here, and has no panel to show
