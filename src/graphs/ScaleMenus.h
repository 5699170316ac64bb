// The items of a shortcut menu over a scale: the places and colours of its markers, and whether it is logarithmic. For
// the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class Scale;

void AddScaleMenuItems(Scale* scale, ActionRecord& record);  // record.where: the place of the click
// False: the item isn't one of these. Otherwise *reply has reply bits.
bool DoScaleMenuItem(Scale* scale, int32_t item, const ActionRecord& record, uint32_t* reply);
// Does both for a slide, a knob or a colour ramp, where the menu is opened over its scale.
uint32_t ScaleMenuOfControl(Scale* scale, ActionRecord& record);
