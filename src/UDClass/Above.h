// What classes need from panels that show their values, and from calls whose parameters contain such values.
#pragma once
#include "tdcore/TDImpPtr.h"

class BasicObject;
class VirtualInstrument;

// Draws the object again if it shows a value of a class.
void RedrawClassObject(BasicObject& object);
void RedrawClassObjects(VirtualInstrument& vi);  // for all objects of its panel, if that is loaded
// Visits values in the controls of the loaded panel that its program doesn't have: the value for new elements of
// arrays, and the lists that sets and maps show.
using ControlValueVisit = void (*)(const TDImpPtr& type, void* data, void* argument);
void VisitValuesOfControls(VirtualInstrument& vi, ControlValueVisit visit, void* argument);
// Visits the states of controls that are made of VIs.
void VisitStatesOfControls(VirtualInstrument& vi, ControlValueVisit visit, void* argument);

// Visits the values that are kept for later calls of VIs, once for each call. Visits all of them, and answers the first
// error.
MgErr ForEachRegisteredParams(MgErr (*function)(TDImpPtr& type, void* data, void* argument), void* argument);
