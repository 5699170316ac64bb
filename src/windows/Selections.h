// Text and images that the engine and other programs give each other: the clipboard, and what is selected. For the UI
// thread only.
#pragma once
#include <string>

#include "qxrt/MgTypes.h"

// Texts are in the engine's encoding. Without a display there is neither, and they answer 42.
MgErr TSetClipboard(LStrHandle text);  // copied; null: an empty one
MgErr TGetClipboard(LStrHandle text);
MgErr CopyTextToClipboard(const std::string& text);  // an empty one leaves the clipboard as it is
MgErr WSetPrimarySelection(const char* bytes, int32_t length);
MgErr WGetPrimarySelection(LStrHandle text);
void WCheckClipboardChange();  // sends weNewClipData to the application's window when another program has changed it
// What the clipboard holds, for those who keep their own: the image or the text is new and the caller's; else both are
// 0.
enum ClipboardContent : int32_t { kNoClipboard = 0, kClipboardText = 1, kClipboardImage = 2 };
ClipboardContent WGetExternalClipboard(int32_t* image, LStrHandle* text);

bool HasClipboard();     // anybody's
bool OwnsClipboard();    // what it holds is at hand
bool OthersOfferText();  // there: its bytes may be long in coming, and aren't asked for
enum : int32_t { kPrimarySelection = 0, kClipboardSelection = 1 };
// Takes the X pixmap, unless it fails. png: the same as a file, which most programs ask for; or none. besideText: the
// text that was set before is still offered, too.
MgErr SetSelectionPixmap(int32_t selection, unsigned long pixmap, unsigned long foreground, unsigned long background,
                         std::string png = {}, bool besideText = false);
