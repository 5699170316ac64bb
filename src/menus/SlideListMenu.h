// The list that belongs to a field, and looks like it: it slides out below it, or above. For the UI thread.
#pragma once
#include "menus/Menus.h"

MgErr NewSlideListMenu(BaseMenu** out, ConstPStr title, int32_t menuID);
