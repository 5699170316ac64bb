// The control that the user holds with the mouse. For the UI thread, except for IsBoolTracked.
#pragma once
#include "heapobjs/BasicObject.h"

class VirtualInstrument;

void SetTrackedObj(BasicObject* object);  // null: the button was released
BasicObject* GetTrackedObj();
void LookTracked(BasicObject* object);  // sets it only for drawing, without telling the program
// Sets the object that a remote user of the panel holds.
void SetObjTrackedElsewhere(const void* who, BasicObject* object);
// Whether a user is pressing this Boolean, which isn't reset meanwhile if it is latched. For any thread.
bool IsBoolTracked(const BasicObject* object);
bool IsBoolTracked(const VirtualInstrument* vi, int32_t dcoIndex);  // dcoIndex: its place on the panel
// Whether a user is pressing a latched Boolean that its program has read. It is then reset when the user releases it,
// since a program that handles events won't read it again. state: as for LatchedBoolTxDataHasBeenRead.
bool NoteReadWhileTracked(const VirtualInstrument* vi, int32_t dcoIndex, uint32_t state);

// Whether a held button must repeat its effect now. start: the MilliSecs() tick when it was pressed, at the first call;
// then 0.
bool RepeatTimerDue(uint32_t start, uint32_t intervalMs);
