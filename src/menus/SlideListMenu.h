// The list of a field, which looks like the field. It opens below the field, or above. For the UI thread.
#pragma once
#include "menus/Menus.h"

MgErr NewSlideListMenu(BaseMenu** out, ConstPStr title, int32_t menuID);
