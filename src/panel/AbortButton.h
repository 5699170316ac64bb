// The abort button of the toolbar, to which whoever installs the engine may give another picture and another tip: the
// resource folder then has "oskvaneassets/oskvane.ini", and the picture beside that. For the UI thread.
#pragma once
#include <string>

#include "qxrt/Rectangles.h"

class VirtualInstrument;

int32_t AlternateResetImage(const VirtualInstrument& vi);   // an image; 0: the usual one serves
std::string GetRunStateTitle(const VirtualInstrument& vi);  // the tip while it runs: which VI will be aborted
