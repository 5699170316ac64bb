// The way of a value from a control to its program. What the user has entered stands in the control's data; from here
// on the program finds it when it reads the control, and its event structures hear of it. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class FPDCO;

// What a control has answered, of the data controller that it belongs to: a new value is given to the program.
uint32_t DCOCheckReply(BasicObject* controller, uint32_t reply);

void GiveToProgram(FPDCO* controller);  // what the panel shows is the program's input from now on
// For whoever tells of something else before his reply is out: programs read the control then.
void GiveValueAhead(BasicObject* control);
