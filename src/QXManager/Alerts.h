// For sources that still look for alerts here: they belong to dialogs/Alerts.h, and for lower floors to Above.h.
#pragma once
#include "QXManager/Above.h"
