// Defines the kinds of glyphs, and the kind of each glyph.
#include <array>
#include <initializer_list>

#include "QXManager/Pens.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/SystemLook.h"
#include "glyphs/GlyphFamilies.h"
#include "glyphs/GlyphKinds.h"
#include "glyphs/Glyphs.h"
#include "glyphs/LineGlyphs.h"
#include "glyphs/Shading.h"
#include "mgcore/DebugStream.h"

namespace {

// A colour of the desktop is coded as an offset from kNoColor. Sys(0) would be kNoColor itself, so
// an index has to be above 0. Codes with neighbouring indexes can be reached by adding to one of
// them, as the colours of kSysGroupFrame and kSysButtonFrame do.
constexpr uint32_t Sys(uint32_t index) {
    return kNoColor + index;
}
// For kinds whose colours do not depend on the key: both of the caller's colours are overwritten
// with the same one. The colour is a template argument because .colors takes a plain function,
// which has no other place to keep it.
template <uint32_t color>
void Both(uint32_t, ProcImageParams* own) {
    own->foreColor = own->backColor = color;
}
// Bit 0 of the key chooses the foreground and bit 1 the background. Key 0 gives Sys(0xA) twice, so
// a mark does not stand out; key 3 gives Sys(0xC) on Sys(0x15). The background has to be set
// first, because the foreground may copy it. A key above 3 leaves both colours as the caller set
// them.
void MarkColors(uint32_t key, ProcImageParams* own) {  // check boxes: off, on, and both pressed
    if (key > 3) return;
    own->backColor = Sys(key < 2 ? 0xA : 0x15);
    own->foreColor = key & 1 ? Sys(0xC) : own->backColor;
}
// The size is the same whatever the rectangle of the glyph. A kind that is to draw such marks at
// other sizes leaves .size out, as kSysAnyCheckBox does.
Point MarkSize(const Glyph&) {
    return {13, 13};
}
uint32_t TabTextColor(const Glyph& g) {
    return SysTextColorForState(g.Variant());
}

// A frame is hit only at its edge, unless its middle is filled.
template <uint32_t filledWith, int32_t width, int32_t broadWidth, bool oval = false>
bool OnRing(const Glyph& g, PackedPoint p) {
    // The broad width belongs to glyphs with a bevel, whose frames are drawn in two layers. A
    // filled glyph is tested by its rectangle, so the oval flag matters while the middle is empty.
    return g.Has(filledWith) ? DPtInRect(p, &g.r) : PiccRingHit(p, &g.r, g.Bevel() ? broadWidth : width, oval);
}

// Fill and Frame both leave their pen selected, so drawing that follows either of them has to
// select its own.
void Fill(const Rect& r, uint32_t color) {
    DSelectNormPen(color, color);
    DPaintRect(&r);
}
void Frame(const Rect& r, uint32_t color) {
    DSelectNormPen(color, color);
    DFrameRect(&r);
}

// Shapes.

constexpr GlyphKind kBox = {
    .draw =
        [](const Glyph& g) {
            // kBanded asks for shading across the box, but counts as banded only without
            // kInnerShape. A size grip needs both bits of kGrip, hence the comparison with kGrip
            // instead of a test for nonzero.
            constexpr uint32_t kBanded = 0x200000, kGrip = kInnerShape | kSunkenShape;
            const bool banded = g.key & kBanded && !(g.key & kInnerShape), plain = DIsBW() || DGetDepth() <= 8;
            // With more than 8 bits of colour, a banded box is painted from its fill colour and
            // direction alone; the frame colour, the flags and the bevel play no part.
            if (banded && !plain) return DrawShadedBox(&g.r, g.fill, g.Direction());
            if (!(g.key & kBanded) && (g.key & kGrip) == kGrip) return DrawSizeGrip(&g.r);
            // A banded box that gets here is on a black-and-white or shallow device, and direction
            // 0 keeps its direction bits away from DrawRect. Other boxes pass their direction on,
            // among them those with both kBanded and kInnerShape.
            DrawRect(&g.r, g.frame, g.fill, g.Flags(), g.Bevel(), banded ? 0 : g.Direction());
        },
    .solidity = Solidity::kWhenColored,
    .answer19 = [](uint32_t key) -> uint32_t { return key & 0xFF ? 2 : 1; },
};
constexpr GlyphKind kOval = {
    .draw = [](const Glyph& g) { DrawOval(&g.r, g.frame, g.fill, g.Flags(), g.Bevel(), g.Direction()); },
    .look = kShadedLook,
    .round = true,
};
// With a bevel, the broad frame of 4 goes down first and the narrow one of 2 over it; in the other
// order the broad frame would cover the narrow one. The hit widths 3 and 5 are one more than the
// drawn 2 and 4, so change the two pairs together.
constexpr GlyphKind kFrame = {
    .draw =
        [](const Glyph& g) {
            if (g.Bevel()) DrawRectFrame(&g.r, g.frame, g.fill, g.Flags(), 4);
            DrawRectFrame(&g.r, g.frame, g.fill, g.Flags(), 2);
        },
    .hit = OnRing<kSolidShape, 3, 5>,
};
// Layered as kFrame is, with thicknesses 3 and 5 and hit widths 4 and 6. The last template
// argument makes the ring test use ovals, so the corners of the rectangle are not hit while the
// middle is empty.
constexpr GlyphKind kOvalFrame = {
    .draw =
        [](const Glyph& g) {
            if (g.Bevel()) DrawOvalFrame(&g.r, g.frame, g.fill, g.Flags(), 5);
            DrawOvalFrame(&g.r, g.frame, g.fill, g.Flags(), 3);
        },
    .hit = OnRing<kSolidShape, 4, 6, true>,
    .solidity = Solidity::kOvalRing,
    .round = true,
};
// The shorter side decides, so that opposite edges of the frame do not meet: 40 by 18 gives 18 / 4
// = 4, which leaves 10 of the 18 in the middle. A side under 4 gives a thickness of 0.
int32_t QuarterWidth(const Rect& r) {
    return std::min(RectWidth(&r), RectHeight(&r)) / 4;
}
// kSolidShape and kSolidOnMono are added to the flags of the key, here and in kBroadOvalFrame, so
// a key cannot turn them off.
constexpr GlyphKind kBroadFrame = {
    .draw =
        [](const Glyph& g) {
            DrawRectFrame(&g.r, g.frame, g.fill, g.Flags() | kSolidShape | kSolidOnMono, QuarterWidth(g.r));
        },
    .solidity = Solidity::kWhenColored,
};
constexpr GlyphKind kBroadOvalFrame = {
    .draw =
        [](const Glyph& g) {
            DrawOvalFrame(&g.r, g.frame, g.fill, g.Flags() | kSolidShape | kSolidOnMono, QuarterWidth(g.r));
        },
    .round = true,
};
constexpr GlyphKind kRoundedBox = {
    .draw = [](const Glyph& g) { DrawRndRect(&g.r, g.frame, g.fill, g.Flags(), g.Bevel(), g.Direction()); },
    .look = kShadedLook,
};
constexpr GlyphKind kTightBox = {
    .draw = [](const Glyph& g) { DrawRndRectTight(&g.r, g.frame, g.fill, g.Flags(), g.Bevel(), g.Direction()); },
};
constexpr GlyphKind kOblong = {
    .draw = [](const Glyph& g) { DrawOblong(&g.r, g.frame, g.fill, g.Flags(), g.Bevel(), g.Direction()); },
};
// The first match wins, in the order left, right, up, and a key with none of these counts as the
// lower half. The result is the bare side, without the other bits of the key, so that WholeOval
// can use it in a switch.
uint32_t HalfOf(const Glyph& g) {  // tested one by one, since one side consists of several bits
    for (const uint32_t side : {kLeftShape, kRightShape, kUpShape})
        if (g.key & side) return side;
    return kDownShape;
}
// The rectangle is doubled away from the side that is shown. A left half from 10 to 30 becomes 10
// to 50, so the middle of the oval falls on the flat edge at 30. The drawing and the hit test both
// start from this rectangle, which keeps them in agreement.
Rect WholeOval(const Glyph& g) {  // the oval of which the glyph shows one half
    Rect r = g.r;
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    switch (HalfOf(g)) {
        case kLeftShape:
            r.right = int16_t(r.right + width);
            break;
        case kRightShape:
            r.left = int16_t(r.left - width);
            break;
        case kUpShape:
            r.bottom = int16_t(r.bottom + height);
            break;
        default:
            r.top = int16_t(r.top - height);
    }
    return r;
}
constexpr GlyphKind kHalfOval = {
    .draw =
        [](const Glyph& g) {
            const Rect whole = WholeOval(g);
            DrawHalfOval(&whole, g.frame, g.fill, g.Flags(), HalfOf(g));
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            // The oval reaches beyond the glyph into the half that is not shown, so the glyph's
            // own rectangle has to be tested as well.
            const Rect whole = WholeOval(g);
            return DPtInRect(p, &g.r) && PtInOval(p, &whole);
        },
};
constexpr GlyphKind kCutBox = {
    .draw =
        [](const Glyph& g) {
            Rect r = g.r;
            // The cut is a quarter of the width plus 1, so even a narrow box loses a pixel; a box
            // 40 wide loses 11. It comes off the right for the direction kLeftShape and off the
            // left otherwise.
            const int32_t cut = RectWidth(&r) / 4 + 1;
            g.Direction() == kLeftShape ? r.right = int16_t(r.right - cut) : r.left = int16_t(r.left + cut);
            // The flags, the bevel and the last argument are fixed, so the key's direction has
            // done its work with the cut. In colour, the frame colour fills the box too; in black
            // and white, the inside takes the fill colour instead.
            DrawRect(&r, g.frame, DIsBW() ? g.fill : g.frame, kPlainOnMono | 0x200, 1, kUprightShape);
        },
};
constexpr GlyphKind kTriangle = {
    .draw =
        [](const Glyph& g) {
            // Keys with this bit, such as 0x214400, go to another routine, which gets the frame
            // colour but neither the fill nor the flags. The hit test does not look at the bit and
            // uses the corners from MakeTri for both drawings.
            if (g.key & 0x200000) return DrawKOVTriangle(&g.r, g.frame, g.Direction());
            Point corners[3];
            // The corners hold no values until MakeTri has succeeded. When it fails, nothing is
            // drawn, and the hit test below answers no for the same reason.
            if (MakeTri(&g.r, g.Direction(), corners))
                DrawTriCore(corners, g.frame, g.fill, g.Flags(), IsTriDarkFirst(g.key, g.Direction() == kLeftShape));
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            Point corners[3];
            return MakeTri(&g.r, g.Direction(), corners) && PtInConvexPoly(p, 3, corners);
        },
};
constexpr GlyphKind kPlainFrameOnly = {
    .draw = [](const Glyph& g) { Frame(g.r, g.frame); },
    .hit = OnRing<kSolidShape, 3, 5>,
};
// Where the key has 0x200000 and the device has no more than 8 bits of colour, direction 0 is
// passed, as for a banded box. kSysShadedBox makes the same choice, so the two should be changed
// together.
constexpr GlyphKind kShadedBox = {
    .draw =
        [](const Glyph& g) {
            const bool plain = g.key & 0x200000 && (DIsBW() || DGetDepth() <= 8);
            DrawRectShaded(&g.r, g.frame, g.fill, g.Flags(), 1, plain ? 0 : g.Direction(), g.Variant());
        },
    .solidity = Solidity::kWhenColored,
};
// kTab and kFlatTab differ in the last argument alone. Both pass the variant as the fourth
// argument, and the table gives them keys that end in 0 to 5; kMarkedBox passes its flags in that
// place.
constexpr GlyphKind kTab = {
    .draw = [](const Glyph& g) { DrawTab(&g.r, g.frame, g.fill, g.Variant(), g.Direction(), false); },
};
constexpr GlyphKind kFlatTab = {
    .draw = [](const Glyph& g) { DrawTab(&g.r, g.frame, g.fill, g.Variant(), g.Direction(), true); },
};
constexpr GlyphKind kMarkedBox = {
    .draw = [](const Glyph& g) { DrawTab(&g.r, g.frame, g.fill, g.Flags(), g.Direction()); },
    .solidity = Solidity::kWhenColored,
};
constexpr GlyphKind kSelection = {
    .draw = [](const Glyph& g) { DrawTabSelection(&g.r, g.fill); },
    .solidity = Solidity::kWhenColored,
};

// Switches, lamps, buttons, knobs.

template <void (*draw)(const Rect*, uint32_t, uint32_t, uint32_t)>
void Flagged(const Glyph& g) {
    // The drawing function is a template argument, so each use yields a plain function of its own
    // that .draw can point to. It suits functions that need the rectangle, two colours and the
    // flags; a kind with a bevel or a direction to pass needs its own lambda.
    draw(&g.r, g.frame, g.fill, g.Flags());
}
constexpr GlyphKind kCheckBox = {.draw = Flagged<DrawCheckBox>, .solidity = Solidity::kWhenColored};
constexpr GlyphKind kArrowCheckBox = {.draw = Flagged<DrawCheckBoxArrow>, .solidity = Solidity::kWhenColored};
constexpr GlyphKind kRoundLED = {.draw = Flagged<DrawRoundLED>, .round = true};
constexpr GlyphKind kSquareLED = {.draw = Flagged<DrawSquareLED>, .solidity = Solidity::kWhenColored};
constexpr GlyphKind kLEDButton = {.draw = Flagged<DrawLEDButt>, .solidity = Solidity::kWhenColored};
// Two digits of the key are passed separately: 0x2100 gives 0x100 and 0x2000. kSquarePush splits
// its key in the same way, and the table lists the same nine keys for both.
constexpr GlyphKind kRoundPush = {
    .draw = [](const Glyph& g) { DrawRoundPush(&g.r, g.frame, g.fill, g.key & 0xF00, g.key & 0xF000); },
};
constexpr GlyphKind kSquarePush = {
    .draw = [](const Glyph& g) { DrawSquarePush(&g.r, g.frame, g.fill, g.key & 0xF00, g.key & 0xF000); },
};
// The conditional picks one of two functions, which therefore need the same signature; kSlider
// does likewise. The direction is still passed, since IsUpright tells the axis but not which end
// of it is meant.
constexpr GlyphKind kSwitch = {
    .draw = [](const Glyph& g) { (g.IsUpright() ? DrawUDSwitch : DrawLRSwitch)(&g.r, g.frame, g.fill, g.Direction()); },
    .solidity = Solidity::kWhenColored,
};
constexpr GlyphKind kToggle = {
    .draw = [](const Glyph& g) { DrawToggle(&g.r, g.frame, g.fill, g.Direction()); },
};
// The last argument is one digit of the key, apart from the direction: 0x12000 gives 0x2000 and
// 0x84000 gives 0x4000.
constexpr GlyphKind kSlider = {
    .draw =
        [](const Glyph& g) {
            (g.IsUpright() ? DrawUDSlider : DrawLRSlider)(&g.r, g.frame, g.fill, g.Direction(), g.key & 0xF000);
        },
};
constexpr GlyphKind kKnob = {
    .draw = [](const Glyph& g) { DrawKnob(&g.r, g.frame, g.fill); },
    .round = true,
};
constexpr GlyphKind kBareLamp = {
    .draw =
        [](const Glyph& g) {
            if (DEmptyRect(&g.r)) return;
            // The oval comes first because the mark is drawn over it. In colour it is filled with
            // the frame colour, in black and white with the fill colour, as in kCutBox. The mark
            // gets the fill colour twice, so it has no frame of a different colour.
            DrawOval(&g.r, g.frame, DIsBW() ? g.fill : g.frame, kPlainOnMono | 0x200, 1, 0);
            DrawLEDMark(&g.r, g.fill, g.fill, kPlainShape);
        },
    .round = true,
};

// Glyphs that look like the desktop's own controls.

constexpr GlyphKind kSysPushButton = {
    .draw = [](const Glyph& g) { SysDrawPushButton(&g.r, g.Variant()); },
    .solidity = Solidity::kOpaque,
    .look = kSystemLook,
    .colors = Both<Sys(0x15)>,
};
// The drawing learns from the key just whether 0x200 is set, so key 0 gives one look and 0x200 the
// other. The two colours are fixed and differ from each other, which is why this kind cannot use
// Both.
constexpr GlyphKind kSysScrollBox = {
    .draw = [](const Glyph& g) { SysDrawScrollBox(&g.r, g.key & 0x200); },
    .solidity = Solidity::kOpaque,
    .look = kSystemLook,
    .colors =
        [](uint32_t, ProcImageParams* own) {
            own->foreColor = Sys(6);
            own->backColor = Sys(0xA);
        },
};
// The table lists the keys of this kind and of kSysCheckBox in the order 0, 1, 3, 2, not by value.
// The numbers of the glyphs follow from that order, so sorting the keys would exchange two glyphs.
constexpr GlyphKind kSysRadioButton = {
    .draw = [](const Glyph& g) { SysDrawRadioButton(&g.r, g.Variant()); },
    .look = kSystemLook,
    .round = true,
    .colors = MarkColors,
};
constexpr GlyphKind kSysCheckBox = {
    .draw = [](const Glyph& g) { SysDrawCheckBox(&g.r, g.Variant()); },
    .look = kSystemLook,
    .size = MarkSize,
    .colors = MarkColors,
};
// Draws just as kSysCheckBox does, but has no .size entry and so is not tied to 13 by 13.
constexpr GlyphKind kSysAnyCheckBox = {
    .draw = [](const Glyph& g) { SysDrawCheckBox(&g.r, g.Variant()); },
    .look = kSystemLook,
    .colors = MarkColors,
};
constexpr GlyphKind kSysSquareMark = {
    .draw =
        [](const Glyph& g) {
            // A copy is passed, so whatever the drawing does to the rectangle, the glyph's own
            // stays as it was.
            Rect r = g.r;
            SysDrawSquareMark(&r, g.Variant());
        },
    .look = kSystemLook,
    .size = MarkSize,
};
constexpr GlyphKind kSysWhiteField = {
    .draw = [](const Glyph& g) { SysDrawWhiteField(&g.r); },
    .solidity = Solidity::kOpaque,
    .look = kSystemLook,
    .colors = Both<Sys(0xA)>,
};
// Unlike kSysWhiteField, this kind hands the glyph's fill colour to the drawing. The colours set
// by .colors are the same for both.
constexpr GlyphKind kSysField = {
    .draw = [](const Glyph& g) { SysDrawFieldWithFill(&g.r, g.fill); },
    .solidity = Solidity::kOpaque,
    .look = kSystemLook,
    .colors = Both<Sys(0xA)>,
};
// The ring is tested directly with a width of 2 instead of through OnRing, so the key has no say
// in it: glyphs with key 0 and with 0x804401 are both hit at the edge alone.
constexpr GlyphKind kSysFrame = {
    .draw = [](const Glyph& g) { SysDrawFrame69(&g.r); },
    .hit = [](const Glyph& g, PackedPoint p) { return PiccRingHit(p, &g.r, 2); },
    .look = kSystemLook,
    .colors = Both<Sys(0xA)>,
};
constexpr GlyphKind kSysGroupFrame = {
    .draw = [](const Glyph& g) { DrawFrameStyle(&g.r, kMixedFrame); },
    .solidity = Solidity::kWhenColored,
    .look = kSystemLook,
    .colors =
        [](uint32_t key, ProcImageParams* own) {
            // The colours of the four states have neighbouring codes, so key 2 gives Sys(0x17). A
            // larger key would run past them; it is reported to the debug stream, and the caller's
            // colours stay unchanged.
            if (key > 3) {
                DbgMsg(kDWarnInternal) << "A frame of the desktop's has no state " << key;
                return;
            }
            own->foreColor = own->backColor = Sys(0x15) + key;
        },
};
constexpr GlyphKind kSysBackground = {
    .draw =
        [](const Glyph& g) {
            // The fill colour serves as a switch here: kNoColor leaves the background undrawn, and
            // with another value the colours handed to DrawRect are still the fixed ones.
            if (g.fill != kNoColor) DrawRect(&g.r, Sys(0xB), 0xFFFFFF, kPlainOnMono | kSolidShape, 0, 0);
        },
    .solidity = Solidity::kOpaque,
    .look = kSystemLook,
    .colors = Both<Sys(0xB)>,
};
// The key is passed whole, where other kinds hand over selected parts of it. A change to a key in
// the table therefore reaches SysDrawShapeByKey bit for bit.
constexpr GlyphKind kSysMark = {
    .draw = [](const Glyph& g) { SysDrawShapeByKey(&g.r, g.frame, g.fill, g.key); },
    .solidity = Solidity::kWhenColored,
};
// The same code that kSysPushButton takes for its colours. Both window kinds below draw with it
// and ignore the colours of the glyph.
constexpr uint32_t kWindowBackground = Sys(0x15);
constexpr GlyphKind kWindowFill = {
    .draw = [](const Glyph& g) { SysPaintRect(&g.r, kWindowBackground); },
    .solidity = Solidity::kOpaque,
};
constexpr GlyphKind kWindowBox = {
    .draw = [](const Glyph& g) { DrawRect(&g.r, 0, kWindowBackground, kPlainOnMono | kPlainShape, 1, 0); },
    .solidity = Solidity::kOpaque,
};
constexpr GlyphKind kSysButtonFrame = {
    .draw = [](const Glyph& g) { SysDrawButtonFrame(&g.r, g.Variant(), g.key & 0x100); },
    .solidity = Solidity::kOpaque,
    .look = kSystemLook,
    .colors =
        [](uint32_t key, ProcImageParams* own) {
            // Keys 0 to 3 give Sys(0x1D) to Sys(0x20). A larger key leaves the colours unchanged,
            // without the warning that kSysGroupFrame gives.
            if (key < 4) own->foreColor = own->backColor = Sys(0x1D) + key;
        },
};
// The drawing gets no colours from the glyph. The fill colour comes from TabTextColor, as in
// kSysMarkedBox and kSysShadedBox, so that it follows the variant of the glyph.
constexpr GlyphKind kSysTab = {
    .draw = [](const Glyph& g) { SysDrawPageTab(&g.r, g.Variant(), g.Direction()); },
    .look = kSystemLook,
    .colors = Both<Sys(0xB)>,
    .fillColor = TabTextColor,
};
constexpr GlyphKind kSysMarkedBox = {
    .draw = [](const Glyph& g) { SysDrawTabPart(&g.r, g.Flags(), g.Direction()); },
    .solidity = Solidity::kWhenColored,
    .look = kSystemLook,
    .colors = Both<Sys(0xB)>,
    .fillColor = TabTextColor,
};
constexpr GlyphKind kSysShadedBox = {
    .draw =
        [](const Glyph& g) {
            const bool plain = g.key & 0x200000 && (DIsBW() || DGetDepth() <= 8);
            SysDrawShadedRect(&g.r, g.Flags(), 1, plain ? 0 : g.Direction(), g.Variant());
        },
    .solidity = Solidity::kWhenColored,
    .look = kSystemLook,
    .colors = Both<Sys(0xB)>,
    .fillColor = TabTextColor,
};
// Up and left have one bit each in the direction.
bool IsBack(const Glyph& g) {
    // Together with IsUpright this tells the four directions apart: back and upright is up, back
    // alone is left, upright alone is down, and neither is right. It takes for granted that a key
    // has one direction; with left and right both set, the answer would be back.
    return g.key & (kLeftShape | kUpShape);
}
constexpr GlyphKind kSysArrowButton = {
    .draw = [](const Glyph& g) { SysDrawArrowButton(&g.r, g.Variant(), IsBack(g), g.IsUpright()); },
    .solidity = Solidity::kWhenColored,
    .look = kSystemLook,
};
// Of the keys 0x10100 and 0x10200, the first sets the second argument and the other does not.
// kSysTrackFace reads the same bit, so 0xC0100 and 0xC0200 differ in the same way.
constexpr GlyphKind kSysPointer = {
    .draw = [](const Glyph& g) { SysDrawSliderPointer(&g.r, g.key & 0x100, IsBack(g), g.IsUpright()); },
    .look = kSystemLook,
};
constexpr GlyphKind kSysTrackFace = {
    .draw = [](const Glyph& g) { SysDrawTrackFace(&g.r, g.key & 0x100); },
    .look = kSystemLook,
};
constexpr GlyphKind kSysSunkenBorder = {
    .draw = [](const Glyph& g) { SysDrawSunkenBorder(&g.r, g.IsUpright()); },
    .look = kSystemLook,
};
constexpr GlyphKind kSysTrack = {
    .draw = [](const Glyph& g) { SysDrawTrackRect(&g.r); },
    .look = kSystemLook,
};
constexpr GlyphKind kSysArrowFace = {
    .draw =
        [](const Glyph& g) {
            const uint32_t direction = g.Direction();
            // The parts are numbered 2 for up, 3 for down, 4 for left and 5 for right. The
            // comparisons are for equality, so a direction that combines sides, or a missing one,
            // ends up as 2.
            const int32_t part = direction == kLeftShape    ? 4
                                 : direction == kRightShape ? 5
                                 : direction == kDownShape  ? 3
                                                            : 2;
            // The second argument is true for variant 1 alone; other variants are drawn in the
            // same way as variant 0.
            SysDrawArrowFace(&g.r, g.Variant() == 1, part);
        },
    .look = kSystemLook,
};
constexpr GlyphKind kSysWell = {
    .draw = [](const Glyph& g) { SysDrawSunkenWell(&g.r, g.IsUpright()); },
    .look = kSystemLook,
};
constexpr GlyphKind kSysProgress = {
    .draw = [](const Glyph& g) { SysDrawProgressChunks(&g.r, g.IsUpright()); },
    .look = kSystemLook,
};
constexpr GlyphKind kSysFace = {
    .draw = [](const Glyph& g) { SysDrawBevelFace(&g.r, g.Variant()); },
    .look = kSystemLook,
};
constexpr GlyphKind kSysPaint = {
    .draw = [](const Glyph& g) { SysPaintRect(&g.r, g.fill); },
    .look = kSystemLook,
};
// In two special colours of the desktop the box looks like the desktop's own; otherwise it is a plain box.
constexpr GlyphKind kSysBox = {
    .draw = kBox.draw,
    .solidity = kBox.solidity,
    .answer19 = kBox.answer19,
    .own = [](uint32_t request, ProcImageState*, ProcImageParams* params) -> int32_t {
        // This test comes first, so in other colours each request is declined and the entries
        // taken from kBox apply. The colour is read from params, because this function is called
        // with the raw request and gets no Glyph.
        if (params->backColor != Sys(0xB) && params->backColor != Sys(0x16)) return kNotAnswered;
        // The comma operator paints first and then returns 0, which tells that the request is
        // answered. Without a rectangle there is nothing to paint, and a request to draw is
        // declined at the end.
        if (request == kProcDraw && params->rect) return SysPaintRect(params->rect, params->backColor), 0;
        // The look itself goes into params->result; the 0 returned here just says that there is an
        // answer. The box thus has the desktop's look in the two special colours and keeps its
        // usual look in others.
        if (request == kProcLookClass) return params->result = kSystemLook, 0;
        return kNotAnswered;
    },
};

// Marks and bars.

void DrawMarked(const Glyph& g, const Rect& r) {
    // A solid mark is a single fill in the frame colour. Otherwise the frame has to follow the
    // fill, which would cover it in the other order.
    if (g.Has(kSolidShape)) return Fill(r, g.frame);
    Fill(r, g.fill);
    Frame(r, g.frame);
}
constexpr GlyphKind kBar = {
    .draw = [](const Glyph& g) { DrawMarked(g, g.r); },
    .size =
        [](const Glyph& g) {
            // A Point lists the vertical value first, so an upright bar is 32 high and 2 wide, and
            // a level one 2 high and 32 wide.
            return g.IsUpright() ? Point{32, 2} : Point{2, 32};
        },
};
Rect MiddleBar(const Rect& r) {
    // Two divisions, each rounded down, give about three eighths of the width for each side. A
    // width of 40 gives 10 + 5 = 15 and a bar 10 wide; a width of 7 gives 1 + 0 = 1 and a bar 5
    // wide. Below 4 the margin is 0, and the bar takes the whole width.
    const int32_t margin = RectWidth(&r) / 4 + RectWidth(&r) / 8;
    return {r.top, int16_t(r.left + margin), r.bottom, int16_t(r.right - margin)};
}
constexpr GlyphKind kMiddleBar = {
    .draw = [](const Glyph& g) { DrawMarked(g, MiddleBar(g.r)); },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            // The bar is worked out as for drawing, so the empty space beside it is not hit. The
            // comparison with 0 makes the lambda return a bool, which the type of .hit asks for
            // whatever DPtInRect returns.
            const Rect bar = MiddleBar(g.r);
            return DPtInRect(p, &bar) != 0;
        },
};
constexpr GlyphKind kArrowMark = {
    .draw =
        [](const Glyph& g) {
            // MakeTri fills three corners, and the fourth entry repeats the first, so that the
            // outline drawn as a line ends where it began. The painted triangle needs just the
            // three.
            Point corners[4];
            if (!MakeTri(&g.r, g.Direction(), corners)) return;
            corners[3] = corners[0];
            const bool solid = g.Has(kSolidShape);
            // A solid mark is painted in the frame colour and needs no outline, so the function
            // returns before the second pen is selected. Otherwise the outline comes last, over
            // the edge of the painted triangle.
            const uint32_t inside = solid ? g.frame : g.fill;
            DSelectNormPen(inside, inside);
            DPaintPoly(corners, 3, 0);
            if (solid) return;
            DSelectNormPen(g.frame, g.frame);
            DPolyLine(corners, 3);
        },
    .hit = kTriangle.hit,
    .size =
        [](const Glyph&) {
            return Point{8, 8};
        },
};

// The functions are those of kBox, so a change there alters this kind too, as it does kSysBox; the
// look is what differs. The shared .answer19 goes by the low byte of the key: the 0x4401 used for
// this kind gives 2, while a key such as 0x4400 gives 1.
constexpr GlyphKind kFlatBox = {
    .draw = kBox.draw, .solidity = kBox.solidity, .look = kFlatLook, .answer19 = kBox.answer19};
constexpr GlyphKind kFilledFrame = {
    .draw =
        [](const Glyph& g) {
            kFrame.draw(g);
            Rect inner = g.r;
            // The middle is painted after the frame and starts 3 pixels in, which spares the
            // narrow frame of 2. A fill of kNoColor leaves the middle as it was.
            InsetByBevel(&inner, 3);
            if (g.fill != kNoColor) Fill(inner, g.fill);
        },
    .hit = kFrame.hit,
};

// Arrows, and the parts of the flat style.

constexpr GlyphKind kRightTriangle = {
    .draw =
        [](const Glyph& g) {
            // Works as kTriangle does, but the corners come from MakeRightTri, and the direction
            // that counts for the dark sides is down instead of left. The hit test has to use the
            // same function for the corners as the drawing, or clicks would not match the picture.
            Point corners[3];
            if (MakeRightTri(&g.r, g.Direction(), corners))
                DrawTriCore(corners, g.frame, g.fill, g.Flags(), IsTriDarkFirst(g.key, g.Direction() == kDownShape));
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            Point corners[3];
            return MakeRightTri(&g.r, g.Direction(), corners) && PtInConvexPoly(p, 3, corners);
        },
};
// Splits the glyphs of kArrowButton between two routines: 0x244400 has the bit and gets the flat
// button, 0x44400 lacks it and gets the other. The flat routine is not given the flags.
constexpr uint32_t kFlatArrow = 0x200000;
constexpr GlyphKind kArrowButton = {
    .draw =
        [](const Glyph& g) {
            g.key& kFlatArrow ? DrawKOVArrowRect(&g.r, g.frame, g.fill, g.Direction())
                              : DrawArrowRect(&g.r, g.frame, g.fill, g.Flags(), g.Direction());
        },
    .solidity = Solidity::kWhenColored,
};
// The symbol is part of the kind and not of the key: the three symbol buttons in the table share
// the key 0x204400, and it is the different procedures that tell them apart. A further symbol
// needs a new entry in the table, but no new kind.
template <int32_t symbol>
constexpr GlyphKind kSymbolButton = {
    .draw = [](const Glyph& g) { DrawSymbolButton(&g.r, g.frame, g.fill, symbol); },
    .solidity = Solidity::kWhenColored,
};
// As with the symbol buttons, both glyphs of this sort have the same key, 0x4400, so the direction
// has to come from the template argument and not from the key.
template <uint32_t direction>
constexpr GlyphKind kFlatPointer = {
    .draw =
        [](const Glyph& g) {
            // The pointer is drawn one pixel inside the glyph on a rectangle of its own, so g.r
            // stays unchanged.
            const Rect r = InsetRect(g.r, 1);
            DrawKOVSlidePointer(&r, g.frame, g.fill, direction);
        },
    .solidity = Solidity::kWhenColored,
};
// This kind and the next two draw from the rectangle and the colours alone, so changing their keys
// in the table would not change how these calls draw.
constexpr GlyphKind kFlatRadioButton = {
    .draw = [](const Glyph& g) { DrawKOVRadioButton(&g.r, g.frame, g.fill); },
    .round = true,
};
constexpr GlyphKind kFlatCheckBox = {
    .draw = [](const Glyph& g) { DrawKOVCheckBoxButton(&g.r, g.frame, g.fill); },
    .solidity = Solidity::kWhenColored,
};
constexpr GlyphKind kErrorSign = {
    .draw = [](const Glyph& g) { DrawKOVErrorStatus(&g.r, g.frame, g.fill); },
    .solidity = Solidity::kWhenColored,
};
constexpr GlyphKind kSplitterBar = {
    .draw = [](const Glyph& g) { DrawKOVSplitterBar(&g.r, g.frame, g.fill, g.Direction()); },
    .look = kFlatLook,
};
constexpr GlyphKind kSlideSwitch = {
    .draw =
        [](const Glyph& g) {
            constexpr uint32_t kGray = 0xA8ABAE, kOn = 0x4384B7;
            // One digit of the key picks the accent: 0x40200 gives kOn, 0x40400 a shade worked out
            // from the frame colour, and others, such as 0xA40100, keep this gray. The starting
            // value is needed because neither of the next two lines may apply.
            uint32_t accent = kGray;
            if ((g.key & 0xF00) == 0x200) accent = kOn;
            if ((g.key & 0xF00) == 0x400) DGetHilites(g.frame, nullptr, &accent, 0, 0.4);
            DrawKOVSlideSwitch(&g.r, kGray, g.fill, accent, g.frame, g.Direction(), g.Flags());
        },
    .look = kFlatLook,
};

// Signs.

constexpr GlyphKind kSheet = {
    .draw =
        [](const Glyph& g) {
            // 0x1100 and 0x2200 have neither of the bits in 0xC00 and go to DrawRefNum. The hit
            // test asks about 0xE00 instead, so it decides separately: 0x1100 has none of those
            // bits either and is hit at its edge alone. That edge is 5 wide with or without a
            // bevel.
            g.Has(0xC00) ? DrawDocument(&g.r, g.frame, g.fill, g.Flags())
                         : DrawRefNum(&g.r, g.frame, g.fill, g.Flags());
        },
    .hit = OnRing<0xE00, 5, 5>,
};
// Both colours are fixed here, so those of the glyph do not count; the flags still come from the
// key. The hit widths are 3 and 5, as for kFrame.
constexpr GlyphKind kFlatSheet = {
    .draw = [](const Glyph& g) { DrawRefNum(&g.r, 0x7F7F, 0xFFFFFF, g.Flags(), true); },
    .hit = OnRing<0xE00, 3, 5>,
};
constexpr GlyphKind kPathSign = {.draw = Flagged<DrawPathGlyph>};
constexpr GlyphKind kClassTree = {.draw = [](const Glyph& g) { DrawClassGlyph(&g.r, g.frame); }};
// The mask removes the direction digit 0xF0000 and the bits 0xE0 and keeps the five lowest bits.
// These hold the numbers that tell the tags apart in the table, from 1 up to 0x10, so 0x4010 is
// passed unchanged.
constexpr GlyphKind kTag = {
    .draw = [](const Glyph& g) { DrawTagGlyph(&g.r, g.frame, g.fill, g.key & 0xF0FF1F); },
};
constexpr GlyphKind kDiamond = {
    .draw = Flagged<DrawDiamond>,
    .hit =
        [](const Glyph& g, PackedPoint p) {
            // The corners are the middles of the four sides, with the vertical value first in
            // each. They have to be listed in order round the outline, here bottom, left, top,
            // right, because PtInConvexPoly joins neighbours; in a crossed order, points inside
            // would be missed. Halves are rounded down: 10 and 31 give 20.
            const int16_t h = int16_t((g.r.left + g.r.right) >> 1), v = int16_t((g.r.top + g.r.bottom) >> 1);
            const Point corners[] = {{g.r.bottom, h}, {v, g.r.left}, {g.r.top, h}, {v, g.r.right}};
            return PtInConvexPoly(p, 4, corners);
        },
};

// A glyph's number is first plus its position in keys. In the run that starts at 9, the fourth
// key, 0x2201, thus belongs to glyph 12. The list does not own its keys but refers to arrays,
// which last as long as kRuns itself, that is, for the whole program.
struct GlyphRun {
    int32_t first;  // the numbers of the following glyphs are consecutive
    ImageProc* procedure;
    std::initializer_list<uint32_t> keys;
};
// The runs have to follow one another without gap or overlap: the first begins at 9 and has 12
// keys, so the next begins at 21. A key added to or taken from a run moves the numbers of the
// glyphs after it, and their first numbers must follow. One kind may appear in several runs, and a
// key may be repeated, as at 301 and 499, because each number needs an entry even when two glyphs
// are drawn alike. The kinds are constexpr because GlyphProc takes them as template arguments.
constexpr GlyphRun kRuns[] = {
    {9,
     GlyphProc<kBox>,
     {0x4201, 0x4101, 0x4401, 0x2201, 0x1101, 0x8401, 0x4202, 0x4102, 0x4402, 0x2202, 0x1102, 0x8402}},
    {21,
     GlyphProc<kOval>,
     {0x4201, 0x4101, 0x4401, 0x2201, 0x1101, 0x8401, 0x4202, 0x4102, 0x4402, 0x2202, 0x1102, 0x8402}},
    {33, GlyphProc<kFrame>, {0x200, 0x100, 0x400}},
    {36, GlyphProc<kOvalFrame>, {0x200, 0x100, 0x400}},
    {39, GlyphProc<kBroadFrame>, {0x400}},
    {40, GlyphProc<kBroadOvalFrame>, {0x400}},
    {41, GlyphProc<kCheckBox>, {0x4400}},
    {42, GlyphProc<kRoundPush>, {0x2100, 0x2300, 0x2200, 0x1100, 0x1300, 0x1200, 0x4100, 0x4300, 0x4200}},
    {51, GlyphProc<kSquarePush>, {0x2100, 0x2300, 0x2200, 0x1100, 0x1300, 0x1200, 0x4100, 0x4300, 0x4200}},
    {60, GlyphProc<kSwitch>, {0x10000, 0x20000, 0x40000, 0x80000}},
    {64, GlyphProc<kToggle>, {0x10000, 0x20000, 0x40000, 0x80000, 0xC0000, 0x30000}},
    {70,
     GlyphProc<kSlider>,
     {0x12000, 0x22000, 0x42000, 0x82000, 0x11000, 0x21000, 0x41000, 0x81000, 0x14000, 0x24000, 0x44000, 0x84000}},
    {82, GlyphProc<kRoundLED>, {0x100, 0x400, 0x200, 0x800}},
    {86, GlyphProc<kSquareLED>, {0x100, 0x400, 0x200, 0x800}},
    {90,
     GlyphProc<kLEDButton>,
     {0x2100, 0x2400, 0x1100, 0x1400, 0x4100, 0x4400, 0x2200, 0x2800, 0x1200, 0x1800, 0x4200, 0x4800}},
    {102, GlyphProc<kTriangle>, {0x14200, 0x24200, 0x44200, 0x84200, 0x14100, 0x24100, 0x44100,
                                 0x84100, 0x14400, 0x24400, 0x44400, 0x84400, 0x12200, 0x22200,
                                 0x42200, 0x82200, 0x11100, 0x21100, 0x41100, 0x81100}},
    {122, GlyphProc<kRightTriangle>, {0x14200, 0x24200, 0x44200, 0x84200, 0x14100, 0x24100, 0x44100,
                                      0x84100, 0x14400, 0x24400, 0x44400, 0x84400, 0x12200, 0x22200,
                                      0x42200, 0x82200, 0x11100, 0x21100, 0x41100, 0x81100}},
    {142, GlyphProc<kArrowButton>, {0x14200, 0x24200, 0x44200, 0x84200, 0x14100, 0x24100, 0x44100,
                                    0x84100, 0x14400, 0x24400, 0x44400, 0x84400, 0x12200, 0x22200,
                                    0x42200, 0x82200, 0x11100, 0x21100, 0x41100, 0x81100}},
    {162,
     GlyphProc<kRoundedBox>,
     {0x4201, 0x4101, 0x4401, 0x2201, 0x1101, 0x8401, 0x4202, 0x4102, 0x4402, 0x2202, 0x1102, 0x8402}},
    {174, GlyphProc<kOblong>, {0xC4201, 0xC4101, 0xC4401, 0xC2201, 0xC1101, 0xC8401, 0xC4202, 0xC4102,
                               0xC4402, 0xC2202, 0xC1102, 0xC8402, 0x34201, 0x34101, 0x34401, 0x32201,
                               0x31101, 0x38401, 0x34202, 0x34102, 0x34402, 0x32202, 0x31102, 0x38402}},
    {198, GlyphProc<kHalfOval>, {0x14200, 0x24200, 0x44200, 0x84200, 0x14100, 0x24100, 0x44100, 0x84100,
                                 0x14400, 0x24400, 0x44400, 0x84400, 0x12200, 0x22200, 0x42200, 0x82200,
                                 0x11100, 0x21100, 0x41100, 0x81100, 0x18400, 0x28400, 0x48400, 0x88400}},
    {222, GlyphProc<kBox>, {0x34201, 0x34101, 0x34401, 0x32201, 0x31101, 0xC4201, 0xC4101, 0xC4401, 0xC2201, 0xC1101}},
    {232, GlyphProc<kLine>, {0x10001, 0x20001, 0x10002, 0x20002, 0x10003, 0x20003}},
    {238, GlyphProc<kFrame>, {0x201}},
    {239, GlyphProc<kBox>, {0x4400}},
    {240, GlyphProc<kSheet>, {0x1100, 0x4400, 0x8400}},
    {243, GlyphProc<kKnob>, {0}},
    {244, GlyphProc<kPathSign>, {0x4400, 0x8400}},
    {246, GlyphProc<kBox>, {0x102202, 0x101102}},
    {248, GlyphProc<kOval>, {0x102202, 0x101102}},
    {250, GlyphProc<kRoundedBox>, {0x102202, 0x101102}},
    {252, GlyphProc<kOblong>, {0x1C2202, 0x1C1102, 0x132202, 0x131102}},
    {256, GlyphProc<kFrame>, {0xA00, 0x900, 0xC00}},
    {259, GlyphProc<kOvalFrame>, {0xA00, 0x900, 0xC00}},
    {262, GlyphProc<kImageOnButton>, {0x4200, 0x4100, 0x4201, 0x4101, 0x4202, 0x4102}},
    {268, GlyphProc<kCutBox>, {0x14200, 0x24200}},
    {270, GlyphProc<kDiamond>, {0x4400, 0x8400}},
    {272, GlyphProc<kSysPushButton>, {0, 0x1, 0x3, 0x2}},
    {276, GlyphProc<kSheet>, {0x2200}},
    {277, GlyphProc<kSysScrollBox>, {0x200}},
    {278, GlyphProc<kImageOnButton>, {0x4203, 0x4103, 0x4204, 0x4104, 0x4205, 0x4105, 0x4206, 0x4106, 0x4207, 0x4107}},
    {288, GlyphProc<kTriangle>, {0x18400, 0x28400, 0x48400, 0x88400}},
    {292, GlyphProc<kSysRadioButton>, {0, 0x1, 0x3, 0x2}},
    {296, GlyphProc<kSysCheckBox>, {0, 0x1, 0x3, 0x2}},
    {300, GlyphProc<kSysWhiteField>, {0}},
    {301, GlyphProc<kSysField>, {0, 0}},
    {303, GlyphProc<kSysFrame>, {0}},
    {304, GlyphProc<kBoxValve>, {0x14200, 0x24200, 0x44200, 0x84200}},
    {308, GlyphProc<kDomeValve>, {0x14200, 0x24200, 0x44200, 0x84200}},
    {312, GlyphProc<kTee>, {0x14200, 0x24200, 0x44200, 0x84200}},
    {316, GlyphProc<kFlangedElbow>, {0x14200, 0x24200, 0x44200, 0x84200}},
    {320, GlyphProc<kFlangedPipe>, {0x34200, 0xC4200}},
    {322, GlyphProc<kPump>, {0x14200, 0x24200}},
    {324, GlyphProc<kMotor>, {0x34200}},
    {325, GlyphProc<kBoxValve>, {0x14400, 0x24400, 0x44400, 0x84400}},
    {329, GlyphProc<kDomeValve>, {0x14400, 0x24400, 0x44400, 0x84400}},
    {333, GlyphProc<kTee>, {0x14400, 0x24400, 0x44400, 0x84400}},
    {337, GlyphProc<kFlangedElbow>, {0x14400, 0x24400, 0x44400, 0x84400}},
    {341, GlyphProc<kFlangedPipe>, {0x34400, 0xC4400}},
    {343, GlyphProc<kPump>, {0x14400, 0x24400}},
    {345, GlyphProc<kMotor>, {0x34400}},
    {346, GlyphProc<kBar>, {0x38800, 0xC8800}},
    {348, GlyphProc<kArrowMark>, {0x48800, 0x88800, 0x28800, 0x18800}},
    {352, GlyphProc<kFunnel>, {0x4200}},
    {353, GlyphProc<kMiddleBar>, {0x8400}},
    {354, GlyphProc<kHopper>, {0x4200}},
    {355, GlyphProc<kTankSign>, {0x4400}},
    {356, GlyphProc<kExchangerSign>, {0x4400}},
    {357, GlyphProc<kBottleSign>, {0x4400}},
    {358, GlyphProc<kConveyorSign>, {0x4400}},
    {359, GlyphProc<kCrossedSign>, {0x4400}},
    {360, GlyphProc<kStirrerSign>, {0x4400}},
    {361, GlyphProc<kConeSign>, {0x4400}},
    {362, GlyphProc<kZigzagSign>, {0x4400}},
    {363, GlyphProc<kSysGroupFrame>, {0x4400, 0x8400}},
    {365, GlyphProc<kSysBackground>, {0}},
    {366, GlyphProc<kSysScrollBox>, {0}},
    {367, GlyphProc<kLine>, {0x30001, 0xC0001, 0x30002, 0xC0002, 0x30003, 0xC0003}},
    {373, GlyphProc<kSysMark>, {0x200, 0x100}},
    {375, GlyphProc<kTag>, {0x4001, 0x8001}},
    {377, GlyphProc<kSysMark>, {0x100400, 0x100800}},
    {379, GlyphProc<kWindowFill>, {0}},
    {380, GlyphProc<kWindowBox>, {0}},
    {381, GlyphProc<kFrame>, {0xA01}},
    {382, GlyphProc<kBox>, {0x2C4400, 0x234400}},
    {384, GlyphProc<kSysMark>, {0x400, 0x800}},
    {386, GlyphProc<kSysButtonFrame>, {0, 0x1, 0x3, 0x2, 0x100, 0x101}},
    {392, GlyphProc<kLine>, {0x500}},
    {393, GlyphProc<kBareLamp>, {0}},
    {394, GlyphProc<kImageOnKnob>, {0x4200}},
    {395, GlyphProc<kTag>, {0x4002, 0x4004}},
    {397, GlyphProc<kFolderButton>, {0x4400, 0x4401, 0x4402, 0x4403}},
    {401, GlyphProc<kImageOnKnob>, {0x4100, 0x4201}},
    {403, GlyphProc<kClassTree>, {0x400}},
    {404, GlyphProc<kRendered>, {0x90000, 0x90001, 0x210003, 0x490004, 0x88005}},
    {409, GlyphProc<kImageOnKnob>, {0x4101, 0x4202}},
    {411, GlyphProc<kRendered>, {0x88002}},
    {412, GlyphProc<kRenderedWithSheet>, {0x48007}},
    {413, GlyphProc<kRendered>, {0x9, 0x2009, 0xA, 0x200A, 0x1400A, 0x1600A}},
    {419, GlyphProc<kImageOnKnob>, {0x4102}},
    {420, GlyphProc<kRendered>, {0x4000C, 0x4000D, 0xE, 0x200E, 0x800F, 0x8010, 0x11, 0x88012, 0x40008}},
    {429, GlyphProc<kTag>, {0x4002, 0x8002, 0x4004, 0x8004, 0x4008, 0x8008}},
    {435,
     GlyphProc<kRendered>,
     {0x490013, 0x490014, 0x80015, 0x88016, 0x80017, 0x82015, 0x18, 0x94013, 0x94014, 0x94004}},
    {445, GlyphProc<kRenderedSlider>, {0x48019}},
    {446, GlyphProc<kRendered>, {0x4001A,  0x4201A,  0x4001B, 0x4001C, 0x4001D, 0x4801E, 0x1F,    0x4101A,
                                 0x4301A,  0x301F,   0x100A,  0x300A,  0x1500A, 0x1700A, 0x40020, 0x41020,
                                 0x14100D, 0x14000D, 0x40021, 0x1021,  0x42021, 0x3021,  0x40022, 0x1022,
                                 0x42022,  0x3022,   0x23,    0x1023,  0x2023,  0x3023}},
    {476, GlyphProc<kTab>, {0, 0x1, 0x2, 0x3, 0x4, 0x5}},
    {482, GlyphProc<kShadedBox>, {0x404201, 0x404203, 0x404205}},
    {485, GlyphProc<kSysTab>, {0, 0x1, 0x2, 0x3, 0x4, 0x5}},
    {491, GlyphProc<kSysShadedBox>, {0x404201, 0x404203, 0x404205}},
    {494, GlyphProc<kImageSign>, {0x100, 0x200, 0x400}},
    {497, GlyphProc<kRendered>, {0, 0x1}},
    {499, GlyphProc<kRenderedTab>, {0x40026, 0x40026}},
    {501, GlyphProc<kLine>, {0x20101, 0x20102, 0x21002, 0x21004}},
    {505, GlyphProc<kRenderedTab>, {0x2, 0x3, 0x4, 0x5}},
    {509, GlyphProc<kRenderedPage>, {0, 0x5}},
    {511, GlyphProc<kRendered>, {0x850027}},
    {512, GlyphProc<kMarkedBox>, {0x20200, 0x20100, 0x10200, 0x10100, 0x20A00, 0x10A00}},
    {518, GlyphProc<kSysMarkedBox>, {0x20200, 0x20100, 0x10200, 0x10100, 0x20A00, 0x10A00}},
    {524, GlyphProc<kRenderedMarkedBox>, {0x20200, 0x20100, 0x10200, 0x10100, 0x20A00, 0x10A00}},
    {530, GlyphProc<kRendered>, {0x28, 0x14028}},
    {532, GlyphProc<kLine>, {0x1002}},
    {533, GlyphProc<kDropDownSign>, {0x20000}},
    {534, GlyphProc<kRendered>, {0x40029}},
    {535, GlyphProc<kRenderedField>, {0x42021, 0x46021}},
    {537, GlyphProc<kFolderButton>, {0x804400, 0x804401, 0x804402, 0x804403}},
    {541, GlyphProc<kBox>, {0x800100}},
    {542, GlyphProc<kLine>, {0x4000}},
    {543, GlyphProc<kRenderedBarBox>, {0x100, 0x200}},
    {545, GlyphProc<kRendered>, {0x491013, 0x491014, 0x89005, 0x95013, 0x95014, 0x83015, 0x89016,
                                 0x81017,  0x81015,  0x48007, 0x48019, 0x302C,  0x2C,    0x102C,
                                 0x202C,   0x302B,   0x2B,    0x102B,  0x202B,  0x2A}},
    {565,
     GlyphProc<kRenderedTab>,
     {0x43026, 0x43026, 0x3002, 0x3003, 0x3004, 0x3005, 0x42026, 0x42026, 0x2002, 0x2003, 0x2004, 0x2005, 0x41026,
      0x41026, 0x1002, 0x1003, 0x1004, 0x1005}},
    {583,
     GlyphProc<kTab>,
     {0x10000, 0x10001, 0x10002, 0x10003, 0x10004, 0x10005, 0x80000, 0x80001, 0x80002, 0x80003, 0x80004, 0x80005,
      0x20000, 0x20001, 0x20002, 0x20003, 0x20004, 0x20005}},
    {601,
     GlyphProc<kSysTab>,
     {0x10000, 0x10001, 0x10002, 0x10003, 0x10004, 0x10005, 0x80000, 0x80001, 0x80002, 0x80003, 0x80004, 0x80005,
      0x20000, 0x20001, 0x20002, 0x20003, 0x20004, 0x20005}},
    {619, GlyphProc<kDottedBox>, {0x8402}},
    {620, GlyphProc<kSysArrowButton>, {0x10000, 0x20000, 0x40000, 0x80000, 0x10001, 0x20001, 0x40001, 0x80001}},
    {628, GlyphProc<kSysPointer>, {0x10200, 0x20200, 0x40200, 0x80200, 0x10100, 0x20100, 0x40100, 0x80100}},
    {636, GlyphProc<kSysTrackFace>, {0xC0100, 0xC0200, 0x30100, 0x30200}},
    {640, GlyphProc<kSysSunkenBorder>, {0x30001, 0xC0001}},
    {642, GlyphProc<kSysLine>, {0xC0001, 0x30001}},
    {644, GlyphProc<kSysTrack>, {0, 0x1}},
    {646, GlyphProc<kSysBar>, {0xC0000, 0x30000}},
    {648, GlyphProc<kSysArrowFace>, {0x40000, 0x80000, 0x10000, 0x20000, 0x40001, 0x80001, 0x10001, 0x20001}},
    {656, GlyphProc<kSysWell>, {0xC0000, 0x30000}},
    {658, GlyphProc<kSysProgress>, {0xC0000, 0x30000}},
    {660, GlyphProc<kPlusMinusSign>, {0x20000, 0x80000}},
    {662, GlyphProc<kPointerSign>, {0x20000, 0x80000}},
    {664, GlyphProc<kSysFace>, {0, 0x3}},
    {666, GlyphProc<kWindowButton>, {0, 0x1, 0x2, 0x3, 0x800000, 0x800001, 0x800002, 0x800003}},
    {674, GlyphProc<kSysPaint>, {0}},
    {675, GlyphProc<kPlainFrameOnly>, {0}},
    {676, GlyphProc<kFlatSheet>, {0x2200, 0x1100}},
    {678, GlyphProc<kSysAnyCheckBox>, {0, 0x1, 0x3, 0x2}},
    {682, GlyphProc<kSysPaint>, {0x1}},
    {683, GlyphProc<kTag>, {0x4010}},
    {684, GlyphProc<kSysPushButton>, {0x9}},
    {685, GlyphProc<kSysCheckBox>, {0x9, 0xA}},
    {687, GlyphProc<kSysRadioButton>, {0x9, 0xA}},
    {689, GlyphProc<kSysArrowButton>, {0x10009, 0x20009, 0x40009, 0x80009}},
    {693, GlyphProc<kSysPointer>, {0x10209, 0x20209, 0x40209, 0x80209}},
    {697, GlyphProc<kSysTrackFace>, {0xC0209, 0x30209}},
    {699, GlyphProc<kSysTab>, {0x40006, 0x10006, 0x80006, 0x20006}},
    {703, GlyphProc<kSysScrollBox>, {0x209}},
    {704, GlyphProc<kSysBox>, {0}},
    {705, GlyphProc<kRenderedWithBox>, {0x48007}},
    {706, GlyphProc<kSysSquareMark>, {0, 0x1}},
    {708, GlyphProc<kSysFace>, {0x9, 0xA}},
    {710, GlyphProc<kSysTrack>, {0xC0000, 0xC0001, 0x9, 0xC0009}},
    {714, GlyphProc<kSysArrowFace>, {0x40009, 0x80009, 0x10009, 0x20009}},
    {718, GlyphProc<kMarkedBox>, {0x80200, 0x80100, 0x80A00, 0x40200, 0x40100, 0x40A00}},
    {724, GlyphProc<kSysMarkedBox>, {0x80200, 0x80100, 0x80A00, 0x40200, 0x40100, 0x40A00}},
    {730, GlyphProc<kRenderedMarkedBox>, {0x80200, 0x80100, 0x80A00, 0x40200, 0x40100, 0x40A00}},
    {736, GlyphProc<kElbow>, {0x14200, 0x24200, 0x44200, 0x84200}},
    {740, GlyphProc<kPipe>, {0x34200, 0xC4200, 0x44200, 0x14200, 0x84200, 0x24200}},
    {746, GlyphProc<kElbow>, {0x14400, 0x24400, 0x44400, 0x84400}},
    {750, GlyphProc<kPipe>, {0x34400, 0xC4400, 0x44400, 0x14400, 0x84400, 0x24400}},
    {756, GlyphProc<kSysSquareMark>, {0xB}},
    {757, GlyphProc<kOval>, {0x804401, 0xAC4401, 0xA34401}},
    {760, GlyphProc<kBox>, {0xAC4401, 0xA34401}},
    {762, GlyphProc<kRoundedBox>, {0x804401, 0xAC4401, 0xA34401}},
    {765, GlyphProc<kLine>, {0x800500}},
    {766, GlyphProc<kRoundedBox>, {0xEC4401}},
    {767, GlyphProc<kOval>, {0xEC4401}},
    {768, GlyphProc<kCorner>, {0}},
    {769, GlyphProc<kHalfOval>, {0x4E4401}},
    {770, GlyphProc<kLine>, {0x920902}},
    {771, GlyphProc<kArrowCheckBox>, {0x401}},
    {772, GlyphProc<kTightBox>, {0x804401}},
    {773, GlyphProc<kSysFrame>, {0x804401}},
    {774, GlyphProc<kArrowButton>, {0x244400, 0x284400}},
    {776, GlyphProc<kSelection>, {0x204400}},
    {777, GlyphProc<kSymbolButton<0>>, {0x204400}},
    {778, GlyphProc<kSymbolButton<1>>, {0x204400}},
    {779, GlyphProc<kSymbolButton<2>>, {0x204400}},
    {780, GlyphProc<kFlatPointer<kLeftShape>>, {0x4400}},
    {781, GlyphProc<kFlatPointer<kDownShape>>, {0x4400}},
    {782, GlyphProc<kFlatRadioButton>, {0}},
    {783, GlyphProc<kFlatCheckBox>, {0x204400}},
    {784, GlyphProc<kFlatLine>, {0x800500, 0x820106}},
    {786, GlyphProc<kFlatBox>, {0x4401}},
    {787, GlyphProc<kErrorSign>, {0}},
    {788, GlyphProc<kFlatTab>, {0, 0x1, 0x2, 0x3, 0x4, 0x5}},
    {794, GlyphProc<kShadedBox>, {0x4401, 0x404203, 0x404205}},
    {797,
     GlyphProc<kFlatTab>,
     {0x10000, 0x10001, 0x10002, 0x10003, 0x10004, 0x10005, 0x80000, 0x80001, 0x80002, 0x80003, 0x80004, 0x80005,
      0x20000, 0x20001, 0x20002, 0x20003, 0x20004, 0x20005}},
    {815, GlyphProc<kTriangle>, {0x214400, 0x224400, 0x244400, 0x284400}},
    {819, GlyphProc<kSplitterBar>, {0x30000, 0xC0000}},
    {821,
     GlyphProc<kSlideSwitch>,
     {0xA40100, 0x40200, 0x40400, 0xA20100, 0x20200, 0x20400, 0x10100, 0x10200, 0x10400, 0x80100, 0x80200, 0x80400}},
    {833, GlyphProc<kFilledFrame>, {0x400}},
    {834, GlyphProc<kSysArrowFace>, {0x40200, 0x80200, 0x10200, 0x20200}},
    {838, GlyphProc<kSysTrack>, {0x200, 0xC0200}},
};
// Walks through the runs with the number expected next, which catches a miscounted list of keys at
// the start of the following run. It is constexpr so that the check costs nothing when the program
// runs.
constexpr bool CoverAll() {
    int32_t next = kFirstGlyph;
    for (const GlyphRun& run : kRuns) {
        // Both a gap and an overlap end the walk here, and so does a run in the wrong place.
        if (run.first != next) return false;
        next += int32_t(run.keys.size());
    }
    // The loop has no following run to check the last one against, so its end is compared with
    // kLastGlyph. The last run starts at 838 and has two keys, which makes next 840 and requires
    // kLastGlyph to be 839.
    return next == kLastGlyph + 1;
}
// Stops the build when the runs and the range of glyph numbers disagree. The filling of
// PiccProcTable relies on this, since it counts entries without looking at first.
static_assert(CoverAll());

}  // namespace

// Both ends of the range are glyphs, hence the 1: from 9 to 839 there are 831.
constexpr int kGlyphCount = kLastGlyph - kFirstGlyph + 1;
// Flattens the runs into one record for each glyph, so that a glyph is found at its number less
// kFirstGlyph: glyph 9 at index 0, glyph 21 at index 12. The array has one element more than there
// are glyphs, and the loop never reaches it.
const std::array<PiccProcRec, kGlyphCount + 1> PiccProcTable = [] {
    // The braces set all records to zero values first, and the extra one at the end keeps them.
    std::array<PiccProcRec, kGlyphCount + 1> table = {};
    // Runs on across the runs and is not reset for each of them. CoverAll guarantees that it ends
    // at kGlyphCount, so the writes stay within the array.
    size_t i = 0;
    for (const GlyphRun& run : kRuns)
        for (const uint32_t key : run.keys) table[i++] = {run.procedure, key};
    return table;
}();
