/*
 * Draws, hit-tests and describes glyphs that are rendered as bodies, by turning a rect, two
 * colours and a packed key into a RenderRequest for RMRenderControl. PiccFillRenderRequest builds
 * that request for drawing, hit tests and the translucency question alike, so a key means the same
 * in all three. The GlyphKind tables choose the rects, colours and keys; some draw panel images
 * instead and use a request only for hits or translucency. RenderGlyphMonoImage finds a flat image
 * for the same keys. Turned requests share one static matrix, so each must be used before the next
 * is built.
 */
#include "glyphs/RenderedGlyphs.h"

#include <algorithm>
#include <array>

#include "QXManager/DrawProcs.h"
#include "QXManager/Fades.h"
#include "QXManager/Pens.h"
#include "glyphs/GlyphFamilies.h"
#include "glyphs/GlyphKinds.h"
#include "glyphs/Glyphs.h"

namespace {

constexpr uint32_t kModel = 0xFFF, kTurns = 0x3000, kMode = 0xC000;

// The results of change must stay within 0 to 255, since anything else would spill into the
// neighbouring channels. The top byte of color is dropped.
uint32_t PerChannel(uint32_t color, int32_t (*change)(int32_t channel)) {
    uint32_t out = 0;
    for (const int shift : {16, 8, 0}) out |= uint32_t(change(int32_t(color >> shift & 0xFF))) << shift;
    return out;
}
// Falls as the channel rises: 0 gives 170, 128 gives 84 and 255 gives 0.
int32_t SpecularOf(int32_t channel) {
    return 2 * ((255 - channel) / 3);
}
// 255 gives 46 and 128 gives 9. For dark channels the difference is negative, about -27 at 0, and
// the max keeps it at 0 so that PerChannel can shift it.
int32_t AmbientOf(int32_t channel) {
    const auto own = float(channel);
    return std::max(0, int32_t(own - own * 0.8164966f - float(SpecularOf(channel)) * 0.16150303f));
}

// color is a copy of the argument, so it can be both the input and the place for the dark shade.
// The light shade is not wanted, hence the null.
uint32_t Shadow(uint32_t color, double light, double dark) {
    DGetHilites(color, nullptr, &color, light, dark);
    return color;
}

}  // namespace

// Overwrites all of out, so callers must set the hit point or further flags afterwards. r may be
// null; both rects then keep their defaults.
void PiccFillRenderRequest(const Rect* r, uint32_t color, uint32_t specular, uint32_t key, RenderRequest* out,
                           bool clip) {
    // Static because out->transform still points to it after the return. Each turned request
    // writes entries 0, 1, 4 and 5, so nothing remains from the turn before.
    static float turn[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    *out = {};
    out->mode = uint16_t(key & kMode);
    out->alpha = 255;
    // A shadow takes no colours from the caller. Alpha 77 of 255 leaves it about 30 percent
    // opaque.
    if (out->mode == kRenderShadow || key & kShadowLook) {
        out->alpha = 77;
    } else {
        // Replaces the caller's colour before the other colours are derived, so embossed bodies
        // look the same whatever frame colour they have.
        if (out->mode == kRenderEmboss) color = 0x7F7F7F;
        DResolveColor(&color);
        out->color = color;
        // Shiny bodies take the caller's specular colour and leave the ambient one at its default.
        // The other modes compute both, which must come after DResolveColor because they work on
        // the separate channels.
        if (out->mode == kRenderShiny) {
            out->specularColor = specular;
        } else {
            out->specularColor = PerChannel(color, SpecularOf);
            out->ambientColor = PerChannel(color, AmbientOf);
        }
    }
    if (r) {
        out->drawRect = out->controlRect = *r;
        // Only drawRect shrinks to what can be seen, with 4 pixels to spare on each side.
        // controlRect stays whole, so the body keeps its size and place when part of it is
        // clipped.
        if (clip) {
            Rect seen;
            DGetClip(&seen);
            DInsetRect(&seen, -4, -4);
            DSectRect(r, &seen, &out->drawRect);
        }
    }
    out->model = key & kModel;
    out->flags = key & 0xFFFF0000;
    if (!(key & kTurns)) return;
    // The upper left of the matrix becomes 0 -1 / 1 0 for 0x1000, -1 0 / 0 -1 for 0x2000 and 0 1 /
    // -1 0 for 0x3000.
    const float side = (key & kTurns) == 0x1000 ? -1 : (key & kTurns) == 0x3000 ? 1 : 0;
    turn[0] = turn[5] = side == 0 ? -1 : 0;
    turn[1] = side;
    turn[4] = -side;
    out->transform = turn;
    // Width and height change places only in odd turns, so a half turn goes without this flag.
    if (side != 0) out->flags |= kRenderQuarterTurn;
}

void RenderGlyph(const Rect& r, uint32_t frame, uint32_t fill, uint32_t key) {
    if (frame == kNoColor) return;
    RenderRequest request;
    PiccFillRenderRequest(&r, frame, fill, key, &request, true);
    // Embossed bodies are drawn only when the output mode is -1; the other modes are drawn
    // regardless.
    if (request.mode != kRenderEmboss || DGetOutputMode() == -1) RMRenderControl(&request);
}
// The colours do not matter here. The clip is left out, so a point can hit a part of the body that
// is not being drawn.
bool RenderGlyphHit(const Rect& r, uint32_t key, PackedPoint p) {
    RenderRequest request;
    PiccFillRenderRequest(&r, 0, 0, key, &request, false);
    const Point hit = UnpackPoint(p);
    request.hitPoint = &hit;
    return RMRenderControl(&request);
}
bool RenderGlyphIsTranslucent(const Rect* r, uint32_t frame, uint32_t fill, uint32_t key) {
    RenderRequest request;
    PiccFillRenderRequest(r, frame, fill, key, &request, false);
    request.flags |= kRenderIsTranslucent;
    return RMRenderControl(&request);
}

// Looks up the model, then the turn: key 0x200A is model 10 with two turns, which gives image 67.
// Besides returning the image it may change the colours in params and shrink the caller's rect.
int32_t RenderGlyphMonoImage(uint32_t key, ProcImageParams* params) {
    constexpr int16_t kNothing = 11;
    struct Stand {
        uint8_t model;
        int16_t glyphs[4];  // one for each quarter turn
        bool framed = false;
    };
    static constexpr Stand stands[] = {
        {0, {21, 21, 21, 21}},        {1, {22, 22, 22, 22}},        {2, {22, 22, 22, 22}},
        {3, {21, 21, 21, 21}},        {4, {21, 21, 21, 21}},        {5, {22, 22, 22, 22}},
        {7, {16, 16, 16, 16}, true},  {8, {15, 15, 15, 15}, true},  {9, {144, kNothing, 145, kNothing}},
        {10, {66, 65, 67, 64}},       {19, {60, 62, 11, 11}},       {20, {61, 63, 11, 11}},
        {21, {60, 62, 61, 63}},       {23, {21, 21, 21, 21}},       {25, {16, 16, 16, 16}, true},
        {28, {15, 15, 15, 15}, true}, {29, {15, 15, 15, 15}, true}, {30, {16, 16, 16, 16}, true},
        {31, {102, 11, 11, 105}},     {33, {15, 15, 15, 15}, true}, {34, {16, 16, 16, 16}, true},
        {41, {15, 15, 15, 15}, true},
    };
    constexpr uint32_t kArrowModel = 9, kToggleModel = 10;
    const uint32_t mode = key & kMode, model = key & kModel;
    // Clears both colours as well, which tells this case from a plain kNothing, where the colours
    // stay.
    const auto hidden = [params] {
        params->foreColor = params->backColor = kNoColor;
        return GetGlyphImage(kNothing);
    };
    params->backColor = params->foreColor;
    if (mode == kRenderShadow) return hidden();
    const Stand* stand = std::find_if(std::begin(stands), std::end(stands), [=](auto& s) { return s.model == model; });
    const bool known = stand != std::end(stands);
    if (mode == kRenderEmboss) {
        // The order of the tests matters: stand is the end of the table when the model is unknown
        // and must not be read then. Only framed models have an embossed image, drawn 3 pixels
        // further in.
        if (!known || !stand->framed || !params->rect) return hidden();
        DInsetRect(params->rect, 3, 3);
    }
    if (model == kToggleModel && mode != kRenderNormal) return GetGlyphImage(kNothing);
    if (model == kArrowModel) {
        params->foreColor = 0;
        params->backColor = 0xE2E2E2;
    }
    return GetGlyphImage(known ? stand->glyphs[(key & kTurns) / 0x1000] : kNothing);
}

// The glyphs.

static int32_t AnswerTranslucent(uint32_t request, ProcImageState* state, ProcImageParams* params) {
    // Leaves other requests to the caller by answering kNotAnswered. Without a state the key
    // counts as 0.
    if (request != kProcIsTranslucent) return kNotAnswered;
    params->result =
        RenderGlyphIsTranslucent(params->rect, params->foreColor, params->backColor, state ? state->key : 0);
    return 0;
}
static uint32_t One(uint32_t) {
    return 1;
}
static bool HitsRendering(const Glyph& g, PackedPoint p) {
    return RenderGlyphHit(g.r, g.key, p);
}
static constexpr GlyphKind kRoundRendered = {
    .draw = [](const Glyph& g) { RenderGlyph(g.r, g.frame, g.fill, g.key); },
    .hit = HitsRendering,
    .look = kRenderedLook,
    .round = true,
    .monoImage = RenderGlyphMonoImage,
    .answer19 = One,
    .own = AnswerTranslucent,
};
constexpr GlyphKind kRendered = {
    .draw = kRoundRendered.draw,
    .hit = HitsRendering,
    .look = kRenderedLook,
    .monoImage = RenderGlyphMonoImage,
    .answer19 = One,
    .own = [](uint32_t request, ProcImageState* state, ProcImageParams* params) -> int32_t {
        // Round models are passed on with the other kind, whose own handler is AnswerTranslucent,
        // so the request does not come back here.
        return state && state->key & kRoundModel ? AnswerGlyph(kRoundRendered, request, state, params)
                                                 : AnswerTranslucent(request, state, params);
    },
};

// A housing with a sheet in it.
constexpr int32_t kHousing = 554;
constexpr GlyphKind kRenderedWithSheet = {
    .draw =
        [](const Glyph& g) {
            constexpr int32_t kSheet = 448;
            DrawPanelImage(kHousing, g.r, g.frame, g.frame);
            DrawPanelImage(kSheet, InsetRect(g.r, 4), g.fill, g.fill);
        },
    .look = kRenderedLook,
    .monoImage = RenderGlyphMonoImage,
    .own = AnswerTranslucent,
};
constexpr GlyphKind kRenderedWithBox = {
    .draw =
        [](const Glyph& g) {
            constexpr int32_t kBoxImage = 239;
            DrawPanelImage(kHousing, g.r, g.frame, g.frame);
            DrawPanelImage(kBoxImage, InsetRect(g.r, 4), g.frame, g.fill);
        },
    .look = kRenderedLook,
    .monoImage = RenderGlyphMonoImage,
    .own = AnswerTranslucent,
};

// Never grows the rect: asking for 5 rows of a rect with 3 returns all 3. LastRows keeps the same
// rule from the bottom.
static Rect FirstRows(Rect r, int32_t rows) {
    r.bottom = int16_t(std::min(r.top + rows, int32_t{r.bottom}));
    return r;
}
static Rect LastRows(Rect r, int32_t rows) {
    r.top = int16_t(std::max(r.bottom - rows, int32_t{r.top}));
    return r;
}
constexpr int32_t kEndRows = 5;  // rows at both ends of a slider
constexpr GlyphKind kRenderedSlider = {
    .draw =
        [](const Glyph& g) {
            constexpr int32_t kGroove = 555, kLowerEnd = 446, kUpperEnd = 447, kMiddle = 448;
            DrawPanelImage(kGroove, g.r, g.frame, g.frame);
            const Rect inner = InsetRect(g.r, 2);
            DrawPanelImage(kLowerEnd, LastRows(inner, kEndRows), g.fill, g.fill);
            DrawPanelImage(kUpperEnd, FirstRows(inner, kEndRows), g.fill, g.fill);
            // Fills what the ends leave. With g.r from 0 to 100, inner is 2 to 98, the ends take 2
            // to 7 and 93 to 98, and this takes 7 to 93.
            DrawPanelImage(kMiddle,
                           {int16_t(inner.top + kEndRows), inner.left, int16_t(inner.bottom - kEndRows), inner.right},
                           g.fill, g.fill);
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            const Rect middle = {int16_t(g.r.top + kEndRows), g.r.left, int16_t(g.r.bottom - kEndRows), g.r.right};
            const Rect inner = InsetRect(g.r, 2);
            // The middle needs only a rect test, so it goes first and spares the rendered tests
            // for most of the length. These are needed near the ends, where the outline is not a
            // plain rect.
            return DPtInRect(p, &middle) || RenderGlyphHit(inner, 0x4001A, p) ||
                   RenderGlyphHit(FirstRows(inner, kEndRows), 0x4201A, p) || RenderGlyphHit(g.r, 0x48019, p);
        },
    .look = kRenderedLook,
    .monoImage = RenderGlyphMonoImage,
    .own = AnswerTranslucent,
};

constexpr GlyphKind kRenderedTab = {
    .draw =
        [](const Glyph& g) {
            constexpr int32_t kBehind = 4;
            const uint32_t shadow = g.Variant() == kBehind ? Shadow(g.fill, 0, 0.35) : 0;
            const bool behind = g.Variant() == kBehind;
            // Only the turns are taken from the glyph's key. A tab behind the others gets one
            // shadow colour for both frame and fill.
            RenderGlyph(g.r, behind ? shadow : g.frame, behind ? shadow : g.fill, 0x40026 | (g.key & kTurns));
        },
    .look = kRenderedLook,
    .answer19 = One,
};
constexpr GlyphKind kRenderedPage = {
    .draw =
        [](const Glyph& g) {
            const bool hidden = g.Variant() == 5;
            const uint32_t shadow = hidden ? Shadow(g.fill, 0.6, 0.35) : 0;
            RenderGlyph(g.r, hidden ? shadow : g.frame, hidden ? shadow : g.fill, 0x40008);
        },
    .look = kRenderedLook,
    .fillColor = [](const Glyph& g) { return g.frame; },
    .answer19 = One,
};

// A frame with a mark in it, or the pattern that grays out both.
constexpr GlyphKind kRenderedMarkedBox = {
    .draw =
        [](const Glyph& g) {
            const uint32_t direction = g.Direction();
            const uint32_t turns = direction == kRightShape  ? 0x1000
                                   : direction == kDownShape ? 0x2000
                                   : direction == kLeftShape ? 0x3000
                                                             : 0;
            // This bit draws only the pattern, over what is there already; box and mark are
            // skipped.
            if (g.key & 0x800) {
                uint32_t light;
                DGetHilites(g.frame, &light, nullptr, 0.5, 0.5);
                return DGrayOutRect(&g.r, light);
            }
            const double width = RectWidth(&g.r), height = RectHeight(&g.r);
            // In a box of 40 by 40 the mark covers rows 10 to 34 and columns 10 to 30, since the
            // casts cut off fractions. It is not turned with the body, only its model is.
            const Rect mark = {int16_t(g.r.top + 0.25 * height), int16_t(g.r.left + 0.27 * width),
                               int16_t(g.r.top + 0.87 * height), int16_t(g.r.left + 0.77 * width)};
            RenderGlyph(g.r, g.frame, g.fill, turns | (g.key & 0x200 ? 0x40021 : 0x40022));
            RenderGlyph(mark, 0, g.fill, turns | 0x23);
        },
    .solidity = Solidity::kWhenColored,
    .look = kRenderedLook,
    .answer19 = One,
};

// In the key of a field 0x4000 means an overlay, yet the same bit belongs to the render mode. It
// has to go before the key reaches a request.
static Glyph WithoutOverlay(Glyph g) {
    g.key &= ~0x4000u;
    return g;
}
constexpr GlyphKind kRenderedField = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            DSelectNormPen(0x434343, 0);
            DFrameRect(&g.r);
            RenderGlyph(InsetRect(g.r, 1), g.frame, g.fill, WithoutOverlay(g).key);
            // 0x850027 contains kShadowLook, so the overlay is a translucent shadow and must come
            // last, over the field.
            if (g.key & 0x4000) RenderGlyph(g.r, g.frame, g.fill, 0x850027);
        },
    .hit = [](const Glyph& g, PackedPoint p) { return HitsRendering(WithoutOverlay(g), p); },
    .look = kRenderedLook,
    .monoImage = [](uint32_t key, ProcImageParams* params) -> int32_t {
        params->backColor = params->foreColor;
        return GetGlyphImage(key & 0x4000 ? 16 : 15);
    },
    .answer19 = One,
    .own = [](uint32_t request, ProcImageState* state, ProcImageParams* params) -> int32_t {
        // Works on a copy, so the caller's state keeps its overlay bit.
        ProcImageState plain = state ? *state : ProcImageState{};
        plain.key &= ~0x4000u;
        return AnswerTranslucent(request, &plain, params);
    },
};
constexpr GlyphKind kRenderedBarBox = {
    .draw =
        [](const Glyph& g) {
            constexpr int32_t kField = 535, kPressedField = 536, kBar = 474;
            // Compares the whole key, so any further bit makes the box count as not pressed.
            const bool pressed = g.key == 0x100;
            const auto darker = [](uint32_t color, double t) {
                DBlendColor(color, 0, &color, t);
                return color;
            };
            const uint32_t frame = pressed ? darker(g.frame, 0.1) : g.frame,
                           fill = pressed ? darker(g.fill, 0.1) : g.fill;
            const int32_t width = RectWidth(&g.r), height = RectHeight(&g.r);
            Rect bar = g.r;
            // A box of 20 by 9 is inset by 5 and 3, which leaves a bar of 10 by 3. Very small
            // boxes use an inset of 1 instead of a quotient that could be 0.
            DInsetRect(&bar, width >= 4 ? width / 4 : 1, height > 2 ? height / 3 : 1);
            DrawPanelImage(pressed ? kPressedField : kField, g.r, frame, fill);
            DrawPanelImage(kBar, bar, darker(frame, 0.5), darker(fill, 0.5));
        },
    .solidity = Solidity::kWhenColored,
    .look = kRenderedLook,  // printers need what lies below the translucent shade
};
