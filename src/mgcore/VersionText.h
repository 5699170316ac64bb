// Writes packed versions as text; the public header lists the styles.
#pragma once
#include <iosfwd>  // for std::string

#include "mgcore/MgTypes.h"
#include "qxrt/Application.h"

std::string VersionToString(uint32_t version, int32_t style);
