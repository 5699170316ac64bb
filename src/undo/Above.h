// What undo asks of the menus of panels. For the UI thread.
#pragma once
#include <cstdint>

// Answers which menu a copy in a shortcut menu stands for. -1: the menu belongs to a plug-in, whose choices undo
// doesn't know.
int32_t MenuThatItStandsFor(int32_t menuID);
