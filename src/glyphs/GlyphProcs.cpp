/*
 * Answers the requests that the image system makes of glyphs, and creates the images themselves.
 * GetGlyphImage finds a glyph's procedure and key in PiccProcTable and keeps the resulting image
 * for later calls. AnswerGlyph then serves requests from the GlyphKind record, and what the record
 * leaves open falls through to AnswerDefault, as a box or an oval. Answers are written into the
 * params, while the return value is 0 for success.
 */
#include "glyphs/GlyphProcs.h"

#include "glyphs/Glyphs.h"
#include "mgcore/DebugStream.h"

static bool BothSet(const ProcImageParams* params) {
    return params->foreColor != kNoColor && params->backColor != kNoColor;
}

// Relies on the requests that need a rectangle being numbered in one run from kProcDraw to
// kProcNaturalRect.
static bool LacksRect(uint32_t request, const ProcImageParams* params) {
    return !params->rect && request >= kProcDraw && request <= kProcNaturalRect;
}

static int32_t AnswerDefault(uint32_t request, const ProcImageState* state, ProcImageParams* params, bool round) {
    if (LacksRect(request, params)) return 1;
    switch (request) {
        case kProcInit:
        case kProcBoundsChanged:
        case kProcDefaultColors:
        case kProcSetValues:
            return 0;
        case kProcDraw: {
            const Rect& r = *params->rect;
            // Missing colours are replaced in the params themselves, so the caller sees black and
            // white there afterwards.
            if (params->backColor == kNoColor) params->backColor = 0;
            if (params->foreColor == kNoColor) params->foreColor = 0xFFFFFF;
            DSelectNormPen(params->backColor, params->backColor);
            round ? DPaintOval(&r) : DPaintRect(&r);
            DSelectNormPen(params->foreColor, params->foreColor);
            round ? DFrameOval(&r) : DFrameRect(&r);
            DMoveTo(r.left, r.top);
            // Right and bottom lie just outside the rectangle, hence the 1 subtracted for the last
            // pixel.
            DLineTo(r.right - 1, r.bottom - 1);
            DMoveTo(r.left, r.bottom - 1);
            DLineTo(r.right - 1, r.top);
            return 0;
        }
        case kProcHitPoint:
            params->result =
                round ? PtInOval(params->point, params->rect) : DPtInRect(params->point, params->rect) != 0;
            return 0;
        case kProcHitRect:
            params->result = round ? RectMeetsOval(params->rect2, params->rect)
                                   : DSectRect(params->rect2, params->rect, nullptr) != 0;
            return 0;
        case kProcNaturalRect:
            *params->rect = {0, 0, 32, 32};
            return 0;
        case kProcSolidity:
            // A box leaves 0 in both results; an oval sets the second one, and the first only if
            // it has both colours.
            params->result = round && BothSet(params);
            params->result2 = round;
            return 0;
        case kProcHasState:
        case kProcIsTranslucent:
        case kProcMonoImage:
        case kProcDrawsWhenRecording:
            params->result = 0;
            return 0;
        case kProcMinSize:
            params->size = PackPoint({5, 5});
            return 0;
        case kProcLookClass:
            params->result = kPlainLook;
            return 0;
        case kProcQuery19:
            params->result = 2;
            return 0;
        case kProcFillColor:
            params->result = params->backColor;
            return 0;
    }
    // An unknown request fails, with a warning, only if there is a state; without one it passes
    // silently.
    if (!state) return 0;
    DbgMsg(kDWarn) << (round ? "Unknown 'what' in DefPiccOval" : "Unknown 'what' in DefPiccRect");
    return 1;
}
int32_t DefPiccRect(uint32_t request, ProcImageState* state, ProcImageParams* params) {
    return AnswerDefault(request, state, params, false);
}
int32_t DefPiccOval(uint32_t request, ProcImageState* state, ProcImageParams* params) {
    return AnswerDefault(request, state, params, true);
}

// The kind's own function comes first, even before the check for a rectangle, so it must cope with
// a null rect itself. In the switch, break means that the record has no answer and the default
// applies.
int32_t AnswerGlyph(const GlyphKind& kind, uint32_t request, ProcImageState* state, ProcImageParams* params) {
    if (kind.own) {
        const int32_t status = kind.own(request, state, params);
        if (status != kNotAnswered) return status;
    }
    if (LacksRect(request, params)) return 1;
    // A missing rectangle becomes an empty one and a missing state a key of 0, so the record's
    // functions get a complete Glyph.
    const Glyph glyph = {params->rect ? *params->rect : Rect{}, params->foreColor, params->backColor,
                         state ? state->key : 0};
    switch (request) {
        case kProcDraw:
            if (!kind.draw) break;
            kind.draw(glyph);
            return 0;
        case kProcHitPoint:
            if (!kind.hit) break;
            params->result = kind.hit(glyph, params->point);
            return 0;
        case kProcNaturalRect:
            if (!kind.size) break;
            {
                const Point size = kind.size(glyph);
                *params->rect = {0, 0, size.v, size.h};
            }
            return 0;
        case kProcDefaultColors:
            if (kind.colors) kind.colors(glyph.key, params);
            return 0;
        case kProcSolidity:
            // kOvalRing gives 0 and 1, the same as the default for an oval lacking a colour;
            // kWhenColored depends on both colours being set.
            if (kind.solidity == Solidity::kByShape) break;
            params->result =
                kind.solidity == Solidity::kOpaque || (kind.solidity == Solidity::kWhenColored && BothSet(params));
            params->result2 = kind.solidity == Solidity::kOvalRing;
            return 0;
        case kProcMonoImage:
            if (!kind.monoImage) break;
            params->result = uint32_t(kind.monoImage(glyph.key, params));
            return 0;
        case kProcLookClass:
            params->result = kind.look;
            return 0;
        case kProcQuery19:
            if (!kind.answer19) break;
            params->result = kind.answer19(glyph.key);
            return 0;
        case kProcFillColor:
            if (!kind.fillColor) break;
            params->result = kind.fillColor(glyph);
            return 0;
    }
    return AnswerDefault(request, state, params, kind.round);
}

// Returns 0 for numbers out of range and when creation fails. One slot per glyph is kept between
// calls.
int32_t GetGlyphImage(int32_t glyph) {
    static int32_t images[kLastGlyph - kFirstGlyph + 1];
    if (glyph < kFirstGlyph || glyph > kLastGlyph) return 0;
    int32_t& image = images[glyph - kFirstGlyph];
    // When the display is closed, the table of images ends, and its numbers become invalid.
    if (image && IIsImageInUse(image) && IGetImageTag(image) == -glyph) return image;
    const PiccProcRec& record = PiccProcTable[glyph - kFirstGlyph];
    // On failure the slot is cleared, so the next call tries again.
    if (ICreateProcImage(record.procedure, record.key, &image)) return image = 0;
    ISetImageTag(image, -glyph);
    return image;
}
// A request that fails counts as having no state.
bool GlyphHasState(int32_t image) {
    ProcImageParams params = {};
    return !IProcImageRequest(image, kProcHasState, &params) && params.result;
}
