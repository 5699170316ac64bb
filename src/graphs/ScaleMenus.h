// What a shortcut menu has to offer over a scale: where its markers stand and which colours they have, and whether it
// is logarithmic. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class Scale;

void AddScaleMenuItems(Scale* scale, ActionRecord& record);  // record.where: the place of the click
// False: the item is none of them. Else *reply has reply bits.
bool DoScaleMenuItem(Scale* scale, int32_t item, const ActionRecord& record, uint32_t* reply);
