/* The library of a dial: a control for a number from 0 to 10, which the user turns with the mouse. */
#include <math.h>
#include <stdlib.h>

#include "qxrt/Drawing.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/PlugInControls.h"

/* A tick for each whole number, both ends included. The scale covers 270 degrees and leaves a gap
   of 90 at the bottom. */
enum { kMost = 10, kTicks = 11 };
static const double kRadians = 3.14159265358979 / 180, kHalfTurn = 135; /* each way from the top, in degrees */

/* The dial's number isn't kept here: Draw is handed it, and Act asks for a pointer to it. */
struct PlugInInstance {
    uint8_t isHeld; /* by the mouse */
};

static PlugInInstance* Create(UHandle type) { /* null for what is no DBL: the panel shows its parts */
    enum { kDouble = 10 };
    const int16_t* const record = (const int16_t*)*type; /* its size, and the type's code under its flags */
    /* The size is checked first, since record[1] lies in bytes 2 and 3. The mask drops the flags:
       0x400A gives 10. calloc starts the dial as not held. */
    return DSGetHandleSize(type) >= 4 && (record[1] & 0xFF) == kDouble ? calloc(1, sizeof(PlugInInstance)) : NULL;
}
static MgErr Dispose(PlugInInstance* dial) {
    free(dial);
    return 0;
}
/* A copy starts as not held, even if the mouse holds the original. Null stays null, so the copy of
   a control without a dial has none either. */
static PlugInInstance* Copy(PlugInInstance* dial) {
    return dial ? calloc(1, sizeof *dial) : NULL;
}

/* Null comes from Create for other types, and leaves the drawing to the panel. */
static MgErr Mode(PlugInInstance* dial, int32_t partID, uint32_t* mode) {
    (void)partID;
    *mode = dial ? kPlugInItself : kPlugInWithPanel;
    return 0;
}
static MgErr DisplayMode(PlugInInstance* dial, int32_t partID, uint32_t* mode) {
    (void)dial, (void)partID;
    *mode = kPlugInRedraws;
    return 0;
}

/* Dividing by 2.0 keeps the half: 0 and 25 give 12.5. */
static double Middle(int32_t from, int32_t to) {
    return (from + to) / 2.0;
}
/* The angle counts clockwise from the top: value 0 lies at -135 degrees, 5 at 0 and 10 at 135.
   Each axis is scaled by its own half length, so a place that isn't square gives an ellipse.
   Values beyond 0 to 10 just turn further, which the needle's base relies on. */
static Point At(const Rect* place, double value, double radius) { /* 0 is the middle, 1 the edge */
    const double angle = (value / kMost * 2 - 1) * kHalfTurn * kRadians;
    const double up = cos(angle) * radius * (place->bottom - place->top) / 2,
                 right = sin(angle) * radius * (place->right - place->left) / 2;
    const Point p = {(int16_t)lround(Middle(place->top, place->bottom) - up),
                     (int16_t)lround(Middle(place->left, place->right) + right)};
    return p;
}
static void Line(const Rect* place, double value, double from, double to) {
    const Point start = At(place, value, from), end = At(place, value, to);
    DMoveTo(start.h, start.v);
    DLineTo(end.h, end.v);
}
static MgErr Draw(PlugInInstance* dial, int32_t partID, int32_t partOrder, uint32_t mode, const void* value,
                  int32_t state, const Rect* place, const PlugInPort* port) {
    (void)partID, (void)partOrder, (void)mode, (void)state, (void)port;
    if (!dial) return 0;
    Rect face = *place;
    /* Leaves a ring for the ticks, which are measured from the whole place: at 100 by 100 the face
       reaches 38 from the middle, and the ticks go from 43 to 49. */
    DInsetRect(&face, 12, 12);
    DSelectNormPen(dial->isHeld ? 0xFFFFFF : 0xF4F4F4, 0xFFFFFF);
    DPaintOval(&face);
    DSelectNormPen(0x404040, 0);
    DFrameOval(&face);
    for (int tick = 0; tick < kTicks; tick++) Line(place, tick, 0.86, 0.98);
    DSelectNormPen(0xC00000, 0);
    /* Without a value the dial is drawn, but no needle. */
    if (!value) return 0;
    /* 3.4 of 10 is 91.8 of the 270 degrees, so the base points lie to either side of the middle,
       across the needle. */
    const double at = *(const double*)value, aside = 3.4; /* a quarter turn */
    const Point needle[] = {At(place, at, 0.72), At(place, at - aside, 0.06), At(place, at + aside, 0.06)};
    DPaintPoly(needle, 2, 0);
    return 0;
}

static MgErr Mouse(PlugInInstance* dial, int32_t partID, int32_t partOrder, uint32_t mode, const Rect* place,
                   PlugInEvent* event, uint32_t* action) {
    (void)dial, (void)partID, (void)partOrder, (void)mode, (void)place;
    *action = event->kind == 1 ? kPlugInTrack : kPlugInNoAction;
    return 0;
}
/* The inverse of At. Right of the middle is 90 degrees: (90 / 135 + 1) / 2 * 10 = 8.33, rounded to
   8.3. In the gap at the bottom the angle is clamped, so the left part gives 0 and the right part
   10; the exact middle gives 5. */
static double ValueAt(const Rect* place, Point where) {
    const double up = (Middle(place->top, place->bottom) - where.v) / (place->bottom - place->top),
                 right = (where.h - Middle(place->left, place->right)) / (place->right - place->left);
    const double degrees = fmin(fmax(atan2(right, up) / kRadians, -kHalfTurn), kHalfTurn);
    return round((degrees / kHalfTurn + 1) / 2 * kMost * 10) / 10; /* in steps of a tenth */
}
/* Follows the mouse once Mouse has answered kPlugInTrack. Other calls return 0 and leave the reply
   as it was. */
static MgErr Act(PlugInInstance* dial, uint32_t after, uint32_t action, PlugInEvent* event, uint32_t* reply) {
    Rect place;
    double* value = NULL;
    if (after || action != kPlugInTrack || !dial) return 0;
    if (GetPIBounds(dial, 0, 0, &place) || GetPIDataPtr(dial, 0, 0, kPlugInNewValue, (void**)&value) || !value)
        return 1;
    const double now = ValueAt(&place, event->where);
    /* Set before the reply is put together, which reads it to decide whether tracking goes on. The
       reply also compares now with the old value, so that is overwritten last. */
    dial->isHeld = event->kind != 2 && event->kind != 5;
    *reply = kPlugInRedraw | (dial->isHeld ? kPlugInTracksOn : 0) | (now != *value ? kPlugInValueChanged : 0);
    *value = now;
    return 0;
}

/* The description file, Dial, names it. */
__attribute__((visibility("default"))) MgErr LoadDial(const char* product, uint32_t version, int32_t number,
                                                      PlugInCallbacks* callbacks, uint32_t size) {
    (void)product, (void)version, (void)number;
    /* Checked before the first write: a smaller table would be written past its end. */
    if (size < sizeof *callbacks) return 1; /* of an engine that asks for less */
    callbacks->create = Create;
    callbacks->dispose = Dispose;
    callbacks->copy = Copy;
    callbacks->mode = Mode;
    callbacks->draw = Draw;
    callbacks->displayMode = DisplayMode;
    callbacks->mouse = Mouse;
    callbacks->act = Act;
    return 0;
}
