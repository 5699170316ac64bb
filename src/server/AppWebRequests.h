// The application's properties for its web server, and for the viewers of its panels.
#pragma once
#include "mgcore/MgTypes.h"

struct PropertyAccess;
MgErr AccessWebProperty(const PropertyAccess& at);
