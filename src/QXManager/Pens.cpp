// The pen table. The normal pen, 1, changes its colour with every selection, so it borrows its graphics context: one is
// kept for each colour of the palette, the least used of which go first, and some more serve all the colours between.
#include "QXManager/Pens.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>
#include <unordered_map>
#include <vector>

#include "QXManager/ColorPixels.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/RenderControl.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"
#include "windows/Display.h"
#include "windows/X11.h"

// Turns pen states into X graphics contexts and keeps the current pen fit for gPort. Making or
// changing a pen brings its context up to date in UpdateContext; selecting one first takes the
// port's colours and then, in SetCurPen, sets the pattern's origin and the clip. The normal pen
// skips UpdateContext and gets its context from ContextOfColor. Everything hangs on the globals
// below, and DrawMgrInit has to run first, since pen 1 must exist before it can be selected. While
// gPort is recording, selections and changes of state go to IRecord instead.
int32_t gGrayPen, gGrayOutPen, gPlotPen;

namespace {

constexpr int32_t kNormPen = 1;
constexpr size_t kTableStep = 10;
constexpr int32_t kMostColorGCs = 99;
constexpr uint32_t kMostUses = 1000000;
// Black on white with a full pattern. IsSolid compares with this pattern, so a pen drawn with all
// bits set is filled without a stipple.
constexpr PenState kDefaultPen = {0, 0xFFFFFF, {255, 255, 255, 255, 255, 255, 255, 255}, 0, 0, 0, 0, 0};

struct Pen {
    PenState state = {};
    uint32_t ownFore = 0, ownBack = 0;  // the pen's colours while `state` has those for a black-and-white port
    bool inUse = false;
    bool changed = false;      // whether the pen was changed since it was last made current
    bool replaced = false;     // whether `state` has the colours for a black-and-white port
    bool transparent = false;  // whether nothing is drawn where the pattern has no bit
    Point patternOrigin = {};  // both from 0 to 7
    int32_t depth = 0;         // bits per pixel of the drawables that the context is for
    GC context = nullptr;      // null without a display; the normal pen borrows its context
};
// A context that draws in one colour. `uses` decides which of the palette's contexts goes first.
struct ColorGC {
    uint32_t uses;
    GC context;
    int32_t depth;
};

// The index is the pen's number, and 0 stays unused because it means no pen. DNewPen may move the
// table, so a Pen pointer doesn't outlast a call to it.
std::vector<Pen> gPens;
int32_t gCurPen;  // 0: no pen
bool gPenHidden;  // whether the normal pen has no colour, and draws nothing
// Indexed by what DColorToIndex answers for a colour.
ColorGC gColorGCs[256];
// Has one place for each hash value: a colour that meets another one there takes over its context
// and recolours it.
struct ExactGC {
    uint32_t color;
    ColorGC entry;
} gExactGCs[256];  // the index is a hash of the colour
// Counts the contexts in gColorGCs, not those in gExactGCs.
int32_t gColorGCCount;
// The clip that a pen's context has in X, and the origin of its coordinates; null: all of the drawable. It is
// remembered so that X is told only of changes.
struct PenClip {
    // A copy that this entry owns; ForgetClip destroys it.
    Region region = nullptr;
    int32_t originH = 0, originV = 0;
};
// An entry has to go when its context is freed, or a new context at the same address would inherit
// a clip that X never got.
std::unordered_map<GC, PenClip> gPenClips;

// Also finds pens that were destroyed, as their slots remain; callers that need a live pen check
// inUse.
Pen* Find(int32_t pen) {
    return pen > 0 && size_t(pen) < gPens.size() ? &gPens[size_t(pen)] : nullptr;
}
bool IsSolid(const PenState& state) {
    return DPatternEqual(state.pattern, kDefaultPen.pattern);
}
int32_t PortDepth() {
    return gPort.image ? gPort.depth : gDisplayColors.depth;
}
// XCreateGC and XCreateBitmapFromData need a drawable to tell the screen, so the root window steps
// in when the port has none.
Drawable TargetOfContexts() {
    return gPort.drawable ? gPort.drawable : DefaultRootWindow(gDisplay);
}
void ForgetClip(GC context) {
    const auto found = gPenClips.find(context);
    if (found == gPenClips.end()) return;
    if (found->second.region) DDestroyRgn(found->second.region);
    gPenClips.erase(found);
}
// Takes a reference and leaves null behind, so a second call does nothing. Without a display only
// the records are dropped.
void Free(GC& context) {
    if (context) ForgetClip(context);
    if (context && gDisplay) XFreeGC(gDisplay, context);
    context = nullptr;
}

void CopyFields(PenState* to, const PenState& from, int32_t mask) {
    // "No colour" can't be stored in a state; it becomes black. The normal pen notes it in
    // gPenHidden instead.
    if (mask & kPenFore) to->fore = from.fore == kNoColor ? 0 : from.fore;
    if (mask & kPenBack) to->back = from.back == kNoColor ? 0 : from.back;
    if (mask & kPenPattern) memcpy(to->pattern, from.pattern, sizeof to->pattern);
    if (mask & kPenWidth) to->width = from.width;
    if (mask & kPenMode) to->mode = from.mode;
    if (mask & kPenStyle) to->style = from.style;
    if (mask & kPenFillRule) to->fillRule = from.fillRule;
    if (mask & kPenExtra) to->extra = from.extra;
}
bool SameState(const PenState& a, const PenState& b) {
    return a.fore == b.fore && a.back == b.back && DPatternEqual(a.pattern, b.pattern) && a.width == b.width &&
           a.mode == b.mode && a.style == b.style && a.fillRule == b.fillRule && a.extra == b.extra;
}

// Chooses the two pixels for a pen's mode, and how X combines them with what is there.
bool SetMode(const PenState& state, XGCValues* values) {
    const unsigned long fore = DColorToXColor(state.fore), back = DColorToXColor(state.back);
    // Indexed by the pen's mode. For xor the pixel is fore ^ back, so drawing over the back colour
    // gives the fore colour and drawing again restores it: with 0xFF and 0x0F it is 0xF0, and 0x0F
    // ^ 0xF0 = 0xFF. GXequiv inverts its source, hence the inverted pixel there, which has the
    // same effect.
    const struct {
        int function;
        unsigned long foreground, background;
    } modes[] = {
        {GXcopy, fore, back},
        {GXcopy, fore, 0},
        {GXxor, fore ^ back, 0},
        {GXandInverted, fore, back},
        {GXcopyInverted, fore, back},
        {GXorInverted, fore, back},
        {GXequiv, ~(fore ^ back), back},
        {GXand, fore, back},
    };
    if (state.mode >= std::size(modes)) {
        DbgMsg(kDWarn) << "Pen mode " << state.mode << " isn't supported yet.";
        return false;
    }
    values->function = modes[state.mode].function;
    values->foreground = modes[state.mode].foreground;
    values->background = modes[state.mode].background;
    return true;
}

Pixmap PatternBitmap(const uint8_t* pattern) {
    // The pattern has its first pixel in the highest bit, so each row is mirrored: 0x80 becomes
    // 0x01 and 0xAA becomes 0x55. The caller frees the bitmap.
    char rows[8];  // in X the lowest bit is the first pixel
    for (int row = 0; row < 8; row++) {
        rows[row] = 0;
        for (int column = 0; column < 8; column++)
            if (pattern[row] & 0x80 >> column) rows[row] = static_cast<char>(rows[row] | 1 << column);
    }
    return XCreateBitmapFromData(gDisplay, TargetOfContexts(), rows, 8, 8);
}

// Indexed by the line style: lengths in pixels, drawn and skipped in turn. Style 0 is a solid line
// and has none.
constexpr struct {
    int count;
    char lengths[6];
} kDashes[] = {
    {0, {}}, {2, {4, 4}}, {2, {1, 2}}, {4, {3, 4, 3, 1}}, {6, {3, 4, 3, 1, 3, 1}},
};
void SetDashes(GC context, uint32_t style) {
    if (style >= std::size(kDashes)) {
        DbgMsg(kDAbort) << "bad line style";
    } else if (style) {
        XSetDashes(gDisplay, context, 0, kDashes[style].lengths, kDashes[style].count);
    }
}

// Brings a pen's graphics context up to its state.
void UpdateContext(Pen& pen) {
    if (!gDisplay) return;
    // Has to come before the new depth is noted below, or a context of the old depth would be kept
    // for drawables that X refuses to use it with.
    if (pen.depth != PortDepth()) Free(pen.context);  // a context serves drawables of one depth only
    XGCValues values = {};
    // A pen with an unknown mode is left without a context, so nothing is drawn with it.
    if (!SetMode(pen.state, &values)) return Free(pen.context);
    if (!pen.context) {
        pen.context = XCreateGC(gDisplay, TargetOfContexts(), 0, nullptr);
        // A fresh context has its pattern at 0, 0. SetCurPen compares with this to decide whether
        // X must be told.
        pen.patternOrigin = {};
    }
    if (!pen.context) {
        DbgMsg(kDWarn) << "Can't get GC";
        return;
    }
    pen.depth = PortDepth();
    const bool solid = IsSolid(pen.state);
    // Width 0 asks X for its thin lines, which solid pens may use; with a pattern the line is at
    // least 1 wide.
    values.line_width = std::max<int>(pen.state.width, solid ? 0 : 1);
    values.line_style = pen.state.style ? LineOnOffDash : LineSolid;
    values.cap_style = CapButt;
    values.join_style = JoinRound;
    values.fill_rule = pen.state.fillRule ? WindingRule : EvenOddRule;
    // FillStippled leaves the places without a bit as they are, while FillOpaqueStippled paints
    // them in the background colour.
    values.fill_style = solid ? FillSolid : pen.transparent ? FillStippled : FillOpaqueStippled;
    values.graphics_exposures = 0;
    unsigned long mask = GCFunction | GCForeground | GCBackground | GCLineWidth | GCLineStyle | GCCapStyle |
                         GCJoinStyle | GCFillRule | GCFillStyle | GCGraphicsExposures;
    if (!solid) {
        values.stipple = PatternBitmap(pen.state.pattern);
        mask |= GCStipple;
    }
    XChangeGC(gDisplay, pen.context, mask, &values);
    // May be freed right away: the X server keeps the bitmap for as long as a context refers to
    // it.
    if (!solid) XFreePixmap(gDisplay, values.stipple);
    SetDashes(pen.context, pen.state.style);
}

void RestoreOwnColors(Pen& pen) {
    if (!pen.replaced) return;
    pen.state.fore = pen.ownFore;
    pen.state.back = pen.ownBack;
    pen.replaced = false;
}

// Sets the pen's colours for the port, which may be black and white. True when they have changed.
bool TakePortColors(Pen& pen, uint32_t bwFore, uint32_t bwBack) {
    // The answer compares with the colours in use before the call, whether own or replaced, since
    // those are what the context was made with.
    const PenState before = pen.state;
    if (!DIsBW()) {
        RestoreOwnColors(pen);
    } else {
        // Only the first switch to black and white saves the colours. A second one would otherwise
        // save the replacement as the pen's own.
        if (!pen.replaced) {
            pen.ownFore = before.fore;
            pen.ownBack = before.back;
            pen.replaced = true;
        }
        pen.state.fore = bwFore;
        pen.state.back = bwBack;
    }
    return pen.state.fore != before.fore || pen.state.back != before.back;
}

void ClipPen(GC context) {
    const bool window = gPort.kind == kWindowImage;  // the clip of a window is in X coordinates
    const Region clip = window ? gPort.windowClip : gPort.clipRegion;
    const int32_t h = window ? 0 : gPort.originH, v = window ? 0 : gPort.originV;
    const auto found = gPenClips.find(context);
    if (found != gPenClips.end()) {
        const PenClip& known = found->second;
        // Nothing is sent when X has this clip already: the same region at the same origin or, for
        // a window without a clip, an entry that has no region.
        if (clip ? known.region && known.originH == h && known.originV == v && XEqualRegion(known.region, clip)
                 : window && !known.region)
            return;
    }
    // Drops the entry for this context, so `found` is of no use afterwards and the new entry is
    // made below.
    DSetGCClip(context);
    if (!clip && !window) return;
    Region copy = clip ? DRectRgn(nullptr) : nullptr;
    if (copy) DCombineRgn(copy, clip, clip, 1);
    // If the region couldn't be copied nothing is remembered, and the next call sends the clip
    // again.
    if (copy || !clip) gPenClips[context] = {copy, h, v};
}

void SetCurPen(int32_t id) {
    Pen* pen = Find(id);
    if (!pen || !pen->inUse) {
        DbgMsg(kDWarn) << "bad Pen";
        return;
    }
    // Cleared even if there is no context, so ScreenSelectPen won't come here again for the same
    // unchanged pen.
    pen->changed = false;
    gCurPen = id;
    if (!pen->context) return;
    if (id != kNormPen && !IsSolid(pen->state)) {
        // The pattern moves with the origin of the port's coordinates unless patternsStay is set.
        // It repeats after 8 pixels, so the lowest 3 bits suffice, for negative origins too: -3 &
        // 7 = 5.
        const Point zero = gPort.patternsStay ? Point{} : UnpackPoint(DMapPtCoordsToOS(0, 0));
        const Point origin = {static_cast<int16_t>(zero.v & 7), static_cast<int16_t>(zero.h & 7)};
        if (origin.h != pen->patternOrigin.h || origin.v != pen->patternOrigin.v)
            XSetTSOrigin(gDisplay, pen->context, origin.h, origin.v);
        pen->patternOrigin = origin;
    }
    ClipPen(pen->context);
}

// Makes the context draw solid thin lines in this colour.
void UpdateColorGC(ColorGC& entry, uint32_t color) {
    if (entry.context && entry.depth != PortDepth()) Free(entry.context);
    if (entry.context) {
        // Changes only the colour, so the clip remembered for this context still holds.
        XSetForeground(gDisplay, entry.context, DColorToXColor(color));
        return;
    }
    XGCValues values = {};
    values.foreground = DColorToXColor(color);
    values.background = DColorToXColor(0xFFFFFF);
    values.graphics_exposures = 0;
    entry.context = XCreateGC(gDisplay, TargetOfContexts(), GCForeground | GCBackground | GCGraphicsExposures, &values);
    entry.depth = PortDepth();
    if (!entry.context) DbgMsg(kDWarn) << "Can't get GC";
}

void DropLeastUsed(const ColorGC* kept) {
    ColorGC* least = nullptr;
    // Passes over the entry that is about to be handed out, which as a new one may well have the
    // fewest uses.
    for (ColorGC& entry : gColorGCs)
        if (&entry != kept && entry.context && (!least || entry.uses < least->uses)) least = &entry;
    if (!least) return;
    Free(least->context);
    least->uses = 0;
    gColorGCCount--;
}

GC ContextOfColor(uint32_t color) {
    if (!gDisplay) return nullptr;
    // The product wraps at 32 bits and its top 8 bits are the index, so it lies within the 256
    // places.
    ExactGC& exact = gExactGCs[color * 0x9E3779B1 >> 24];
    if (exact.entry.context && exact.color == color && exact.entry.depth == PortDepth()) return exact.entry.context;
    uint32_t found;
    const uint32_t index = DColorToIndex(color, PortDepth(), &found);
    // Above 8 bits per pixel a palette context serves only its exact colour. With fewer bits, the
    // colour that DColorToIndex finds is good enough.
    if ((PortDepth() > 8 && found != color) || index >= std::size(gColorGCs)) {
        UpdateColorGC(exact.entry, color);
        exact.color = color;
        return exact.entry.context;
    }
    ColorGC& entry = gColorGCs[index];
    if (!entry.context || entry.depth != PortDepth()) {
        // An empty slot adds 1, and the line after the update takes 1 off if there is still no
        // context. A failed attempt thus nets 0, and a context lost in a change of depth nets -1.
        gColorGCCount += !entry.context;
        UpdateColorGC(entry, color);
        gColorGCCount -= !entry.context;
    }
    // After a million uses the count restarts at 1, so a colour that was popular once can become
    // the least used.
    entry.uses = entry.uses < kMostUses ? entry.uses + 1 : 1;
    // A call adds one context at most, so dropping a single one gets back to the limit.
    if (gColorGCCount > kMostColorGCs) DropLeastUsed(&entry);
    return entry.context;
}

}  // namespace

void DrawMgrInit() {
    // Starts from nothing, so calling this again makes the whole set anew.
    DrawMgrExit();
    DNewPen(-1, 0, nullptr);        // makes the normal pen
    DNewPen(kNormPen, 0, nullptr);  // reserves the number of the normal pen
    const PenState gray = {0, 0, {0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}, 0, 1, 0, 0, 0};
    // The first two pens have taken 1 and 2, so the three shared ones normally get 3, 4 and 5.
    gGrayOutPen = DNewPen(-1, kPenMode | kPenFore | kPenPattern, &gray);
    DSetPenTransparent(gGrayOutPen);
    // The same checkerboard moved by one pixel: it has bits where the other one has none.
    const PenState shifted = {0, 0, {0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA}, 0, 0, 0, 0, 0};
    gGrayPen = DNewPen(kNormPen, kPenFore | kPenPattern, &shifted);
    gPlotPen = DNewPen(-1, 0, nullptr);
}

void DrawMgrExit() {
    RMFlushCache();
    FreeImageContexts();
    // Starts at 2 because the context of pen 1 belongs to one of the colour tables, which free it
    // below; freeing it here as well would free it twice.
    for (size_t id = 2; id < gPens.size(); id++) Free(gPens[id].context);
    gPens = {};
    for (ColorGC& entry : gColorGCs) {
        Free(entry.context);
        entry.uses = 0;
    }
    for (ExactGC& exact : gExactGCs) Free(exact.entry.context);
    gColorGCCount = 0;
    gCurPen = 0;
    gPenHidden = false;
}

int32_t DNewPen(int32_t base, int32_t mask, const PenState* state) {
    // A base of -1 means these defaults; otherwise the new pen starts as a copy of the base. The
    // answer 0 means that there is no new pen.
    PenState made = kDefaultPen;
    if (base != -1 && DGetPenState(base, kPenAll, &made)) return 0;
    if (state) CopyFields(&made, *state, mask);
    size_t id = 1;
    while (id < gPens.size() && gPens[id].inUse) id++;
    // The search starts at 1 and reuses the slots of destroyed pens. An empty table grows to 10
    // slots, numbers 1 to 9, and when those are taken pen 10 makes it grow to 20.
    if (id >= gPens.size()) {
        try {
            gPens.resize(gPens.size() + kTableStep);
        } catch (const std::bad_alloc&) {
            DbgMsg(kDWarn) << "Can't allocate pen table";
            return 0;
        }
    }
    Pen& pen = gPens[id];
    pen = {};
    CopyFields(&pen.state, made, kPenAll);
    pen.inUse = pen.changed = true;
    // The normal pen gets its context when it is selected with a colour.
    if (id != kNormPen) UpdateContext(pen);
    return static_cast<int32_t>(id);
}

void DDestroyPen(int32_t id) {
    // The normal pen can't be destroyed. For others the number becomes free and may soon name
    // another pen.
    Pen* pen = id == kNormPen ? nullptr : Find(id);
    if (!pen) return;
    pen->inUse = false;
    Free(pen->context);
    if (gCurPen == id) gCurPen = 0;
}

MgErr DGetPenState(int32_t id, int32_t mask, PenState* out) {
    const Pen* pen = Find(id == kCurrentPen ? gCurPen : id);
    if (!pen || !out) return 18;
    // Fills only the fields in the mask, so callers may leave the others unset if they don't read
    // them.
    CopyFields(out, pen->state, mask);
    return kErrNone;
}

MgErr DSetPenState(int32_t id, int32_t mask, const PenState* state) {
    if (gPort.recording) {
        IRecord(3, id, mask, state);
        return kErrNone;
    }
    if (id == kCurrentPen) id = gCurPen;
    Pen* pen = id == kNormPen ? nullptr : Find(id);
    if (!pen || !state) return 18;
    // The colours in use, perhaps those for black and white, are kept to select the pen again
    // below.
    const uint32_t fore = pen->state.fore, back = pen->state.back;
    // The change has to apply to the pen's own colours. Done later, this would overwrite a new
    // colour with the saved one.
    RestoreOwnColors(*pen);
    PenState changed = pen->state;
    CopyFields(&changed, *state, mask);
    // The colours are compared as well, because putting back the pen's own may have changed them,
    // and then the context is out of date.
    if (SameState(changed, pen->state) && fore == pen->state.fore && back == pen->state.back) return kErrNone;
    pen->state = changed;
    pen->changed = true;
    if (!pen->inUse) return kErrNone;
    UpdateContext(*pen);
    if (gCurPen == id) DSelectPen(id, fore, back);
    return kErrNone;
}

void DSetPenTransparent(int32_t id) {
    Pen* pen = id == kNormPen ? nullptr : Find(id);
    if (!pen) return;
    // Stays set until the slot is given to a new pen.
    pen->transparent = true;
    UpdateContext(*pen);
}

void DRotatePattern(const uint8_t* pattern, uint8_t* rotated) {
    if (!pattern || !rotated) {
        DbgMsg(kDWarn) << "NULL rotated passed to DRotatePattern";
        return;
    }
    // A buffer of its own lets both arguments be the same array, as in DNewPenRotatedPattern. The
    // turn is clockwise: a pattern with just its top row set, 0xFF first and then zeros, becomes
    // 0x01 in each row, the right column.
    uint8_t turned[8] = {};
    for (int row = 0; row < 8; row++)
        for (int column = 0; column < 8; column++)
            if (pattern[column] >> row & 1) turned[7 - row] = static_cast<uint8_t>(turned[7 - row] | 1 << column);
    memcpy(rotated, turned, sizeof turned);
}

MgErr DNewPenRotatedPattern(int32_t pen, int32_t* newPen) {
    if (!newPen) {
        DbgMsg(kDWarn) << "NULL newPen passed to DNewPenRotatedPattern";
        return kErrBadArg;
    }
    // Only the pattern is filled in, and the mask given to DNewPen takes only the pattern from it;
    // the rest comes from the base pen.
    PenState state;
    if (MgErr err = DGetPenState(pen, kPenPattern, &state)) return err;
    DRotatePattern(state.pattern, state.pattern);
    *newPen = DNewPen(pen == kCurrentPen ? gCurPen : pen, kPenPattern, &state);
    return *newPen ? kErrNone : kErrNoMemory;
}

int32_t DPatternEqual(const uint8_t* a, const uint8_t* b) {
    if (a && b) return !memcmp(a, b, 8);
    DbgMsg(kDWarn) << "bad parameter";
    return 0;
}

void DSavePen(PenSel* out) {
    if (!out) {
        DbgMsg(kDWarn) << "bad parameter";
        return;
    }
    *out = {gCurPen, 0};
    // A colour is saved for the normal pen only, with kNoColor if it is hidden, so that
    // DRestorePen hides it again.
    if (gCurPen == kNormPen) out->color = gPenHidden ? kNoColor : Find(kNormPen)->state.fore;
}

void DRestorePen(const PenSel* saved) {
    if (!saved) {
        DbgMsg(kDWarn) << "bad parameter";
    } else if (!saved->pen) {
        gCurPen = 0;
    } else if (saved->pen == kNormPen) {
        // The saved colour is the one that was in use, already chosen for the port, so it serves
        // for both arguments.
        DSelectNormPen(saved->color, saved->color);
    } else {
        // If no pen is current, the call below fails and the black and white of the default pen
        // are passed on.
        PenState current = kDefaultPen;
        DGetPenState(kCurrentPen, kPenFore | kPenBack, &current);
        DSelectPen(saved->pen, current.fore, current.back);
    }
}

void ScreenSelectNormPen(uint32_t color, uint32_t bwColor) {
    if (gPort.recording) return IRecord(1, color, bwColor);
    Pen* pen = Find(kNormPen);
    if (!pen) {
        DbgMsg(kDWarn) << "bad Pen";
        return;
    }
    // Set before the early returns: hiding the normal pen and showing it again in the same colour
    // then costs no call to X.
    gPenHidden = color == kNoColor;
    if (gPenHidden) {
        if (gCurPen == kNormPen) return;
        pen->context = ContextOfColor(pen->state.fore);  // the next selection of that colour changes nothing
        return SetCurPen(kNormPen);
    }
    if (DIsBW()) color = bwColor;
    // The context is checked too, because NoteNormPen sets the colour but leaves the pen without
    // one.
    if (gCurPen == kNormPen && pen->state.fore == color && pen->context) return;
    pen->state.fore = color;
    pen->context = ContextOfColor(color);
    SetCurPen(kNormPen);
}

void ScreenSelectPen(int32_t id, uint32_t bwFore, uint32_t bwBack) {
    if (gPort.recording) return IRecord(2, id, bwFore, bwBack);
    // The normal pen can't be selected by its number below, so reselecting it goes through its
    // colour, or through none if it is hidden.
    if (id == kCurrentPen && gCurPen == kNormPen) {
        const uint32_t color = gPenHidden ? kNoColor : Find(kNormPen)->state.fore;
        return ScreenSelectNormPen(color, color);
    }
    if (id == kCurrentPen) id = gCurPen;
    Pen* pen = id == kNormPen ? nullptr : Find(id);
    if (!pen || !pen->inUse) {
        DbgMsg(kDWarn) << "invalid pen was selected";
        gCurPen = 0;
        return;
    }
    gPenHidden = false;
    const bool recolored = TakePortColors(*pen, bwFore, bwBack);
    // Colours and depth are part of the context, so it is updated before SetCurPen sets the
    // pattern's origin and the clip on it.
    if (recolored || pen->depth != PortDepth()) UpdateContext(*pen);
    if (gCurPen != id || pen->changed || recolored) SetCurPen(id);
}

// Records a selection without a call to X. With no context left, the next ScreenSelectNormPen
// fetches one even for the same colour.
void NoteNormPen(uint32_t color, uint32_t bwColor) {
    Pen* pen = Find(kNormPen);
    if (!pen) return;
    gPenHidden = color == kNoColor;
    if (!gPenHidden) pen->state.fore = DIsBW() ? bwColor : color;
    pen->context = nullptr;  // the borrowed context has another colour
    gCurPen = kNormPen;
}
bool NotePen(int32_t id, uint32_t bwFore, uint32_t bwBack) {
    if (id == kCurrentPen) id = gCurPen;
    Pen* pen = id == kNormPen ? nullptr : Find(id);
    // A pen that isn't in use leaves no pen current, and the answer is false.
    gCurPen = pen && pen->inUse ? id : 0;
    if (!gCurPen) return false;
    gPenHidden = false;
    TakePortColors(*pen, bwFore, bwBack);
    pen->changed = true;  // the screen has to set it up again
    return true;
}
bool IsPenTransparent() {
    const Pen* pen = Find(gCurPen);
    return pen && pen->transparent;
}

// With no pen current, the next selection can't take the short way out and sets its pen up in
// full.
void DResetCurPen() {
    gCurPen = 0;
}
bool IsPenHidden() {
    return gPenHidden;
}
const char* CurrentPenDashes(int* count) {
    const Pen* const pen = Find(gCurPen);
    // A style without an entry is drawn as a solid line, with a count of 0.
    const uint32_t style = pen && pen->state.style < std::size(kDashes) ? pen->state.style : 0;
    *count = kDashes[style].count;
    return kDashes[style].lengths;
}
// Null without a pen, a display or a drawable, but the width is told even then. A hidden pen still
// has a context here; IsPenHidden tells of that.
GC CurrentPenGC(int32_t* width) {
    const Pen* pen = Find(gCurPen);
    if (width) *width = pen ? pen->state.width : 0;
    return pen && gDisplay && gPort.drawable ? pen->context : nullptr;
}

void DSetGCClip(GC context) {
    // Whatever was remembered no longer holds once the clip is set here, so ClipPen won't skip its
    // next update because of an old entry.
    ForgetClip(context);
    if (!gPort.image) {
        DbgMsg(kDWarn) << " no image";
        return;
    }
    if (gPort.kind == kWindowImage) {
        if (gPort.windowClip) {
            XSetRegion(gDisplay, context, gPort.windowClip);
        } else {
            // A mask of 0 is X's None: it lifts the clip, so the whole window can be drawn on.
            XSetClipMask(gDisplay, context, 0);
        }
        return;
    }
    Region clip = gPort.clipRegion ? DMapRegionToOS(gPort.clipRegion) : nullptr;
    if (!clip) return;
    XSetRegion(gDisplay, context, clip);
    // XSetRegion has copied the region into the context, so the mapped one can go.
    DDestroyRgn(clip);
}
void ClipCurrentPen() {
    if (GC context = CurrentPenGC()) ClipPen(context);
}
