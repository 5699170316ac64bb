// What the shortcut menus of all controls offer: to take back, copy and paste their data, and their descriptions. For
// the UI thread.
#pragma once
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"

class DDO;

uint32_t DataMenuPopUp(DDO* control, ActionRecord& record);  // as InternalPopUp
