// Pixmaps: images to draw on, and images made of pixels. If there are only pixels, the host pixmap is made when the
// image is first drawn.
#include <algorithm>
#include <memory>
#include <new>
#include <utility>

#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "windows/Display.h"
#include "windows/Windows.h"
#include "windows/X11.h"

namespace {

// Depth 1 is kept whatever the display has. Other positive depths are kept only if the display has
// pixmaps of them, and the rest, such as 0 or -1, become the depth of the window.
int32_t SettledDepth(int32_t depth, WindHandle window) {
    return depth == 1 || (depth > 0 && WHasPixmapDepth(depth)) ? depth : WGetDepth(window);
}

// Answers null for images of another kind too, so callers may use pixmap.record without looking at
// the kind again.
Image* FindPixmap(int32_t image) {
    Image* found = ValidateImage(image);
    return found && found->kind == kPixmapImage ? found : nullptr;
}

// Makes a pixmap to draw on. With one bit for each pixel it is white.
unsigned long NewCanvas(const Rect& bounds, int32_t depth) {
    // X refuses pixmaps without width or height, so an empty rectangle gets a canvas of one pixel.
    const int32_t width = std::max(RectWidth(&bounds), 1), height = std::max(RectHeight(&bounds), 1);
    const Pixmap pixmap = NewHostPixmap(width, height, HostDepth(depth));
    // Only one-bit canvases are cleared. Deeper ones keep undefined contents until something is
    // drawn on them.
    if (!pixmap || depth != 1) return pixmap;
    GC context = XCreateGC(gDisplay, pixmap, 0, nullptr);  // the new context draws in colour 0
    XFillRectangle(gDisplay, pixmap, context, 0, 0, unsigned(width), unsigned(height));
    XFreeGC(gDisplay, context);
    return pixmap;
}

// On success the new image holds the bits, colours and host pixmap. On failure *image is 0 and
// they still belong to the caller, who must free them.
MgErr MakePixmap(const PixmapRecord& contents, unsigned long hostPixmap, uint16_t flags, int32_t* image) {
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    PixmapRecord* record = made ? new (std::nothrow) PixmapRecord(contents) : nullptr;
    if (!record) {
        // The image number was already given out, so it has to go back when there is no memory for
        // the record.
        if (made) IFreeImageRecord(*image);
        *image = 0;
        return kErrCannotDraw;
    }
    made->kind = kPixmapImage;
    made->flags = static_cast<uint16_t>(flags | kOwnsData);
    made->pixmap = {record, hostPixmap};
    return kErrNone;
}

}  // namespace

MgErr ICreatePixmap(WindHandle window, const Rect* bounds, int32_t depth, int32_t* image, int32_t flags) {
    *image = 0;
    StartFonts();
    const int32_t settled = SettledDepth(depth, window);
    // Only one-bit images refuse an empty rectangle. At other depths NewCanvas makes it one pixel
    // large.
    if (settled == 1 && DEmptyRect(bounds)) return kErrCannotDraw;
    constexpr int64_t kMostPixels = int64_t{1} << 27;  // objects in files can have any size
    // The product is taken in 64 bits, since two sides of 16-bit rectangles can exceed 32 bits:
    // 65535 by 65535 would overflow. 16384 by 8192 is exactly the limit and still passes.
    if (int64_t{RectWidth(bounds)} * RectHeight(bounds) > kMostPixels) return kErrNoMemory;
    const Pixmap pixmap = NewCanvas(*bounds, settled);
    if (!pixmap) return kErrCannotDraw;
    const MgErr err = MakePixmap({nullptr, nullptr, 0, *bounds, settled}, pixmap, static_cast<uint16_t>(flags), image);
    if (err) IFreeHostPixmap(pixmap);
    return err;
}
// Gives up an image whose host pixmap is lost and sets the caller's number to 0, so that the
// caller can see that it needs a new one. An image that isn't lost stays untouched. The number
// must be 0 or that of a pixmap, as the kind isn't looked at.
void IReleaseLost(int32_t* image) {
    Image* const kept = *image ? FindRecord(*image) : nullptr;
    if (!kept || !WIsPixmapLost(kept->pixmap.hostPixmap)) return;
    // Cleared before the release, so that releasing the image has no lost pixmap left to free.
    kept->pixmap.hostPixmap = 0;
    IRelease(std::exchange(*image, 0));
}
MgErr ICreatePixmapAtOrigin(WindHandle window, int32_t depth, Rect* bounds, int32_t* image) {
    // Changes the caller's rectangle: one from 10 to 50 becomes one from 0 to 40.
    DOffsetRect(bounds, -bounds->left, -bounds->top);
    return ICreatePixmap(window, bounds, depth, image, 0);
}

MgErr ICreatePixmapOfBits(UHandle bits, const Rect& bounds, int32_t depth, const uint32_t* colors, int32_t colorCount,
                          int32_t* image) {
    *image = 0;
    // Takes the bits in any case: each early return below disposes of them, so the caller must not
    // use the handle after a failure either.
    AutoDSHandle<> taken(bits);
    const size_t rows = static_cast<size_t>(std::max(RectHeight(&bounds), 0));
    // The handle must hold the header and all rows with their padding. Three rows of 5 pixels at
    // depth 8 need 6 bytes each, thus 18 after the header. A negative height counts as no rows.
    if (!bits || !IsPixelDepth(depth) ||
        static_cast<size_t>(DSGetHandleSize(bits)) < kBitsHeader + rows * RowBytes(RectWidth(&bounds), depth))
        return kErrBadArg;
    std::unique_ptr<uint32_t[]> table;
    // The colours are copied, so the caller keeps its own table. Without a table the count is
    // stored as 0 and the indices refer to the colour menu.
    if (colors && colorCount > 0) {
        table.reset(new (std::nothrow) uint32_t[size_t(colorCount)]);
        if (!table) return kErrNoMemory;
        std::copy_n(colors, colorCount, table.get());
    }
    if (MgErr err = MakePixmap({bits, table.get(), table ? colorCount : 0, bounds, depth}, 0, 0, image)) return err;
    // Both owners let go only now, when the record holds the pointers. Doing it before MakePixmap
    // succeeds would leak them on failure.
    taken.Release();
    table.release();
    return kErrNone;
}

// Sets *depth to the depth of the image, which may differ from that of the host pixmap. If the
// image is no pixmap, *depth isn't set.
unsigned long PixmapHostPixmap(int32_t image, int32_t* depth) {
    Image* found = FindPixmap(image);
    if (!found) return 0;
    const PixmapRecord& record = *found->pixmap.record;
    *depth = record.depth;
    if (found->pixmap.hostPixmap) return found->pixmap.hostPixmap;
    if (!record.bits) {
        DbgMsg(kDWarn) << "no image *data?";
        return 0;
    }
    const int32_t width = RectWidth(&record.bounds), height = RectHeight(&record.bounds);
    // The block points into the handle's data and the record's colours, so it is good only for
    // this call.
    const PixelBlock block = {*record.bits + kBitsHeader, width, height, record.depth, record.colors,
                              record.colorCount};
    const Rect all = {0, 0, static_cast<int16_t>(height), static_cast<int16_t>(width)};
    // The result is kept in the image, so the conversion happens once. A failure stores 0, and the
    // next call tries again.
    return found->pixmap.hostPixmap = MakeHostPixmap(block, all, width, height, HostDepth(record.depth));
}

// Makes the host pixmap first, so that the contents outlive the bits. If that fails, the bits
// stay, being the only copy.
void ForgetPixmapBits(int32_t image) {
    int32_t depth;
    Image* found = FindPixmap(image);
    if (!found || !found->pixmap.record->bits || !PixmapHostPixmap(image, &depth)) return;
    DSDisposeHandle(found->pixmap.record->bits);
    found->pixmap.record->bits = nullptr;
}

// Values of 0 for depth, row bytes and size, and an empty rectangle, are filled in for the caller.
// With bits null the call only answers these and the colours, so a caller can ask first, allocate,
// and call again.
MgErr IGetHostBits(int32_t image, int32_t, int32_t* depth, Rect* r, uint32_t* rowBytes, uint32_t* size, uint8_t* bits,
                   uint32_t* colors) {
    if (!image) return kErrUnusable;
    const Image* found = FindPixmap(image);
    if (!found) return kErrBadArg;
    const Rect bounds = found->pixmap.record->bounds;
    if (!*depth) *depth = found->pixmap.record->depth;
    if (!IsPixelDepth(*depth)) return kErrBadArg;
    // An empty image succeeds at once; the rectangle, sizes and buffer stay as they were.
    if (DEmptyRect(&bounds)) return kErrNone;
    if (DEmptyRect(r)) *r = bounds;

    const size_t width = size_t(RectWidth(r)), height = size_t(RectHeight(r));
    const size_t needed = RowBytes(RectWidth(r), *depth);
    if (!*rowBytes) *rowBytes = static_cast<uint32_t>(needed);
    if (!*size) *size = static_cast<uint32_t>(height * *rowBytes);
    const bool inside =
        r->top >= bounds.top && r->left >= bounds.left && r->bottom <= bounds.bottom && r->right <= bounds.right;
    // The sizes above are already filled in when this fails.
    if (!inside) return kErrBadArg;
    if (colors) IDefaultColorTable(*depth, colors);
    if (!bits) return kErrNone;
    // Rows may be longer than needed, but not shorter, and the buffer must hold all of them.
    if (*rowBytes < needed || *size < height * *rowBytes) return kErrBadArg;

    int32_t hostDepth;
    const Pixmap pixmap = PixmapHostPixmap(image, &hostDepth);
    // From image coordinates to those of the pixmap, which start at 0: with bounds from 100 on, a
    // left edge of 110 becomes 10.
    Rect part = *r;
    DOffsetRect(&part, -bounds.left, -bounds.top);
    const std::unique_ptr<uint32_t[]> row(new (std::nothrow) uint32_t[width]());
    if (!row) return kErrNoMemory;
    const HostRows rows(pixmap, HostDepth(hostDepth), part);
    if (!rows) {
        DbgMsg(kDPrintf) << "unable to get xImage at (" << bounds.left << "," << bounds.top << "," << bounds.right
                         << "," << bounds.bottom << ")";
        return kErrBadArg;
    }
    // Each row passes through colours, so that the wanted depth need not be that of the host
    // pixmap.
    for (size_t v = 0; v < height; v++) {
        rows.Read(static_cast<int32_t>(v), row.get());
        WritePixels(row.get(), RectWidth(r), *depth, bits + v * *rowBytes);
    }
    return kErrNone;
}

MgErr IPutHostBits(int32_t image, int32_t, int32_t depth, const Rect* r, uint32_t, const uint8_t* bits) {
    const Image* found = FindPixmap(image);
    if (!found) return kErrBadArg;
    const PixmapRecord& record = *found->pixmap.record;
    if (r->top < record.bounds.top || r->left < record.bounds.left || r->bottom > record.bounds.bottom ||
        r->right > record.bounds.right)
        return kErrBadArg;
    // Only the whole image can be replaced, at its own depth. The row length argument is ignored,
    // so rows must be laid out as Pixels.h says.
    if (depth != record.depth || !DEqualRect(r, &record.bounds)) {
        DbgMsg(kDPrintf) << "PutHostBits: unsupported img conversion";
        return kErrBadArg;
    }
    const int32_t width = RectWidth(r), height = RectHeight(r);
    const Rect all = {0, 0, static_cast<int16_t>(height), static_cast<int16_t>(width)};
    const Pixmap pixmap = MakeHostPixmap({bits, width, height, depth}, all, width, height, HostDepth(depth));
    if (!pixmap) return kErrNoMemory;
    Image* changed = FindImage(image);
    const bool first = !changed->pixmap.hostPixmap;
    // Stored before ForgetPixmapBits is called, which would otherwise convert the old bits into a
    // host pixmap just to have it replaced.
    if (first) changed->pixmap.hostPixmap = pixmap;
    ForgetPixmapBits(image);
    if (first) return kErrNone;
    // The image keeps its host pixmap, since it may be drawn on now.
    GC context = XCreateGC(gDisplay, pixmap, 0, nullptr);
    XCopyArea(gDisplay, pixmap, changed->pixmap.hostPixmap, context, 0, 0, unsigned(width), unsigned(height), 0, 0);
    XFreeGC(gDisplay, context);
    IFreeHostPixmap(pixmap);
    return kErrNone;
}

MgErr IResizePixmap(int32_t image, WindHandle window, const Rect* bounds, int32_t depth, int32_t keep) {
    Image* found = FindPixmap(image);
    if (!found) return kErrBadArg;
    if (!window) return kErrNoWindow;
    PixmapRecord& record = *found->pixmap.record;
    // -1 keeps the depth of the image. 0 takes that of the port, or the default one when there is
    // no port.
    const int32_t settled = depth == -1 ? record.depth : depth ? depth : gPort.image ? gPort.depth : WGetDepth(nullptr);
    if (found->pixmap.hostPixmap && settled == record.depth && DEqualRect(bounds, &record.bounds)) return kErrNone;
    // This also turns the bits into a host pixmap, from which the old contents can be copied
    // below.
    ForgetPixmapBits(image);  // the bits have the old size
    const Pixmap old = found->pixmap.hostPixmap;

    // NewCanvas would make one pixel of an empty rectangle, so it is refused here.
    const Pixmap pixmap = DEmptyRect(bounds) ? 0 : NewCanvas(*bounds, settled);
    if (!pixmap) return kErrCannotDraw;  // the image stays as it was
    // XCopyArea works only between drawables of the same depth. Otherwise the old contents are
    // dropped.
    if (keep && old && HostDepth(settled) == HostDepth(record.depth)) {
        GC context = XCreateGC(gDisplay, pixmap, 0, nullptr);
        // Pixels keep their image coordinates: if the left edge goes from 0 to -10, the old
        // contents land at 10 in the new pixmap.
        XCopyArea(gDisplay, old, pixmap, context, 0, 0, unsigned(std::max(RectWidth(&record.bounds), 1)),
                  unsigned(std::max(RectHeight(&record.bounds), 1)), record.bounds.left - bounds->left,
                  record.bounds.top - bounds->top);
        XFreeGC(gDisplay, context);
    }
    IFreeHostPixmap(old);
    found->pixmap.hostPixmap = pixmap;
    record.bounds = *bounds;
    record.depth = settled;
    return kErrNone;
}

MgErr IFlipImageVertically(int32_t image, int32_t* flipped) {
    *flipped = 0;
    const Image* found = FindPixmap(image);
    if (!found) return kErrBadArg;
    const Rect bounds = found->pixmap.record->bounds;
    int32_t depth;
    const Pixmap source = PixmapHostPixmap(image, &depth);
    if (!source) return kErrBadArg;
    if (MgErr err = ICreatePixmap(nullptr, &bounds, depth, flipped, 0)) return err;
    const Pixmap target = FindImage(*flipped)->pixmap.hostPixmap;
    GC context = XCreateGC(gDisplay, target, 0, nullptr);
    const int32_t height = RectHeight(&bounds);
    // X can't mirror, so the rows are copied one at a time: of 4 rows, row 0 goes to 3 and row 1
    // to 2.
    for (int32_t v = 0; v < height; v++)
        XCopyArea(gDisplay, source, target, context, 0, v, unsigned(RectWidth(&bounds)), 1, 0, height - 1 - v);
    XFreeGC(gDisplay, context);
    return kErrNone;
}

// Answers the bytes of a row with and without padding: 5 pixels at depth 8 take 6 and 5. A result
// of 1 means a refused depth, with both sizes 0; 15 and 16 are refused here too.
int32_t IRowBytesForDepth(int32_t depth, int32_t width, uint32_t* rowBytes, uint32_t* leastBytes) {
    *rowBytes = *leastBytes = 0;
    if (!IsPixelDepth(depth) || depth == 15 || depth == 16) {
        if (depth != 2) {
            DbgMsg(kDPrintf) << "Invalid ImageDepth " << depth;
            DbgMsg(kDWarnInternal) << "ImageDepth is invalid";
            return 1;
        }
    }
    *rowBytes = static_cast<uint32_t>(RowBytes(width, depth));
    *leastBytes = depth > 8 ? *rowBytes : static_cast<uint32_t>((int64_t{width} * depth + 7) / 8);
    return 0;
}
// Depths other than those tested here are changed to 8 in the caller's variable, so 2 answers 256
// colours and becomes 8.
int32_t IColorCountForDepth(int32_t* depth) {
    if (!depth || *depth == 16 || *depth == 24 || *depth == 32) return 0;
    if (*depth == 1 || *depth == 4) return 1 << *depth;
    *depth = 8;
    return 256;
}
// The table must have room for 2, 16 or 256 colours. For other depths nothing is written.
void IDefaultColorTable(int32_t depth, uint32_t* colors) {
    if (depth != 1 && depth != 4 && depth != 8) return;
    for (int32_t i = 0; i < 1 << depth; i++) colors[i] = MIndexToDColor(i, depth);
}

// A tag can be set once: a later call succeeds only with the same tag. 0 counts as no tag.
MgErr ISetImageTag(int32_t image, int32_t tag) {
    Image* found = image ? ValidateImage(image) : nullptr;
    if (!found || (found->tag && found->tag != tag)) {
        DbgMsg(kDWarnInternal) << "likely old code that needs to be updated";
        return kErrNotSupported;
    }
    found->tag = tag;
    return kErrNone;
}
int32_t IGetImageTag(int32_t image) {
    const Image* found = FindImage(image);
    return found ? found->tag : 0;
}
