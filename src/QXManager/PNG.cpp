// PNG images. Rows are written without a filter, as one IDAT chunk.
#include "QXManager/ImageFiles.h"

#include <png.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/FileBuffers.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/WholeFile.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"

// Encodes the engine's pixels as PNG and decodes PNG into them, from files or memory. Writing goes
// through WritePNG, which checks the arguments, packs the rows with Deflate and wraps the parts in
// chunks. Reading goes through ReadPNG: ReadHeader sets up libpng's conversions and fills the
// PNGInfo, then ReadRows decodes, and one Reading holds the state they share. Without a pixel
// buffer ReadPNG stops after the header, so a caller can ask for the sizes first and then allocate
// height times rowBytes. Rows of up to 8 bits per pixel are padded to even bytes.
static void PutWord(std::string* out, uint32_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) *out += static_cast<char>(value >> shift);
}
// Appends a chunk: u32 length | type | data | u32 CRC of type and data
void PutPNGChunk(std::string* out, const char (&type)[5], std::string_view data) {
    PutWord(out, static_cast<uint32_t>(data.size()));
    // The CRC covers the type and the data but not the length, so its start is noted behind the
    // length word.
    const size_t start = out->size();
    out->append(type, 4).append(data);
    PutWord(out, static_cast<uint32_t>(crc32(0, reinterpret_cast<const Bytef*>(out->data() + start),
                                             static_cast<uInt>(out->size() - start))));
}

namespace {

// PNG limits widths, heights and chunk lengths to 2^31 - 1. The same limit is used here for the
// bytes of a row, which keeps products with a height within 64 bits.
constexpr uint32_t kMostPixels = 0x7FFFFFFF;

// WritePNG looks a depth up here and refuses one that isn't listed, such as 16. The entries with 0
// bytes are those that need a colour table.
constexpr struct {
    int32_t depth;
    uint8_t bits, colorType;
    uint32_t bytes;  // bytes of a pixel; 0: a pixel is an index, or has less than a byte
} kFormats[] = {
    {1, 1, PNG_COLOR_TYPE_PALETTE, 0}, {2, 2, PNG_COLOR_TYPE_PALETTE, 0}, {4, 4, PNG_COLOR_TYPE_PALETTE, 0},
    {8, 8, PNG_COLOR_TYPE_PALETTE, 0}, {24, 8, PNG_COLOR_TYPE_RGB, 3},    {32, 8, PNG_COLOR_TYPE_RGBA, 4},
    {48, 16, PNG_COLOR_TYPE_RGB, 6},   {64, 16, PNG_COLOR_TYPE_RGBA, 8},
};

// Copies a row. The alpha, which comes first in the engine's pixels, goes last.
void PutRow(uint8_t* out, const uint8_t* row, size_t size, int32_t depth) {
    const size_t alpha = depth == 32 ? 1 : depth == 64 ? 2 : 0;
    if (!alpha) {
        std::copy_n(row, size, out);
        return;
    }
    // One step is one pixel: 4 bytes at depth 32, 8 at depth 64. The bytes A R G B become R G B A,
    // so the size has to be a multiple of the pixel's size.
    for (size_t at = 0; at < size; at += 4 * alpha) {
        std::copy_n(row + at + alpha, 3 * alpha, out + at);
        std::copy_n(row + at, alpha, out + at + 3 * alpha);
    }
}

// Packs the pixels. False when memory runs out or there is no such level of compression.
bool Deflate(std::string* out, int32_t compression, uint32_t height, int32_t depth, const uint8_t* pixels, size_t size,
             size_t stride) {
    z_stream stream = {};
    if (deflateInit(&stream, compression) != Z_OK) return false;
    // The first byte stays 0, which is PNG's filter type "none"; PutRow writes behind it.
    std::vector<uint8_t> row(size + 1);  // the first byte is for the filter
    uint8_t buffer[32768];
    int result = Z_OK;
    for (uint32_t v = 0; v < height && result == Z_OK; v++) {
        // The stride may exceed the size: the padding byte of an indexed row is skipped and
        // doesn't get into the file.
        PutRow(&row[1], pixels + v * stride, size, depth);
        stream.next_in = row.data();
        stream.avail_in = static_cast<uInt>(row.size());
        // Only the last row finishes the stream. With a height of 0 the loop would never ask for
        // that, and the result would be false.
        const int flush = v + 1 == height ? Z_FINISH : Z_NO_FLUSH;
        // A full buffer means that zlib may hold more output, so it is called again for the same
        // row until it leaves room.
        do {
            stream.next_out = buffer;
            stream.avail_out = sizeof buffer;
            result = deflate(&stream, flush);
            out->append(reinterpret_cast<const char*>(buffer), sizeof buffer - stream.avail_out);
        } while (result == Z_OK && !stream.avail_out);
    }
    deflateEnd(&stream);
    // Z_STREAM_END comes only after the finishing call has written out everything, so a stream
    // that stopped early counts as failed.
    return result == Z_STREAM_END;
}

// The state while libpng reads a file. Its long jumps may only skip plain values of the callers.
struct Reading {
    png_structp png = nullptr;
    png_infop info = nullptr;
    // What is still to be read. libpng keeps a pointer to this member, so the Reading must stay
    // where it is while libpng works.
    std::string_view data;
    std::vector<uint8_t> image;  // rows with a byte for each pixel
    std::vector<png_bytep> rows;

    // Also runs when creating either struct has failed, since libpng accepts null pointers here.
    ~Reading() { png_destroy_read_struct(&png, &info, nullptr); }
};

// libpng expects exactly the count it asks for, so too little data is an error and not a short
// read. The view shrinks from the front with each call.
void TakeData(png_structp png, png_bytep out, size_t count) {
    std::string_view& data = *static_cast<std::string_view*>(png_get_io_ptr(png));
    if (count > data.size()) png_error(png, "cut short");
    memcpy(out, data.data(), count);
    data.remove_prefix(count);
}
// libpng requires that an error handler doesn't return. The jump lands in the setjmp of ReadHeader
// or ReadRows, whichever is running; each sets its own, because a jump into a function that has
// returned is undefined.
void ReportError(png_structp png, png_const_charp text) {
    DbgMsg(kDPrintf) << "PNG: " << text;
    png_longjmp(png, 1);
}
void IgnoreWarning(png_structp, png_const_charp) {}

// Whether a file of this size can hold the image: zlib makes no more than 1032 bytes of one.
bool CanHold(size_t size, const Reading& r) {
    // This asks for the layout in the file, so it has to run before the conversions are set up. An
    // 8-bit grey image of 10000 by 10000 has 100000000 bytes, and a file of less than 96899 bytes
    // is refused before anything is allocated for it.
    const uint64_t bitsOfPixel = uint64_t{png_get_bit_depth(r.png, r.info)} * png_get_channels(r.png, r.info);
    const uint64_t rowBytes = (png_get_image_width(r.png, r.info) * bitsOfPixel + 7) / 8;
    return rowBytes <= kMostPixels && rowBytes * png_get_image_height(r.png, r.info) / 1032 <= size;
}

bool ReadHeader(Reading& r, PNGInfo* info, int* colorType, uint32_t* colors, bool withAlpha) {
    // Taken before the header is read, because TakeData shortens the view.
    const size_t size = r.data.size();
    if (setjmp(png_jmpbuf(r.png))) return false;
    png_read_info(r.png, r.info);
    if (!CanHold(size, r)) return false;
    int bits;
    png_get_IHDR(r.png, r.info, &info->width, &info->height, &bits, colorType, nullptr, nullptr, nullptr);
    if (withAlpha && png_get_valid(r.png, r.info, PNG_INFO_tRNS)) {
        // Turns palette or grey pixels with a transparent colour into full colours with alpha.
        // From here on the image is treated as RGBA, so it gets depth 32 and no colour table.
        png_set_expand(r.png);
        if (*colorType == PNG_COLOR_TYPE_GRAY) png_set_gray_to_rgb(r.png);
        png_set_swap_alpha(r.png);
        *colorType = PNG_COLOR_TYPE_RGBA;
    }
    png_colorp palette = nullptr;
    int count = 0;
    if (*colorType == PNG_COLOR_TYPE_PALETTE) png_get_PLTE(r.png, r.info, &palette, &count);
    const bool index = *colorType == PNG_COLOR_TYPE_PALETTE || *colorType == PNG_COLOR_TYPE_GRAY;
    // The engine's depth for the file's bits: indexed and grey pixels keep 1, 4 or 8, while 2
    // becomes 4 and 16 becomes 8. RGB gives 24, and anything with alpha 32.
    info->depth = static_cast<uint16_t>(index                              ? bits == 2 ? 4 : std::min(bits, 8)
                                                                     : *colorType == PNG_COLOR_TYPE_RGB ? 24
                                                                           : 32);
    if (*colorType == PNG_COLOR_TYPE_GRAY) count = 1 << std::min(bits, 8);
    info->colorCount = static_cast<uint32_t>(count);
    // Indexed rows are rounded up to 16 bits: 5 pixels of depth 4 have 20 bits, (20 + 15) / 16 * 2
    // = 4 bytes. Rows of depth 24 and 32 aren't padded.
    const uint64_t rowBytes =
        index ? (uint64_t{info->width} * info->depth + 15) / 16 * 2 : uint64_t{info->width} * (info->depth / 8);
    if (rowBytes > kMostPixels) return false;
    info->rowBytes = static_cast<uint32_t>(rowBytes);
    // Grey images get a ramp from black to white as their table: with 4 colours the step is 255 /
    // 3 = 85, which gives 0, 0x555555, 0xAAAAAA and 0xFFFFFF. The caller's array needs room for
    // the whole count, up to 256.
    for (int i = 0; colors && i < count; i++)
        colors[i] = palette ? uint32_t{palette[i].red} << 16 | uint32_t{palette[i].green} << 8 | palette[i].blue
                            : static_cast<uint32_t>(i * (255 / (count - 1)) * 0x010101);

    if (bits == 16) png_set_strip_16(r.png);
    // Spreads 2-bit pixels to a byte each, which ReadPNG then packs into 4 bits.
    if (index && bits == 2) png_set_packing(r.png);  // rows of other depths are in the engine's layout already
    if (*colorType == PNG_COLOR_TYPE_GRAY_ALPHA) png_set_gray_to_rgb(r.png);
    if (*colorType & PNG_COLOR_MASK_ALPHA) png_set_swap_alpha(r.png);
    png_set_interlace_handling(r.png);
    // Applies the conversions to the info struct, so it has to follow all of the png_set calls.
    // ReadPNG relies on the row size and bit depth that are told afterwards.
    png_read_update_info(r.png, r.info);
    return true;
}
bool ReadRows(Reading& r) {
    if (setjmp(png_jmpbuf(r.png))) return false;
    png_read_image(r.png, r.rows.data());
    // Reads on to the end of the file's chunks, so a file that is cut short behind its pixels
    // fails too.
    png_read_end(r.png, nullptr);
    return true;
}

// Finds the end of a PNG file, behind its IEND chunk, for callers that don't tell its size.
std::string_view WholeFile(const uint8_t* png) {
    const char* start = reinterpret_cast<const char*>(png);
    // Eight bytes are enough for ReadPNG to tell MNG and JNG from other data, and no chunk is
    // followed in such a file.
    if (png_sig_cmp(png, 0, 8)) return {start, 8};
    size_t at = 8;
    for (bool last = false; !last;) {
        const uint32_t length = png_get_uint_32(png + at);
        // Such a length can't be followed. The view then ends before this chunk, and libpng
        // reports the missing data when it gets there.
        if (length > kMostPixels) break;
        last = !memcmp(png + at + 4, "IEND", 4);
        // The 12 bytes are the length, the type and the CRC, 4 each. An IEND chunk without data
        // thus adds just 12.
        at += size_t{length} + 12;
    }
    return {start, at};
}

// Reads a file for external code. Each output may be null.
MgErr Answer(std::string_view png, uint32_t* width, uint32_t* height, uint16_t* depth, uint32_t* rowBytes,
             uint8_t* pixels, uint32_t* colors, uint32_t* colorCount) {
    PNGInfo info = {};
    // The outputs are set even after an error: they are 0, or hold what the header had told before
    // the failure.
    const MgErr err = ReadPNG(png, &info, pixels, colors);
    if (width) *width = info.width;
    if (height) *height = info.height;
    if (depth) *depth = info.depth;
    if (rowBytes) *rowBytes = info.rowBytes;
    if (colorCount) *colorCount = info.colorCount;
    return err;
}

}  // namespace

// Knows the starts of PNG, MNG, JNG and JPEG files, so that ReadImageFile doesn't load a large
// file of another kind.
static bool MayBeImage(std::string_view start) {
    constexpr std::string_view kStarts[] = {"\x89PNG", "\x8AMNG", "\x8BJNG", "\xFF\xD8"};
    return std::any_of(std::begin(kStarts), std::end(kStarts), [&](auto one) { return start.starts_with(one); });
}
MgErr ReadImageFile(Path path, std::string* data) {
    File file;
    // Reading a pipe could wait for ever.
    if (FIsNotRegularFile(path) || FMOpen(&file, path, kOpenReadOnly, kDenyNeither)) return kErrIO;
    char buffer[32768];
    size_t count;
    MgErr err;
    do {
        err = ReadFromFile(file, buffer, sizeof buffer, &count);
        // The bytes are stored before the result of the read is looked at, so those that come
        // along with the end of the file count. Running out of memory outranks that result.
        if (const MgErr full = TryMgErr([&] { data->append(buffer, count); })) err = full;
    } while (!err && MayBeImage(*data));
    FMClose(file);
    // Reaching the end is success, and so is stopping early at data that isn't an image: the
    // caller gets its first block and has to refuse it by its signature.
    return err == kErrNoMemory ? err : !err || err == kErrEOF ? MgErr{kErrNone} : MgErr{kErrIO};
}

MgErr WritePNG(std::string* png, int32_t compression, uint32_t width, uint32_t height, int32_t depth,
               const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount) try {
    if (!width || !height || width > kMostPixels || height > kMostPixels || !pixels) return kErrBadArg;
    const auto* format =
        std::find_if(std::begin(kFormats), std::end(kFormats), [=](const auto& f) { return f.depth == depth; });
    const auto refuse = [](const char* why) {
        DbgMsg(kDPrintf) << why;
        return kErrBadArg;
    };
    if (format == std::end(kFormats)) return refuse("invalid bitdepth passed png compression function");
    const bool index = !format->bytes;
    if (index && (!colors || !colorCount)) return refuse("Bitdepth requires a color table");
    // A smaller table is accepted. At depth 4 up to 16 colours may be given.
    if (index && colorCount > 1u << depth) return refuse("Wrong color table size");

    std::string header;
    PutWord(&header, width);
    PutWord(&header, height);
    // Behind the bits and the colour type come compression, filter and interlace method, all 0;
    // with the two sides that makes the 13 bytes of an IHDR chunk.
    header += {static_cast<char>(format->bits), static_cast<char>(format->colorType), 0, 0, 0};
    // Has an entry for each possible index, 3 << 4 = 48 bytes at depth 4. Entries without a given
    // colour stay black, so no pixel can point behind the palette.
    std::string palette(index ? size_t{3} << depth : 0, '\0');
    for (uint32_t i = 0; index && i < colorCount; i++)
        for (uint32_t channel = 0; channel < 3; channel++)
            palette[3 * i + channel] = static_cast<char>(colors[i] >> (16 - 8 * channel));
    const size_t size = index ? (size_t{width} * uint32_t(depth) + 7) / 8 : size_t{width} * format->bytes;
    std::string data;
    // The stride rounds indexed rows up to even bytes: 5 pixels of depth 4 take 3 bytes in the
    // file and 4 in memory. `png` is untouched until this has worked.
    if (!Deflate(&data, compression, height, depth, pixels, size, index ? (size + 1) / 2 * 2 : size)) return kErrBadArg;

    png->assign("\x89PNG\r\n\x1A\n");
    PutPNGChunk(png, "IHDR", header);
    if (index) PutPNGChunk(png, "PLTE", palette);
    PutPNGChunk(png, "IDAT", data);
    PutPNGChunk(png, "IEND", {});
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Decodes into `pixels`, which needs height times info->rowBytes bytes. Either output may be null;
// `info` may not.
MgErr ReadPNG(std::string_view png, PNGInfo* info, uint8_t* pixels, uint32_t* colors, bool withAlpha) try {
    *info = {};
    const std::string_view start = png.substr(0, 8);
    if (start == "\x8AMNG\r\n\x1A\n" || start == "\x8BJNG\r\n\x1A\n") return kErrUnusable;
    if (start != "\x89PNG\r\n\x1A\n") return kErrIO;
    // Lives outside of the functions that call setjmp, so a long jump skips no destructor, and
    // libpng's structs are freed on every return below.
    Reading r;
    r.png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, ReportError, IgnoreWarning);
    if (r.png) r.info = png_create_info_struct(r.png);
    if (!r.info) return kErrNoMemory;
    r.data = png;
    png_set_read_fn(r.png, &r.data, TakeData);
    int colorType = 0;
    if (!ReadHeader(r, info, &colorType, colors, withAlpha)) return kErrBadArg;
    if (!pixels) return kErrNone;

    const size_t rowBytes = png_get_rowbytes(r.png, r.info);
    // True only for images with 2 bits per pixel in the file: those get a byte per pixel from
    // libpng, while real 4-bit rows still report 4 bits and go straight into `pixels`.
    const bool packed = info->depth == 4 && png_get_bit_depth(r.png, r.info) == 8;
    if (packed) r.image.resize(rowBytes * info->height);
    for (size_t v = 0; v < info->height; v++)
        r.rows.push_back(packed ? &r.image[v * rowBytes] : pixels + v * info->rowBytes);
    // A failure isn't returned at once: the rows that did arrive are still put in order below, and
    // the error follows at the end.
    const bool complete = ReadRows(r);
    const size_t lastBits = size_t{info->width} * info->depth % 8, fullBytes = size_t{info->width} * info->depth / 8;
    // Clears the bits behind the last pixel of each row.
    for (size_t v = 0; !packed && info->depth < 8 && v < info->height; v++) {
        uint8_t* end = pixels + v * info->rowBytes + fullBytes;
        // With 5 pixels of depth 1, 0xFF00 >> 5 gives the mask 0xF8, which keeps the upper 5 bits.
        // If the row ends on a byte, only the padding is cleared.
        if (lastBits) *end++ &= static_cast<uint8_t>(0xFF00 >> lastBits);
        std::fill(end, pixels + (v + 1) * info->rowBytes, uint8_t{0});
    }
    for (size_t v = 0; packed && v < info->height; v++) {
        uint8_t* out = pixels + v * info->rowBytes;
        // The pixels are combined into the bytes with OR, so these have to start at 0.
        std::fill_n(out, info->rowBytes, uint8_t{0});
        // The depth is 4 here, so two pixels share a byte and the first goes into the upper half:
        // 3 and 1 become 0x31.
        const uint32_t perByte = 8u / info->depth;
        for (uint32_t h = 0; h < info->width; h++)
            out[h / perByte] |= static_cast<uint8_t>(r.rows[v][h] << (8 - info->depth * (h % perByte + 1)));
    }
    return complete ? kErrNone : kErrBadArg;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr QXImageDataToPNGHandle(UHandle png, int32_t compression, uint32_t width, uint32_t height, int16_t depth,
                             const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount, uint32_t* size) {
    std::string bytes;
    if (MgErr err = WritePNG(&bytes, compression, width, height, depth, pixels, colors, colorCount)) return err;
    // The handle is resized only after the encoding has worked, so a refused image leaves it as it
    // was.
    if (MgErr err = DSSetHandleSize(png, bytes.size())) return err;
    memcpy(*png, bytes.data(), bytes.size());
    if (size) *size = static_cast<uint32_t>(bytes.size());
    return kErrNone;
}

MgErr QXImageDataToPNG(Path path, int32_t compression, uint32_t width, uint32_t height, int16_t depth,
                       const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount) {
    std::string bytes;
    if (MgErr err = WritePNG(&bytes, compression, width, height, depth, pixels, colors, colorCount)) return err;
    return WriteWholeFile(PathRef(path).ToString(PathRefFormatUnix()), bytes) ? kErrIO : kErrNone;
}
MgErr QXImageToPNG(const char* path, int32_t compression, uint32_t width, uint32_t height, int16_t depth,
                   const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount) {
    const TextPath to(path);
    return to.Error() ? to.Error()
                      : QXImageDataToPNG(to.Get(), compression, width, height, depth, pixels, colors, colorCount);
}

MgErr PNGToQXImageData(Path path, uint32_t* width, uint32_t* height, uint16_t* depth, uint32_t* rowBytes,
                       uint8_t* pixels, uint32_t* colors, uint32_t) {
    std::string data;
    if (MgErr err = ReadImageFile(path, &data)) return err;
    return Answer(data, width, height, depth, rowBytes, pixels, colors, nullptr);
}
// Answers the sizes only, though it reads the file for them just as the full call does.
MgErr PNGToQXImageDataPreflight(Path path, uint32_t* width, uint32_t* height, uint16_t* depth, uint32_t* rowBytes,
                                uint32_t evenRows) {
    return PNGToQXImageData(path, width, height, depth, rowBytes, nullptr, nullptr, evenRows);
}
MgErr PNGToQXImage(const char* path, uint32_t* width, uint32_t* height, uint16_t* depth, uint32_t* rowBytes,
                   uint8_t* pixels, uint32_t* colors, uint32_t evenRows) {
    const TextPath from(path);
    return from.Error() ? from.Error()
                        : PNGToQXImageData(from.Get(), width, height, depth, rowBytes, pixels, colors, evenRows);
}
MgErr PNGToQXImagePreflight(const char* path, uint32_t* width, uint32_t* height, uint16_t* depth, uint32_t* rowBytes,
                            uint32_t evenRows) {
    return PNGToQXImage(path, width, height, depth, rowBytes, nullptr, nullptr, evenRows);
}
// Takes no size, so `png` has to point to a complete file; WholeFile follows its chunks up to
// IEND.
MgErr PNGToQXImageDataFromMem(const uint8_t* png, uint32_t* width, uint32_t* height, uint16_t* depth,
                              uint32_t* rowBytes, uint8_t* pixels, uint32_t* colors, uint32_t* colorCount, uint32_t) {
    return Answer(WholeFile(png), width, height, depth, rowBytes, pixels, colors, colorCount);
}
// The colour count tells how much room the table needs in the call that fetches the pixels.
MgErr PNGGetImageInfoFromMem(const uint8_t* png, uint32_t* width, uint32_t* height, uint16_t* depth, uint32_t* rowBytes,
                             uint32_t* colorCount, uint32_t evenRows) {
    return PNGToQXImageDataFromMem(png, width, height, depth, rowBytes, nullptr, nullptr, colorCount, evenRows);
}
