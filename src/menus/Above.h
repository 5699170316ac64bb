// What menus need of the windows that they belong to.
#pragma once
#include "qxrt/Windows.h"

// Brings the menus of a panel's window up to date; null: of the active document. 1 when they may open.
int32_t UpdateMenusForWindow(WindHandle window);
