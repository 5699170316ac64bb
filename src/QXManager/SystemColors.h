// The colors that controls share with the user's desktop.
#pragma once

void AdaptSystemColors();  // call it when the desktop's library is loaded
