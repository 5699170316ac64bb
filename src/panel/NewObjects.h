// What new objects of panels begin with: their place and that of their label, and the format of numbers. For the UI
// thread.
#pragma once
#include <string>
#include <string_view>

#include "heapobjs/Actions.h"
#include "heapobjs/Part.h"
#include "mgcore/Path.h"

class Pane;

// A control or a decoration of the class, after one of the engine's templates. Nothing owns it yet. The middle of a
// control comes to the place, and its label above it. A subpanel comes in its group. Null when there is no such class
// or template.
BasicObject* NewPanelObject(ObjectHeap* heap, Point place, ConstPStr className, int16_t templateId);
// The same by a qualified name, "library:name", whose last one is the class. With a file, which may be null, the name
// is that of the control in it, which is copied; what comes from a type definition follows that.
BasicObject* NewPanelObjectByName(ObjectHeap* heap, Point place, const std::string& name, Path file,
                                  int16_t templateId);

// Round its owner, clockwise from the upper left corner: above it, to the right, below, to the left.
enum LabelPlace : int32_t {
    kLabelStays = 0,
    kLabelAboveLeft = 1,
    kLabelAbove = 2,
    kLabelAboveRight = 3,
    kLabelRightTop = 4,
    kLabelRight = 5,
    kLabelRightBottom = 6,
    kLabelBelowRight = 7,
    kLabelBelow = 8,
    kLabelBelowLeft = 9,
    kLabelLeftBottom = 10,
    kLabelLeft = 11,
    kLabelLeftTop = 12,
};
void PlaceLabel(Part* label, BasicObject* owner, LabelPlace place);
void PlaceLabelByDefault(Part* label, BasicObject* owner);  // as the user's settings say

// Of a number's text, for a value of the type. Empty: as the display has it.
std::string DefaultFormat(const TDImpPtr& type, bool isIndicator);
MgErr SetDefaultFormat(BasicObject* numeric, const TDImpPtr& type);

// What kPlaceAction places on a pane. The action's point tells where, in the pane's own coordinates as always.
struct Placement {
    ConstPStr className;
    int16_t templateId;
    std::string_view text = {};     // of a label
    Path file = nullptr;            // a control file, whose control it is instead; borrowed
    bool showsLabel = false;        // else the object's label is hidden
    bool isDeferred = false;        // whoever asked finishes it: it only comes to the pane
    BasicObject* placed = nullptr;  // null: there was no such class, template or memory
    Pane* pane = nullptr;           // where it lies
};
inline Placement* gPlacement;  // of what is being handled; null while nothing is placed
// An object has come to a pane, a tab control or one of its pages. A text that says so is edited at once: the reply has
// kReplyTrackOn then, the path goes on from the owner's step to the text, and the record is for kEventAction there.
uint32_t AdoptFocusPath(BasicObject* owner, BasicObject* adopted, DoitStep at, ActionRecord& record);

// A new decoration, or a text that stands for itself. The point is the window's. Reply bits; kReplyFailed: there is no
// pane there, or no object was made.
uint32_t PlaceDecorationAt(ObjectHeap* heap, Point where, bool undo);
uint32_t PlaceLabelWithText(ObjectHeap* heap, Point where, std::string_view text, bool undo);
uint32_t PlaceLabelAt(ObjectHeap* heap, std::string_view text, Point where);  // can be undone
