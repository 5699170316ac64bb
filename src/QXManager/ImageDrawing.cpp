// Drawing images on the screen and on each other. An image is drawn by one copy within the X server: from its own host
// pixmap, or from a pixmap made for this draw when it is scaled or the port has one bit. Images of one bit are drawn in
// the two colours given.
#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "QXManager/ColorPixels.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/Pixels.h"
#include "QXManager/PostScriptPriv.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Time.h"
#include "windows/Display.h"
#include "windows/Windows.h"
#include "windows/X11.h"

namespace {

// Draws images and raw pixels into the current port and renders images into other images. IDraw,
// IDrawMasked and IDrawPixels check their arguments and go through gDrawProcs; the IScreen
// functions take the same arguments and either record the call or choose a way to draw. Icons and
// pixmaps become HostParts, scaled and cut to the clip, which Copy puts in the port with one of
// two shared contexts, using a MaskScope where pixels must stay. Printing sends the pixels to
// PSCopyImage instead. IDrawOffscreen and ICopyOffscreen share one kept pixmap and must be called
// in pairs.
constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
constexpr int kMostSubImages = 8;  // how deep parts of images may lie within each other

// X accepts a context only for drawables of the depth it was made for, hence two. ContextFor makes
// them on first use and FreeImageContexts frees them.
GC gContexts[2];  // for drawables of one bit, and for those of the display's depth

// A pair keeps the foreground in its low 32 bits and the background in its high 32 bits.
uint32_t Fore(ColorPair colors) {
    return static_cast<uint32_t>(colors);
}
uint32_t Back(ColorPair colors) {
    return static_cast<uint32_t>(colors >> 32);
}

// The drawable matters only when the context is first made. Later calls return the same context
// with whatever clip and colours the last draw left, so each user must set those it depends on.
GC ContextFor(unsigned long drawable, bool bitmap) {
    GC& context = gContexts[!bitmap];
    if (!context) {
        context = XCreateGC(gDisplay, drawable, 0, nullptr);
        // Without this, X would send an exposure event for each copy made with the context.
        XSetGraphicsExposures(gDisplay, context, 0);
    }
    return context;
}

// The source of a copy: a part of a host pixmap.
struct HostPart {
    Pixmap pixmap = 0;
    Rect part = {};
    bool bitmap = false;
    bool temporary = false;

    HostPart() = default;
    HostPart(const HostPart&) = delete;
    HostPart& operator=(const HostPart&) = delete;
    ~HostPart() {
        if (temporary) IFreeHostPixmap(pixmap);
    }
    // Takes a part of an icon or pixmap, scaled to this size, and with one bit for each pixel if asked to. Only the
    // part of the result that will be seen is made.
    void Get(int32_t image, const Rect& source, int32_t width, int32_t height, const Rect& seen, bool asBitmap);
};

// The width and height are those of the whole scaled source, and `seen` is a part of that, counted
// from its corner. When something fails, the pixmap stays 0 and Copy does nothing.
void HostPart::Get(int32_t image, const Rect& source, int32_t width, int32_t height, const Rect& seen, bool asBitmap) {
    const Image* found = FindImage(image);
    if (!found) return;
    int32_t depth = 0;
    const bool isPixmap = found->kind == kPixmapImage;
    const Rect bounds = isPixmap ? found->pixmap.record->bounds : Rect{0, 0, 32, 32};
    const int32_t top = source.top - bounds.top, left = source.left - bounds.left;
    const int32_t sourceWidth = RectWidth(&source), sourceHeight = RectHeight(&source);
    pixmap = isPixmap ? PixmapHostPixmap(image, &depth) : IconHostPixmap(image, &depth);
    bitmap = depth == 1;
    if (!pixmap) return;
    // With no scaling and no change of depth the image's own pixmap serves, and only the place of
    // the seen part in it has to be worked out.
    if ((bitmap || !asBitmap) && sourceWidth == width && sourceHeight == height) {
        part = seen;
        DOffsetRect(&part, left, top);
        return;
    }

    const Pixmap whole = pixmap;
    // The image's own pixmap must be forgotten before the object is marked temporary, or the
    // destructor would free it on an early return.
    pixmap = 0;
    temporary = true;
    bitmap |= asBitmap;
    // Picks the nearest source row by rounding down. With 32 source rows drawn 64 high, row 5
    // comes from row 2. The product is taken in 64 bits so that it cannot overflow.
    const auto row = [=](int32_t v) { return top + static_cast<int32_t>(int64_t{v} * sourceHeight / height); };
    const auto column = [=](int32_t h) { return left + static_cast<int32_t>(int64_t{h} * sourceWidth / width); };
    Rect all = bounds;
    DOffsetRect(&all, -bounds.left, -bounds.top);
    // The end is the last row needed plus one, not row(seen.bottom). For 32 rows drawn 64 high and
    // rows 10 to 20 seen, it reads rows 5 to 10.
    Rect read = {static_cast<int16_t>(row(seen.top)), static_cast<int16_t>(column(seen.left)),
                 static_cast<int16_t>(row(seen.bottom - 1) + 1), static_cast<int16_t>(column(seen.right - 1) + 1)};
    // X can read only within the pixmap, so the area is cut to it. If nothing is left, nothing is
    // drawn.
    if (!DSectRect(&read, &all, &read)) return;
    const int32_t seenWidth = RectWidth(&seen), seenHeight = RectHeight(&seen);
    const size_t readWidth = size_t(RectWidth(&read));
    const std::unique_ptr<uint32_t[]> from(new (std::nothrow) uint32_t[readWidth * size_t(RectHeight(&read))]),
        to(new (std::nothrow) uint32_t[size_t(seenWidth) * size_t(seenHeight)]);
    if (!from || !to || !ReadHostPixels(whole, HostDepth(depth), read, from.get())) return;
    uint32_t* pixel = to.get();
    for (int32_t v = seen.top; v < seen.bottom; v++) {
        const int32_t y = row(v);
        // The row is clamped because the pointer is formed even for rows outside the area that was
        // read. Whether it is used is decided for each pixel below, and those outside become
        // white.
        const uint32_t* line = &from[size_t(std::clamp<int32_t>(y, read.top, read.bottom - 1) - read.top) * readWidth];
        for (int32_t h = seen.left; h < seen.right; h++) {
            const int32_t x = column(h);
            const bool inside = y >= read.top && y < read.bottom && x >= read.left && x < read.right;
            *pixel++ = inside ? line[x - read.left] : 0xFFFFFF;
        }
    }
    part = {0, 0, static_cast<int16_t>(seenHeight), static_cast<int16_t>(seenWidth)};
    // Going by way of 32-bit pixels lets one call both scale and change the depth, such as from
    // colour to one bit.
    pixmap = MakeHostPixmap({reinterpret_cast<const uint8_t*>(to.get()), seenWidth, seenHeight, 32}, part, seenWidth,
                            seenHeight, HostDepth(bitmap ? 1 : depth));
}

// Lets the context draw only where the masks have a bit and the port's clip lies. Either mask may be null.
class MaskScope {
public:
    // Builds a one-bit pixmap the size of the target and sets it as the context's clip mask. It is
    // needed since a context has a single clip, so the port's clip and the masks must be merged
    // into one. The masks must have one bit for each pixel, as XCopyArea does not convert depths.
    MaskScope(GC context, const HostPart* first, const HostPart* second, const Rect& to) : m_context(context) {
        m_clip = NewHostPixmap(RectWidth(&to), RectHeight(&to), 1);
        if (!m_clip) return;
        GC copy = XCreateGC(gDisplay, m_clip, 0, nullptr);  // the new context draws in colour 0
        // This fill has to come before the clip is set, so that the places outside the port's clip
        // are 0 and stay so.
        XFillRectangle(gDisplay, m_clip, copy, 0, 0, unsigned(RectWidth(&to)), unsigned(RectHeight(&to)));
        DSetGCClip(copy);
        // The port's clip is in the drawable's coordinates and has to move to those of the small
        // pixmap. With a target at 100, a clip edge at 120 falls at 20.
        XSetClipOrigin(gDisplay, copy, -to.left, -to.top);
        for (const HostPart* mask : {first, second}) {
            if (!mask) continue;
            XCopyArea(gDisplay, mask->pixmap, m_clip, copy, mask->part.left, mask->part.top, unsigned(RectWidth(&to)),
                      unsigned(RectHeight(&to)), 0, 0);
            // The first mask is copied as it is. From then on copies are combined with AND, so a
            // second mask can only take bits away.
            XSetFunction(gDisplay, copy, GXand);
        }
        XFreeGC(gDisplay, copy);
        XSetClipMask(gDisplay, context, m_clip);
        XSetClipOrigin(gDisplay, context, to.left, to.top);
    }
    ~MaskScope() {
        // The context is shared between draws, so neither the mask nor its origin may stay behind
        // for the next one.
        XSetClipOrigin(gDisplay, m_context, 0, 0);
        XSetClipMask(gDisplay, m_context, 0);
        IFreeHostPixmap(m_clip);
    }
    MaskScope(const MaskScope&) = delete;
    MaskScope& operator=(const MaskScope&) = delete;

private:
    GC m_context;
    Pixmap m_clip;
};

// Copies to a place of the same size, in X coordinates.
void Copy(const HostPart& from, const Rect& to, uint32_t fore, uint32_t back, const HostPart* mask) {
    if (!from.pixmap || !gPort.drawable) return;
    GC context = ContextFor(gPort.drawable, gPort.depth == 1);
    const unsigned width = unsigned(RectWidth(&to)), height = unsigned(RectHeight(&to));
    const auto copy = [&] {
        if (!from.bitmap) {
            XCopyArea(gDisplay, from.pixmap, gPort.drawable, context, from.part.left, from.part.top, width, height,
                      to.left, to.top);
            return;
        }
        // XCopyPlane paints set bits in the foreground and clear bits in the background.
        XSetForeground(gDisplay, context, DColorToXColor(fore));
        // With no background the bitmap also serves as its own mask, so clear bits are never
        // painted and any valid colour will do here.
        XSetBackground(gDisplay, context, DColorToXColor(back == kNoColor ? fore : back));
        XCopyPlane(gDisplay, from.pixmap, gPort.drawable, context, from.part.left, from.part.top, width, height,
                   to.left, to.top, 1);
    };
    const HostPart* const shape = from.bitmap && back == kNoColor ? &from : nullptr;  // other pixels stay as they are
    // A mask without a pixmap counts as no mask.
    if (mask && !mask->pixmap) mask = nullptr;
    if (mask || shape) {
        const MaskScope scope(context, mask, shape, to);
        copy();
    } else {
        DSetGCClip(context);
        copy();
    }
}

// A part of an icon or pixmap with its pixels; `read` keeps those that had to be read from X.
struct PartOfBlock {
    PixelBlock block;
    PixelArea part;
    std::unique_ptr<uint32_t[]> read;
};
// Uses the pixels that the image already holds if their form fits, and otherwise reads them back
// from the host pixmap. One-bit images stay at one bit, so that the two colours still apply to
// them. Returns false when the source lies outside the image.
bool GetPixels(int32_t image, const Rect& source, bool asBitmap, PartOfBlock* out) {
    const Image* found = FindImage(image);
    if (!found) return false;
    const bool isPixmap = found->kind == kPixmapImage;
    const Rect bounds = isPixmap ? found->pixmap.record->bounds : Rect{0, 0, 32, 32};
    Rect part;
    if (!DSectRect(&source, &bounds, &part)) return false;
    DOffsetRect(&part, -bounds.left, -bounds.top);
    const int32_t width = RectWidth(&part), height = RectHeight(&part);
    out->part = {part.left, part.top, width, height};
    if (!isPixmap && found->icon.data) {
        out->block = IconPixels(found->icon.data, found->kind == kIcon4 ? 4 : found->kind == kIcon8 ? 8 : 1);
    } else if (isPixmap && found->pixmap.record->bits) {
        const PixmapRecord& record = *found->pixmap.record;
        out->block = {*record.bits + kBitsHeader, RectWidth(&bounds), RectHeight(&bounds), record.depth, record.colors,
                      record.colorCount};
    }
    // When a bitmap is asked for, pixels of more bits cannot be used directly and take the longer
    // way below.
    if (out->block.pixels && (!asBitmap || out->block.depth == 1)) return true;

    int32_t depth = 0;
    const Pixmap pixmap = isPixmap ? PixmapHostPixmap(image, &depth) : IconHostPixmap(image, &depth);
    const size_t count = size_t(width) * size_t(height);
    out->read.reset(pixmap ? new (std::nothrow) uint32_t[count] : nullptr);
    if (!out->read || !ReadHostPixels(pixmap, HostDepth(depth), part, out->read.get())) return false;
    out->block = {reinterpret_cast<const uint8_t*>(out->read.get()), width, height, 32};
    // Only the wanted part was read, so it now starts at the corner of its own block.
    out->part = {0, 0, width, height};
    if (depth != 1 && !asBitmap) return true;
    const size_t rowBytes = RowBytes(width, 1);
    // The buffer is made of 32-bit words, so the byte count is rounded up: 6 bytes take 2 words.
    std::unique_ptr<uint32_t[]> bits(new (std::nothrow) uint32_t[(rowBytes * size_t(height) + 3) / 4]);
    if (!bits) return false;
    for (int32_t v = 0; v < height; v++)
        WritePixels(&out->read[size_t(v) * size_t(width)], width, 1,
                    reinterpret_cast<uint8_t*>(bits.get()) + size_t(v) * rowBytes);
    // The block points at the 32-bit pixels that this frees, so it has to be set again right
    // after.
    out->read = std::move(bits);
    out->block = {reinterpret_cast<const uint8_t*>(out->read.get()), width, height, 1};
    return true;
}
void PrintBitmap(int32_t image, const Rect& source, const Rect& destination, uint32_t fore, uint32_t back, int32_t mask,
                 const Rect& maskSource) {
    PartOfBlock pixels, stencil;
    if (!GetPixels(image, source, false, &pixels)) return;  // the printer makes grays of colours
    if (mask) GetPixels(mask, maskSource, true, &stencil);
    // The mask is used only when its part is as large as the image's, since one destination serves
    // both. Otherwise an empty block goes to the printer.
    const bool fits = stencil.part.width == pixels.part.width && stencil.part.height == pixels.part.height;
    Rect to = destination, shown;
    const Image* found = FindImage(image);
    const Rect bounds = found->kind == kPixmapImage ? found->pixmap.record->bounds : Rect{0, 0, 32, 32};
    DSectRect(&source, &bounds, &shown);
    // GetPixels cuts the source to the image, so the destination must shrink alike. A source 64
    // wide over a 32-wide icon, drawn 128 wide, fills only the first 64.
    DMapRect(&(to = shown), &source, &destination);
    PSCopyImage(pixels.block, pixels.part, fits ? stencil.block : PixelBlock{}, stencil.part, false, to, fore, back);
}

void DrawBitmap(int32_t image, const Rect& source, const Rect& destination, uint32_t fore, uint32_t back, int32_t mask,
                const Rect& maskSource) {
    if (gPort.kind == kPrintPageImage) return PrintBitmap(image, source, destination, fore, back, mask, maskSource);
    const int32_t width = RectWidth(&destination), height = RectHeight(&destination);
    Rect shown;
    if (!DSectRect(&destination, &gPort.clip, &shown)) return;
    // The visible part is counted from the destination's corner, as HostPart::Get wants it: a
    // destination at 100 with a clip from 120 gives 20.
    Rect seen = shown;
    DOffsetRect(&seen, -destination.left, -destination.top);
    HostPart from, stencil;
    // A port of one bit needs a source of one bit, since X copies areas only between equal depths.
    from.Get(image, source, width, height, seen, gPort.depth == 1);
    if (mask) stencil.Get(mask, maskSource, width, height, seen, true);
    Copy(from, DMapRectToOS(&shown), fore, back, mask ? &stencil : nullptr);
    // Comes after the copy, because the parts may still borrow the host pixmaps of icons until
    // then.
    ITrimIconPixmaps();
}

// Makes an image of the pixels that belongs to the picture being recorded.
int32_t PixelsForPicture(const PixelBlock& block) {
    const size_t size = RowBytes(block.width, block.depth) * size_t(block.height);
    UHandle bits = DSNewHClr(kBitsHeader + size);
    if (!bits) return 0;
    memcpy(*bits + kBitsHeader, block.pixels, size);
    int32_t image;
    const Rect bounds = {0, 0, static_cast<int16_t>(block.height), static_cast<int16_t>(block.width)};
    if (ICreatePixmapOfBits(bits, bounds, block.depth, block.colors, block.colorCount, &image)) return 0;
    FindImage(image)->flags |= kOwnedByPicture;
    return image;
}

void DrawWindow(WindHandle window, Rect source, const Rect& destination) {
    if (!window || !gPort.drawable || gPort.depth == 1) return;
    Point origin;
    // For the window behind the image the saved origin is used instead of asking the window for
    // its present one.
    if (window == gWindowBehindImage.window) {
        origin = gWindowBehindImage.origin;
    } else {
        WGetOrigin(window, &origin);
    }
    DOffsetRect(&source, -origin.h, -origin.v);
    const Rect to = DMapRectToOS(&destination);
    GC context = ContextFor(gPort.drawable, false);
    DSetGCClip(context);
    // Nothing is scaled: the smaller of the two sizes is copied. The source has been moved into
    // the window's own coordinates above.
    XCopyArea(gDisplay, WGetXWindow(window), gPort.drawable, context, source.left, source.top,
              unsigned(std::min(RectWidth(&source), RectWidth(&to))),
              unsigned(std::min(RectHeight(&source), RectHeight(&to))), to.left, to.top);
}

void DrawAnimation(AnimatedImage& animation, const Rect* source, const Rect* destination) {
    Rect bounds;
    animation.GetBounds(&bounds);
    if (!destination || (source && DEmptyRect(source))) return;
    Rect to = bounds;  // the place that the whole frame would have
    // Maps the full frame by the same rule that takes the source to the destination. For a frame
    // of 0 to 100, a source of 25 to 75 and a destination of 0 to 50, the frame lies at -25 to 75,
    // and the clip hides the rest.
    DMapRect(&to, source ? source : &bounds, destination);
    WClipSave clip;
    WLimitClipRect(destination, &clip);
    // The frame depends on the time of the call, so two draws may show different frames.
    IDrawPixels(animation.CurrentFrame(MilliSecs()), nullptr, true, &to, 0, 0xFFFFFF);
    WRestoreClip(&clip);
}

// The icon of a family to draw, and its mask.
int32_t FamilyMember(const Image& family, int32_t* mask) {
    *mask = family.family[3];
    // Colour ports of 8 bits or more take entry 2. Entry 1 is used only for printing when entry 2
    // is missing. All else falls back to entry 0, and without that the mask itself is drawn.
    if (!DIsBW() && gPort.depth >= 8 && family.family[2]) return family.family[2];
    if (gPort.kind == kPrintPageImage && !DIsBW() && gPort.depth >= 8 && family.family[1]) return family.family[1];
    return family.family[0] ? family.family[0] : *mask;
}

// Asks the image whether it wants to draw while a picture is being recorded. A failed request
// counts as no.
bool RecordsItself(int32_t image) {
    ProcImageParams params = {};
    return IProcImageRequest(image, kProcDrawsWhenRecording, &params) == kErrNone && params.result;
}

bool ReportedBad(int32_t image) {
    if (FindImage(image)) return false;
    DbgMsg(kDWarn) << "bad image in ValidateImageOrDWarnAndReturn";
    return true;
}
bool DrawsNothing(ColorPair colors) {
    return Fore(colors) == kNoColor && Back(colors) == kNoColor;
}

}  // namespace

// Takes the rectangle in X coordinates and returns its colours row by row without gaps, or null
// when memory or the pixmap cannot be had.
std::unique_ptr<uint32_t[]> ReadPortPixels(const Rect& r) {
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    const size_t count = size_t(width) * size_t(height);
    std::unique_ptr<uint32_t[]> colors(new (std::nothrow) uint32_t[count]);
    const Pixmap copy = colors ? NewHostPixmap(width, height, HostDepth(gPort.depth)) : 0;
    if (!copy) return nullptr;
    // Pixels that cannot be read stay white.
    std::fill_n(colors.get(), count, 0xFFFFFFu);
    // Makes a copy: a window may be covered, and X reads nothing there.
    GC context = ContextFor(copy, gPort.depth == 1);
    // The context is shared and may still hold the clip of an earlier draw, which would leave
    // holes in the copy.
    XSetClipMask(gDisplay, context, 0);
    XCopyArea(gDisplay, gPort.drawable, copy, context, r.left, r.top, unsigned(width), unsigned(height), 0, 0);
    ReadHostPixels(copy, HostDepth(gPort.depth), {0, 0, static_cast<int16_t>(height), static_cast<int16_t>(width)},
                   colors.get());
    IFreeHostPixmap(copy);
    return colors;
}

// Mixes each channel as (color * alpha + below * (255 - alpha)) / 255, rounded. An alpha of 255
// gives the colour itself and 0 leaves what is below.
uint32_t BlendedColor(uint32_t below, uint32_t color, uint32_t alpha) {
    const auto blend = [alpha](uint32_t over, uint32_t under) {  // blends two channels at once, in 16 bits each
        const uint32_t sums = over * alpha + under * (255 - alpha) + 0x7F007F;
        // Divides without a division: for 200 over 100 with alpha 128 the sum is 38427, and (38427
        // + 1 + 150) >> 8 = 150. A channel's sum is at most 65152, so it never carries into its
        // neighbour.
        return (sums + 0x10001 + (sums >> 8 & 0xFF00FF)) >> 8 & 0xFF00FF;  // divided by 255
    };
    // Red and blue lie 16 bits apart and share one pass; green is shifted down for its own pass
    // and back up.
    return blend(color & 0xFF00FF, below & 0xFF00FF) | blend(color >> 8 & 0xFF, below >> 8 & 0xFF) << 8;
}
// Both pixmaps remain the caller's. The first must have the port's depth and the mask one bit. The
// colours passed on have no effect, as the source is not treated as a bitmap.
void DrawHostPixmap(unsigned long pixmap, unsigned long mask, const Rect& to) {
    HostPart from, stencil;
    from.pixmap = pixmap;
    stencil.pixmap = mask;
    from.part = stencil.part = {0, 0, static_cast<int16_t>(RectHeight(&to)), static_cast<int16_t>(RectWidth(&to))};
    Copy(from, to, 0, 0xFFFFFF, mask ? &stencil : nullptr);
}

// A pair without any colour draws nothing, whatever the kind of image, and an unknown image is
// reported and skipped.
void IDraw(int32_t image, const Rect* source, const Rect* destination, ColorPair colors, ColorPair bwColors) {
    if (!ReportedBad(image) && !DrawsNothing(colors))
        gDrawProcs->DDrawImage(image, source, destination, colors, bwColors, 0);
}
void IDrawMasked(int32_t image, const Rect* source, const Rect* destination, ColorPair colors, ColorPair bwColors,
                 int32_t mask) {
    if (ReportedBad(image) || (mask && ReportedBad(mask)) || DrawsNothing(colors)) return;
    // An unfit mask is dropped and the image is drawn without it. Icon families are let through,
    // since they bring their own mask, which replaces this one.
    if (!IIsMaskImage(mask) && IGetImageType(image) != kIconFamily) {
        DbgMsg(kDWarn) << "Bad clip image";
        mask = 0;
    }
    gDrawProcs->DDrawImage(image, source, destination, colors, bwColors, mask);
}
int32_t IIsMaskImage(int32_t image) {
    // No mask at all is acceptable as a mask.
    if (!image) return 1;
    const uint32_t kind = IGetImageType(image);
    return (kind >= kIcon1 && kind <= kIconMask) || kind == kPixmapImage;
}

void IScreenDrawImage(int32_t image, const Rect* source, const Rect* destination, ColorPair colors, ColorPair bwColors,
                      int32_t mask) {
    // An image that wants to draw while recording goes on below, so that what it draws is recorded
    // instead of a reference to it.
    if (gPort.recording && !RecordsItself(image)) {
        if (mask) {
            IRecord(kOpDrawMasked, image, source, destination, colors, bwColors, mask);
        } else {
            IRecord(kOpDrawImage, image, source, destination, colors, bwColors);
        }
        return;
    }
    uint32_t fore = Fore(colors), back = Back(colors);
    // The variant may come with other colours, so this must run before the colours are fitted to
    // the display.
    if (DIsBW()) image = IProcImageBWVariant(image, &fore, &back, destination);
    const Image* found = FindImage(image);
    if (!found) return;
    // Remembered now, because the next line may replace kNoColor, and a procedure image has to be
    // told that there is no foreground.
    const bool noFore = fore == kNoColor;
    fore = IColorForDisplay(fore, Fore(bwColors), true);
    back = IColorForDisplay(back, Back(bwColors), false);
    if (found->kind == kProcImage) {
        ProcImageParams params = {};
        // The procedure gets a copy of the rectangle, so it cannot change the caller's.
        Rect to = destination ? *destination : Rect{};
        params.rect = destination ? &to : nullptr;
        params.foreColor = noFore ? kNoColor : fore;
        params.backColor = back;
        IProcImageRequest(image, kProcDraw, &params);
        return;
    }
    if (found->kind == kAnimatedImage) {
        return DrawAnimation(*found->animation, source, destination);
    }

    Rect from = {}, maskFrom = {};
    if (source) {
        // A given source applies to the image and the mask alike. Without one, each is taken
        // whole, so the two may differ in size and place.
        from = maskFrom = *source;
    } else {
        IGetRect(image, &from);
        if (mask) IGetRect(mask, &maskFrom);
    }
    if (!destination || DEmptyRect(destination) || DEmptyRect(&from)) return;
    // The count ends the walk even if the parts form a loop. A part that is still unresolved after
    // 8 steps matches no case below and draws nothing.
    for (int i = 0; found && found->kind == kSubImage && i < kMostSubImages; i++)
        found = FindImage(image = found->part.base);  // the bounds count in the base's coordinates already
    if (!found || !gDisplay) return;
    switch (found->kind) {
        case kIconFamily: {
            const int32_t member = FamilyMember(*found, &mask);
            // The family's own mask replaces the one passed in, and it is read at the same place
            // as the icon.
            DrawBitmap(member, from, *destination, fore, back, mask, from);
            break;
        }
        case kIcon1:
        case kIcon4:
        case kIcon8:
        case kIconMask:
        case kPixmapImage:
            DrawBitmap(image, from, *destination, fore, back, mask, maskFrom);
            break;
        case kPictureImage: {
            WClipSave clip;
            // The clip keeps parts of the picture outside the source from showing around the
            // destination. The mask and the colours are not used for pictures.
            WLimitClipRect(destination, &clip);
            IDrawPicture(image, &from, destination);
            WRestoreClip(&clip);
            break;
        }
        case kWindowImage:
            DrawWindow(found->window, from, *destination);
            break;
        default:
            break;
    }
}

// Edges may touch: an area contains itself.
static bool Contains(const PixelArea& outer, const PixelArea& inner) {
    return inner.left >= outer.left && inner.top >= outer.top && inner.left + inner.width <= outer.left + outer.width &&
           inner.top + inner.height <= outer.top + outer.height;
}
// With a mask, `kept` must point to two entries, the first for the pixels and the second for the
// mask.
void IDrawPixels(const PixelBlock& block, const uint8_t* mask, bool alpha, const Rect* destination, uint32_t fore,
                 uint32_t back, KeptPixmap* kept) {
    if (!DEmptyRect(destination) && block.pixels && (fore != kNoColor || back != kNoColor))
        gDrawProcs->DDrawPixels(block, mask, alpha, destination, fore, back, kept);
}
// With `alpha` the block must have 32 bits a pixel, in the order blue, green, red, alpha. Without
// it the block is scaled by MakeHostPixmap, and the result can be kept for the next draw.
void IScreenDrawPixels(const PixelBlock& block, const uint8_t* mask, bool alpha, const Rect* destination, uint32_t fore,
                       uint32_t back, KeptPixmap* kept) {
    const PixelBlock maskBlock = {mask, block.width, block.height, 1};
    if (gPort.recording) {
        const ColorPair colors = fore | uint64_t{back} << 32;
        // A picture records images by reference, so the raw pixels are first wrapped in images
        // that belong to it.
        const int32_t image = PixelsForPicture(block), stencil = mask ? PixelsForPicture(maskBlock) : 0;
        if (image) IDrawMasked(image, nullptr, destination, colors, kBlackOnWhite, stencil);
        return;
    }
    if (!gDisplay || !gPort.drawable) return;
    fore = IColorForDisplay(fore, 0, true);
    back = IColorForDisplay(back, 0xFFFFFF, false);
    const int32_t fullWidth = RectWidth(destination), fullHeight = RectHeight(destination);
    Rect shown;
    if (!DSectRect(destination, &gPort.clip, &shown)) return;
    const Rect to = DMapRectToOS(&shown);
    const int32_t width = RectWidth(&shown), height = RectHeight(&shown);
    const PixelArea seen = {shown.left - destination->left, shown.top - destination->top, width, height};
    const bool bitmap = block.depth == 1 || gPort.depth == 1;
    const auto make = [&](HostPart* part, const PixelBlock& from, bool one, KeptPixmap* known) {
        const Rect all = {0, 0, static_cast<int16_t>(from.height), static_cast<int16_t>(from.width)};
        const int32_t depth = HostDepth(one ? 1 : gVisualFormat.depth);
        part->bitmap = one;
        part->temporary = !known;
        // A kept pixmap is used again if it has the same full size and depth and covers all that
        // is seen now. The pixels are not compared, so the caller must drop the kept pixmap when
        // they change.
        const bool isKnown = known && known->pixmap && known->fullWidth == fullWidth &&
                             known->fullHeight == fullHeight && known->depth == depth && Contains(known->area, seen);
        if (!isKnown) {
            part->pixmap = MakeHostPixmap(from, all, fullWidth, fullHeight, depth, &seen);
            if (known) IFreeHostPixmap(known->pixmap);
            // Only the visible area was made, so that area is kept with it. Should the making
            // fail, the 0 stored here causes a new try at the next draw.
            if (known) *known = {part->pixmap, fullWidth, fullHeight, depth, seen};
        }
        const PixelArea& made = isKnown ? known->area : seen;
        if (isKnown) part->pixmap = known->pixmap;
        // A kept pixmap may begin before the visible part: made from 10 and seen from 30, the copy
        // starts at 20 within it.
        DSetRect(&part->part, seen.left - made.left, seen.top - made.top, seen.left - made.left + width,
                 seen.top - made.top + height);
    };
    HostPart from, stencil;
    // Blending is done here rather than by X: the port's pixels are read, mixed and written back.
    // The result depends on what lies below, so it is not kept.
    if (alpha) {
        const std::unique_ptr<uint32_t[]> colors = ReadPortPixels(to);
        if (!colors) return;
        std::vector<size_t> columns(static_cast<size_t>(width));  // where the pixel for each column begins in its row
        for (int32_t h = 0; h < width; h++)
            columns[size_t(h)] = size_t(int64_t{seen.left + h} * block.width / fullWidth) * 4;
        for (int32_t v = 0; v < height; v++) {
            // Rows and columns are scaled by rounding down. With a block 16 wide drawn 32 wide and
            // seen from 8, the first column is 8 * 16 / 32 = 4, which begins at byte 16.
            const size_t from = size_t(int64_t{seen.top + v} * block.height / fullHeight);
            const uint8_t* row = block.pixels + from * size_t(block.width) * 4;
            uint32_t* below = &colors[size_t(v) * size_t(width)];
            for (int32_t h = 0; h < width; h++) {
                const uint8_t* pixel = row + columns[size_t(h)];
                below[h] =
                    BlendedColor(below[h], uint32_t{pixel[2]} << 16 | uint32_t{pixel[1]} << 8 | pixel[0], pixel[3]);
            }
        }
        const Rect all = {0, 0, static_cast<int16_t>(height), static_cast<int16_t>(width)};
        from.pixmap = MakeHostPixmap({reinterpret_cast<const uint8_t*>(colors.get()), width, height, 32}, all, width,
                                     height, HostDepth(bitmap ? 1 : gVisualFormat.depth));
        from.part = all;
        from.bitmap = bitmap;
        from.temporary = true;
    } else {
        make(&from, block, bitmap, kept);
    }
    if (mask) make(&stencil, maskBlock, true, kept ? kept + 1 : nullptr);
    Copy(from, to, fore, back, mask ? &stencil : nullptr);
}

// The mask has 32 rows of 4 bytes. Within it the pen's pattern is painted in the pen's two
// colours, and outside it the port stays as it is.
void IPaintIconMask(const uint8_t* mask, const Rect* r) {
    if (gPort.recording) return IRecord(kOpPaintIconMask, mask, r);
    if (!gDisplay || DEmptyRect(r)) return;
    PenState pen;
    DGetPenState(kCurrentPen, kPenAll, &pen);
    uint8_t painted[128];
    // The pattern has 8 rows of one byte, repeated across and down. Byte 37 lies in row 9 and so
    // takes pattern row 1.
    for (int i = 0; i < 128; i++) painted[i] = mask[i] & pen.pattern[i / 4 % 8];
    if (gPort.kind == kPrintPageImage) {
        constexpr PixelArea kAll = {0, 0, 32, 32};
        return PSCopyImage({painted, 32, 32, 1}, kAll, {mask, 32, 32, 1}, kAll, false, *r, pen.fore, pen.back);
    }
    const int32_t width = RectWidth(r), height = RectHeight(r);
    const Rect to = DMapRectToOS(r), all = {0, 0, static_cast<int16_t>(height), static_cast<int16_t>(width)};
    HostPart from, stencil;
    const auto make = [&](HostPart* part, const uint8_t* bits) {
        part->pixmap = MakeHostPixmap({bits, 32, 32, 1}, {0, 0, 32, 32}, width, height, 1);
        part->part = all;
        part->bitmap = part->temporary = true;
    };
    make(&from, painted);
    make(&stencil, mask);
    Copy(from, to, pen.fore, pen.back, &stencil);
}

// The ground is painted first because it shows wherever the image does not cover the target. A
// null source stands for the whole image.
void IRenderImageInto(int32_t image, const Rect* r, ColorPair colors, ColorPair bwColors, int32_t target,
                      uint32_t background) {
    IPortSave save;
    IOpen(target, &save);
    DSelectNormPen(background, background);
    DPaintRect(r);
    IDraw(image, nullptr, r, colors, bwColors);
    IClose(target, &save);
}

// On success the caller has to release the new pixmap. The bounds set its size, while the
// destination says where in it the image goes, so the two may differ.
MgErr IRenderImageToPixmap(int32_t image, const Rect* source, ColorPair colors, ColorPair bwColors, int32_t* pixmap,
                           const Rect* bounds, const Rect* destination) {
    const AnyPort port;
    if (MgErr err = ICreatePixmap(gCurWind, bounds, 0, pixmap, 0)) return err;
    IPortSave save;
    IOpen(*pixmap, &save);
    DSelectNormPen(0xFFFFFF, 0xFFFFFF);
    DPaintRect(bounds);
    IDraw(image, source, destination, colors, bwColors);
    IClose(*pixmap, &save);
    return kErrNone;
}

MgErr IImageToIcon(int32_t image, ColorPair colors, ColorPair bwColors, int32_t* icon, int32_t kind,
                   const Rect* destination) {
    *icon = 0;
    // The kinds from kIcon1 to kIcon8 must be consecutive for this test. Any other kind is treated
    // as kIcon8 and not refused.
    if (kind < kIcon1 || kind > kIcon8) {
        DbgMsg(kDWarn) << "unsupported depth, defaulting to 8-bit depth";
        kind = kIcon8;
    }
    const Rect all = {0, 0, 32, 32};
    int32_t pixmap;
    if (MgErr err =
            IRenderImageToPixmap(image, nullptr, colors, bwColors, &pixmap, &all, destination ? destination : &all))
        return err;
    int32_t depth = kind == kIcon1 ? 1 : kind == kIcon4 ? 4 : 8;
    Rect r = all;
    uint32_t rowBytes = 0, size = 0;
    // The handle holds bare bits of 32 rows without a count or header, unlike the data of a
    // record.
    UHandle data = DSNewHClr(32 * RowBytes(32, depth));
    MgErr err = data ? IGetHostBits(pixmap, 0, &depth, &r, &rowBytes, &size, *data, nullptr) : kErrNoMemory;
    IRelease(pixmap);
    if (!err) err = ICreateDataImage(kind, data, icon);
    // On success the icon keeps the handle, so it is freed here only after an error.
    if (err && data) DSDisposeHandle(data);
    return err;
}

namespace {

// The image on which flicker-free updates are drawn first. It is kept for the next update.
int32_t gOffscreen;
// Updates may lie within each other. Only the outermost one opens the image, and only its end
// copies it to the port.
int32_t gOffscreenNesting;
// The port to return to. Its `image` field tells ICopyOffscreen whether the offscreen image was
// opened at all.
IPortSave gOffscreenSave;

}  // namespace

// The clip is limited and the nesting counted even when an error is returned, so each call needs
// its ICopyOffscreen with the same `clip`.
MgErr IDrawOffscreen(const Rect* r, WClipSave* clip) {
    MgErr err = kErrNone;
    if (!gOffscreenNesting) {
        // The image may have been released elsewhere since the last update, and then a new one is
        // made.
        if (!FindImage(gOffscreen)) gOffscreen = 0;
        if (!gOffscreen) {
            err = ICreatePixmap(gCurWind, r, 0, &gOffscreen, 0);
        } else if (!DEmptyRect(r)) {
            // An empty rectangle leaves the kept image at its old size.
            err = IResizePixmap(gOffscreen, gCurWind, r, 0, 0);
        }
        IReleaseLost(&gOffscreen);  // nothing would show
        if (err) {
            IRelease(gOffscreen);
            gOffscreen = 0;
        }
        gOffscreenSave = {};
        if (gOffscreen) IOpen(gOffscreen, &gOffscreenSave);
    }
    // Must follow IOpen, so that the limit applies to the port in which the drawing will take
    // place.
    WLimitClipRect(r, clip);
    gOffscreenNesting++;
    return err == kErrCannotDraw || err == kErrNoMemory ? kErrNone : err;  // without an image, drawing goes to the port
}
void ICopyOffscreen(const WClipSave* clip, int32_t copy) {
    // Undoes the steps of IDrawOffscreen in reverse: first the clip, while the offscreen port is
    // still open, then the port.
    WRestoreClip(clip);
    // A call without a matching start is ignored, and an inner one only lowers the count. If no
    // image was opened, the drawing already went to the port and there is nothing to copy.
    if (gOffscreenNesting <= 0 || --gOffscreenNesting || !gOffscreenSave.image) return;
    IClose(gOffscreen, &gOffscreenSave);
    gOffscreenSave = {};
    if (!copy) return;
    Rect bounds;
    IGetRect(gOffscreen, &bounds);
    // The same rectangle is source and destination, so each pixel lands where it was drawn.
    IDraw(gOffscreen, &bounds, &bounds, kBlackOnWhite, kBlackOnWhite);
}

bool IsOffscreenUpdate() {
    // The count is needed too, since the image is kept after an update and its number alone does
    // not show that one is under way.
    return gOffscreenNesting && gPort.image == gOffscreen;
}

void FreeImageContexts() {
    for (GC& context : gContexts) {
        if (context && gDisplay) XFreeGC(gDisplay, context);
        // Cleared even without a display, so that ContextFor makes a new context instead of using
        // one from a closed connection.
        context = nullptr;
    }
    // With the count back at 0, the next IDrawOffscreen starts as an outermost one.
    gOffscreen = gOffscreenNesting = 0;
    gOffscreenSave = {};
}
