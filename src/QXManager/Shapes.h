// The bodies of controls: a fill with an edge that is raised, sunken or flat. A colour of kNoColor leaves that part
// out. Highlight and shadow are made of the frame's colour.
#pragma once
#include "QXManager/Colors.h"
#include "qxrt/Drawing.h"

enum ShapeFlags : uint32_t {
    kSunkenShape = 0x100,
    kSwappedTab = 0x200,  // a tab's two edge colours change places
    kPlainShape = 0x400,  // flat rings in the frame's colour
    kSolidShape = 0x800,  // nothing but the frame's colour
    kOtherGraySide = 0x1000,
    kOtherHalfGray = 0x2000,
    kPlainOnMono = 0x4000,  // plain and solid on black-and-white ports
    kSolidOnMono = 0x8000,
    kBlackOutline = 0x100000,
    kFramedStyle = 0x400000,
    kInnerShape = 0x800000,   // a pixel smaller
    kStyledShape = 0xA00000,  // both bits: without a bevel, shaded on paper
};
enum ShapeDirection : uint32_t {
    kLeftShape = 0x10000,
    kRightShape = 0x20000,
    kLevelShape = 0x30000,
    kUpShape = 0x40000,
    kDownShape = 0x80000,
    kUprightShape = 0xC0000,
};

bool RefusedShape(const Rect* r, const char* message);  // an empty one, after reporting it

// Insets by the width of the edge, or by what the rectangle has room for; that is the result.
int32_t InsetByBevel(Rect* r, int32_t width);

// extra: where a groove across the shape runs, or the shading of the styled look; 0 for none.
void DrawRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawRectShaded(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra,
                    int32_t kind);
void DrawRectFrame(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel);  // a ring
void DrawGroove(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t orientation);

void DrawOval(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawOvalFrame(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel);
void DrawHalfOval(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t direction);  // half of r's
void DrawRndRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawRndRectTight(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawOblong(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void PaintDisc(const Rect* r);  // an oval with all that its outline takes in; DPaintOval leaves some of that
// A ring, or a part of one, within the outline of the oval. Rings of a pixel in each other would leave gaps. Its width
// is odd, or becomes so: X draws the others beside their place.
void DrawBand(const Rect& r, int32_t width, uint32_t color, int32_t start, int32_t extent);
int32_t ShadingAngle(const Rect* r);  // degrees, where an oval's highlight ends and its shadow begins

bool MakeTri(const Rect* r, uint32_t direction, Point out[3]);
// The first two sides are light and the third dark, or with firstDark the other way round.
void DrawTriCore(const Point corners[3], uint32_t frame, uint32_t fill, uint32_t flags, bool firstDark);
void DrawTri(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t direction);
bool IsTriDarkFirst(uint32_t flags, bool shadowLeads);  // shadowLeads: its first two sides lie at the lower right

// A box with a triangle on it.
void DrawTab(const Rect* r, uint32_t light, uint32_t fill, uint32_t flags, uint32_t direction);
// A page's tab. Its kind is even when the page shows; 2 and 3 are for grayed pages, 4 and 5 for hidden ones. side: of
// the page, on which the tab lies.
void DrawTab(const Rect* r, uint32_t frame, uint32_t fill, int32_t kind, uint32_t side, bool flat);
void DrawTabSelection(const Rect* r, uint32_t color);  // a pixel larger than r
void DrawArrowTowardsDownLeftOrRight(const Rect* r, uint32_t color, uint32_t direction);
