// The icons of libraries. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class QXLibrary;

int32_t NewLibraryIcon(QXLibrary& library);  // the caller owns the image; 0 for no icon, or a damaged one
