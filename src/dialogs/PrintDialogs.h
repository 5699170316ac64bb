// Dialogs about printing; QXManager/Above.h declares others.
#pragma once
#include "qxrt/Windows.h"

class VirtualInstrument;

MgErr VIPageSetup(VirtualInstrument* vi, WindHandle window);  // asks how the VI's panel is printed
