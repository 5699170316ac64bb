// Tells how far a load is: by a dialog, or by a function that somebody has installed. For the UI thread.
#pragma once
#include "linker/Above.h"

// Answers one of ProgressAnswer. It isn't called while the setting suppressAllProgressProcs is on.
using ProgressProc = int32_t (*)(void* data, LoadStep step, const LinkIdentity& item, const PathRef& path);
bool InstallProgressProc(ProgressProc procedure, void* data);  // false when one is installed already
// Answers the installed function's data; null, and a report, when there is none.
void* RemoveProgressProc();
