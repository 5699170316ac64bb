// What VIs ask of those who know their panels.
#pragma once
#include "mgcore/MgTypes.h"

class BasicObject;
class VirtualInstrument;

BasicObject* VIUIDToObj(VirtualInstrument* vi, uint32_t uid);  // of its panel; null when there is none
// Gives a new VI a panel without controls. options: which parts of its window show, as saved with panels.
MgErr MakeEmptyPanel(VirtualInstrument& vi, uint16_t options);
void UpdateVIWindowTitle(VirtualInstrument* vi);       // of its panel
bool IsPanelOpen(const VirtualInstrument& vi);         // in a window of its own, or within another panel
void ShowPanelOf(VirtualInstrument& vi);               // opens it when that is possible
void ClosePanelsOf(VirtualInstrument& vi);             // the windows, also of its clones
void EndCallsByReference(VirtualInstrument& vi);       // and that references reserve it for them
void ForgetRefsOfVI(const VirtualInstrument* vi);      // which leaves memory: they stand for nothing any more
void ForgetProgramMenus(const VirtualInstrument* vi);  // which leaves memory
// Other machines see its panel, or that of a clone; one of them operates it, and not who sits here.
bool VIHasRemoteClients(const VirtualInstrument* vi);
bool IsControlledElsewhere(const VirtualInstrument* vi);
void ForgetObserversOf(const VirtualInstrument* vi);  // which leaves memory
