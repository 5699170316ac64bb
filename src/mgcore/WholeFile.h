// Writes whole files.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// Replaces the contents of the file, or makes it. Readers find the old contents or the new ones, even after a power
// failure, and an error leaves the old ones. Links stay, and so do permissions unless others are given.
MgErr WriteWholeFile(const std::string& name, std::string_view bytes, const uint32_t* permissions = nullptr);
