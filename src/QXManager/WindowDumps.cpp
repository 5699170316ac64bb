// X window dumps: the files of xwd, version 7, in which pixmaps are saved.
//
//     25 u32: 0 bytes of the header | 1 version | 2 format, 1 planes, 2 pixels | 3 depth | 4 width | 5 height | 6
//     offset | 7 byte order, 1 the high byte first | 8 unit | 9 bit order | 10 rows end at a multiple of these bits |
//     11 bits per pixel | 12 bytes per row | 13 visual class | 14-16 masks | 17 bits per channel | 18 map entries | 19
//     colours | 20-24 the window its name | colours, 12 bytes each: u32 pixel | u16 red, green, blue | u8 flags | 0 |
//     the pixels
//
// All big-endian but the pixels. Older files of ours have colours of 16 bytes, with pixels of 64 bits, the low half
// first: the size of the file tells them apart.
#include <cstring>
#include <new>
#include <vector>

#include "QXManager/ImageFiles.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "mgcore/BinData.h"
#include "mgcore/FileBuffers.h"
#include "qxrt/Files.h"

namespace {

constexpr uint32_t kHeaderBytes = 100, kVersion = 7, kColorBytes = 16, kShortColorBytes = 12, kTrueColor = 4;
enum Word {
    kHeaderSize,
    kFileVersion,
    kFormat,
    kDepth,
    kWidth,
    kHeight,
    kOffset,
    kByteOrder,
    kUnit,
    kBitOrder,
    kPad,
    kBitsPerPixel,
    kRowBytes,
    kVisualClass,
    kRedMask,
    kGreenMask,
    kBlueMask,
    kBitsPerChannel,
    kMapEntries,
    kColorCount,
    kWindowWidth,
    kWindowHeight,
    kWords = 25
};

uint64_t BytesLeft(File file) {
    uint64_t end, at;
    return FGetEOF64(file, &end) || FMTell64(file, &at) || at > end ? 0 : end - at;
}
MgErr ReadExactly(File file, size_t size, std::vector<uint8_t>* bytes) {
    if (size > BytesLeft(file)) return kErrEOF;  // must come before memory is taken
    bytes->resize(size);
    return ReadFromFile(file, bytes->data(), size, &size) ? kErrIO : kErrNone;
}

}  // namespace

bool IsWindowDump(const uint8_t* start) {
    MemInputBuf buffer(start, 8);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    return in.ReadUInt32() >= kHeaderBytes && in.ReadUInt32() == kVersion;
}

MgErr ReadWindowDump(File file, int32_t* image) {
    std::vector<uint8_t> header, skipped, map, rows;
    if (MgErr err = ReadExactly(file, kHeaderBytes, &header)) return err;
    MemInputBuf buffer(header.data(), header.size());
    BinDataReader in(&buffer, GetSwappingEndianizer());
    uint32_t words[kWords];
    for (uint32_t& word : words) word = in.ReadUInt32();
    const uint32_t width = words[kWidth], height = words[kHeight], depth = words[kDepth], rowBytes = words[kRowBytes];
    const uint32_t fileBits = depth == 24 ? 32 : depth;
    if (words[kHeaderSize] < kHeaderBytes || words[kFileVersion] != kVersion || !width || !height ||
        width > INT16_MAX || height > INT16_MAX || (depth != 1 && depth != 8 && depth != 24) ||
        words[kBitsPerPixel] != fileBits || uint64_t{rowBytes} * 8 < uint64_t{width} * fileBits)
        return kErrBadArg;
    if (MgErr err = ReadExactly(file, words[kHeaderSize] - kHeaderBytes, &skipped)) return err;
    const bool isShort = uint64_t{words[kColorCount]} * kColorBytes + uint64_t{rowBytes} * height > BytesLeft(file);
    const uint32_t colorBytes = isShort ? kShortColorBytes : kColorBytes;
    if (MgErr err = ReadExactly(file, uint64_t{words[kColorCount]} * colorBytes, &map)) return err;
    if (MgErr err = ReadExactly(file, uint64_t{rowBytes} * height, &rows)) return err;

    uint32_t colors[256] = {0xFFFFFF};
    for (size_t at = 0; depth <= 8 && at < map.size(); at += colorBytes) {
        const uint32_t pixel = uint32_t{map[at]} << 24 | map[at + 1] << 16 | map[at + 2] << 8 | map[at + 3];
        const uint8_t* const levels = &map[at + colorBytes - 8];  // the high byte of each comes first
        if (pixel < 256) colors[pixel] = uint32_t{levels[0]} << 16 | levels[2] << 8 | levels[4];
    }
    const size_t size = RowBytes(int32_t(width), int32_t(depth));
    std::vector<uint8_t> pixels(size * height);
    const bool highFirst = words[kByteOrder] == 1, lowBitFirst = depth == 1 && words[kBitOrder] == 0;
    for (size_t v = 0; v < height; v++) {
        const uint8_t* from = &rows[v * rowBytes];
        uint8_t* to = &pixels[v * size];
        for (size_t h = 0; depth == 24 && h < width; h++, from += 4, to += 3)
            for (size_t channel = 0; channel < 3; channel++) to[channel] = from[highFirst ? channel + 1 : 2 - channel];
        if (depth == 24) continue;
        memcpy(to, from, depth == 1 ? (width + 7) / 8 : width);
        for (size_t i = 0; lowBitFirst && i < size; i++) {
            uint8_t turned = 0;
            for (int bit = 0; bit < 8; bit++) turned |= static_cast<uint8_t>((to[i] >> bit & 1) << (7 - bit));
            to[i] = turned;
        }
    }
    PictureBitmap bitmap;
    bitmap.block = {pixels.data(), int32_t(width), int32_t(height), int32_t(depth)};
    if (depth == 8) {
        bitmap.block.colors = colors;
        bitmap.block.colorCount = 256;
    } else if (depth == 1 && !map.empty()) {
        bitmap.fore = colors[1];
        bitmap.back = colors[0];
    }
    return ICreateBitmapPict(bitmap, image);
}

MgErr IDumpImage(int32_t image, File file) try {
    const Image* found = ValidateImage(image);
    if (!found || found->kind != kPixmapImage) return kErrBadArg;
    const bool bitmap = found->pixmap.record->depth == 1;
    int32_t depth = bitmap ? 1 : 32;
    Rect r = {};
    uint32_t rowBytes = 0, size = 0;
    if (MgErr err = IGetHostBits(image, 0, &depth, &r, &rowBytes, &size, nullptr, nullptr)) return err;
    std::vector<uint8_t> pixels(size);
    if (MgErr err = IGetHostBits(image, 0, &depth, &r, &rowBytes, &size, pixels.data(), nullptr)) return err;

    uint32_t words[kWords] = {kHeaderBytes, kVersion, 2};
    words[kDepth] = bitmap ? 1 : 24;
    words[kWidth] = words[kWindowWidth] = uint32_t(RectWidth(&r));
    words[kHeight] = words[kWindowHeight] = uint32_t(RectHeight(&r));
    words[kUnit] = words[kPad] = bitmap ? 16 : 32;
    words[kBitOrder] = 1;
    words[kByteOrder] = bitmap;  // in bitmaps the first pixels are in the first byte
    words[kBitsPerPixel] = bitmap ? 1 : 32;
    words[kRowBytes] = rowBytes;
    words[kBitsPerChannel] = bitmap ? 1 : 8;
    if (bitmap) {
        words[kMapEntries] = words[kColorCount] = 2;
    } else {
        words[kVisualClass] = kTrueColor;
        words[kRedMask] = 0xFF0000;
        words[kGreenMask] = 0xFF00;
        words[kBlueMask] = 0xFF;
        words[kMapEntries] = 256;
    }
    HandleOutputBuf buffer(kHeaderBytes + 2 * kShortColorBytes);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    for (const uint32_t word : words) out.Write(word);
    for (uint32_t pixel = 0; pixel < words[kColorCount]; pixel++) {  // the two colours: white, then black
        out.Write(pixel);
        for (int channel = 0; channel < 3; channel++) out.Write(static_cast<uint16_t>(pixel ? 0 : 0xFFFF));
        out.Write(uint16_t{0x700});
    }
    const size_t headerSize = buffer.Count();
    UHandle header = buffer.ReleaseHandle(false);
    if (!header) return kErrNoMemory;
    return WriteToFile(file, *header, headerSize) || WriteToFile(file, pixels.data(), size) ? kErrIO : kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
