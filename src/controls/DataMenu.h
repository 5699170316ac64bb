// The items that the shortcut menus of all controls have: they reset, copy and paste the value, and show the
// description. For the UI thread.
#pragma once
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"

class DDO;

uint32_t DataMenuPopUp(DDO* control, ActionRecord& record);  // called like InternalPopUp
