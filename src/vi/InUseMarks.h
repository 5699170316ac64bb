// Marks the VIs in memory that are in use, by vi2InFlaggedHierarchy: those whose panel is open and those that nobody
// calls, with all VIs that they call. For the UI thread.
#pragma once

class VirtualInstrument;

void UpdateVIInUseMarks();
void PostUpdateVIInUseMarks();                    // soon; many requests cause one update
bool IsInUseRootVI(const VirtualInstrument& vi);  // the VI is in use, and none of its callers is
