// Controls that look like those of the desktop. Their parts show built-in images for that. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

bool ObjIsSystemControl(const BasicObject* object);
int32_t SystemControlKind(const BasicObject* object);  // see IsDialogControlFromRef; -1 for other controls
enum BooleanLook { kOwnLook = 0, kSystemButton = 1, kSystemRadioButton = 2, kSystemCheckBox = 3 };
// Finds a Boolean's look by the images of its button. The one with the index exceptFor may be another image.
BooleanLook BooleanSystemLook(const BasicObject* boolean, int32_t exceptFor = -1);
// Changes the colour of the parts with this id when a control becomes an indicator, or the other way round. Parts with
// other colours stay the same. The colours are symbolic, and given by their index. True when any part has changed.
bool SwapControlIndicatorColors(BasicObject* object, bool toIndicator, int32_t partID, int32_t controlColor,
                                int32_t indicatorColor);
