// Pictures that are nothing but a bitmap, and the image files that become such pictures.
#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

#include "QXManager/Alert.h"
#include "QXManager/GIFAnimation.h"
#include "QXManager/ImageFiles.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/MNGAnimation.h"
#include "QXManager/Pixels.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Files.h"

namespace {

// Turns image files into pictures, and wraps a single bitmap as a recorded picture. IGetFile opens
// the file, ReadAny picks a reader by the first bytes, and the readers here hand their pixels to
// ICreateBitmapPict or their animation to ICreateAnimatedImage. BitmapColorsSize and
// WriteBitmapColors have to agree, since a record's size is written before its contents.
// IGetQXPictBits goes the other way and takes pixels out of a picture.
constexpr uint32_t kMostSide = INT16_MAX;  // longest side of a picture

MgErr ReadJPEG(Path path, int32_t* image) {
    uint32_t width;
    int32_t height;
    if (!JPEGToQXImageDataPreflight(path, &width, &height)) return kErrBadArg;
    // The sides end up as int16 edges of a Rect, so longer ones are refused before memory is taken
    // for the pixels.
    if (!width || width > kMostSide || height < 1 || uint32_t(height) > kMostSide) return kErrBadArg;
    std::vector<uint8_t> pixels(size_t{width} * 3 * size_t(height));
    if (!JPEGToQXImageData(path, &width, &height, pixels.data(), nullptr, 0, 0)) return kErrBadArg;
    PictureBitmap bitmap;
    bitmap.block = {pixels.data(), static_cast<int32_t>(width), height, 24};
    return ICreateBitmapPict(bitmap, image);
}

MgErr ReadPNGFile(Path path, int32_t* image) {
    std::string png;
    if (MgErr err = ReadImageFile(path, &png)) return err;
    PNGInfo info;
    uint32_t colors[256] = {};
    if (MgErr err = ReadPNG(png, &info, nullptr, colors, true)) return err;
    if (info.width > kMostSide || info.height > kMostSide) return kErrBadArg;
    std::vector<uint8_t> pixels(size_t{info.rowBytes} * info.height);
    if (MgErr err = ReadPNG(png, &info, pixels.data(), nullptr, true)) return err;
    PictureBitmap bitmap;
    bitmap.block = {pixels.data(), static_cast<int32_t>(info.width), static_cast<int32_t>(info.height), info.depth};
    if (info.depth == 1) {  // bitmaps of one bit are drawn in these two colours, whatever table they have
        bitmap.fore = colors[1];
        bitmap.back = colors[0];
    } else if (info.depth <= 8) {
        bitmap.block.colors = colors;
        bitmap.block.colorCount = 1 << info.depth;
    }
    bitmap.alpha = info.depth == 32;
    for (size_t at = 0; bitmap.alpha && at < pixels.size(); at += 4) {  // moves the alpha to the end
        // Turns the four bytes of a pixel round, 0 1 2 3 into 3 2 1 0, which puts the alpha where
        // ShinesThrough looks for it when the picture is played.
        std::swap(pixels[at], pixels[at + 3]);
        std::swap(pixels[at + 1], pixels[at + 2]);
    }
    return ICreateBitmapPict(bitmap, image);
}

MgErr ReadGIF(Path path, int32_t* image) {
    AnimatedImage* animation;
    if (MgErr err = NewGIFAnimation(path, &animation)) return err;
    const MgErr err = ICreateAnimatedImage(animation, image);
    // On success the image has taken the animation over; after an error it still belongs to this
    // function.
    if (err) delete animation;
    return err;
}

MgErr ReadMNG(Path path, int32_t* image) {
    std::string file;
    AnimatedImage* animation;
    if (MgErr err = ReadImageFile(path, &file)) return err;
    if (MgErr err = NewMNGAnimation(std::move(file), &animation)) return err;
    const MgErr err = ICreateAnimatedImage(animation, image);
    if (err) delete animation;
    return err;
}

MgErr ReadAny(Path path, File file, int32_t* image) {
    uint8_t start[8] = {};
    // A dump is read through the open file, which therefore goes back to its start; the other
    // readers get the path instead.
    if (!FMRead(file, sizeof start, nullptr, start) && IsWindowDump(start))
        return FMSeek(file, 0, kFromStart) ? kErrIO : ReadWindowDump(file, image);
    if (start[0] == 0xFF && start[1] == 0xD8) return ReadJPEG(path, image);
    if (IsMNG(start)) return ReadMNG(path, image);
    // memcmp answers 0 for equal bytes, so whatever has matched nothing so far ends at the PNG
    // reader.
    return memcmp(start, "GIF8", 4) ? ReadPNGFile(path, image) : ReadGIF(path, image);
}

void TellUser() {
    constexpr int32_t kNoImport = 77;
    uint8_t text[256];
    const ConstPStr standard = reinterpret_cast<ConstPStr>("\x24Qarnix could not import the picture.");
    if (!MGApp() || MGApp()->GetAppString(kNoImport, text, standard)) memcpy(text, standard, standard[0] + 1);
    WAlert(text, 1);
}

}  // namespace

size_t BitmapColorsSize(size_t count) {
    // No colours take 2 bytes, one or two take 2 + 2 + 16 = 20, and 256 take 2052. A single colour
    // is written twice, because the record stores the count less one and 0 there means that there
    // is no table.
    return 2 + (count ? 2 + 8 * std::max<size_t>(count, 2) : 0);
}
void WriteBitmapColors(BinDataWriter& out, uint16_t flags, const uint32_t* colors, size_t count, bool numbered) {
    const size_t written = count ? std::max<size_t>(count, 2) : 0;
    out.Write(static_cast<int16_t>(written ? written - 1 : 0));
    if (written) out.Write(flags);
    for (size_t i = 0; i < written; i++) {
        out.Write(static_cast<uint16_t>(numbered ? i : 0));
        // Widens each part from 8 to 16 bits: 0x80 becomes 0x8080, and 0xFF becomes 0xFFFF. Past
        // the last colour the index stays on it.
        for (const int shift : {16, 8, 0})
            out.Write(static_cast<uint16_t>((colors[std::min(i, count - 1)] >> shift & 0xFF) * 0x101));
    }
}

MgErr ICreateBitmapPict(const PictureBitmap& bitmap, int32_t* image) {
    *image = 0;
    const PixelBlock& block = bitmap.block;
    const size_t size = RowBytes(block.width, block.depth) * size_t(block.height);
    const size_t maskSize = bitmap.mask ? RowBytes(block.width, 1) * size_t(block.height) : 0;
    const size_t colorCount = block.depth > 8 || !block.colors || block.colorCount < 1 ? 0 : size_t(block.colorCount);
    // The 22 bytes are the size of the pixels and the 18 bytes of fields. Without mask and
    // colours, 1000 bytes of pixels make 22 + 2 + 1000 = 1024. The length in front is then 1030,
    // with opcode and record size, and the whole stream takes 1034 bytes.
    const size_t dataSize = 22 + BitmapColorsSize(colorCount) + size + maskSize;
    if (dataSize > INT32_MAX / 2) return kErrNoMemory;

    HandleOutputBuf buffer(4 + 6 + dataSize);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    const int32_t length = static_cast<int32_t>(6 + dataSize);
    out.WriteBytes(&length, sizeof length);
    // A mask goes before alpha when a bitmap has both.
    out.Write(uint16_t{bitmap.mask ? kOpCopyMaskedBits : bitmap.alpha ? kOpCopyAlphaBits : kOpCopyBits});
    out.Write(static_cast<int32_t>(dataSize));
    out.Write(static_cast<int32_t>(size));
    for (const int32_t edge : {0, 0, block.height, block.width}) out.Write(static_cast<int16_t>(edge));
    out.Write(static_cast<int16_t>(block.depth));
    out.Write(bitmap.fore);
    out.Write(bitmap.back);
    WriteBitmapColors(out, 0x8000, block.colors, colorCount, false);
    out.WriteBytes(block.pixels, size);
    if (maskSize) out.WriteBytes(bitmap.mask, maskSize);
    if (MgErr err = out.Status()) return err;
    AutoDSHandle<> stream(buffer.ReleaseHandle(true));
    if (!stream.Get()) return kErrNoMemory;
    const Rect bounds = {0, 0, static_cast<int16_t>(block.height), static_cast<int16_t>(block.width)};
    const MgErr err = ICreatePict(nullptr, &bounds, block.depth, stream.Get(), 0, image);
    // The picture owns the stream from here on. After an error the AutoDSHandle still holds it and
    // frees it.
    if (!err) stream.Release();
    return err;
}

// A file that can't be opened returns its error at once, without the alert; later failures are
// told to the user if alert is set.
MgErr IGetFile(Path path, int32_t* image, int32_t alert) {
    *image = 0;
    MgErr err = kErrNotFound;
    if (!FIsNotRegularFile(path)) {  // reading a pipe could wait for ever
        File file;
        if (MgErr openErr = FMOpen(&file, path, kOpenReadOnly, kDenyNeither)) {
            DbgMsg(kDPrintf) << "IGetFile: FMOpen reply=" << openErr;
            return openErr;
        }
        try {
            err = ReadAny(path, file, image);
        } catch (const std::bad_alloc&) {
            // Caught here so that the file still gets closed and the caller sees an error code.
            err = kErrNoMemory;
        }
        FMClose(file);
    }
    if (!err) return err;
    DbgMsg(kDPrintf) << "IGetFile: we could not obtain an image from the file.";
    if (alert) TellUser();
    return err;
}
int32_t IIsAnimatedImageFile(Path path) {
    File file;
    if (FIsNotRegularFile(path) || FMOpen(&file, path, kOpenReadOnly, kDenyNeither)) return 0;
    char start[6] = {};
    const MgErr err = FMRead(file, sizeof start, nullptr, start);
    FMClose(file);
    // The signature alone decides, so a GIF with a single frame counts as animated too.
    return !err && (!memcmp(start, "GIF87a", 6) || !memcmp(start, "GIF89a", 6) || !memcmp(start, "\x8AMNG", 4));
}

// Copies the pixels of the first kOpCopyBits record into bits, behind two int32: the rows, and the
// pixels in a row with its padding. The handle stays as it is when there is no such record or when
// its bitmap is packed.
void IGetQXPictBits(int32_t picture, UHandle bits) {
    const Image* found = ValidateImage(picture);
    if (!found || found->kind != kPictureImage || !found->picture.stream) return;
    for (PictureReader in(found->picture.stream); in.Next();) {
        if (in.Opcode() != kOpCopyBits) continue;
        BinDataReader& data = in.Data();
        const int32_t size = data.ReadInt32();
        const Rect r = in.ReadRect();
        const int32_t depth = data.ReadInt16();
        data.ReadBytes(nullptr, 8);
        if (const int32_t lastColor = data.ReadInt16()) data.ReadBytes(nullptr, 2 + 8 * (size_t(lastColor) + 1));
        const uint8_t* pixels = size > 0 ? data.GetBytes(size_t(size)) : nullptr;
        const int32_t rows = RectHeight(&r);
        if (!pixels || rows < 1 || depth < 1) return;
        // 800 bytes in 10 rows at a depth of 8 give 800 * 8 / 10 / 8 = 80 pixels in a row; int64
        // keeps the product from overflowing.
        const int32_t header[] = {rows, static_cast<int32_t>(int64_t{size} * 8 / rows / depth)};
        if (DSSetHandleSize(bits, sizeof header + size_t(size))) return;
        memcpy(*bits, header, sizeof header);
        memcpy(*bits + sizeof header, pixels, size_t(size));
        return;
    }
}
