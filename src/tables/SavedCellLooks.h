// Reads the looks of cells that panels have saved. For the UI thread.
#pragma once
#include <vector>

#include "saveload/SaveLoadErr.h"
#include "tables/CellLooks.h"

class LoadFormat;

// Reads the looks as they are saved. The caller checks them, and finds the fonts by their numbers.
SaveLoadErr LoadCellLooks(LoadFormat& reader, std::vector<CellLook>* looks);
