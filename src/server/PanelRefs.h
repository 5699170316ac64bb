// References to VIs and to the controls of their panels, as programs get them with events. Properties and methods don't
// know them yet. See events/Above.h for the functions that make and find them.
#pragma once

class VirtualInstrument;
void ForgetRefsOfVI(const VirtualInstrument* vi);  // which goes
