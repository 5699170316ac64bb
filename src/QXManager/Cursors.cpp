// Cursors, and the images that are shared by name.
#include "QXManager/Cursors.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "QXManager/ColorPixels.h"
#include "QXManager/ImageFiles.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "windows/Display.h"
#include "windows/Selections.h"
#include "windows/Windows.h"
#include "windows/X11.h"

namespace {

constexpr int32_t kDefaultArrow = -1;
constexpr int32_t kMostCursorPixels = 1024;  // longest side; servers refuse cursors that they have no memory for

unsigned long gArrow;

struct NamedImage {
    std::string name;
    int32_t image;
    uint32_t key;
    int32_t count;
};
std::vector<NamedImage> gNamedImages;

MgErr MakeCursorImage(unsigned long cursor, int32_t* image) {
    *image = cursor ? IAllocImageRecord() : 0;
    Image* made = FindRecord(*image);
    if (!made) {
        if (cursor) XFreeCursor(gDisplay, cursor);
        return kErrCannotDraw;
    }
    made->kind = kCursorImage;
    made->flags = kOwnsData;
    made->cursor = {nullptr, cursor};
    return kErrNone;
}

XColor Named(uint32_t color) {
    XColor cell = {};
    cell.red = static_cast<unsigned short>((color >> 16 & 0xFF) * 0x101);
    cell.green = static_cast<unsigned short>((color >> 8 & 0xFF) * 0x101);
    cell.blue = static_cast<unsigned short>((color & 0xFF) * 0x101);
    return cell;
}

}  // namespace

// Reads a cursor: 16 rows of 16 bits | as many rows of its mask | i16 v | i16 h of the hot spot, all big-endian
MgErr ICreateCursor(const uint8_t* data, size_t size, int32_t* image) {
    constexpr size_t kBits = 32, kSize = 2 * kBits + 4;
    *image = 0;
    if (size < kSize) return kErrBadArg;
    if (!gDisplay) return kErrCannotDraw;
    uint8_t mask[kBits];  // every set pixel of the image shows, whatever the mask says
    for (size_t i = 0; i < kBits; i++) mask[i] = data[i] | data[kBits + i];
    const Rect all = {0, 0, 16, 16};
    const Pixmap shape = MakeHostPixmap({data, 16, 16, 1}, all, 16, 16, 1),
                 opaque = MakeHostPixmap({mask, 16, 16, 1}, all, 16, 16, 1);
    unsigned long cursor = 0;
    if (shape && opaque) {
        XColor fore = Named(0), back = Named(0xFFFFFF);
        const unsigned v = std::min<unsigned>(unsigned{data[64]} << 8 | data[65], 15),
                       h = std::min<unsigned>(unsigned{data[66]} << 8 | data[67], 15);
        cursor = XCreatePixmapCursor(gDisplay, shape, opaque, &fore, &back, h, v);
    }
    IFreeHostPixmap(shape);
    IFreeHostPixmap(opaque);
    return MakeCursorImage(cursor, image);
}

MgErr ICreateSystemCursor(int32_t which, int32_t* image) {
    constexpr struct {
        const char* name;
        unsigned shape;  // number in the X cursor font
    } kCursors[] = {{"arrow", 68}, {"wait", 150}, {"ibeam", 152}, {"cross", 34}, {"size", 52}};
    *image = 0;
    if (which < 1 || size_t(which) > std::size(kCursors)) return kErrBadArg;
    const auto& cursor = kCursors[which - 1];
    if (MgErr err = MakeCursorImage(gDisplay ? XCreateFontCursor(gDisplay, cursor.shape) : 0, image)) return err;
    return INamedImageRegister(image, cursor.name, false, 0);
}

MgErr IGetFontCursor(uint32_t shape, int32_t* image) {
    constexpr const char* kName = "X cursor font";
    if ((*image = INamedImageFind(kName, shape))) return kErrNone;
    if (MgErr err = MakeCursorImage(gDisplay ? XCreateFontCursor(gDisplay, shape) : 0, image)) return err;
    return INamedImageRegister(image, kName, false, shape);
}

MgErr ICreateImageCursor(int32_t image, Point hotSpot, int32_t* cursor) {
    constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;
    *cursor = 0;
    Rect r;
    IGetRect(image, &r);
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    if (width < 1 || height < 1 || width > kMostCursorPixels || height > kMostCursorPixels) return kErrBadArg;
    const AnyPort port;
    int32_t picture, solid, depth;
    if (MgErr err = ICreatePixmap(gCurWind, &r, 1, &picture, 0)) return err;
    IRenderImageInto(image, &r, kPlain, kPlain, picture, 0xFFFFFF);
    UHandle opaque = nullptr;
    MgErr err = IIsSolid(image, &r, kPlain, kPlain, &opaque, &solid);
    if (!err && !opaque) {
        opaque = DSNewHandle(RowBytes(width, 1) * size_t(height));
        if (opaque)
            std::memset(*opaque, 0xFF, RowBytes(width, 1) * size_t(height));
        else
            err = kErrNoMemory;
    }
    const Rect all = {0, 0, int16_t(height), int16_t(width)};
    const Pixmap mask = err ? 0 : MakeHostPixmap({*opaque, width, height, 1}, all, width, height, 1);
    const Pixmap shape = PixmapHostPixmap(picture, &depth);
    unsigned long made = 0;
    if (shape && mask && depth == 1) {
        XColor fore = Named(0), back = Named(0xFFFFFF);
        made = XCreatePixmapCursor(gDisplay, shape, mask, &fore, &back, unsigned(std::clamp(+hotSpot.h, 0, width - 1)),
                                   unsigned(std::clamp(+hotSpot.v, 0, height - 1)));
    }
    IFreeHostPixmap(mask);
    DSDisposeHandle(opaque);
    IRelease(picture);
    return err ? err : MakeCursorImage(made, cursor);
}

int32_t INamedImageFind(const char* name, uint32_t key) {
    for (const NamedImage& named : gNamedImages)
        if (named.key == key && named.name == name) return named.image;
    return 0;
}
MgErr INamedImageRegister(int32_t* image, const char* name, bool count, uint32_t key) {
    if (!name) return kErrNotFound;
    for (NamedImage& named : gNamedImages) {
        if (named.name != name || named.key != key) continue;
        if (named.image != *image) IRelease(*image);
        *image = named.image;
        named.count += count;
        return kErrNone;
    }
    gNamedImages.push_back({name, *image, key, 1});
    return kErrNone;
}
MgErr INamedImageRelease(int32_t image) {
    const auto named =
        std::find_if(gNamedImages.begin(), gNamedImages.end(), [=](const NamedImage& n) { return n.image == image; });
    if (named == gNamedImages.end() || --named->count > 0) return kErrNone;
    gNamedImages.erase(named);
    IRelease(image);
    return kErrNone;
}
void ReleaseNamedImages() {
    for (const NamedImage& named : gNamedImages) IRelease(named.image);
    gNamedImages = {};
}

int32_t IIsValidCursorId(int32_t cursor) {
    return cursor == 0 || cursor == kDefaultArrow || cursor == -4 || IIsImageInUse(cursor);
}

unsigned long IGetNativeCursor(int32_t cursor) {
    if (cursor == kDefaultArrow) {
        if (!gArrow && gDisplay) gArrow = XCreateFontCursor(gDisplay, 68);
        return gArrow;
    }
    if (cursor == 0) {
        if (gArrow && gDisplay) XFreeCursor(gDisplay, gArrow);
        return gArrow = 0;
    }
    const Image* found = ValidateImage(cursor);
    if (!found || found->kind != kCursorImage) {
        DbgMsg(kDWarn) << "Not cursor type";
        return 0;
    }
    if (!found->cursor.cursor) DbgMsg(kDWarn) << "native cursor is NULL";
    return found->cursor.cursor;
}

int32_t ISetCursor(int32_t cursor, WindHandle window) {
    window = window == kApplicationWindow ? WActiveDocWind(0) : WRealWind(window);
    if (!window || !*window || (*window)->cursor == cursor) return 0;
    if (cursor != kDefaultArrow && cursor != 0 && !ValidateImage(cursor)) return 0;
    (*window)->cursor = cursor;
    if (!gDisplay || !(*window)->xWindow) return 1;
    if (cursor) {
        XDefineCursor(gDisplay, (*window)->xWindow, IGetNativeCursor(cursor));
    } else {
        XUndefineCursor(gDisplay, (*window)->xWindow);  // the window then has its parent's cursor
    }
    XFlush(gDisplay);
    return 1;
}

MgErr ISetClipboard(int32_t image) {
    const Image* found = ValidateImage(image);
    int32_t depth = 0, width = 0, height = 0;
    const Pixmap from = found && found->kind == kPixmapImage ? PixmapHostPixmap(image, &depth) : 0;
    if (!from || !GetHostPixmapSize(from, &width, &height)) {
        TSetClipboard(nullptr);
        DbgMsg(kDPrintf) << "ISetClipboard: image not pixmap, not set";
        return kErrBadArg;
    }
    const Pixmap copy = NewHostPixmap(width, height, HostDepth(depth));
    if (!copy) return kErrNoMemory;
    const GC context = XCreateGC(gDisplay, copy, 0, nullptr);
    XCopyArea(gDisplay, from, copy, context, 0, 0, unsigned(width), unsigned(height), 0, 0);
    XFreeGC(gDisplay, context);
    std::string png;
    if (IImageToFile(image, {}, &png)) png.clear();
    const MgErr err = SetSelectionPixmap(kClipboardSelection, copy, 0, 0xFFFFFF, std::move(png));
    if (err) XFreePixmap(gDisplay, copy);
    return err;
}
MgErr IGetClipboard(int32_t* image) {
    *image = 0;
    return kErrNotFound;
}
