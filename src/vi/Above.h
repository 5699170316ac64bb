// What VIs need from those parts of the engine that know their panels.
#pragma once
#include "mgcore/MgTypes.h"

class BasicObject;
class VirtualInstrument;

BasicObject* VIUIDToObj(VirtualInstrument* vi, uint32_t uid);  // an object of the VI's panel; null when there is none
// Gives a new VI a panel without controls. options tells which parts its window shows, as files have them.
MgErr MakeEmptyPanel(VirtualInstrument& vi, uint16_t options);
void UpdateVIWindowTitle(VirtualInstrument* vi);       // the title of its panel's window
bool IsPanelOpen(const VirtualInstrument& vi);         // the panel shows in a window, or in a subpanel
void ShowPanelOf(VirtualInstrument& vi);               // opens the VI's panel if possible
void ClosePanelsOf(VirtualInstrument& vi);             // closes the windows of the VI and its clones
void EndCallsByReference(VirtualInstrument& vi);       // also ends the reservations that references have made for calls
void ForgetRefsOfVI(const VirtualInstrument* vi);      // the VI leaves memory: references to it are no longer valid
void ForgetProgramMenus(const VirtualInstrument* vi);  // the VI leaves memory
// VIHasRemoteClients: viewers on other machines see the VI's panel, or that of a clone. IsControlledElsewhere: one of
// them operates it, and not the user here.
bool VIHasRemoteClients(const VirtualInstrument* vi);
bool IsControlledElsewhere(const VirtualInstrument* vi);
void ForgetObserversOf(const VirtualInstrument* vi);  // the VI leaves memory
