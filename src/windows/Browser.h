// Showing pages in the user's browser.
#pragma once
#include "mgcore/MgTypes.h"

MgErr WWWOpenURLInBrowser(const char* url);
