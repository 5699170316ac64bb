// How the objects of panels draw themselves: which of their parts, with what behind them, and grey when they are
// disabled. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class Pane;

enum DrawState : int32_t {
    kDrawBlinkOn = 1,  // the parts that show the value are highlighted
    kDrawAll = 4,
    kDrawModifier = 64,  // with kDrawAll
    kDrawOther = 8,
};
constexpr uint32_t kCanvasColor = 0xE2E2E2;  // where nothing opaque is

int32_t CheckDrawState(const ObjectHeap* heap, int32_t state);  // the one to draw with
void DrawPart(BasicObject* object, void* data, BasicObject* part, int32_t state);
bool IsBlinkPart(const BasicObject* object, int32_t partID);  // shows the object's value

// Whether any of it lies in what is being drawn. The port has the coordinates of the object.
bool ObjNeedsDraw(BasicObject* object);

// What lies behind an object: the first opaque colour of its owners. Both outputs may be null.
uint32_t GetObjCanvasColor(const BasicObject* object, uint32_t defaultColor, ObjectHeap** outHeap = nullptr,
                           const BasicObject** outObject = nullptr);
void SelectFramePen(const BasicObject* object);         // for a frame around it that is seen there: black or white
bool IsPaneSeenThrough(const Pane* pane);               // of a panel in a subpanel that shows what lies behind itself
uint32_t PanelBackgroundColor(const ObjectHeap* heap);  // of its first pane
// Of an array of records {double value, uint32_t colour}: 1077 when one can't be drawn. Null for none.
MgErr ValidateColorList(UHandle colors);
void PaintRectOrGreyOut(const Rect& r, uint32_t color, bool greyOut);
void PaintBackgroundFromOwner(BasicObject* object, const Rect& r, uint32_t color, bool greyOut);
void PaintContentBackground(BasicObject* object, const Rect& r, uint32_t color, bool greyOut);
void PaintBackgroundInContainer(BasicObject* object, const Rect& r, uint32_t color, bool greyOut);
void DrawImageOrGreyed(int32_t image, const Rect& r, bool greyOut);  // grey: every other pixel of it
// What a pane with an image shows in that rectangle behind its objects: a new pixmap; 0 without an image.
int32_t RenderPaneBackgroundImage(Pane* pane, const Rect& r);
// Typing draws its text at once, also over what lies in front of it: that is to be drawn again.
void RedrawWhatCovers(BasicObject* object);
// Whether other objects, or perhaps a notice, lie over that place, in its coordinates.
bool IsCovered(BasicObject* object, const Rect& r);
void GreyOutObj(BasicObject* object);  // when it has drawn itself; nothing unless it is greyed
bool HasGreyedAncestor(const BasicObject* object);
bool MustGreyOut(BasicObject* object);  // greyed itself, not by what it lies in

// Of a cluster: its frame and whatever else it has, and what lies in its pane.
void DrawClusterParts(BasicObject* cluster, void* data, int32_t state);

// Shows a new value of a running program, when the panel can be seen. Some controls can't draw all of it later.
uint32_t oDisplayVal(BasicObject* object, const void* old, const void* value, int32_t form);
// A value came that wasn't shown: graphs, pictures, sets and maps, which keep more than their value, are marked to look
// at it when they are drawn. Those in the control, or itself.
constexpr uint32_t kDisplayPending = 0x800000;  // of their flags
constexpr uint32_t kPictureErases = 0x20000;    // of those of a picture: what showed before
void MarkForDisplay(BasicObject* control);
