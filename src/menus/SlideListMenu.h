// The list that belongs to a field: it slides out below it, or above, and may have the plain look of fields. For the UI
// thread.
#pragma once
#include "menus/Menus.h"

MgErr NewSlideListMenu(BaseMenu** out, ConstPStr title, int32_t menuID, bool plainFrame);
