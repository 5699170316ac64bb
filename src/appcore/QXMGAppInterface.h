// The answers of this engine to the questions of the managers.
#pragma once
#include "qxrt/MgTypes.h"

class MGAppInterface;
MGAppInterface* GetQXMGAppInterface();  // made on first use; lives until the memory manager stops

// What the application is called, which names its settings file and its logs; and whether it is a program of its own
// rather than a library in a host, and has its VIs in its own file.
void SetApplication(const char* name, bool isTopLevel, bool hasPrograms);

// The file with the texts of the engine, qxapp.rsc beside its libraries. Without it texts are empty.
MgErr OpenAppResFile();
void CloseAppResFile();
