// How a text looks, as the user chooses it. For the UI thread.
#pragma once
#include <string>

// Color and alignment (kAlignRight, kAlignCenter) can be null: then they are not asked for. The font is the caller's to
// dispose of, also when nothing was chosen. False: nothing was. kind: a TextStyleKind whose new texts get the style
// from now on; 0: the user says whether any do.
bool TextStyleDialog(int32_t* font, uint32_t* color, uint32_t* alignment, const std::string& title, int32_t kind = 0);
