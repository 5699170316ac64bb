/*
 * Gives the global object gPanelState its storage.
 */
#include "panel/PanelState.h"

PanelState gPanelState;
