// References to controls: of which class they are. Strict ones also tell the type of the control's value. For the UI
// thread.
#pragma once
#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

class BasicObject;
class StdRefNum;

bool IsStrictCtlObject(const BasicObject* control);     // such as a Boolean that latches
bool CtlRefUsesPlainClass(const BasicObject* control);  // which says all of its value
TDOMIdImpPtr GetCtlRefClassId(BasicObject* control);    // null for none, as the next one
TDOMIdImpPtr MakeStrictCtlRefClass(int32_t controlClass, const TDImpPtr& type);

// The control of a reference shows the control that it is for, or an icon: now the other one. Reply bits; the second is
// for references to any control, which have none to show.
uint32_t ToggleCtlRefStyle(StdRefNum* refnum);
uint32_t ToggleCtlClassRefStyle(StdRefNum* refnum);
