// Images in resource files. Everything in them is big-endian.
//
//   ICON 1 bit, icl4, icl8   the pixels of an icon       ICN#   an icon of 1 bit, then its mask
//   bmap   14 bytes of which the last 4 are height and width | rows of 1 bit
//   DSIM   a recorded picture: Rect | u16 depth | u16 pens and fonts | u32 size | records
//          or, in newer files:                  Rect | u16 depth | 4 bytes | u32 0 | records
//   CURS   16 by 16 pixels of 1 bit | as many of a mask | the hot spot
//   PNGI   a PNG file       MNGI   a MNG file
#include <algorithm>
#include <cstring>
#include <new>
#include <string_view>
#include <vector>

#include "QXManager/ImageFiles.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/MNGAnimation.h"
#include "QXManager/Pixels.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"

namespace {

// Builds images from resource data and writes icons and animations back. ILoadImage, IGet and
// IGetNamed wrap a reader and an id or name in a Source, and LoadAny sends icon families to
// LoadFamily and the rest to Load. The bytes are copied into a handle that CreateImage takes over:
// an icon or mask keeps it, while the other kinds are built from it by ImageFrom before it is
// disposed of. ICreateFromPNGPart stands apart and cuts an image with a mask out of PNG bytes in
// memory.
constexpr size_t kIconBytes = 128;

constexpr struct {
    int32_t kind;
    uint32_t type;
} kTypes[] = {
    {kIcon1, FourCC("ICON")},       {kIcon4, FourCC("icl4")},       {kIcon8, FourCC("icl8")},
    {kIconMask, FourCC("ICN#")},    {kPixmapImage, FourCC("bmap")}, {kPictureImage, FourCC("DSIM")},
    {kCursorImage, FourCC("CURS")}, {kPNGImage, FourCC("PNGI")},    {kAnimatedImage, FourCC("MNGI")},
};
// Answers 0 for kinds without a resource type of their own, such as kIconFamily; Load refuses
// those.
uint32_t TypeOf(int32_t kind) {
    for (const auto& t : kTypes)
        if (t.kind == kind) return t.type;
    return 0;
}

size_t Size(UHandle data) {
    return static_cast<size_t>(DSGetHandleSize(data));
}

uint32_t Number(const uint8_t* bytes, int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; i++) value = value << 8 | bytes[i];
    return value;
}
// Edges are signed 16-bit numbers in the order top, left, bottom, right. The bytes FF FE are 65534
// as a plain number and become -2 through the cast.
Rect RectAt(const uint8_t* bytes) {
    const auto edge = [=](int i) { return static_cast<int16_t>(Number(bytes + 2 * i, 2)); };
    return {edge(0), edge(1), edge(2), edge(3)};
}

// Rebuilds the stream as a length of 4 bytes in the machine's own order, then the records. The
// length is worked out from the size of the resource; the one in an old header is not used.
MgErr PictureFrom(UHandle data, int32_t* image) {
    constexpr size_t kOldHeader = 16, kNewHeader = 18;
    const size_t size = Size(data);
    if (size < kOldHeader) return kErrBadArg;
    // The number at byte 14 tells the layouts apart. In a newer file it is the zero before the
    // records. In an old one it is the low half of the size and the first 2 bytes of the records:
    // a size of 0x120 puts 01 20 there, which is not zero, so the header has 16 bytes.
    const size_t header = size >= kNewHeader && !Number(*data + 14, 4) ? kNewHeader : kOldHeader;
    if (size - header > INT32_MAX) return kErrBadArg;
    const int32_t length = static_cast<int32_t>(size - header);
    AutoDSHandle<> stream(DSNewHandle(sizeof length + size - header));
    if (!stream.Get()) return kErrNoMemory;
    memcpy(*stream.Get(), &length, sizeof length);
    memcpy(*stream.Get() + sizeof length, *data + header, size - header);
    const bool staysPacked = GetSetting(kKeepPicturesPacked) && GetSetting(kPackPictures);
    if (MgErr err = CompressDecompressBitMapsInQXPict(stream.Var(), staysPacked)) {
        DbgMsg(kDPrintf) << "CreateImage: decompression of bitmap failed.  Image not created";
        return err;
    }
    const Rect bounds = RectAt(*data);
    const MgErr err = ICreatePict(nullptr, &bounds, static_cast<int32_t>(Number(*data + 8, 2)), stream.Get(), 0, image);
    if (err) return err;
    // The picture has the stream from here on. After any earlier failure the AutoDSHandle still
    // frees it.
    stream.Release();
    FindImage(*image)->picture.record->isPacked = staysPacked;
    return kErrNone;
}

// RectAt starts at byte 6 so that its last two edges fall on bytes 10 to 13, the height and width;
// its first two are ignored. The data is copied whole, header included, because CreateImage
// disposes of the original while the pixmap needs bits of its own.
MgErr PixmapFrom(UHandle data, int32_t* image) {
    if (Size(data) < kBitsHeader) return kErrBadArg;
    const Rect block = RectAt(*data + 6);
    AutoDSHandle<> bits;
    if (MgErr err = DSCopyHandle(bits.Var(), data)) return err;
    return ICreatePixmapOfBits(bits.Release(), {0, 0, block.bottom, block.right}, 1, nullptr, 0, image);
}

// Transparent parts of a PNG image become white.
MgErr PixmapFromPNG(UHandle data, int32_t* image) {
    const std::string_view png(reinterpret_cast<const char*>(*data), Size(data));
    PNGInfo info;
    uint32_t colors[256] = {};
    if (MgErr err = ReadPNG(png, &info, nullptr, colors)) return err;
    // The edges of a Rect have 16 bits, so a larger size would wrap in the casts below.
    if (info.width > INT16_MAX || info.height > INT16_MAX) return kErrBadArg;
    const size_t size = size_t{info.rowBytes} * info.height;
    // Pixels follow a header that stays zero here; the size is passed to ICreatePixmapOfBits
    // separately.
    UHandle bits = DSNewHClr(kBitsHeader + size);
    if (!bits) return kErrNoMemory;
    uint8_t* pixels = *bits + kBitsHeader;
    if (MgErr err = ReadPNG(png, &info, pixels, nullptr)) {
        DSDisposeHandle(bits);
        return err;
    }
    for (size_t at = 0; info.depth == 32 && at < size; at += 4) {
        const uint32_t alpha = pixels[at];
        // Mixes a channel with white by its alpha, and 127 rounds to the nearest value. A channel
        // of 0 with alpha 128 gives (0 + 255 * 127 + 127) / 255 = 127; with alpha 0 any channel
        // gives 255.
        const auto shown = [&](size_t channel) {
            return static_cast<uint8_t>((pixels[at + channel] * alpha + 255 * (255 - alpha) + 127) / 255);
        };
        // All three are worked out before the first write, since the pixel is turned in place from
        // alpha, red, green, blue to blue, green, red, 0 and would otherwise overwrite its own
        // input.
        const uint8_t red = shown(1), green = shown(2), blue = shown(3);
        pixels[at] = blue;
        pixels[at + 1] = green;
        pixels[at + 2] = red;
        pixels[at + 3] = 0;
    }
    return ICreatePixmapOfBits(bits, {0, 0, static_cast<int16_t>(info.height), static_cast<int16_t>(info.width)},
                               info.depth, info.colorCount ? colors : nullptr, static_cast<int32_t>(info.colorCount),
                               image);
}

MgErr AnimationFrom(UHandle data, int32_t* image) {
    AnimatedImage* animation;
    if (MgErr err = NewMNGAnimation({reinterpret_cast<const char*>(*data), Size(data)}, &animation)) return err;
    const MgErr err = ICreateAnimatedImage(animation, image);
    // An image that could not be made has not taken the animation, so it is deleted here.
    if (err) delete animation;
    return err;
}

// The data stays with CreateImage, which disposes of it after this returns, so no case may keep
// the handle. Icons and masks never come here, as they do keep it.
MgErr ImageFrom(int32_t kind, UHandle data, int32_t* image) {
    switch (kind) {
        case kPixmapImage:
            return PixmapFrom(data, image);
        case kPictureImage:
            return PictureFrom(data, image);
        case kCursorImage:
            return ICreateCursor(*data, Size(data), image);
        case kPNGImage:
            return PixmapFromPNG(data, image);
        case kAnimatedImage:
            return AnimationFrom(data, image);
        default:
            return kErrNotSupported;
    }
}

// Names a resource: by its name, or by its id when it has none.
struct Source {
    // Held by reference, so a Source must not outlive its reader.
    RFReader& file;
    int32_t id;
    ConstPStr name;

    MgErr Get(uint32_t type, const uint8_t** bytes, uint32_t* size) const {
        return name ? file.GetNamedPtr(type, name, bytes, size) : file.GetPtr(type, id, bytes, size);
    }
};

// An ICN# resource has the icon in its first 128 bytes, 32 rows of 4, and the mask in the next
// 128. So a mask needs at least 256 bytes, and an icon 128. ICON is tried for the icon alone,
// because it has no mask.
MgErr LoadBits(const Source& source, int32_t kind, int32_t* image) {
    const uint8_t* bytes;
    uint32_t size;
    MgErr err = source.Get(FourCC("ICN#"), &bytes, &size);
    if (err && kind == kIcon1) err = source.Get(FourCC("ICON"), &bytes, &size);
    if (err) return err;
    const size_t offset = kind == kIconMask ? kIconBytes : 0;
    if (size < offset + kIconBytes) return kErrBadArg;
    UHandle data = DSNewHandle(kIconBytes);
    if (!data) return kErrNoMemory;
    memcpy(*data, bytes + offset, kIconBytes);
    return CreateImage(kind, data, image);
}

// The image is 0 after any failure. LoadFamily relies on this: it tests and releases its icons
// without looking at the separate errors.
MgErr Load(const Source& source, int32_t kind, int32_t* image) {
    *image = 0;
    if (kind == kIcon1 || kind == kIconMask) return LoadBits(source, kind, image);
    const uint32_t type = TypeOf(kind);
    if (!type) {
        DbgMsg(kDWarn) << "unknown image type";
        return kErrUnusable;
    }
    const uint8_t* bytes;
    uint32_t size;
    if (MgErr err = source.Get(type, &bytes, &size)) return err;
    UHandle data = nullptr;
    // The bytes are copied because CreateImage needs a handle that it can keep or dispose of.
    if (MgErr err = DSSetHandleFromBytes(&data, bytes, size)) return err;
    return CreateImage(kind, data, image);
}

// Loads a family. With keepAll it has every icon that the file has, else only the deepest one beside the mask.
MgErr LoadFamily(const Source& source, bool keepAll, int32_t* image) {
    // Here *image is input as well: if it names a family in use, that family keeps its number and
    // only its gaps are filled.
    const bool reload = keepAll && IIsImageInUse(*image) && IGetImageType(*image) == kIconFamily;
    int32_t icons[3], mask = 0;
    bool any = false;
    // The |= doesn't stop at the first success, so all three depths are tried. The kinds follow
    // one another from 1, which makes kind - 1 the index.
    for (int32_t kind = kIcon1; kind <= kIcon8; kind++) any |= Load(source, kind, &icons[kind - 1]) == kErrNone;
    if (!any) {
        // A family that was to be reloaded keeps its number even when the file has no icon for it.
        if (!reload) *image = 0;
        return kErrUnusable;
    }
    if (!reload) {
        if (MgErr err = ICreateIconFamily(image)) {
            for (const int32_t icon : icons) IRelease(icon);
            return err;
        }
    }
    for (int32_t& icon : icons) {  // icons that the family has already stay
        const int32_t present = FindImage(*image)->family[&icon - icons];
        if (!IIsImageInUse(present)) continue;
        // The copy just loaded is surplus, and nothing else would release it.
        IRelease(icon);
        icon = present;
    }
    mask = FindImage(*image)->family[3];
    // The mask comes from the family, else from the file, else it is made from the icons, which
    // takes one of 1 bit. Without that the family has no mask.
    if (!IIsImageInUse(mask) && LoadBits(source, kIconMask, &mask))
        mask = icons[0] ? ICreateIconMask(icons[0], icons[1], icons[2]) : 0;
    // This has to follow the making of the mask, which may need the icon of 1 bit. With all three
    // icons loaded, deepest is 2 and the first two are released; with only the first, it is 0 and
    // nothing is.
    if (!keepAll) {
        const int32_t deepest = icons[2] ? 2 : icons[1] ? 1 : 0;
        for (int32_t i = 0; i < deepest; i++) {
            IRelease(icons[i]);
            icons[i] = 0;
        }
    }
    int32_t* members = FindImage(*image)->family;
    std::copy_n(icons, 3, members);
    members[3] = mask;
    return kErrNone;
}

MgErr LoadAny(const Source& source, int32_t kind, bool keepAll, int32_t* image) {
    return kind == kIconFamily ? LoadFamily(source, keepAll, image) : Load(source, kind, image);
}

}  // namespace

// Takes over the data whatever the outcome, so callers must not touch the handle afterwards. Only
// an icon or mask that was made keeps it; every other way ends at the disposal below. Lack of
// memory inside a reader becomes an error code here, so that the data is disposed of then too.
MgErr CreateImage(int32_t kind, UHandle data, int32_t* image) {
    *image = 0;
    if (!data) return kErrBadArg;
    MgErr err;
    if (kind >= kIcon1 && kind <= kIconMask) {
        err = ICreateDataImage(kind, data, image);
        if (!err) return err;  // the image owns the data now
    } else {
        try {
            err = ImageFrom(kind, data, image);
        } catch (const std::bad_alloc&) {
            err = kErrNoMemory;
        }
    }
    DSDisposeHandle(data);
    return err;
}

// Reads the file twice, first for its sizes and then for all its pixels, however small the part
// is. Only files that give 32 bits for each pixel are taken.
MgErr ICreateFromPNGPart(std::string_view png, const Rect& part, int32_t* image) try {
    *image = 0;
    PNGInfo info;
    if (const MgErr err = ReadPNG(png, &info, nullptr, nullptr)) return err;
    const int32_t width = RectWidth(&part), height = RectHeight(&part);
    // The signs are tested first: with left and top not negative and a positive size, right and
    // bottom are positive and keep their values as uint32_t.
    if (info.depth != 32 || width <= 0 || height <= 0 || part.left < 0 || part.top < 0 ||
        uint32_t(part.right) > info.width || uint32_t(part.bottom) > info.height)
        return kErrBadArg;
    std::vector<uint8_t> all(size_t{info.rowBytes} * info.height);
    if (const MgErr err = ReadPNG(png, &info, all.data(), nullptr)) return err;

    const size_t maskRow = RowBytes(width, 1);
    std::vector<uint8_t> colors(RowBytes(width, 24) * size_t(height)), mask(maskRow * size_t(height));
    bool isBlack = true;
    auto color = colors.begin();
    for (int32_t v = 0; v < height; v++) {
        const uint8_t* pixel = &all[size_t(part.top + v) * info.rowBytes + size_t(part.left) * 4];  // alpha comes first
        for (int32_t h = 0; h < width; h++, pixel += 4, color += 3) {
            // Any alpha but 0 counts as fully opaque, as the mask has a single bit for each pixel.
            // Skipped pixels stay zero in both buffers and don't affect isBlack.
            if (!pixel[0]) continue;
            std::copy_n(pixel + 1, 3, color);
            // The leftmost pixel is the highest bit: h = 10 sets 0x80 >> 2 = 0x20 in byte 1 of the
            // row.
            mask[size_t(v) * maskRow + size_t(h / 8)] |= uint8_t(0x80 >> h % 8);
            isBlack &= !(pixel[1] | pixel[2] | pixel[3]);
        }
    }
    if (!isBlack) {
        PictureBitmap bitmap;
        bitmap.block = {colors.data(), width, height, 24};
        bitmap.mask = mask.data();
        return ICreateBitmapPict(bitmap, image);
    }
    // For black alone the mask itself becomes the pixels of a 1-bit pixmap. A part that is wholly
    // transparent ends here too, with no bit set.
    UHandle bits = DSNewHClr(kBitsHeader + mask.size());
    if (!bits) return kErrNoMemory;
    std::copy(mask.begin(), mask.end(), *bits + kBitsHeader);
    return ICreatePixmapOfBits(bits, {0, 0, int16_t(height), int16_t(width)}, 1, nullptr, 0, image);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr ILoadImage(RFReader& file, int32_t kind, int32_t id, int32_t* image, bool keepAll) {
    return LoadAny({file, id, nullptr}, kind, keepAll, image);
}
// For kIconFamily the value in *image is read before it is written, so it must be set before the
// call: 0, or a family to reload. The same holds for IGetNamed.
MgErr IGet(uint32_t file, int32_t kind, int32_t id, int32_t* image) {
    RFReader reader(file);
    return LoadAny({reader, id, nullptr}, kind, true, image);
}
MgErr IGetNamed(uint32_t file, int32_t kind, ConstPStr name, int32_t* image) {
    RFReader reader(file);
    return LoadAny({reader, 0, name}, kind, true, image);
}

// Icons of a family can share one id and name because each depth has its own resource type. The
// family's mask is not written. An error doesn't stop the remaining icons, and the first one is
// returned.
MgErr IAdd(int32_t image, RFReadWrite& file, ConstPStr name, int32_t id) {
    const Image* found = ValidateImage(image);
    if (!found) return kErrBadArg;
    if (found->kind == kIconFamily) {
        MgErr first = kErrNone;
        const int32_t icons[] = {found->family[0], found->family[1], found->family[2]};
        for (const int32_t icon : icons)
            if (MgErr err = icon ? IAdd(icon, file, name, id) : kErrNone; !first) first = err;
        return first;
    }
    if (found->kind == kAnimatedImage) {
        AutoDSHandle<> mng;
        MgErr err = found->animation->WriteToHandle(mng.Var());
        if (!err) err = file.AddFromHandle(mng.Get(), false, TypeOf(kAnimatedImage), id, name);
        if (err) DbgMsg(kDPrintf) << "Error in IAdd saving MNGImage err = " << err;
        return err;
    }
    // Pixmaps, pictures and cursors, among others, end here: the answer is success though nothing
    // was written.
    if (found->kind < kIcon1 || found->kind > kIconMask) return kErrNone;  // no other kinds are saved here
    const MgErr err = file.AddFromHandle(found->icon.data, false, TypeOf(found->kind), id, name);
    if (err) DbgMsg(kDPrintf) << "error adding resource! err = " << err;
    return err;
}

// Walks the records up to the first that draws text or an image. The answer is also false for a
// number that names no picture and for a picture without a stream.
bool IPictHasReferences(int32_t image) {
    const Image* found = FindImage(image);
    if (!found || found->kind != kPictureImage || !found->picture.stream) return false;
    for (PictureReader in(found->picture.stream); in.Next();) {
        const uint16_t opcode = in.Opcode();
        if (opcode == kOpTextRecord || opcode == kOpDrawImage || opcode == kOpDrawMasked || opcode == kOpFadeImage)
            return true;
    }
    return false;
}
