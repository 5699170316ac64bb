// Objects that the user copies: a hidden VI has copies of them on its panel, all of them selected. Other programs get
// an image. Texts and images that come to the clipboard lie there as objects, too. For the UI thread.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "tdcore/QXDataPtr.h"

class BasicObject;
class ObjectHeap;
class VirtualInstrument;

enum ClipboardKind : int32_t {
    kNothingCopied = 0,
    kObjectsCopied = 1,
    kConnectorPaneCopied = 2,
    kTextCopied = 4,
    kPictureCopied = 5,  // or nothing but decorations and comments
    kValuesCopied = 6,   // controls, for their values
    kDiagramObjectsCopied = 7,
};
// Waits for the bytes of a text that another program has there.
std::string TextOnClipboard();                                                // anybody's; empty for none
ClipboardKind GetClipboardKind(const std::string& text = TextOnClipboard());  // a text that has come there since counts
void SetClipboardKind(ClipboardKind kind);
VirtualInstrument* ClearClipboard(uint64_t context);  // whose panel is empty now; null when that fails

// What is selected, for kCutCommand and kCopyCommand, and kCutDataItem and kCopyDataItem, which copy values without
// what was typed as a password. Cut objects stay: who asked takes them away. Reply bits.
uint32_t CopySelectionToClipboard(ObjectHeap* heap, int32_t command);
// Of one control, without passwords, and as it lies there: who copies only a piece of it shortens it, and then tells
// the clipboard's kind. Without data when something else has been copied since; the last one doesn't ask other
// programs.
MgErr CopyValueToClipboard(BasicObject* control);
QXDataPtr ValueOnClipboard(const std::string& text = TextOnClipboard());
QXDataPtr LastCopiedValue();
MgErr PutTextOnClipboard(const std::string& text);
MgErr PutImageOnClipboard(int32_t image);  // whose owner the caller stays
MgErr RefreshClipboardImage();             // other programs get one of what lies there now
bool CanPaste(const ObjectHeap* heap);

// Both lie on panels; a group has the values of what is in it.
MgErr CopyPanelValue(const BasicObject* source, BasicObject* copy, bool removesPasswords);
// The copy gets the keys that the sources have on their panel: those that are free on its own, or all of them.
MgErr CopyHotKey(const std::vector<BasicObject*>& sources, BasicObject* copy, bool replace);
