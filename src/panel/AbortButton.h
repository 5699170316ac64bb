// The abort button of the toolbar. Whoever installs the engine may give it another picture and another tip, by a file
// "oskvaneassets/oskvane.ini" in the resource folder, with the picture beside it. For the UI thread.
#pragma once
#include <string>

#include "qxrt/Rectangles.h"

class VirtualInstrument;

int32_t AlternateResetImage(const VirtualInstrument& vi);   // the button's picture; 0: the usual one
std::string GetRunStateTitle(const VirtualInstrument& vi);  // the tip while the VI runs: which VI will be aborted
