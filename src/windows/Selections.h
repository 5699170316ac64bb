// Texts and images that the engine exchanges with other programs: the clipboard, and the selected text. For the UI
// thread.
#pragma once
#include <string>

#include "qxrt/MgTypes.h"

// Functions for texts, which have the engine's encoding. Without a display, they answer kErrGeneric.
MgErr TSetClipboard(LStrHandle text);  // copies the text; null: an empty text
MgErr TGetClipboard(LStrHandle text);
MgErr CopyTextToClipboard(const std::string& text);  // does nothing for an empty text
MgErr WSetPrimarySelection(const char* bytes, int32_t length);
MgErr WGetPrimarySelection(LStrHandle text);
// Sends weNewClipData to the application's window when another program has changed the clipboard.
void WCheckClipboardChange();
// Reads the clipboard of other programs. The caller disposes of the new image or text; the other output becomes 0.
enum ClipboardContent : int32_t { kNoClipboard = 0, kClipboardText = 1, kClipboardImage = 2 };
ClipboardContent WGetExternalClipboard(int32_t* image, LStrHandle* text);

bool HasClipboard();   // whether any program has put data there
bool OwnsClipboard();  // whether the data come from the engine itself
// Whether another program offers a text. Doesn't read it, since that can take long.
bool OthersOfferText();
enum : int32_t { kPrimarySelection = 0, kClipboardSelection = 1 };
// Offers a pixmap, which then belongs to the selection, unless this fails. png: the same image as a file, which most
// programs prefer; may be empty.
MgErr SetSelectionPixmap(int32_t selection, unsigned long pixmap, unsigned long foreground, unsigned long background,
                         std::string png = {});
