// The pictures that libraries have of their own. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class QXLibrary;

int32_t NewLibraryIcon(QXLibrary& library);  // an image of the caller's; 0: it has none, or a damaged one
