// Pictures of 3-D scenes as image data, and back. The library has the lowest row first.
#include <algorithm>
#include <cstring>

#include "mgcore/MemoryManager.h"
#include "qxrt/ImageData.h"
#include "qxscene/SceneAppServer.h"
#include "qxscene/SceneArrays.h"
#include "qxscene/SceneValues.h"
#include "server/MethodParameters.h"

namespace {

void Empty(UHandle* data) {
    // The handle is set to null afterwards, so emptying it twice does no harm.
    if (*data) DSDisposeHandle(*data);
    *data = nullptr;
}
// Arrays here are a four-byte count followed by the elements. A null handle counts as 0 elements.
int32_t CountOf(UHandle data) {
    int32_t count = 0;
    if (data) std::memcpy(&count, *data, sizeof count);
    return count;
}
// Needs a handle that isn't null; callers check the count or allocate first.
const uint8_t* BytesOf(UHandle data) {
    return *data + sizeof(int32_t);
}

// An image without pixels has none.
MgErr PrepareRecord(SceneImage& image, uint32_t depth, ImageData* record) {
    // The record is made empty before anything can fail, so an error leaves a rectangle of 0 by 0
    // and no mask or colours.
    record->imageType = 0;
    record->left = record->top = record->right = record->bottom = 0;
    Empty(&record->mask);
    Empty(&record->colors);
    const uint32_t width = image.GetWidth(), height = image.GetHeight();
    const uint64_t size = uint64_t{width} * height * (depth / 8);
    // The record's rectangle has 16-bit edges, so a larger side can't be expressed.
    MgErr err = width > INT16_MAX || height > INT16_MAX ? MgErr{kErrBadArg} : kErrNone;
    // Leaves room for the count: 100 by 50 pixels at 32 bits are 20000 bytes, in a handle of
    // 20004.
    if (!err && size > INT32_MAX - sizeof(int32_t)) err = kErrNoMemory;
    if (!err && size) {
        const size_t whole = sizeof(int32_t) + size;
        // A handle that the record already has is resized and used again; only a missing one is
        // allocated.
        err = record->image ? DSSetHandleSize(record->image, whole) : kErrNone;
        if (!record->image) record->image = DSNewHandle(whole);
        if (!record->image) err = kErrNoMemory;
    }
    // Reached on failure and for an image without pixels. In the second case err is kErrNone and
    // the height stays 0, so the callers' row loops never touch the null handle.
    if (err || !size) {
        Empty(&record->image);
        return err;
    }
    const auto count = int32_t(size);
    std::memcpy(*record->image, &count, sizeof count);
    record->depth = int32_t(depth);
    record->right = int16_t(width);
    record->bottom = int16_t(height);
    return kErrNone;
}

// The last byte of a pixel is its first one here, or the opposite.
void RotatePixels(const uint8_t* from, uint8_t* to, int32_t count, bool lastFirst) {
    for (int32_t x = 0; x < count; x++) {
        uint32_t pixel;
        std::memcpy(&pixel, from + 4 * x, sizeof pixel);
        // On a little-endian machine the bytes 10 20 30 FF become FF 10 20 30 with lastFirst, and
        // the opposite shift restores them.
        pixel = lastFirst ? pixel << 8 | pixel >> 24 : pixel >> 8 | pixel << 24;
        std::memcpy(to + 4 * x, &pixel, sizeof pixel);
    }
}

MgErr ReadImage(SceneTexture& texture, ImageData* record) {
    const ScnLock hold;
    const ScnOwned<SceneImage> image(texture.GetImage());
    // A texture without an image isn't an error: the record is emptied and the call succeeds.
    if (!image) {
        IDisposeImageData(record);
        record->imageType = 0;
        record->left = record->top = record->right = record->bottom = 0;
        return kErrNone;
    }
    if (const MgErr err = PrepareRecord(*image, 32, record)) return err;
    const int32_t width = record->right, height = record->bottom;
    // Turns the picture upside down: with a height of 3, the library's row 0 goes to row 2 of the
    // record.
    for (int32_t y = 0; y < height; y++)
        RotatePixels(image->GetRow(uint32_t(y)),
                     *record->image + sizeof(int32_t) + size_t(height - 1 - y) * size_t(width) * 4, width, true);
    return kErrNone;
}

// A row of an image that anyone may have made; its bytes and colours are there.
void WriteRow(const ImageData& data, const uint8_t* from, int32_t width, uint8_t* to) {
    const auto putColor = [&](int32_t x, uint32_t index) {
        // A colour takes four bytes in the table but only its first three are used; the fourth
        // byte of the pixel becomes 0xFF.
        std::memcpy(to + 4 * x, BytesOf(data.colors) + size_t{4} * index, 3);
        to[4 * x + 3] = 0xFF;
    };
    switch (data.depth) {
        case 1:
            // The highest bit is the leftmost pixel: a byte 0xA0 starts with the indexes 1, 0, 1.
            for (int32_t x = 0; x < width; x++) putColor(x, from[x / 8] >> (7 - x % 8) & 1);
            break;
        case 4:
            // The upper half of a byte comes first: 0x3C gives index 3, then 12.
            for (int32_t x = 0; x < width; x++) putColor(x, x % 2 ? from[x / 2] & 15 : from[x / 2] >> 4);
            break;
        case 8:
            for (int32_t x = 0; x < width; x++) putColor(x, from[x]);
            break;
        case 24:
            for (int32_t x = 0; x < width; x++) {
                std::memcpy(to + 4 * x, from + 3 * x, 3);
                to[4 * x + 3] = 0xFF;
            }
            break;
        default:
            // Undoes what ReadImage does to each pixel, so the fourth byte comes from the record
            // and isn't set to 0xFF.
            RotatePixels(from, to, width, false);
    }
}
MgErr WriteImage(SceneTexture& texture, const ImageData& data) {
    const int32_t width = data.right - data.left, height = data.bottom - data.top;
    // An empty or inverted rectangle gives -1 and is refused below, before the sizes are used.
    const int32_t rowBytes = width > 0 && height > 0 ? SceneImageRowBytes(width, uint32_t(data.depth)) : -1;
    // Multiplied in 64 bits, so a large rectangle can't overflow and pass for a small one.
    if (rowBytes <= 0 || CountOf(data.image) < int64_t{rowBytes} * height) return kErrBadTexture;
    // The table must cover every index that the depth can express: 2 colours for 1 bit, 16 for 4,
    // 256 for 8. WriteRow looks them up without a check.
    if (data.depth <= 8 && CountOf(data.colors) < 1 << data.depth) return kErrBadTexture;
    const ScnOwned<SceneImage> image(ScnCreateImage(uint32_t(width), uint32_t(height)));
    if (!image) return kErrNoMemory;
    const ScnLock hold;
    for (int32_t y = 0; y < height; y++)
        WriteRow(data, BytesOf(data.image) + size_t(height - 1 - y) * size_t(rowBytes), width,
                 image->GetRow(uint32_t(y)));
    texture.SetImage(*image);
    return kErrNone;
}

}  // namespace

MgErr AccessSceneImage(SceneTexture& texture, PropEntry& entry) {
    auto* const record = static_cast<ImageData*>(entry.data);
    // An entry without a type passes; one with a type must be that of image data.
    if (entry.type && !IsImageDataType(entry.type)) return kErrBadArg;
    return entry.flags & PropEntry::kRead ? ReadImage(texture, record) : WriteImage(texture, *record);
}

MgErr ScnImageToImageRecord(SceneImage* image, ImageData* record) {
    // With either one missing nothing is done, and that counts as success.
    if (!image || !record) return kErrNone;
    const ScnLock hold;
    if (const MgErr err = PrepareRecord(*image, 24, record)) return err;
    // Rows have no padding on either side: 5 pixels take 15 bytes. That is why whole rows can be
    // copied, in reverse order.
    const size_t rowBytes = size_t(record->right) * 3, height = size_t(record->bottom);
    const uint8_t* const pixels = height ? image->GetRGB() : nullptr;
    for (size_t y = 0; y < height && pixels; y++)
        std::memcpy(*record->image + sizeof(int32_t) + (height - 1 - y) * rowBytes, pixels + y * rowBytes, rowBytes);
    return kErrNone;
}
