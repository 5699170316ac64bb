// The colors that controls share with the user's desktop.
#pragma once

void AdaptSystemColors();  // once its library is loaded
