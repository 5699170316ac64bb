// Turns images into image data records, and back.
#include "qxrt/ImageData.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "QXManager/ImageFiles.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "QXManager/qxpict.h"
#include "mgcore/MemoryManager.h"
#include "windows/Windows.h"

namespace {

// Converts between images and records that hold raw pixels, an optional one-bit mask and a colour
// table, and hands such pixels to the PNG and JPEG writers. Each of these parts is a handle that
// starts with a 32-bit count, written by Store or AsPixmap::Read and checked by Count and IsWhole.
// Images reach a record through Fill, which reads them from a pixmap; a picture that begins with a
// bitmap is parsed from its stream instead. The way back checks the sizes in the record, then
// builds a picture, from which icons are made.
constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;

// A null handle, or one too short for the count itself, counts as empty. The count is copied out
// with memcpy, so the bytes need no alignment.
uint32_t Count(UHandle data) {  // the number of items that the handle says it has
    if (!data || DSGetHandleSize(data) < 4) return 0;
    uint32_t count;
    memcpy(&count, *data, sizeof count);
    return count;
}
// False when the handle holds fewer items than it says.
bool IsWhole(UHandle data, size_t itemSize) {
    // The 4 bytes of the count come off before the division: a handle of 20 bytes has room for 4
    // items of 4 bytes, so a count of 5 fails. A null handle passes, with 0 items in no space.
    return Count(data) <= (data ? (static_cast<size_t>(DSGetHandleSize(data)) - 4) / itemSize : 0);
}
// The count is in items and the size in bytes, and they differ for colours, where 256 entries take
// 1024 bytes. The resize may move the data, so the pointer is fetched again after it.
MgErr Store(UHandle* data, uint32_t count, const void* bytes, size_t size) {
    if (MgErr err = DSSetHandleSizeOrNewHandle(data, 4 + size)) return err;
    memcpy(**data, &count, sizeof count);
    if (size) memcpy(**data + 4, bytes, size);
    return kErrNone;
}
void Drop(UHandle* data) {
    DSDisposeHandleVar(data);
}

// A pixmap as it is; any other image is drawn on white.
class AsPixmap {
public:
    // A pixmap is only borrowed. For other images the same bounds give the size of the new pixmap
    // and the place to draw, so the image is neither scaled nor moved.
    explicit AsPixmap(int32_t image) : m_image(image) {
        if (IGetImageType(image) == kPixmapImage) return;
        Rect bounds = {};
        IGetRect(image, &bounds);
        m_error = IRenderImageToPixmap(image, nullptr, kBlackOnWhite, kBlackOnWhite, &m_image, &bounds, &bounds);
        m_made = true;
    }
    ~AsPixmap() {
        // A pixmap that was passed in still belongs to the caller and is not released here.
        if (m_made) IRelease(m_image);
    }
    // A copy would release the same pixmap a second time.
    AsPixmap(const AsPixmap&) = delete;
    AsPixmap& operator=(const AsPixmap&) = delete;
    MgErr Error() const { return m_error; }

    // Stores the pixels within these bounds, in the form of Store. Empty bounds become the pixmap's own. On failure the
    // data stay as they are.
    MgErr Read(int32_t depth, UHandle* data, Rect* bounds) const {
        uint32_t rowBytes = 0, size = 0;
        // The first call has no buffer and only finds the size and the bounds; the second one
        // fills a buffer of that size.
        if (MgErr err = IGetHostBits(m_image, 0, &depth, bounds, &rowBytes, &size, nullptr, nullptr)) return err;
        // The new handle frees itself on an early return. The old data are dropped only after both
        // calls have succeeded.
        AutoDSHandle<> made(DSNewHandle(4 + size_t{size}));
        if (!made) return kErrNoMemory;
        memcpy(*made, &size, sizeof size);
        if (size)
            if (MgErr err = IGetHostBits(m_image, 0, &depth, bounds, &rowBytes, &size, *made + sizeof size, nullptr))
                return err;
        Drop(data);
        *data = made.Release();
        return kErrNone;
    }

private:
    int32_t m_image;
    MgErr m_error = kErrNone;
    bool m_made = false;
};

// The depth in which the image keeps its colours. The records of up to 8 bits have the usual ones, as icons do.
int32_t FullDepth(int32_t image) {
    const auto depth = static_cast<int32_t>(IGetImageDepth(image));
    const bool isIcon = IGetImageType(image) <= kIconMask;
    // A 24-bit pixmap gives 24 and a 4-bit icon gives 4, but an 8-bit pixmap gives 24, since its
    // colours need not be the usual ones. A depth of 0 gives 24 as well.
    return depth > 8 || (depth && isIcon) ? depth : 24;
}
MgErr Fill(int32_t image, int32_t depth, ImageData* data) {
    // A depth of 0 asks for the image's own. FullDepth may answer 15 or 16, so this has to come
    // before the next line, which widens those to 24.
    if (!depth) depth = FullDepth(image);
    if (depth == 16 || depth == 15) depth = 24;
    const AsPixmap pixmap(image);
    if (pixmap.Error()) return pixmap.Error();
    Rect bounds = {};
    // Until this read has succeeded the record is untouched, so a failure up to here leaves the
    // caller's old contents in place.
    if (MgErr err = pixmap.Read(depth, &data->image, &bounds)) return err;
    Drop(&data->mask);
    data->imageType = 0;
    data->depth = depth;
    // The record always starts at 0, 0, and only the size of the image survives: bounds from 10 to
    // 42 become 0 to 32.
    data->left = data->top = 0;
    data->right = static_cast<int16_t>(RectWidth(&bounds));
    data->bottom = static_cast<int16_t>(RectHeight(&bounds));
    if (depth > 8) {
        Drop(&data->colors);
        return kErrNone;
    }
    uint32_t colors[256];
    // The table is the default one for the depth, not one taken from the image. Depth 8 gives 1 <<
    // 8 = 256 entries, which is just what the array holds.
    IDefaultColorTable(depth, colors);
    const uint32_t count = 1u << depth;
    return Store(&data->colors, count, colors, count * sizeof *colors);
}

// Takes the pixels of the first bitmap in a stream.
MgErr BitmapData(PictureReader& in, ImageData* data) {
    BinDataReader& fields = in.Data();
    const int32_t size = fields.ReadInt32();
    const Rect r = in.ReadRect();
    fields.ReadBytes(nullptr, 10);
    const int32_t lastColor = fields.ReadInt16();
    std::vector<uint32_t> colors;
    // The field holds the index of the last colour, so 255 announces 256 entries. A 0 means that
    // no table follows.
    if (lastColor) {
        fields.ReadUInt16();
        // An entry takes 8 bytes in the stream. With 2048 bytes left there is room for 256
        // entries, so 255 passes and 256 does not. Checking before the resize also keeps a bad
        // count from asking for memory.
        if (lastColor < 0 || size_t(lastColor) >= in.DataLeft() / 8) return kErrBadArg;
        colors.resize(size_t(lastColor) + 1);
        for (uint32_t& color : colors) color = in.ReadColorEntry();
    }
    // Both checks stand before the handles are dropped, so a stream that fails them leaves the
    // record's data alone.
    if (size < 0 || uint64_t(size) > in.DataLeft()) return kErrBadArg;
    Drop(&data->mask);
    Drop(&data->colors);
    if (!colors.empty())
        if (MgErr err = Store(&data->colors, static_cast<uint32_t>(colors.size()), colors.data(), colors.size() * 4))
            return err;
    if (MgErr err = Store(&data->image, uint32_t(size), fields.GetBytes(size_t(size)), size_t(size))) return err;
    // Only the masked opcode has a mask after the pixels. Its size is not in the stream but is
    // worked out from the rectangle, at one bit a pixel.
    if (in.Opcode() != kOpCopyMaskedBits) return kErrNone;
    const size_t mask = RowBytes(RectWidth(&r), 1) * size_t(RectHeight(&r));
    if (mask > in.DataLeft()) return kErrBadArg;
    return Store(&data->mask, static_cast<uint32_t>(mask), fields.GetBytes(mask), mask);
}

}  // namespace

// The record itself stays the caller's, and its bounds and depth keep their values. The pointer
// must not be null.
void IDisposeImageData(ImageData* data) {
    Drop(&data->image);
    Drop(&data->mask);
    Drop(&data->colors);
}

MgErr IImageToImageData(int32_t image, int32_t depth, ImageData* data) try {
    // Having nothing to convert is a success here, and the record is left as it was.
    if (!data || !image) return kErrNone;
    // For an unknown image ValidateImage is called just for its effect; its result is thrown away
    // and the answer is kErrBadArg either way.
    return FindImage(image) ? Fill(image, depth, data) : (ValidateImage(image), kErrBadArg);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Unlike IImageToImageData, this one refuses a null record. It also empties the record when a
// conversion fails, so no half of an image and mask pair is left behind.
MgErr IImageAndMaskToImageData(int32_t image, int32_t mask, ImageData* data) try {
    if (!data) return kErrBadArg;
    if (!image) return kErrNone;
    if (!ValidateImage(image) || (mask && !ValidateImage(mask))) return kErrBadArg;
    // Fill drops any old mask, so the new one can only be stored after it. Without a mask image
    // the record ends up with none.
    MgErr err = Fill(image, FullDepth(image), data);
    if (!err && mask) {
        const AsPixmap stencil(mask);
        Rect bounds = {};
        IGetRect(image, &bounds);
        // The mask is read within the image's bounds rather than its own, so that its bits line up
        // with the image's pixels.
        err = stencil.Error() ? stencil.Error() : stencil.Read(1, &data->mask, &bounds);
    }
    if (err) {
        IDisposeImageData(data);
        data->left = data->top = data->right = data->bottom = 0;
    }
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Makes a mask of the pixels that the image covers. It stays null when the image covers them all.
static MgErr GetMaskOfShown(int32_t image, const Rect& r, UHandle* mask) {
    // A pixmap covers its whole rectangle, so it needs no mask.
    if (IGetImageType(image) == kPixmapImage) return kErrNone;
    constexpr uint32_t kGrounds[] = {0xFFFFFF, 0};
    AutoDSHandle<> looks[2];
    for (int i = 0; i < 2; i++) {
        int32_t pixmap;
        ImageData look = {};
        if (MgErr err = ICreatePixmap(gCurWind, &r, 0, &pixmap, 0)) return err;
        IRenderImageInto(image, &r, kBlackOnWhite, kBlackOnWhite, pixmap, kGrounds[i]);
        const MgErr err = IImageToImageData(pixmap, 24, &look);
        IRelease(pixmap);
        // The handle is taken over before the error is looked at, so it is freed on both paths.
        looks[i].Reset(look.image);
        if (err) return err;
    }
    const size_t width = size_t(RectWidth(&r)), height = size_t(RectHeight(&r)), rowBytes = RowBytes(RectWidth(&r), 1);
    AutoDSHandle<> made(DSNewHClr(rowBytes * height));
    if (!made) return kErrNoMemory;
    const uint8_t *onWhite = *looks[0] + 4, *onBlack = *looks[1] + 4;
    bool isWhole = true;
    for (size_t i = 0; i < width * height; i++, onWhite += 3, onBlack += 3) {
        bool shows = true;
        // An opaque red pixel reads FF 00 00 on both grounds: red is not 0 on black, green and
        // blue are not FF on white, so it shows. An uncovered pixel reads FF on white and 00 on
        // black and does not.
        for (int channel = 0; channel < 3; channel++) shows &= onWhite[channel] != 0xFF || onBlack[channel] != 0;
        // The leftmost pixel is the highest bit. With a width of 10, pixel 13 is column 3 of row
        // 1, so it sets 0x80 >> 3 = 0x10 in the first byte of that row.
        if (shows) (*made)[i / width * rowBytes + i % width / 8] |= static_cast<uint8_t>(0x80 >> i % width % 8);
        isWhole &= shows;
    }
    if (!isWhole) *mask = made.Release();
    return kErrNone;
}

MgErr IImageToImageDataWithMask(int32_t image, ImageData* data, uint32_t ground) {
    if (!data || !image || !ValidateImage(image)) return kErrBadArg;
    Rect r = {};
    IGetRect(image, &r);
    if (DEmptyRect(&r)) return kErrBadArg;
    const AnyPort port;
    int32_t pixmap;
    UHandle mask = nullptr;
    if (MgErr err = ICreatePixmap(gCurWind, &r, 0, &pixmap, 0)) return err;
    IRenderImageInto(image, &r, kBlackOnWhite, kBlackOnWhite, pixmap, ground);
    // The depth is asked of the original image, because the pixmap it was drawn on has a depth of
    // its own. The call also drops the record's old mask, so the new mask must be stored later.
    MgErr err = IImageToImageData(pixmap, FullDepth(image), data);
    IRelease(pixmap);
    if (!err) err = GetMaskOfShown(image, r, &mask);
    if (!err && mask) {
        const size_t size = static_cast<size_t>(DSGetHandleSize(mask));
        err = Store(&data->mask, static_cast<uint32_t>(size), *mask, size);
    }
    Drop(&mask);
    return err;
}

MgErr PictToPix(UHandle stream, int32_t depth, int16_t* bounds, UHandle* pixels, UHandle* colors, uint32_t ground) {
    if (!stream || !bounds || !pixels) return kErrBadArg;
    Drop(pixels);
    // The array runs left, top, right, bottom, while a Rect starts with top and left, hence the
    // crossed indices. Empty bounds stand for the picture's own, and the bounds used are written
    // back.
    Rect r = {bounds[1], bounds[0], bounds[3], bounds[2]};
    int32_t picture, pixmap;
    if (MgErr err = ICreatePict(nullptr, &r, 0, stream, kBorrowedStream, &picture)) return err;
    if (DEmptyRect(&r)) IGetPictBounds(picture, &r);
    const AnyPort port;
    MgErr err = DEmptyRect(&r) ? kErrBadArg : ICreatePixmap(gCurWind, &r, 0, &pixmap, 0);
    if (!err) {
        IPortSave save;
        IOpen(pixmap, &save);
        DSelectNormPen(ground, ground);
        DPaintRect(&r);
        IDraw(picture, &r, &r, kBlackOnWhite, kBlackOnWhite);
        IClose(pixmap, &save);
        ImageData data = {};
        err = IImageToImageData(pixmap, depth, &data);
        IRelease(pixmap);
        *pixels = data.image;
        // A table exists only for depths up to 8. For deeper results the caller's old colours
        // stay, and when the caller wants no colours the table is freed below.
        if (colors && data.colors) {
            Drop(colors);
            std::swap(*colors, data.colors);
        }
        Drop(&data.colors);
        const int16_t found[] = {r.left, r.top, r.right, r.bottom};
        std::copy_n(found, 4, bounds);
    }
    IRelease(picture);
    return err;
}

MgErr IPictToImageData(int32_t picture, ImageData* data) try {
    if (!data) return kErrBadArg;
    const Image* found = picture ? ValidateImage(picture) : nullptr;
    // Anything that is not a picture with a stream is passed over without an error, and the record
    // keeps its contents.
    if (!found || found->kind != kPictureImage || !found->picture.stream) return kErrNone;
    // The header comes from the picture, but the three handles are carried over, so that the code
    // below can free or reuse them.
    const PictureRecord& record = *found->picture.record;
    *data = {0,
             record.depth,
             data->image,
             data->mask,
             data->colors,
             record.bounds.left,
             record.bounds.top,
             record.bounds.right,
             record.bounds.bottom};
    // The copy is declared before the reader, which works on its data, and so outlives it.
    const AutoDSHandle<> unpacked(UnpackedCopy(*found));
    PictureReader in(unpacked.Get() ? unpacked.Get() : found->picture.stream);
    bool more = in.Next();
    // One clip opcode may come before the drawing. What follows the first drawing opcode is not
    // read.
    if (more && in.Opcode() == kOpSetClip) more = in.Next();
    const uint16_t opcode = more ? in.Opcode() : 0;
    if ((opcode == kOpDrawImage || opcode == kOpDrawMasked) && record.hasReferences) {
        const int32_t image = in.Data().ReadInt32();
        in.Data().ReadBytes(nullptr, 32);
        // The mask is read from the stream only for the masked opcode. This call replaces the
        // bounds set above with those of the drawn image.
        return IImageAndMaskToImageData(image, opcode == kOpDrawMasked ? in.Data().ReadInt32() : 0, data);
    }
    return opcode == kOpCopyBits || opcode == kOpCopyMaskedBits ? BitmapData(in, data) : kErrNotSupported;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr IImageDataToPict(const ImageData* data, int32_t* image) {
    if (!image) return kErrBadArg;
    *image = 0;
    const Rect bounds = {data->top, data->left, data->bottom, data->right};
    // A record without pixels gives an empty picture, not an error.
    if (!data->image) {
        const Rect none = {};
        return ICreatePict(nullptr, &none, 0, nullptr, 0, image);
    }
    const int32_t depth = data->depth, width = RectWidth(&bounds), height = RectHeight(&bounds);
    if (DEmptyRect(&bounds) || !IsPixelDepth(depth) || depth == 15 || depth == 16) return kErrBadArg;
    // The counts are compared with the real handle sizes first, since the code below copies and
    // points into the handles by those counts.
    if (!IsWhole(data->image, 1) || !IsWhole(data->mask, 1) || !IsWhole(data->colors, 4)) return kErrBadArg;
    if (Count(data->image) != RowBytes(width, depth) * size_t(height)) return kErrBadArg;
    const bool masked = Count(data->mask) != 0;
    if (masked && Count(data->mask) != RowBytes(width, 1) * size_t(height)) return kErrBadArg;

    // Entries beyond 256 are ignored, and the array is zeroed so that a short table leaves the
    // rest black.
    const uint32_t colorCount = std::min(Count(data->colors), 256u);
    uint32_t colors[256] = {};
    if (colorCount) memcpy(colors, *data->colors + 4, colorCount * sizeof *colors);
    PictureBitmap bitmap;
    bitmap.block = {
        *data->image + 4, width, height, depth, colorCount ? colors : nullptr, static_cast<int32_t>(colorCount)};
    bitmap.mask = masked ? *data->mask + 4 : nullptr;
    // In one-bit images entry 1 colours the set bits and entry 0 the clear ones. An entry 0 above
    // 0xFFFFFF is no plain colour, and white takes its place.
    if (depth == 1 && colorCount >= 2) {
        bitmap.fore = DColorToPenColor(colors[1], nullptr);
        bitmap.back = colors[0] < 0x1000000 ? colors[0] : 0xFFFFFF;
    }
    return ICreateBitmapPict(bitmap, image);
}

// Goes by way of a temporary picture, which is released whether or not the icon could be made.
MgErr IImageDataToIcon(const ImageData* data, int32_t kind, int32_t* image) {
    *image = 0;
    if (!data) return kErrBadArg;
    int32_t picture;
    if (MgErr err = IImageDataToPict(data, &picture)) return err;
    const MgErr err = IImageToIcon(picture, kBlackOnWhite, kBlackOnWhite, image, kind, nullptr);
    IRelease(picture);
    return err;
}

namespace {

struct ExportedBits {  // pixels in the form that the writers of files want
    Rect bounds = {};
    int32_t depth;
    uint32_t colors[256] = {}, colorCount;
    MgErr error;

    ExportedBits(int32_t image, int32_t wanted) : depth(wanted) {
        // The depth is passed by address and may come back changed, so the table and the read
        // below use the member, not the wanted value.
        colorCount = static_cast<uint32_t>(IColorCountForDepth(&depth));
        if (depth == 16) depth = 24;
        IDefaultColorTable(depth, colors);
        const AsPixmap pixmap(image);
        error = pixmap.Error() ? pixmap.Error() : pixmap.Read(depth, m_data.Var(), &bounds);
        // The count is in bytes, and 4 of them make a pixel.
        if (!error && depth == 32) ToFilePixels(*m_data + 4, Count(m_data.Get()) / 4);
    }
    const uint8_t* Pixels() const { return *m_data + 4; }  // call it only when there was no error
    uint32_t Width() const { return uint32_t(RectWidth(&bounds)); }
    uint32_t Height() const { return uint32_t(RectHeight(&bounds)); }

private:
    AutoDSHandle<> m_data;
};

}  // namespace

// Reverses each pixel from blue, green, red, spare to spare, red, green, blue, and makes the first
// byte opaque: 01 02 03 04 becomes FF 03 02 01. The count is in pixels, and the change is made in
// place.
void ToFilePixels(uint8_t* pixels, size_t count) {
    for (uint8_t *pixel = pixels, *const end = pixels + 4 * count; pixel != end; pixel += 4) {
        std::swap(pixel[0], pixel[3]);
        std::swap(pixel[1], pixel[2]);
        pixel[0] = 0xFF;
    }
}
MgErr IImageToFile(int32_t image, const ImageFileOptions& options, std::string* file) try {
    if (!ValidateImage(image)) return kErrBadArg;
    // The writers get pointers into this object, so it must live until they return.
    const ExportedBits bits(image, options.depth);
    if (bits.error) return bits.error;
    return options.isJPEG ? WriteJPEG(file, uint32_t(options.quality), bits.Width(), bits.Height(), bits.depth,
                                      bits.Pixels(), bits.colors)
                          : WritePNG(file, options.compression, bits.Width(), bits.Height(), bits.depth, bits.Pixels(),
                                     bits.colors, bits.colorCount);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
MgErr IImageToJPEGFile(Path path, int32_t image, int32_t depth, int32_t quality) try {
    if (!ValidateImage(image)) return kErrBadArg;
    const ExportedBits bits(image, depth);
    if (bits.error) return bits.error;
    // The writer answers with true for success, which is turned into an error code here.
    return QXImageDataToJPEG(path, static_cast<uint32_t>(quality), bits.Width(), bits.Height(),
                             static_cast<int16_t>(bits.depth), bits.Pixels(), bits.colors)
               ? kErrNone
               : kErrIO;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
MgErr IImageToPNGHandle(int32_t image, UHandle* png, int32_t depth, int32_t compression, uint32_t* size) try {
    if (!png || !ValidateImage(image)) return kErrBadArg;
    // The writer takes the handle by value and could not create one for the caller, so it has to
    // exist before the call.
    if (MgErr err = DSSetHandleSizeOrNewHandle(png, 4)) return err;
    const ExportedBits bits(image, depth);
    if (bits.error) return bits.error;
    return QXImageDataToPNGHandle(*png, compression, bits.Width(), bits.Height(), static_cast<int16_t>(bits.depth),
                                  bits.Pixels(), bits.colors, bits.colorCount, size);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr QXImageDataToPNGByteArray(LStrHandle* png, int32_t compression, uint32_t width, uint32_t height, int16_t depth,
                                const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount) {
    if (!png) return kErrBadArg;
    std::string bytes;
    MgErr err = WritePNG(&bytes, compression, width, height, depth, pixels, colors, colorCount);
    UHandle* handle = reinterpret_cast<UHandle*>(png);
    // The caller's handle is touched only after the file has been written in memory. On an error
    // it is dropped, so no old bytes can pass for the result.
    if (!err) err = Store(handle, static_cast<uint32_t>(bytes.size()), bytes.data(), bytes.size());
    if (err) Drop(handle);
    return err;
}
