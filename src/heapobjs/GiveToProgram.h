// Gives the values of controls to their program. An entered value stands in the control's data. From here on, the
// program finds it when it reads the control, and its event structures get an event. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class FPDCO;

// Handles the reply of a controller's control: gives a new value to the program.
uint32_t DCOCheckReply(BasicObject* controller, uint32_t reply);

void GiveToProgram(FPDCO* controller);  // makes the shown value the program's input
// Gives a control's value to the program before its reply has come up. For controls that raise other events first:
// programs read the control when they get those.
void GiveValueAhead(BasicObject* control);
