// JPEG files through the system's library. It leaves its functions by a long jump on errors, so only plain values may
// change between calls of it.
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>
#include <vector>
// jerror.h needs the header above it.
#include <jerror.h>
#include <jpeglib.h>

#include "QXManager/ImageFiles.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/WholeFile.h"
#include "qxrt/Files.h"

namespace {

struct Errors {
    jpeg_error_mgr manager;  // must be first: the library hands back its address
    jmp_buf jump;
    bool cutShort;  // the file was too short: the library only warns of it, and makes up the rest
};
void Report(j_common_ptr codec) {
    char text[JMSG_LENGTH_MAX];
    codec->err->format_message(codec, text);
    DbgMsg(kDPrintf) << text;
}
// Must not return, since the library can't go on after an error. The jump lands in the setjmp of
// Write or Read, which destroys the codec and answers false.
void ReportAndJump(j_common_ptr codec) {
    Report(codec);
    longjmp(reinterpret_cast<Errors*>(codec->err)->jump, 1);
}
// Levels from 0 up are trace messages and are dropped; negative ones are warnings. Only the two
// that tell of missing data set cutShort. After other warnings the image still counts as read.
void NoteWarning(j_common_ptr codec, int level) {
    if (level >= 0) return;
    const int code = codec->err->msg_code;
    if (code == JWRN_JPEG_EOF || code == JWRN_HIT_MARKER) reinterpret_cast<Errors*>(codec->err)->cutShort = true;
    Report(codec);
}
// jpeg_std_error fills in the whole table, so the handlers here must be set after it. Call this
// before the codec is created, because creating it can already raise an error.
jpeg_error_mgr* Install(Errors* errors) {
    jpeg_std_error(&errors->manager);
    errors->manager.output_message = Report;
    errors->manager.error_exit = ReportAndJump;
    errors->manager.emit_message = NoteWarning;
    errors->cutShort = false;
    return &errors->manager;
}

// Packs an image. The caller frees the bytes, also after a failure.
bool Write(uint8_t** bytes, unsigned long* size, uint32_t quality, uint32_t width, uint32_t height,
           const uint8_t* pixels) {
    jpeg_compress_struct codec = {};
    Errors errors;
    codec.err = Install(&errors);
    if (setjmp(errors.jump)) {
        jpeg_destroy_compress(&codec);
        return false;
    }
    jpeg_create_compress(&codec);
    jpeg_mem_dest(&codec, bytes, size);
    codec.image_width = width;
    codec.image_height = height;
    codec.input_components = 3;
    codec.in_color_space = JCS_RGB;
    // Derives its settings from in_color_space, so that must be set before. The quality comes
    // afterwards, or the defaults would replace it.
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, static_cast<int>(quality), 1);
    jpeg_start_compress(&codec, 1);
    // The library advances next_scanline with each row it takes. Rows follow each other without
    // padding, 3 bytes for each pixel.
    while (codec.next_scanline < height) {
        JSAMPROW row = const_cast<JSAMPROW>(pixels + size_t{codec.next_scanline} * width * 3);
        jpeg_write_scanlines(&codec, &row, 1);
    }
    jpeg_finish_compress(&codec);
    jpeg_destroy_compress(&codec);
    return true;
}

// Whether a file of this size can hold the image: a block of 8 by 8 pixels takes a bit at least, unless it is coded
// arithmetically.
bool CanHold(int64_t size, const jpeg_decompress_struct& codec) {
    // Widened before multiplying, since the sides of a large file can have a product beyond 32
    // bits.
    const int64_t pixels = int64_t{codec.image_width} * codec.image_height;
    // 64 pixels for a bit are 512 for a byte: an image of 4096 by 4096 needs at least 16777216 /
    // 512 = 32768 bytes. The division rounds down, so tiny images pass.
    return pixels / (codec.arith_code ? 32768 : 512) <= size;
}

// Without pixels this stops after the header and gives only the size, from which a caller can work
// out its buffer. With pixels it writes a byte for each pixel if quantise is set, otherwise 3
// bytes in the order red, green, blue.
bool Read(const std::string& file, uint32_t* width, int32_t* height, uint8_t* pixels, uint32_t* colors, bool evenRows,
          bool quantise) {
    jpeg_decompress_struct codec = {};
    Errors errors;
    codec.err = Install(&errors);
    if (setjmp(errors.jump)) {
        jpeg_destroy_decompress(&codec);
        return false;
    }
    jpeg_create_decompress(&codec);
    // The library reads straight from the string and makes no copy, so the file must stay
    // unchanged until the codec is destroyed.
    jpeg_mem_src(&codec, reinterpret_cast<const uint8_t*>(file.data()), file.size());
    jpeg_read_header(&codec, 1);
    // Comes before the size is handed out and before decompression starts, so a short file that
    // claims a huge image costs no memory for its pixels.
    if (!CanHold(static_cast<int64_t>(file.size()), codec)) {
        jpeg_destroy_decompress(&codec);
        return false;
    }
    *width = codec.image_width;
    *height = static_cast<int32_t>(codec.image_height);
    if (pixels) {
        // These settings must stand between the header, which sets defaults for them, and the
        // start of decompression, which uses them. The default limit for quantising is 256
        // colours, so colors needs room for that many.
        codec.out_color_space = JCS_RGB;
        codec.quantize_colors = quantise;
        jpeg_start_decompress(&codec);
        // evenRows counts only for quantised pixels. It is 0 or 1, so the & picks the lowest bit
        // of the width: 5 pixels take 6 bytes, and 6 stay 6.
        const size_t stride =
            quantise ? size_t{codec.output_width} + (evenRows & codec.output_width) : size_t{codec.output_width} * 3;
        while (codec.output_scanline < codec.output_height) {
            JSAMPROW row = pixels + codec.output_scanline * stride;
            jpeg_read_scanlines(&codec, &row, 1);
        }
        // The colour map belongs to the library, which releases it in jpeg_finish_decompress, so
        // it is copied before that. Each entry becomes 0xRRGGBB.
        for (int i = 0; quantise && colors && i < codec.actual_number_of_colors; i++)
            colors[i] =
                uint32_t{codec.colormap[0][i]} << 16 | uint32_t{codec.colormap[1][i]} << 8 | codec.colormap[2][i];
        jpeg_finish_decompress(&codec);
    }
    // Reached without jpeg_finish_decompress when only the size was wanted: that call raises an
    // error if decompression was never started.
    jpeg_destroy_decompress(&codec);
    // A file that was cut short is a failure, even though width, height and all rows have been
    // written by now.
    return !errors.cutShort;
}

// The pixels of any depth as red, green and blue.
std::vector<uint8_t> Expanded(uint32_t width, uint32_t height, int32_t depth, const uint8_t* pixels,
                              const uint32_t* colors) {
    // A bit of 0 is white and 1 is black, whatever colours the caller gives for depth 1.
    constexpr uint32_t kBlackWhite[] = {0xFFFFFF, 0};
    if (depth == 1) colors = kBlackWhite;
    std::vector<uint8_t> expanded;
    expanded.reserve(size_t{width} * height * 3);
    const uint32_t perByte = 8u / uint32_t(depth), mask = (1u << depth) - 1;
    // Rows are padded to whole words of 16 bits: 5 pixels of 4 bits are 20 bits, (20 + 15) / 16 =
    // 2 words, 4 bytes.
    const size_t stride = (size_t{width} * uint32_t(depth) + 15) / 16 * 2;
    for (uint32_t v = 0; v < height; v++, pixels += stride) {
        for (uint32_t h = 0; h < width; h++) {
            // The leftmost pixel is in the highest bits. At depth 4, pixel 0 is shifted down by 8
            // - 4 * 1 = 4 and pixel 1 by 8 - 4 * 2 = 0, and then masked with 15.
            const uint32_t color = colors[pixels[h / perByte] >> (8 - uint32_t(depth) * (h % perByte + 1)) & mask];
            for (const int shift : {16, 8, 0}) expanded.push_back(static_cast<uint8_t>(color >> shift));
        }
    }
    return expanded;
}

}  // namespace

// The library gets 24-bit pixels as they are, so they must be bytes of red, green and blue without
// padding; lower depths go through Expanded first. The string changes only on success.
MgErr WriteJPEG(std::string* jpeg, uint32_t quality, uint32_t width, uint32_t height, int32_t depth,
                const uint8_t* pixels, const uint32_t* colors) try {
    if (depth != 1 && depth != 4 && depth != 8 && depth != 24) {
        DbgMsg(kDPrintf) << "unsupported image depth " << depth;
        return kErrBadArg;
    }
    // Depths 4 and 8 index the colours, so they can't do without them; depths 1 and 24 never look
    // at them.
    if (!pixels || (!colors && (depth == 4 || depth == 8))) return kErrBadArg;
    const std::vector<uint8_t> expanded =
        depth == 24 ? std::vector<uint8_t>() : Expanded(width, height, int16_t(depth), pixels, colors);
    uint8_t* bytes = nullptr;
    unsigned long size = 0;
    const bool written = Write(&bytes, &size, quality, width, height, depth == 24 ? pixels : expanded.data());
    const std::unique_ptr<uint8_t, decltype(&std::free)> owned(bytes, std::free);
    if (written) jpeg->assign(reinterpret_cast<const char*>(bytes), size);
    return written ? kErrNone : kErrIO;
} catch (const std::bad_alloc&) {
    DbgMsg(kDPrintf) << "can't allocate memory for temp buffer";
    return kErrNoMemory;
}
// Answers 1 for success and 0 for failure, the reverse of the MgErr that WriteJPEG gives.
int32_t QXImageDataToJPEG(Path path, uint32_t quality, uint32_t width, uint32_t height, int16_t depth,
                          const uint8_t* pixels, const uint32_t* colors) {
    std::string jpeg;
    if (WriteJPEG(&jpeg, quality, width, height, depth, pixels, colors)) return 0;
    if (!WriteWholeFile(PathRef(path).ToString(PathRefFormatUnix()), jpeg)) return 1;
    DbgMsg(kDPrintf) << "write_JPEG_file can't open " << path;
    return 0;
}
int32_t QXImageToJPEG(const char* path, uint32_t quality, uint32_t width, uint32_t height, int16_t depth,
                      const uint8_t* pixels, const uint32_t* colors) {
    const TextPath to(path);
    return !to.Error() && QXImageDataToJPEG(to.Get(), quality, width, height, depth, pixels, colors);
}

// Answers 1 for success and 0 for failure. The whole file is read into memory first, also when
// only the size is wanted.
int32_t JPEGToQXImageData(Path path, uint32_t* width, int32_t* height, uint8_t* pixels, uint32_t* colors,
                          uint32_t evenRows, uint32_t quantise) {
    std::string file;
    if (ReadImageFile(path, &file)) {
        DbgMsg(kDPrintf) << "cannot open " << path;
        return 0;
    }
    return Read(file, width, height, pixels, colors, evenRows != 0, quantise != 0);
}
// Null pixels make Read stop after the header. Call this first to learn how large a buffer the
// real call needs.
int32_t JPEGToQXImageDataPreflight(Path path, uint32_t* width, int32_t* height) {
    return JPEGToQXImageData(path, width, height, nullptr, nullptr, 0, 0);
}
int32_t JPEGToQXImage(const char* path, uint32_t* width, int32_t* height, uint8_t* pixels, uint32_t* colors,
                      uint32_t evenRows, uint32_t quantise) {
    const TextPath from(path);
    return !from.Error() && JPEGToQXImageData(from.Get(), width, height, pixels, colors, evenRows, quantise);
}
int32_t JPEGToQXImagePreflight(const char* path, uint32_t* width, int32_t* height) {
    return JPEGToQXImage(path, width, height, nullptr, nullptr, 0, 0);
}
