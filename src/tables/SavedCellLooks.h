// The looks of cells as panels have them. For the UI thread.
#pragma once
#include <vector>

#include "saveload/SaveLoadErr.h"
#include "tables/CellLooks.h"

class LoadFormat;

// As they stand there: whoever asks checks them, and finds the fonts by their numbers.
SaveLoadErr LoadCellLooks(LoadFormat& reader, std::vector<CellLook>* looks);
