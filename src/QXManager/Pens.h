// Pens on the screen: each has a graphics context of X that holds its settings, so that selecting it is cheap.
#pragma once
#include "QXManager/Port.h"

struct _XGC;
struct TextRecord;

void DrawMgrInit();  // makes the standard pens; with the display open, or without one
void DrawMgrExit();  // before the display is closed

extern int32_t gGrayPen;     // every other pixel black
extern int32_t gGrayOutPen;  // the same, leaving the pixels between
extern int32_t gPlotPen;     // whoever draws with it sets all of it before

class PenScope {  // the pen that was selected is again at the end
public:
    PenScope() { DSavePen(&m_saved); }
    ~PenScope() { DRestorePen(&m_saved); }
    PenScope(const PenScope&) = delete;
    PenScope& operator=(const PenScope&) = delete;

private:
    PenSel m_saved;
};

void DResetCurPen();                           // the port has changed: the next drawing selects its pen again
void DSetPenTransparent(int32_t pen);          // its pattern leaves alone what it doesn't draw
_XGC* CurrentPenGC(int32_t* width = nullptr);  // null: nothing can be drawn, or should be
bool IsPenHidden();
void DSetGCClip(_XGC* context);  // from the current port
void ClipCurrentPen();

// Selecting for printers, which have no graphics contexts. DGetPenState tells what the pen is like.
void NoteNormPen(uint32_t color, uint32_t bwColor);
bool NotePen(int32_t pen, uint32_t bwFore, uint32_t bwBack);  // false: there is no such one
bool IsPenTransparent();                                      // the current one's pattern

// What the drawing table's slots do on the screen.
void ScreenDrawTextInRect(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font,
                          uint64_t colors, uint64_t highlight);
void ScreenDrawTextRec(TextRecord* text, int32_t barStyle);
void ScreenSelectNormPen(uint32_t color, uint32_t bwColor);
void ScreenSelectPen(int32_t pen, uint32_t bwFore, uint32_t bwBack);
