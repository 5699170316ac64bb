// The bodies of controls: a fill with an edge that is raised, sunken or flat. A colour of kNoColor leaves out its part.
// Highlight and shadow are derived from the frame's colour.
#pragma once
#include "QXManager/Colors.h"
#include "qxrt/Drawing.h"

enum ShapeFlags : uint32_t {
    kSunkenShape = 0x100,
    kSwappedTab = 0x200,  // exchanges the two edge colours of a tab
    kPlainShape = 0x400,  // flat rings in the frame's colour
    kSolidShape = 0x800,  // fills everything with the frame's colour
    kOtherGraySide = 0x1000,
    kOtherHalfGray = 0x2000,
    kPlainOnMono = 0x4000,  // these two: plain and solid on black-and-white ports only
    kSolidOnMono = 0x8000,
    kBlackOutline = 0x100000,
    kFramedStyle = 0x400000,
    kInnerShape = 0x800000,   // makes the shape a pixel smaller
    kStyledShape = 0xA00000,  // both bits: the styled look, without a bevel, and shaded on paper
};
enum ShapeDirection : uint32_t {
    kLeftShape = 0x10000,
    kRightShape = 0x20000,
    kLevelShape = 0x30000,
    kUpShape = 0x40000,
    kDownShape = 0x80000,
    kUprightShape = 0xC0000,
};

bool RefusedShape(const Rect* r, const char* message);  // true for an empty rectangle, after reporting it

// Insets the rectangle by the width of its edge, or as far as it has room. Answers by how much.
int32_t InsetByBevel(Rect* r, int32_t width);

// extra: the direction of a groove across the shape, or the shading of the styled look; 0 for none.
void DrawRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawRectShaded(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra,
                    int32_t kind);
void DrawRectFrame(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel);  // draws only the ring
void DrawGroove(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t orientation);

void DrawOval(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawOvalFrame(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel);
// Draws half of the oval that would fill r.
void DrawHalfOval(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t direction);
void DrawRndRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawRndRectTight(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawOblong(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void PaintDisc(const Rect* r);  // fills an oval with all that its outline takes in; DPaintOval leaves gaps
// Draws a ring, or a part of one, within the outline of an oval, without the gaps that several thin rings would leave.
// The width is odd, or becomes so: X draws even ones beside their place.
void DrawBand(const Rect& r, int32_t width, uint32_t color, int32_t start, int32_t extent);
int32_t ShadingAngle(const Rect* r);  // the angle in degrees at which an oval's highlight ends and its shadow begins

bool MakeTri(const Rect* r, uint32_t direction, Point out[3]);
// Draws a triangle. Its first two sides are light and the third dark, or with firstDark the other way round.
void DrawTriCore(const Point corners[3], uint32_t frame, uint32_t fill, uint32_t flags, bool firstDark);
void DrawTri(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t direction);
// shadowLeads: the triangle's first two sides lie at the lower right.
bool IsTriDarkFirst(uint32_t flags, bool shadowLeads);

// Draws a box with a triangle on it.
void DrawTab(const Rect* r, uint32_t light, uint32_t fill, uint32_t flags, uint32_t direction);
// Draws the tab of a page. Its kind is even when the page shows; 2 and 3 are for grayed pages, 4 and 5 for hidden ones.
// side: the side of the page on which the tab lies.
void DrawTab(const Rect* r, uint32_t frame, uint32_t fill, int32_t kind, uint32_t side, bool flat);
void DrawTabSelection(const Rect* r, uint32_t color);  // draws a frame a pixel larger than r
void DrawArrowTowardsDownLeftOrRight(const Rect* r, uint32_t color, uint32_t direction);
