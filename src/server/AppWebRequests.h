// The application's properties that tell of its web server, and of those who see its panels.
#pragma once
#include "mgcore/MgTypes.h"

struct PropertyAccess;
MgErr AccessWebProperty(const PropertyAccess& at);
