// Dialogs in which users look for the names of I/O name controls: VIs of drivers, which get the control, or the refnum
// that it is in, and change it themselves. For the UI thread, whose events go on: the control may go meanwhile.
#pragma once
#include <string>

void BrowseNames(uint32_t control, int32_t tagType, const std::string& tagClass);
void FilterNames(uint32_t control);  // lets the user choose which instruments are offered
