// The clipboard for objects of panels. A hidden VI has copies of them on its panel, all of them selected. Other
// programs get an image. Texts and images from the clipboard are put on that panel as objects, too. For the UI thread.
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
    kPictureCopied = 5,  // also for copies of only decorations and comments
    kValuesCopied = 6,   // controls that were copied for their values
    kDiagramObjectsCopied = 7,
};
// The clipboard's text, whichever program has put it there; empty for none. Waits for the other program to send it.
std::string TextOnClipboard();
ClipboardKind GetClipboardKind(const std::string& text = TextOnClipboard());  // a newer text of another program counts
void SetClipboardKind(ClipboardKind kind);
VirtualInstrument* ClearClipboard(uint64_t context);  // empties the clipboard's panel; null when that fails

// Copies the selection, for kCutCommand and kCopyCommand, or its values without passwords, for kCutDataItem and
// kCopyDataItem. Cut objects stay: the caller takes them away. Answers reply bits.
uint32_t CopySelectionToClipboard(ObjectHeap* heap, int32_t command);
// CopyValueToClipboard copies a control's value, without passwords, to the clipboard's panel. A caller who copies only
// a piece of it shortens the value there, and then sets the clipboard's kind. The two functions that follow find the
// value; it has no data when something else has been copied since. LastCopiedValue doesn't ask other programs.
MgErr CopyValueToClipboard(BasicObject* control);
QXDataPtr ValueOnClipboard(const std::string& text = TextOnClipboard());
QXDataPtr LastCopiedValue();
MgErr PutTextOnClipboard(const std::string& text);
MgErr PutImageOnClipboard(int32_t image);  // the caller keeps the image
MgErr RefreshClipboardImage();             // gives other programs an image of the objects that lie there now
bool CanPaste(const ObjectHeap* heap);

// Copies a value between objects on panels; a group has the values of the objects in it.
MgErr CopyPanelValue(const BasicObject* source, BasicObject* copy, bool removesPasswords);
// Binds the keys of the sources to a copy: those that are free on its panel, or with replace all of them.
MgErr CopyHotKey(const std::vector<BasicObject*>& sources, BasicObject* copy, bool replace);
