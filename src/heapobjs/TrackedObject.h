// The control that the user holds with the mouse. For the UI thread, but for IsBoolTracked.
#pragma once
#include "heapobjs/BasicObject.h"

class VirtualInstrument;

void SetTrackedObj(BasicObject* object);  // null: none any more
BasicObject* GetTrackedObj();
void LookTracked(BasicObject* object);  // the same while something is drawn: nobody hears of it
// What somebody holds on another machine, who sees the panel there.
void SetObjTrackedElsewhere(const void* who, BasicObject* object);
// Whether the user is pressing this Boolean; from any thread. A latched one isn't reset meanwhile.
bool IsBoolTracked(const BasicObject* object);
bool IsBoolTracked(const VirtualInstrument* vi, int32_t dcoIndex);  // by its place on the panel
// The same for a latched one that its program has read; state: as LatchedBoolTxDataHasBeenRead has it. It goes back
// when the user lets go, since a program that handles events won't read it again.
bool NoteReadWhileTracked(const VirtualInstrument* vi, int32_t dcoIndex, uint32_t state);

// While a button is held whose effect repeats. start: a MilliSecs() tick when it goes down, and 0 from then on. Whether
// it is time again.
bool RepeatTimerDue(uint32_t start, uint32_t intervalMs);
