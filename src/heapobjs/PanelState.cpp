/*
 * Defines the shared gPanelState; as a global it starts with its switches off.
 */
#include "heapobjs/PanelState.h"

PanelState gPanelState;
