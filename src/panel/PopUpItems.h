// What shortcut menus and properties of several kinds of controls switch on and off. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// Of a number, ring or time stamp. 1054 when it has no arrows.
MgErr StdNumIsIncDecVisible(const BasicObject* numeric, bool* visible);
// The radix shows only beside a single number that is no time.
bool StdNumRadixValidForFormat(const BasicObject* numeric);
uint32_t HideRadixIfFormatInvalid(BasicObject* numeric);  // after its format has changed

// A part of the control, with the sign beside it where it has one. Reply bits.
uint32_t TogglePartAndCompanion(BasicObject* control, int32_t partID);

// Switches in the flags of a control, which mean something else in each class.
bool GetControlFlag20(const BasicObject* control);
bool GetControlFlag21(const BasicObject* control);
uint32_t ToggleControlFlag20(BasicObject* colorBox);  // whether it may be transparent
uint32_t ToggleControlFlag21(BasicObject* control);

int32_t ClusterElementCount(const BasicObject* control);  // 1 for what is no cluster
