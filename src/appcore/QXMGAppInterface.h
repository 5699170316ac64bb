// What the managers ask of the application, as this engine answers it.
#pragma once
#include "qxrt/MgTypes.h"

class MGAppInterface;
MGAppInterface* GetQXMGAppInterface();  // made on first use; lives until the memory manager stops

// name: the name of the application, which its settings file and its logs have, too. isTopLevel: it is a program of its
// own, and no library in a host. hasPrograms: its own file has VIs.
void SetApplication(const char* name, bool isTopLevel, bool hasPrograms);

// Opens the file with the engine's texts, qxapp.rsc beside its libraries. Without it texts are empty.
MgErr OpenAppResFile();
void CloseAppResFile();
