// What classes need of the panels that show their values, and of the calls that such values are kept for.
#pragma once
#include "tdcore/TDImpPtr.h"

class BasicObject;
class VirtualInstrument;

// What it shows of a class has changed; objects of other kinds don't care.
void RedrawClassObject(BasicObject& object);
void RedrawClassObjects(VirtualInstrument& vi);  // all of its panel, if that is loaded
// The values that the loaded panel's controls keep beside those of its program: what new elements of arrays get, and
// the lists that sets and maps show.
using ControlValueVisit = void (*)(const TDImpPtr& type, void* data, void* argument);
void VisitValuesOfControls(VirtualInstrument& vi, ControlValueVisit visit, void* argument);
void VisitStatesOfControls(VirtualInstrument& vi, ControlValueVisit visit, void* argument);  // of those made of VIs

// Values that are kept for later calls of VIs, the first one of each call; the first error, after all of them.
MgErr ForEachRegisteredParams(MgErr (*function)(TDImpPtr& type, void* data, void* argument), void* argument);
