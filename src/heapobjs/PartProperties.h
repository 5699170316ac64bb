// Properties that many controls have of their parts: how large they are, their colours, whether they show. Each is a
// pair of numbers, or one of the two. What is written answers what has changed, as ObjReply; failures go into the call.
// For the UI thread.
#pragma once
#include "heapobjs/PropCall.h"

class Cosmetic;
struct TextRecord;

enum PropPair : int32_t { kWholePair = 0, kFirstOfPair = 1, kSecondOfPair = 2 };

uint32_t GivePair(const PropCall& call, PropPair which, int32_t first, int32_t second);
// Left, top, right and bottom. False when the value is no cluster of four.
bool GiveRect(const QXDataPtr& value, const Rect& r);
void TakePair(const PropCall& call, PropPair which, int32_t* first, int32_t* second);  // what isn't meant stays

// Its width and height. New ones stay between what the parts around it need and 16000.
uint32_t PartSizeProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which, PropCall& call);
// The same of any object; owner is what is drawn again.
uint32_t ObjSizeProperty(BasicObject* owner, BasicObject* object, Point least, PropPair which, PropCall& call);
// Foreground and background, of the part or of the text in it.
uint32_t PartColorsProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which, PropCall& call);
uint32_t CosmeticVisibleProperty(Cosmetic* cosmetic, PropCall& call);
uint32_t CosmeticColorsProperty(Cosmetic* cosmetic, PropPair which, PropCall& call);
uint32_t PartTextColorsProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which, PropCall& call);
uint32_t SetPartVisibleProperty(BasicObject* object, int32_t partID, bool visible);

// Of all of the text, whatever is selected in it. Null: stays.
void SetWholeTextColors(TextRecord* text, const uint32_t* fore, const uint32_t* back);

// Whether it is a colour that can be drawn. The desktop's are kept as they are.
bool IsPenColor(uint32_t color);
