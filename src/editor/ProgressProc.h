// Who hears how far a load is: a dialog, unless somebody else wants to know. For the UI thread.
#pragma once
#include "linker/Above.h"

// Its answer is one of ProgressAnswer. Nothing is called while the setting suppressAllProgressProcs is on.
using ProgressProc = int32_t (*)(void* data, LoadStep step, const LinkIdentity& item, const PathRef& path);
bool InstallProgressProc(ProgressProc procedure, void* data);  // false: there is one
void* RemoveProgressProc();                                    // its data; null, and a report, when there is none
