// Replaces values whose class has changed. A value may be loaded before its class: then it belongs to a placeholder,
// and keeps its data in saved form. When the class is loaded, such values become values of the class wherever they are:
// in the memory of programs and their panels, in the defaults of other classes, and in parameters that are kept for
// calls. The same happens when a changed class replaces another one. Programs that run keep their values until they
// have ended.
#pragma once
#include "UDClass/OMUDClass.h"

class VirtualInstrument;

// Replaces all such values within a value of any type. Answers the first error; values with an error stay as they are.
MgErr FindAndReplaceDataForUDClass(const TDImpPtr& type, void* data, const OMUDClass& former);
MgErr FindAndReplaceDataForUDClassInVI(VirtualInstrument& vi, const OMUDClass& former);
void ReplaceAllClassData();  // for all replaced classes; on the UI thread

// Counts values of the class, also within the data of others. Null: values of all classes, without those inside of
// them.
uint32_t CountUDClassData(const TDImpPtr& type, void* data, const OMUDClass* udClass);
uint32_t CountUDClassDataInVI(VirtualInstrument& vi, const OMUDClass* udClass);
MgErr ResetUDClassDataInVI(VirtualInstrument& vi);  // sets all values of classes to the defaults of their types
