// Values may be there before their class: those keep what was saved, and belong to a placeholder. When the class comes,
// they become values of it, wherever they are: in the memory of programs and their panels, in the defaults of other
// classes, and in what is kept for calls. Programs that run keep theirs as they are.
#pragma once
#include "UDClass/OMUDClass.h"

class VirtualInstrument;

// In a value of any type, and in all that is in it. The first error; such values stay as they are.
MgErr FindAndReplaceDataForUDClass(const TDImpPtr& type, void* data, const OMUDClass& placeholder);
MgErr FindAndReplaceDataForUDClassInVI(VirtualInstrument& vi, const OMUDClass& placeholder);
void ReplaceAllClassData();  // of all placeholders whose classes have come; on the UI thread
