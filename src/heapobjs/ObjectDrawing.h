// Draws the objects of panels: their parts, the background behind them, and the grey of disabled objects. For the UI
// thread.
#pragma once
#include "heapobjs/BasicObject.h"

class Pane;

enum DrawState : int32_t {
    kDrawBlinkOn = 1,  // highlights the parts that show the value
    kDrawAll = 4,
    kDrawModifier = 64,  // combined with kDrawAll
    kDrawOther = 8,
};
constexpr uint32_t kCanvasColor = 0xE2E2E2;  // the colour where no object is opaque

int32_t CheckDrawState(const ObjectHeap* heap, int32_t state);  // the valid state for drawing
void DrawPart(BasicObject* object, void* data, BasicObject* part, int32_t state);
bool IsBlinkPart(const BasicObject* object, int32_t partID);  // whether the part shows the object's value

// Whether the object meets the area that is being drawn. The port must have the object's coordinates.
bool ObjNeedsDraw(BasicObject* object);
bool DrawsEverywhere();  // whether objects outside of that area are drawn, too

// The colour behind an object: the first opaque one of its owners. The outputs tell where it comes from, and may be
// null.
uint32_t GetObjCanvasColor(const BasicObject* object, uint32_t defaultColor, ObjectHeap** outHeap = nullptr,
                           const BasicObject** outObject = nullptr);
void SelectFramePen(const BasicObject* object);         // black or white, so that a frame around the object is visible
bool IsPaneSeenThrough(const Pane* pane);               // whether the pane's panel is in a transparent subpanel
uint32_t PanelBackgroundColor(const ObjectHeap* heap);  // the colour of the panel's first pane
// Checks an array of records {double value, uint32_t colour}: kErrBadValue when a colour can't be drawn. Null for an
// empty list.
MgErr ValidateColorList(UHandle colors);
void PaintRectOrGreyOut(const Rect& r, uint32_t color, bool greyOut);
void PaintBackgroundFromOwner(BasicObject* object, const Rect& r, uint32_t color, bool greyOut);
void PaintContentBackground(BasicObject* object, const Rect& r, uint32_t color, bool greyOut);
void PaintBackgroundInContainer(BasicObject* object, const Rect& r, uint32_t color, bool greyOut);
void DrawImageOrGreyed(int32_t image, const Rect& r, bool greyOut);  // greyOut: draws only every other pixel
// Draws the pane's background image for that rectangle into a new pixmap. 0 when the pane has no image.
int32_t RenderPaneBackgroundImage(Pane* pane, const Rect& r);
// Redraws the objects in front of this one. Typing needs that, since it draws its text at once, over these objects.
void RedrawWhatCovers(BasicObject* object);
// Whether other objects, or perhaps a notice, lie over the rectangle, which has the object's coordinates.
bool IsCovered(BasicObject* object, const Rect& r);
void GreyOutObj(BasicObject* object);  // call it after drawing; does nothing unless the object is greyed
bool HasGreyedAncestor(const BasicObject* object);
bool MustGreyOut(BasicObject* object);  // whether it is greyed itself, not through its owner

// Draws a cluster: its frame and its other parts, and the objects in its pane.
void DrawClusterParts(BasicObject* cluster, void* data, int32_t state);

// Shows a new value of a running program, if the panel is visible. Some controls couldn't draw all of it later.
uint32_t oDisplayVal(BasicObject* object, const void* old, const void* value, int32_t form);
// Notes that a control has a value that wasn't shown. Graphs, pictures, sets and maps, which keep data beside their
// value, get a mark, also inside the control: they look at the value when they are drawn.
constexpr uint32_t kDisplayPending = 0x800000;  // a bit of their flags
constexpr uint32_t kPictureErases = 0x20000;    // a bit of a picture's flags: a new value replaces the old drawing
void MarkForDisplay(BasicObject* control);
