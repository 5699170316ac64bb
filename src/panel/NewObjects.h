// New objects on panels: their place, the place of their label, and the format of numbers. For the UI thread.
#pragma once
#include <string>
#include <string_view>

#include "heapobjs/Actions.h"
#include "heapobjs/Part.h"
#include "mgcore/Path.h"

class Pane;

// Makes a control or a decoration of the class, from one of the engine's templates. It has no owner yet. The middle of
// a control comes to the place, and its label above it. A subpanel is inside its group. Null when there is no such
// class or template.
BasicObject* NewPanelObject(ObjectHeap* heap, Point place, ConstPStr className, int16_t templateId);
// As NewPanelObject, by a qualified name, "library:name", whose last part is the class. With a file, which may be null,
// the control of that name in the file is copied instead; a copy from a type definition follows the definition.
BasicObject* NewPanelObjectByName(ObjectHeap* heap, Point place, const std::string& name, Path file,
                                  int16_t templateId);

// The places run clockwise around the owner, from the upper left corner: above it, to the right, below, to the left.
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
void PlaceLabelByDefault(Part* label, BasicObject* owner);  // at the place in the user's settings

// The text format for a number of the type. Empty: the display's own format.
std::string DefaultFormat(const TDImpPtr& type, bool isIndicator);
MgErr SetDefaultFormat(BasicObject* numeric, const TDImpPtr& type);

// An object for kPlaceAction to place on a pane. The action's point tells where, in the pane's own coordinates as
// always.
struct Placement {
    ConstPStr className;
    int16_t templateId;
    std::string_view text = {};     // the text of a new label
    Path file = nullptr;            // copies the control in this file instead; borrowed
    bool showsLabel = false;        // otherwise the object's label is hidden
    bool isDeferred = false;        // the object is only put on the pane, and the caller finishes it
    BasicObject* placed = nullptr;  // null: there was no such class, template or memory
    Pane* pane = nullptr;           // the pane that the object lies on
};
inline Placement* gPlacement;  // the object that is being placed; null at other times
// Called when an object has come to a pane, a tab control or one of its pages. A text that asks for it is edited at
// once: then the reply has kReplyTrackOn, the path leads on from the owner's step to the text, and the record is for
// kEventAction there.
uint32_t AdoptFocusPath(BasicObject* owner, BasicObject* adopted, DoitStep at, ActionRecord& record);

// Places a new decoration, or a free text. The point is in the window's coordinates. Answers reply bits; kReplyFailed:
// there is no pane at the point, or no object could be made.
uint32_t PlaceDecorationAt(ObjectHeap* heap, Point where, bool undo);
uint32_t PlaceLabelWithText(ObjectHeap* heap, Point where, std::string_view text, bool undo);
uint32_t PlaceLabelAt(ObjectHeap* heap, std::string_view text, Point where);  // undo takes it back
