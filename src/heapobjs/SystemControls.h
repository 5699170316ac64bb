// Controls that look like those of the desktop: their parts show images of the engine's own for it. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

bool ObjIsSystemControl(const BasicObject* object);
int32_t SystemControlKind(const BasicObject* object);  // see IsDialogControlFromRef; -1 for others
enum BooleanLook { kOwnLook = 0, kSystemButton = 1, kSystemRadioButton = 2, kSystemCheckBox = 3 };
// By the images of its button, of which one may be something else.
BooleanLook BooleanSystemLook(const BasicObject* boolean, int32_t exceptFor = -1);
// When a control becomes an indicator or the other way round: its parts with this id change from the colour for the one
// to that for the other, where they have it. The colours are symbolic ones, by their index. Whether any changed.
bool SwapControlIndicatorColors(BasicObject* object, bool toIndicator, int32_t partID, int32_t controlColor,
                                int32_t indicatorColor);
