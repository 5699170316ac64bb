// Glyph procedures. Most glyphs differ in a few answers only, so each kind of glyph is a record of what it draws and
// answers, and one procedure serves them all.
//
// The key tells the glyphs of a kind apart:
//
//     0x00000F  variant, or with 0x0000FF a width    0x0F0000  direction, see ShapeDirection
//     0x000F00  options, see ShapeFlags              0xF00000  more of ShapeFlags
//     0x00F000  the options on black-and-white displays
#pragma once
#include <array>

#include "glyphs/GlyphSupport.h"
#include "glyphs/Glyphs.h"

struct Glyph {
    Rect r;
    uint32_t frame, fill, key;

    uint32_t Flags() const { return key & 0xF0FF00; }
    uint32_t Direction() const { return key & 0xF0000; }
    bool IsUpright() const { return key & kUprightShape; }
    int32_t Variant() const { return int32_t(key & 0xF); }
    int32_t Bevel() const { return int32_t(key & 0xFF); }
    bool Has(uint32_t options) const { return key & (DIsBW() ? options << 4 : options); }
};

enum class Solidity : uint8_t { kByShape, kWhenColored, kOpaque, kOvalRing };
enum GlyphLook : uint8_t { kPlainLook = 1, kRenderedLook = 2, kSystemLook = 3, kShadedLook = 4, kFlatLook = 5 };
constexpr int32_t kNotAnswered = -1;

struct GlyphKind {
    void (*draw)(const Glyph& glyph) = nullptr;
    bool (*hit)(const Glyph& glyph, PackedPoint p) = nullptr;  // null: the glyph's rectangle or oval is hit
    Solidity solidity = Solidity::kByShape;
    GlyphLook look = kPlainLook;
    bool round = false;
    Point (*size)(const Glyph& glyph) = nullptr;                     // the natural size; null: 32 by 32
    void (*colors)(uint32_t key, ProcImageParams* own) = nullptr;    // the glyph's own colours
    uint32_t (*fillColor)(const Glyph& glyph) = nullptr;             // null: the second colour
    int32_t (*monoImage)(uint32_t key, ProcImageParams*) = nullptr;  // see RenderGlyphMonoImage
    uint32_t (*answer19)(uint32_t key) = nullptr;
    // Called first; kNotAnswered leaves the answer to the fields above.
    ImageProc* own = nullptr;
};

int32_t AnswerGlyph(const GlyphKind& kind, uint32_t request, ProcImageState* state, ProcImageParams* params);
template <const GlyphKind& kind>
int32_t GlyphProc(uint32_t request, ProcImageState* state, ProcImageParams* params) {
    return AnswerGlyph(kind, request, state, params);
}

// A framed box with a cross, and the same as an oval. They answer requests that glyphs don't handle.
int32_t DefPiccRect(uint32_t request, ProcImageState* state, ProcImageParams* params);
int32_t DefPiccOval(uint32_t request, ProcImageState* state, ProcImageParams* params);

struct PiccProcRec {
    ImageProc* procedure;
    uint32_t key;
};
extern const std::array<PiccProcRec, kLastGlyph - kFirstGlyph + 2>
    PiccProcTable;  // starts with kFirstGlyph; after kLastGlyph there is one entry of zeros
