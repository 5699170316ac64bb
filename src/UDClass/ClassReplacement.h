// Values may be there before their class: those keep what was saved, and belong to a placeholder. When the class comes,
// they become values of it, wherever they are: in the memory of programs and their panels, in the defaults of other
// classes, and in what is kept for calls. The same happens when another class takes the place of one that has changed.
// Programs that run keep theirs as they are until they have ended.
#pragma once
#include "UDClass/OMUDClass.h"

class VirtualInstrument;

// In a value of any type, and in all that is in it. The first error; such values stay as they are.
MgErr FindAndReplaceDataForUDClass(const TDImpPtr& type, void* data, const OMUDClass& former);
MgErr FindAndReplaceDataForUDClassInVI(VirtualInstrument& vi, const OMUDClass& former);
void ReplaceAllClassData();  // of all former classes; on the UI thread

// Those of the class, also in the data of others; null: those of all classes, without what is in them.
uint32_t CountUDClassData(const TDImpPtr& type, void* data, const OMUDClass* udClass);
uint32_t CountUDClassDataInVI(VirtualInstrument& vi, const OMUDClass* udClass);
MgErr ResetUDClassDataInVI(VirtualInstrument& vi);  // all of them, to the defaults of their types
