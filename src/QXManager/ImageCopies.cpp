// Copies of images, and questions about how they look, which are answered by drawing them.
#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "QXManager/Port.h"
#include "QXManager/TextRecord.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "windows/Windows.h"

namespace {

constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;

using Colors = std::unique_ptr<uint32_t[]>;

// Draws the image on a ground of that colour and answers its pixels. Null when there is no memory.
Colors Rendered(int32_t image, const Rect& r, ColorPair colors, ColorPair bwColors, uint32_t ground) {
    const AnyPort port;
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    int32_t pixmap, depth;
    if (ICreatePixmap(gCurWind, &r, 0, &pixmap, 0)) return nullptr;
    IRenderImageInto(image, &r, colors, bwColors, pixmap, ground);
    Colors pixels(new (std::nothrow) uint32_t[size_t(width) * size_t(height)]());
    const Rect all = {0, 0, static_cast<int16_t>(height), static_cast<int16_t>(width)};
    const unsigned long host = PixmapHostPixmap(pixmap, &depth);
    if (pixels && !ReadHostPixels(host, HostDepth(depth), all, pixels.get())) pixels.reset();
    IRelease(pixmap);
    return pixels;
}

MgErr CopyPixmap(int32_t image, int32_t* copy) {
    const PixmapRecord record = *FindImage(image)->pixmap.record;
    // Bits are copied only while the image has no host pixmap; otherwise, and for a pixmap without
    // bits, the image is drawn into a new one.
    if (record.bits && !FindImage(image)->pixmap.hostPixmap) {
        UHandle bits = nullptr;
        if (MgErr err = DSCopyHandle(&bits, record.bits)) return err;
        return ICreatePixmapOfBits(bits, record.bounds, record.depth, record.colors, record.colorCount, copy);
    }
    const AnyPort port;
    if (MgErr err = ICreatePixmap(gCurWind, &record.bounds, record.depth, copy, 0)) return err;
    IPortSave save;
    IOpen(*copy, &save);
    IDraw(image, &record.bounds, &record.bounds, kPlain, kPlain);
    IClose(*copy, &save);
    return kErrNone;
}

// Goes through the images and other objects that a copied stream names, and counts a use of each or copies it in its
// turn.
class ReferenceCopier {
public:
    explicit ReferenceCopier(int32_t picture) : m_picture(picture) {}
    void Copy(UHandle stream) {
        for (PictureReader in(stream); in.Next();) {
            // Operands begin 6 bytes behind the start of an operation and are big-endian. An
            // operation too short for its reference is left alone.
            uint8_t* data = *stream + in.Offset() + 6;
            switch (in.Opcode()) {
                case kOpDrawMasked:
                    // This operation names two images: one at byte 36, taken here, and one at byte
                    // 0, taken by the next case.
                    if (in.Size() >= 40) CopyImage(data + 36);
                    [[fallthrough]];
                case kOpDrawImage:
                    if (in.Size() >= 4) CopyImage(data);
                    break;
                case kOpFadeImage:
                    if (in.Size() >= 12) CopyImage(data + 8);
                    break;
                case kOpTextRecord:
                    // The stream holds the address of the text record itself, so without a
                    // duplicate both pictures would use the same one.
                    if (in.Size() >= 8)
                        CopyObject(data, [](uint64_t text) {
                            return reinterpret_cast<uint64_t>(TDuplicate(reinterpret_cast<TextRecord*>(text), false));
                        });
                    break;
                case kOpFrameRgn:
                case kOpPaintRgn:
                    if (in.Size() >= 8)
                        CopyObject(data, [](uint64_t region) {
                            return CopyRegionReference(reinterpret_cast<Region>(region));
                        });
                    break;
                default:
                    break;
            }
        }
    }

private:
    void CopyImage(uint8_t* bytes) const {
        uint32_t image;
        // Goes through memcpy, since numbers in a stream need not be aligned. The number that
        // IReferenceForPicture answers for the new picture replaces the old one in place.
        memcpy(&image, bytes, sizeof image);
        const uint32_t reference =
            __builtin_bswap32(uint32_t(IReferenceForPicture(m_picture, int32_t(__builtin_bswap32(image)))));
        memcpy(bytes, &reference, sizeof reference);
    }
    template <class F>
    static void CopyObject(uint8_t* bytes, F copy) {
        uint64_t object;
        memcpy(&object, bytes, sizeof object);
        object = object ? __builtin_bswap64(copy(__builtin_bswap64(object))) : 0;
        memcpy(bytes, &object, sizeof object);
    }

    const int32_t m_picture;
};

MgErr CopyPicture(int32_t image, int32_t* copy) {
    // Taken by value, as ICreatePict adds an image and a pointer to the old record may not outlast
    // that.
    const Image original = *FindImage(image);
    const PictureRecord& record = *original.picture.record;
    AutoDSHandle<> stream;
    if (original.picture.stream)
        if (MgErr err = DSCopyHandle(stream.Var(), original.picture.stream)) return err;
    // The copy has its own stream and no picture that owns it, so these flags must not pass to it.
    const int32_t flags = original.flags & ~(kBorrowedStream | kOwnedByPicture);
    // Until this succeeds `stream` frees the copied handle; afterwards the new picture owns it,
    // and Release lets go of it.
    if (MgErr err = ICreatePict(nullptr, &record.bounds, record.depth, stream.Get(), flags, copy)) return err;
    UHandle copied = stream.Release();
    FindImage(*copy)->picture.record->hasReferences = record.hasReferences;
    FindImage(*copy)->picture.record->isPacked = record.isPacked;
    if (record.hasReferences && copied) ReferenceCopier(*copy).Copy(copied);
    return kErrNone;
}

MgErr CopyFamily(int32_t image, int32_t* copy) {
    if (MgErr err = ICreateIconFamily(copy)) return err;
    for (int i = 0; i < 4; i++) {
        int32_t member;
        // A member of 0 gives 0 without an error. After a failure the half-filled family stays in
        // *copy, and the outer IDuplicate releases it.
        if (MgErr err = IDuplicate(FindImage(image)->family[i], &member)) return err;
        FindImage(*copy)->family[i] = member;
    }
    return kErrNone;
}

MgErr CopyAny(int32_t image, int32_t* copy) {
    const Image original = *FindImage(image);
    switch (original.kind) {
        case kIcon1:
        case kIcon4:
        case kIcon8:
        case kIconMask: {
            UHandle data = nullptr;
            MgErr err = DSCopyHandle(&data, original.icon.data);
            if (!err) err = ICreateDataImage(original.kind, data, copy);
            if (err && data) DSDisposeHandle(data);
            return err;
        }
        case kIconFamily:
            return CopyFamily(image, copy);
        case kPixmapImage:
            return CopyPixmap(image, copy);
        case kSubImage:
            return ICreateSubImage(original.part.base, &original.part.bounds, copy);
        case kPictureImage:
            return CopyPicture(image, copy);
        case kProcImage: {
            const MgErr err = ICreateProcImage(original.proc.procedure, original.proc.state.key, copy);
            // ICreateProcImage was given only the key; the rest of the state follows here.
            if (!err) FindImage(*copy)->proc.state = original.proc.state;
            return err;
        }
        case kAnimatedImage: {
            const MgErr err = ICreateAnimatedImage(original.animation, copy);
            // Both images share one animation. The use is counted only once the copy exists, so a
            // failure leaves the count right.
            if (!err) original.animation->references++;
            return err;
        }
        default:
            DbgMsg(kDWarn) << " can't duplicate this image type";
            return kErrBadArg;
    }
}

}  // namespace

MgErr IDuplicate(int32_t image, int32_t* copy) {
    *copy = 0;
    if (!image) return kErrNone;
    if (!ValidateImage(image)) return kErrBadArg;
    const MgErr err = CopyAny(image, copy);
    if (err) {
        // Frees what CopyAny may have left half made; with an error the caller gets 0.
        IRelease(*copy);
        *copy = 0;
        return err;
    }
    FindImage(*copy)->tag = FindImage(image)->tag;
    return kErrNone;
}

// Cheap answers come first: the same number, a 0, different kinds. So 0 equals nothing but 0, and
// a number equals itself without being validated. Images are drawn only if their kind has no
// quicker test.
MgErr ICompare(int32_t a, int32_t b, int32_t* equal) {
    *equal = a == b;
    if (*equal || !a || !b) return kErrNone;
    const Image *first = ValidateImage(a), *second = ValidateImage(b);
    if (!first || !second) return kErrBadArg;
    if (first->kind != second->kind) return kErrNone;
    if (first->kind == kProcImage) {
        *equal = first->proc.procedure == second->proc.procedure && first->proc.state.key == second->proc.state.key;
        return kErrNone;
    }
    if (first->kind == kAnimatedImage) {
        *equal = first->animation->CompareWith(*second->animation);
        return kErrNone;
    }
    if (first->kind == kIconFamily) {  // the mask of a family follows from its icons
        // Copied out, since a nested ICompare may draw and so make images, after which `first` and
        // `second` may be stale.
        int32_t members[2][3];
        std::copy_n(first->family, 3, members[0]);
        std::copy_n(second->family, 3, members[1]);
        *equal = 1;
        for (int i = 0; i < 3 && *equal; i++)
            if (MgErr err = ICompare(members[0][i], members[1][i], equal)) return err;
        return kErrNone;
    }
    Rect r = {}, other = {};
    IGetRect(a, &r);
    IGetRect(b, &other);
    // Size and place must agree, so a picture moved by one pixel is not equal. Drawn on white, a
    // transparent pixel then counts the same as a white one.
    if (!DEqualRect(&r, &other)) return kErrNone;
    if (DEmptyRect(&r)) return *equal = 1, kErrNone;
    const Colors left = Rendered(a, r, kPlain, kPlain, 0xFFFFFF), right = Rendered(b, r, kPlain, kPlain, 0xFFFFFF);
    if (!left || !right) return kErrNoMemory;
    *equal = std::equal(&left[0], &left[size_t(RectWidth(&r)) * size_t(RectHeight(&r))], &right[0]);
    return kErrNone;
}

// A mask is made only for an image that is not solid: one bit for each pixel, set where it is
// opaque, in a handle the caller owns. No mask without an error can also mean an empty rectangle
// or no colours, so callers must look at `solid` too.
MgErr IIsSolid(int32_t image, const Rect* r, ColorPair colors, ColorPair bwColors, UHandle* mask, int32_t* solid) {
    *solid = 0;
    if (mask) *mask = nullptr;
    if (!image || DEmptyRect(r)) return kErrNone;
    const Image* found = ValidateImage(image);
    if (!found) return kErrBadArg;
    const uint32_t pair[] = {static_cast<uint32_t>(colors), static_cast<uint32_t>(colors >> 32)};
    if (found->kind == kProcImage) {
        uint32_t answer = 0;
        IQueryProcImagePoint(image, &answer, pair);
        *solid = answer != 0;
        if (*solid || !mask) return kErrNone;
    } else if (pair[0] == kNoColor && pair[1] == kNoColor) {
        return kErrNone;
    } else if (found->kind == kPixmapImage || (found->kind == kAnimatedImage && !found->animation->HasAlpha())) {
        *solid = 1;
        return kErrNone;
    }

    // Pixels that look the same on both grounds are opaque.
    const Colors onWhite = Rendered(image, *r, colors, bwColors, 0xFFFFFF),
                 onBlack = Rendered(image, *r, colors, bwColors, 0);
    if (!onWhite || !onBlack) return kErrNoMemory;
    // A pixel that was not painted is 0xFFFFFF on one ground and 0 on the other; one painted red
    // is 0xFF0000 on both.
    const size_t width = size_t(RectWidth(r)), height = size_t(RectHeight(r));
    *solid = std::equal(&onWhite[0], &onWhite[width * height], &onBlack[0]);
    if (*solid || !mask) return kErrNone;
    const size_t rowBytes = RowBytes(RectWidth(r), 1);
    *mask = DSNewHClr(rowBytes * height);
    if (!*mask) return kErrNoMemory;
    // The leftmost pixel has the highest bit: pixel 10 of a row sets 0x80 >> 2 = 0x20 in byte 1.
    for (size_t v = 0; v < height; v++)
        for (size_t h = 0; h < width; h++)
            if (onWhite[v * width + h] == onBlack[v * width + h])
                (**mask)[v * rowBytes + h / 8] |= static_cast<uint8_t>(0x80 >> h % 8);
    return kErrNone;
}

MgErr IImageToIconFamily(int32_t image, ColorPair colors, ColorPair bwColors, int32_t* family,
                         const Rect* destination) {
    *family = 0;
    int32_t icons[3] = {};
    MgErr err = kErrNone;
    for (int32_t kind = kIcon1; kind <= kIcon8 && !err; kind++)
        err = IImageToIcon(image, colors, bwColors, &icons[kind - 1], kind, destination);
    if (!err) err = ICreateIconFamily(family);
    if (!err) return ISetIconFamily(*family, icons[0], icons[1], icons[2]);
    // After an error the icons made so far are freed; those not reached are still 0. On success
    // the family has taken them.
    for (const int32_t icon : icons) IRelease(icon);
    return err;
}

// Tiles are laid from 0, 0 and not from the corner of the rectangle, so neighbouring areas join
// without a seam. Whole tiles are drawn, so at the border they can reach beyond the rectangle.
void ITileImage(int32_t image, const Rect* r) {
    Rect tile = {};
    IGetRect(image, &tile);
    const int32_t width = RectWidth(&tile), height = RectHeight(&tile);
    Rect seen = *r;
    // A width or height of 0 would make `floor` divide by zero. When an image is drawn into, tiles
    // outside its clip are left out.
    if (width < 1 || height < 1 || (gPort.image && !DSectRect(r, &gPort.clip, &seen))) return;
    // Rounds down for negative values too: -5 with a step of 32 gives -32, where a plain remainder
    // would give 0.
    const auto floor = [](int32_t value, int32_t step) { return value - ((value % step) + step) % step; };
    for (int32_t v = floor(seen.top, height); v < seen.bottom; v += height) {
        for (int32_t h = floor(seen.left, width); h < seen.right; h += width) {
            // A Rect has 16-bit sides: a tile of 32 pixels from 32760 would end at 32792 and turn
            // negative, so the end is held at the greatest value.
            const Rect to = {static_cast<int16_t>(v), static_cast<int16_t>(h),
                             static_cast<int16_t>(std::min(v + height, int32_t{INT16_MAX})),
                             static_cast<int16_t>(std::min(h + width, int32_t{INT16_MAX}))};
            IDraw(image, nullptr, &to, kPlain, kPlain);
        }
    }
}
