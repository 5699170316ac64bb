// What the user is asked about printing; QXManager/Above.h has the rest.
#pragma once
#include "qxrt/Windows.h"

class VirtualInstrument;

MgErr VIPageSetup(VirtualInstrument* vi, WindHandle window);  // how its panel is printed
