// The text of packed versions; the styles stand in the public header.
#pragma once
#include <iosfwd>  // names std::string

#include "mgcore/MgTypes.h"
#include "qxrt/Application.h"

std::string VersionToString(uint32_t version, int32_t style);
