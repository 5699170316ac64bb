// Dialogs in which users look for the names of I/O name controls. Most are VIs of drivers, which get the control and
// change it themselves. For the UI thread, whose events go on: the control may go meanwhile.
#pragma once
#include <string>
#include <vector>

#include "heapobjs/SelectionLabels.h"

// Of this control, or the refnum that it is in. 7: there is none for such names.
MgErr BrowseNamesByVI(uint32_t control, int32_t tagType, const std::string& tagClass);
MgErr FilterNamesByVI(uint32_t control);  // which instruments are offered

// The engine's own: a list. Empty: the user wants none.
std::string BrowseNames(const std::vector<TextItem>& names, const std::string& current);
