// How the user steps numbers and time stamps: with their arrows, the arrow keys, the wheel, and by keys that are bound to
// it. Of a time that is shown it is the field with the caret that changes, of a number the digit before it. For the UI
// thread.
#pragma once
#include "heapobjs/Actions.h"

class DDO;

bool IsStepArrow(int32_t partID);
// Of what a control's Mouse has found: arrows are followed as the control's own, and a click into its text is its, too.
void NumericMouseTarget(DDO* control, DoitStep at, ActionRecord& record, uint32_t action);
// Whether it was an action for the value, which then is done. *reply is what the control has answered so far.
bool NumericFieldDoit(DDO* control, DoitStep at, uint32_t action, ActionRecord& record, uint32_t* reply);
void NumericKeyFocusDoit(DDO* control);  // after a click, where clicks give the focus: all of its text is selected
