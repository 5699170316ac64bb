// Every drawing call goes through a back end: for the screen, for print pages, or one that draws nothing.
#pragma once
#include "QXManager/Port.h"

// Declarations are enough, as these types appear here only behind pointers and references.
struct KeptPixmap;
struct PixelBlock;
struct TextRecord;

// Calls without a result: name, parameters, arguments.
#define QX_DRAW_CALLS(CALL)                                                                                  \
    CALL(DSelectNormPen, (uint32_t color, uint32_t bwColor), (color, bwColor))                               \
    CALL(DSelectPen, (int32_t pen, uint32_t bwFore, uint32_t bwBack), (pen, bwFore, bwBack))                 \
    CALL(DSetPixel, (int32_t h, int32_t v), (h, v))                                                          \
    CALL(DMove, (int32_t dh, int32_t dv), (dh, dv))                                                          \
    CALL(DMoveTo, (int32_t h, int32_t v), (h, v))                                                            \
    CALL(DLine, (int32_t dh, int32_t dv), (dh, dv))                                                          \
    CALL(DLineTo, (int32_t h, int32_t v), (h, v))                                                            \
    CALL(DMHLine, (int32_t dh, int32_t dv, int32_t verticalFirst), (dh, dv, verticalFirst))                  \
    CALL(DMHLineTo, (int32_t h, int32_t v, int32_t verticalFirst), (h, v, verticalFirst))                    \
    CALL(DPolyLine, (const Point* points, int32_t last), (points, last))                                     \
    CALL(DPaintPoly, (const Point* points, int32_t last, int32_t shape), (points, last, shape))              \
    CALL(DFrameRect, (const Rect* r), (r))                                                                   \
    CALL(DPaintRect, (const Rect* r), (r))                                                                   \
    CALL(DFrameRoundRect, (const Rect* r, int32_t w, int32_t h), (r, w, h))                                  \
    CALL(DPaintRoundRect, (const Rect* r, int32_t w, int32_t h), (r, w, h))                                  \
    CALL(DPaintFramedRoundRect, (const Rect* r, int32_t w, int32_t h), (r, w, h))                            \
    CALL(DFrameOval, (const Rect* r), (r))                                                                   \
    CALL(DPaintOval, (const Rect* r), (r))                                                                   \
    CALL(DPaintFramedOval, (const Rect* r), (r))                                                             \
    CALL(DPaintHalfOval, (const Rect* r), (r))                                                               \
    CALL(DFrameArc, (const Rect* r, int32_t start, int32_t arc), (r, start, arc))                            \
    CALL(DPaintArc, (const Rect* r, int32_t start, int32_t arc), (r, start, arc))                            \
    CALL(DDrawTextInRect,                                                                                    \
         (const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font, uint64_t colors, \
          uint64_t highlight),                                                                               \
         (r, flags, text, length, font, colors, highlight))                                                  \
    CALL(DDrawTextRec, (TextRecord * text, int32_t barStyle), (text, barStyle))                              \
    CALL(DHiliteRect, (const Rect* r, uint64_t colors, uint64_t bwColors), (r, colors, bwColors))            \
    CALL(DClipChanged, (), ())                                                                               \
    CALL(DSetOrigin, (PackedPoint origin), (origin))                                                         \
    CALL(DSetBaseOrigin, (PackedPoint origin), (origin))                                                     \
    CALL(DPolyLine32, (const Point32* points, int32_t last), (points, last))                                 \
    CALL(DPaintPoly32, (const Point32* points, int32_t last, int32_t shape), (points, last, shape))

// Calls that only the printer, or only the screen, draws in a way of its own: name, parameters, arguments, and the call
// that the other back ends make instead.
#define QX_PRINT_CALLS(CALL)                                                                                  \
    CALL(DPaintRectStyled, (const Rect* r, [[maybe_unused]] int32_t style), (r, style), DPaintRect(r))        \
    CALL(DFrameRoundRectAlt, (const Rect* r, int32_t w, int32_t h), (r, w, h), DFrameRoundRect(r, w, h))      \
    CALL(DPaintRoundRectAlt, (const Rect* r, int32_t w, int32_t h), (r, w, h), DPaintRoundRect(r, w, h))      \
    CALL(DPaintRoundRectStyled, (const Rect* r, int32_t w, int32_t h, [[maybe_unused]] int32_t style),        \
         (r, w, h, style), DPaintRoundRect(r, w, h))                                                          \
    CALL(DFrameOvalAlt, (const Rect* r), (r), DFrameOval(r))                                                  \
    CALL(DPaintOvalAlt, (const Rect* r), (r), DPaintOval(r))                                                  \
    CALL(DPaintOvalStyled, (const Rect* r, [[maybe_unused]] int32_t style), (r, style), DPaintOval(r))        \
    CALL(DSmoothPolyLine, (const Point* points, int32_t last), (points, last), DPolyLine(points, last))       \
    CALL(DSmoothPolyLine32, (const Point32* points, int32_t last), (points, last), DPolyLine32(points, last)) \
    CALL(DFillPoly, (const Point* points, int32_t last, int32_t shape), (points, last, shape),                \
         DPaintPoly(points, last, shape))                                                                     \
    CALL(DFillPoly32, (const Point32* points, int32_t last, int32_t shape), (points, last, shape),            \
         DPaintPoly32(points, last, shape))

// The interface of a back end, built from the two lists above. An entry of QX_DRAW_CALLS becomes a
// pure virtual function, and an entry of QX_PRINT_CALLS gets a body that makes its substitute
// call. For example, DPaintRectStyled ends as DPaintRect(r) and drops the style unless a back end
// overrides it. Inside the class the substitute's name finds the member, not the free function, so
// the call stays with the same object whatever gDrawProcs points to.
class DrawProcs {
public:
// Uses only the name and the parameters; the arguments stand in the list for the forwarding
// functions in DrawProcs.cpp. CALL is undefined after each use, because the next expansion gives
// it another meaning.
#define CALL(name, parameters, arguments) virtual void name parameters = 0;
    // A new entry in this list has to be defined by each back end, or its class stays abstract and
    // cannot be instantiated.
    QX_DRAW_CALLS(CALL)
#undef CALL
#define CALL(name, parameters, arguments, same) \
    virtual void name parameters {              \
        same;                                   \
    }
    QX_PRINT_CALLS(CALL)
#undef CALL
    virtual void DDrawImage(int32_t image, const Rect* source, const Rect* destination, uint64_t colors,
                            uint64_t bwColors, int32_t mask) = 0;  // does the work of IDraw
    // Does the work of IDrawPixels.
    virtual void DDrawPixels(const PixelBlock& block, const uint8_t* mask, bool alpha, const Rect* destination,
                             uint32_t fore, uint32_t back, KeptPixmap* kept) = 0;
    // The empty bodies let a caller make these calls without asking which back end is in use.
    virtual void DBeginResolution(int32_t, int32_t) {}  // horizontal, vertical
    virtual void DEndResolution() {}
    // The back end that draws nothing answers 0 here and gives no warning, so the depth may be
    // asked for without a port.
    virtual int32_t DGetDepth() = 0;
    virtual int32_t DIsBW() = 0;
    virtual int32_t DDrawsPixels() = 0;
    // Returns 0 if there is no such area. Since out may then be left unwritten, DSetClip presets
    // its rectangle with zeros.
    virtual int32_t DGetDrawableRect(Rect* out) = 0;
    virtual void DGetPenLoc(Point* out) = 0;
    // The free DGetClip drops the call when out is null; the free functions of the other getters
    // pass out on as it is.
    virtual void DGetClip(Rect* out) = 0;
    virtual void DGetOrigin(Point* out) = 0;
    virtual void DGetBaseOrigin(Point* out) = 0;
    // IsFadingSlow in Fades.cpp calls this before it starts its clock, so that drawing which still
    // waits is not counted.
    virtual void DFlush() = 0;

protected:
    // Protected and not virtual, so nobody can delete a back end through a DrawProcs pointer. Code
    // that uses a back end does not own it.
    ~DrawProcs() = default;
};

// The forwarding functions read this pointer at each call, so a change takes effect with the very
// next drawing call.
extern DrawProcs* gDrawProcs;  // the back end in use
// References to the base class keep the concrete back ends out of this header; DSetDrawProcs takes
// their addresses.
extern DrawProcs& gScreenDrawProcs;
extern DrawProcs& gPSDrawProcs;

// Has to run again after gPort's image, kind, hidden or printing has changed, since drawing goes
// on with the earlier choice until then. A port without an image gets the back end that draws
// nothing, whatever its kind is.
void DSetDrawProcs();  // chooses the back end for the image of gPort

// The substitute call plays no part in these declarations; it matters only for the bodies in the
// class.
#define CALL(name, parameters, arguments, same) void name parameters;
QX_PRINT_CALLS(CALL)
#undef CALL
void DClipChanged();
void DPolyLine32(const Point32* points, int32_t last);
void DPaintPoly32(const Point32* points, int32_t last, int32_t shape);

// Tells only whether black and white is forced. DIsBW is also true when the back end says so for
// the present port.
bool DGetForceBW();
void DSetForceBW(bool on);  // makes every port count as a black-and-white one

// How a panel is being exported, which drawing, text and printing heed; -1: no panel is.
int32_t DGetOutputMode();
void DSetOutputMode(int32_t mode);
// True for the modes 1, 2, 3, 5, 6 and 7; so -1, 0 and 4 do not count as active.
bool DIsOutputModeActive();

// With drawn false nothing happens. Otherwise the box is filled first and framed after that, and
// the pen stays as the frame needed it.
void DDrawStdBox(const Rect* r, bool drawn);  // draws a box in the desktop's colours
