// Properties that many controls have for their parts: size, colours, visibility. Each is a pair of numbers, or one of
// the two. Writing answers the changes as ObjReply bits; failures go into the call. For the UI thread.
#pragma once
#include "heapobjs/PropCall.h"

class Cosmetic;
class Label;
struct TextRecord;

enum PropPair : int32_t { kWholePair = 0, kFirstOfPair = 1, kSecondOfPair = 2 };

uint32_t GivePair(const PropCall& call, PropPair which, int32_t first, int32_t second);
// Writes left, top, right and bottom. False when the value is no cluster of four.
bool GiveRect(const QXDataPtr& value, const Rect& r);
// Reads a pair of numbers from the call. Leaves a number unchanged that `which` excludes.
void TakePair(const PropCall& call, PropPair which, int32_t* first, int32_t* second);
// Reads a point, which programs count from the outermost pane, as positions of objects.
Point PointIn(BasicObject* object, const QXDataPtr& pair);

// Width and height of a part. New values are kept between the room that the parts around it need and 16000.
uint32_t PartSizeProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which, PropCall& call);
// The same for any object. owner: the object to redraw.
uint32_t ObjSizeProperty(BasicObject* owner, BasicObject* object, Point least, PropPair which, PropCall& call);
// Foreground and background of a part, or of the text in it.
uint32_t PartColorsProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which, PropCall& call);
uint32_t CosmeticVisibleProperty(Cosmetic* cosmetic, PropCall& call);
uint32_t CosmeticColorsProperty(Cosmetic* cosmetic, PropPair which, PropCall& call);
uint32_t PartTextColorsProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which, PropCall& call);
uint32_t SetPartVisibleProperty(BasicObject* object, int32_t partID, bool visible);

// Colours all of the text, whatever is selected. Null: no change.
void SetWholeTextColors(TextRecord* text, const uint32_t* fore, const uint32_t* back);
// Gives a text the colours that a program has written, of which one may be what it was. A text colour alone counts as
// new where any word has another one. False: nothing changes.
bool ChangeTextColors(Label* label, PropPair which, uint32_t fore, uint32_t back);

// False for values that can't be drawn. The colours of the desktop are valid, and stay symbolic.
bool IsPenColor(uint32_t color);
