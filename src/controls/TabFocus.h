// The order in which Tab goes through the controls of a tab control: that of the panel, on the page that shows. For the
// UI thread.
#pragma once
#include "heapobjs/Actions.h"

class TabControl;

// The control behind, or in front of, another one on the page. Null stands for the page's edge: the first and the last
// control follow it. wrap: the first follows the last one. Null when there is none.
BasicObject* TCPageNextDDO(const TabControl* tabs, const BasicObject* control, bool wrap);
BasicObject* TCPagePrevDDO(const TabControl* tabs, const BasicObject* control, bool wrap);
// Moves the focus to the next control that takes keys, or to the one before, as the key in the record says.
uint32_t FocusOnPage(TabControl* tabs, bool wrap, ActionRecord& record);
