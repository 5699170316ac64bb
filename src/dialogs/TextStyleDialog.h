// The dialog in which the user chooses the font of a text, and its color and alignment. For the UI thread.
#pragma once
#include <string>

// Shows the dialog. color and alignment (kAlignRight, kAlignCenter) may be null: then the user isn't asked for them.
// The caller disposes of the font, also when nothing was chosen, which is told by false. kind: a TextStyleKind whose
// new texts get this style from now on; 0: the user chooses whether there is one.
bool TextStyleDialog(int32_t* font, uint32_t* color, uint32_t* alignment, const std::string& title, int32_t kind = 0);
