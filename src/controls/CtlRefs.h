// References to controls, and their classes. Strict references also tell the type of the control's value. For the UI
// thread.
#pragma once
#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

class BasicObject;
class StdRefNum;

bool IsStrictCtlObject(const BasicObject* control);     // as a Boolean that latches, or a cluster with one
bool CtlRefUsesPlainClass(const BasicObject* control);  // the class alone tells the type of the value
TDOMIdImpPtr GetCtlRefClassId(BasicObject* control);    // null when there is none; also the next
TDOMIdImpPtr MakeStrictCtlRefClass(int32_t controlClass, const TDImpPtr& type);

// The control of a reference shows the control that it is for, or an icon: this switches between them. Answers reply
// bits. The second function is for references to any control, which have no control to show.
uint32_t ToggleCtlRefStyle(StdRefNum* refnum);
uint32_t ToggleCtlClassRefStyle(StdRefNum* refnum);
