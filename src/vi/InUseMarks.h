// Which VIs in memory are in use: those whose panel is open and those that nobody calls, with all that they call. They
// have vi2InFlaggedHierarchy. For the UI thread.
#pragma once

class VirtualInstrument;

void UpdateVIInUseMarks();
void PostUpdateVIInUseMarks();                    // soon, and once for many requests
bool IsInUseRootVI(const VirtualInstrument& vi);  // it is in use, and nobody who calls it is
