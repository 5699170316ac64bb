// Texts of panels out of files that translators write. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Paths.h"

class VirtualInstrument;

MgErr ImportStringsIntoVI(VirtualInstrument* vi, Path strings, uint32_t options, Path log);
