// Pens on the screen. Each has a graphics context of X that holds its settings, so that selecting it is cheap.
#pragma once
#include "QXManager/Port.h"

struct _XGC;
struct TextRecord;

void DrawMgrInit();  // makes the standard pens; the display may be open or not
void DrawMgrExit();  // call it before the display is closed

extern int32_t gGrayPen;     // paints every other pixel black
extern int32_t gGrayOutPen;  // paints every other pixel black, and leaves the others
extern int32_t gPlotPen;     // has no lasting settings: whoever draws with it sets them all

class PenScope {  // selects the former pen again at its end
public:
    PenScope() { DSavePen(&m_saved); }
    ~PenScope() { DRestorePen(&m_saved); }
    PenScope(const PenScope&) = delete;
    PenScope& operator=(const PenScope&) = delete;

private:
    PenSel m_saved;
};

void DResetCurPen();                           // call it when the port changes: the next drawing selects its pen again
void DSetPenTransparent(int32_t pen);          // the pen's pattern then leaves pixels without a bit as they are
_XGC* CurrentPenGC(int32_t* width = nullptr);  // null: nothing can be drawn, or the pen draws nothing
// The lengths of what is drawn and of what is left out, in turn; none for solid lines.
const char* CurrentPenDashes(int* count);
bool IsPenHidden();
void DSetGCClip(_XGC* context);  // sets the clip of the current port
void ClipCurrentPen();

// Selecting pens for printers, which have no graphics contexts. DGetPenState tells what the pen is like.
void NoteNormPen(uint32_t color, uint32_t bwColor);
bool NotePen(int32_t pen, uint32_t bwFore, uint32_t bwBack);  // false: there is no such pen
bool IsPenTransparent();                                      // whether the current pen's pattern is

// Functions of the back end for the screen: see DrawProcs.h.
void ScreenDrawTextInRect(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font,
                          uint64_t colors, uint64_t highlight);
void ScreenDrawTextRec(TextRecord* text, int32_t barStyle);
void ScreenSelectNormPen(uint32_t color, uint32_t bwColor);
void ScreenSelectPen(int32_t pen, uint32_t bwFore, uint32_t bwBack);
