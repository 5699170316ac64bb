// The order in which Tab goes through the controls of a tab control: that of the panel, on the page that shows. For the
// UI thread.
#pragma once
#include "heapobjs/Actions.h"

class TabControl;

// Behind and in front of that control, or of null the first and the last one; null: there is none. wrap: from the last
// one back to the first.
BasicObject* TCPageNextDDO(const TabControl* tabs, const BasicObject* control, bool wrap);
BasicObject* TCPagePrevDDO(const TabControl* tabs, const BasicObject* control, bool wrap);
// To the next one that takes the keys, or the one before, as the key in the record says.
uint32_t FocusOnPage(TabControl* tabs, bool wrap, ActionRecord& record);
