// Files that are written as a whole.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// Puts the bytes in the place of the file, or makes it. Whoever reads it finds the old content or the new one, also
// after a power failure, and an error leaves the old one. Links stay, and so do permissions unless others are given.
MgErr WriteWholeFile(const std::string& name, std::string_view bytes, const uint32_t* permissions = nullptr);
