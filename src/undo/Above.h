// What undo asks of the menus of panels. For the UI thread.
#pragma once
#include <cstdint>

// Of a copy that lies in a shortcut menu. -1: it is a plug-in's, whose choices undo doesn't know.
int32_t MenuThatItStandsFor(int32_t menuID);
