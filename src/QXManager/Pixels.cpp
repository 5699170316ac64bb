/*
 * Converts pixels between packed rows in memory, of 1 to 32 bits each, and pixmaps of the X
 * server. Colours as 0xRRGGBB are the common form in between: ReadPixels and WritePixels translate
 * rows to and from them, MakeHostPixmap scales such rows into an X image and uploads it, and
 * HostRows fetches a pixmap and turns it back. The layout of the display, gVisualFormat, decides
 * whether colours can be copied as they are or need converting. Functions that make a pixmap
 * answer 0 on failure and otherwise leave it to the caller to free.
 */
#include "QXManager/Pixels.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "QXManager/ColorPixels.h"
#include "mgcore/DebugStream.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

constexpr int32_t kMostPixels = 0x7FFF;  // longest side of an image in X

struct DestroyImage {
    void operator()(XImage* image) const { XDestroyImage(image); }
};
using ImagePtr = std::unique_ptr<XImage, DestroyImage>;

// The layout of 15- and 16-bit pixels: the display's, or the usual one if it has another depth.
const auto& DirectChannels(int32_t depth) {
    // Each pair is the position of a channel's lowest bit and the number of bits it lacks to
    // eight, for red, green and blue.
    static constexpr decltype(VisualFormat::channels) k15 = {{10, 3}, {5, 3}, {0, 3}}, k16 = {{11, 3}, {5, 2}, {0, 3}};
    const bool own = gVisualFormat.depth == 15 || gVisualFormat.depth == 16;
    return own ? gVisualFormat.channels : depth == 15 ? k15 : k16;
}
uint32_t Unpacked(uint32_t pixel, int32_t depth) {
    uint32_t color = 0;
    for (const auto& channel : DirectChannels(depth)) {
        const int32_t bits = 8 - channel.lost;
        // Widens a channel to eight bits and fills the low bits with its own top ones, so that
        // full intensity stays full: in 0xF800 at 16 bits, red is 31, 31 << 3 = 248, and 248 | 248
        // >> 5 = 255.
        const uint32_t top = (pixel >> (channel.shift & 31) & ((1u << bits) - 1)) << channel.lost;
        color = color << 8 | top | top >> bits;
    }
    return color;
}
uint32_t Packed(uint32_t color, int32_t depth) {
    const auto& channels = DirectChannels(depth);
    uint32_t pixel = 0;
    // Drops the low bits of each channel: at the usual 16 bits, 0xFF8000 gives 31 << 11 | 32 << 5
    // = 0xFC00.
    for (int i = 0; i < 3; i++) pixel |= (color >> (16 - 8 * i) & 0xFF) >> channels[i].lost << (channels[i].shift & 31);
    return pixel;
}

// Remembers the last result of a costly function: neighbouring pixels mostly have the same colour.
template <class F>
class Remembering {
public:
    explicit Remembering(F function) : m_function(function) {}
    uint32_t operator()(uint32_t value) {
        if (value != m_value || !m_known) m_result = m_function(m_value = value);
        m_known = true;
        return m_result;
    }

private:
    F m_function;
    uint32_t m_value = 0, m_result = 0;
    // Without it, a first value of 0 would match the initial m_value and get a result that was
    // never computed.
    bool m_known = false;
};

int OwnByteOrder() {
    const uint16_t one = 1;
    return *reinterpret_cast<const uint8_t*>(&one) ? LSBFirst : MSBFirst;
}
// Makes a zeroed image in memory, with rows padded to 32 bits, or null if memory runs out. The
// caller has to check the size first.
ImagePtr NewImage(int32_t width, int32_t height, int32_t depth) {
    Visual* visual = DefaultVisual(gDisplay, DefaultScreen(gDisplay));
    ImagePtr image(
        XCreateImage(gDisplay, visual, unsigned(depth), ZPixmap, 0, nullptr, unsigned(width), unsigned(height), 32, 0));
    if (!image) return image;
    const size_t size = size_t(image->bytes_per_line) * size_t(height);
    image->data = static_cast<char*>(calloc(size, 1));  // freed by XDestroyImage
    image->byte_order = OwnByteOrder();                 // X converts it if necessary
    if (depth == 1) image->bitmap_bit_order = image->byte_order = MSBFirst;
    // Xlib picks its pixel functions by the layout, so this must follow the changes of byte order
    // above.
    XInitImage(image.get());
    if (!image->data) image.reset();
    return image;
}

// Copies the image into a new pixmap of the same size and depth. The image stays with the caller.
unsigned long Upload(XImage* image) {
    const Pixmap pixmap = NewHostPixmap(image->width, image->height, image->depth);
    if (!pixmap) return 0;
    GC context = XCreateGC(gDisplay, pixmap, 0, nullptr);
    XPutImage(gDisplay, pixmap, context, image, 0, 0, 0, 0, unsigned(image->width), unsigned(image->height));
    XFreeGC(gDisplay, context);
    return pixmap;
}

}  // namespace

bool IsPixelDepth(int32_t depth) {
    return depth == 1 || depth == 4 || depth == 8 || depth == 15 || depth == 16 || depth == 24 || depth == 32;
}
size_t RowBytes(int32_t width, int32_t depth) {
    const size_t pixels = static_cast<size_t>(std::max(width, 0));
    // Up to 8 bits, rows are padded to an even number of bytes: 17 pixels of 1 bit take (17 + 15)
    // / 16 * 2 = 4. Deeper rows have no padding, and 15 bits take two bytes like 16.
    if (depth <= 8) return (pixels * size_t(depth) + 15) / 16 * 2;
    return pixels * (depth <= 16 ? 2 : size_t(depth) / 8);
}
PixelBlock IconPixels(UHandle data, int32_t depth) {
    // The block points into the handle and copies nothing, so the handle must stay as it is while
    // the block is in use.
    return {*data, 32, 32, depth};
}

// Checks no bounds: row, left and count must lie within the block, and colors needs room for count
// entries.
void ReadPixels(const PixelBlock& block, int32_t row, int32_t left, int32_t count, uint32_t* colors) {
    const uint8_t* from = block.pixels + RowBytes(block.width, block.depth) * size_t(row);
    const int32_t right = left + count;
    if (block.depth <= 8) {
        uint32_t menu[256];
        const int32_t size = 1 << block.depth;
        // Blocks without colours of their own use the standard table; an index beyond a block's
        // own colours becomes black.
        for (int32_t i = 0; i < size; i++)
            menu[i] = !block.colors ? MIndexToDColor(i, block.depth) : i < block.colorCount ? block.colors[i] : 0;
        const int32_t perByte = 8 / block.depth, mask = size - 1;
        for (int32_t h = left; h < right; h++) {
            // The leftmost pixel is in the highest bits. At 4 bits, pixel 4 is in byte 2 with a
            // shift of 4, and pixel 5 in the same byte with a shift of 0.
            const int32_t shift = 8 - block.depth * (h % perByte + 1);
            *colors++ = menu[from[h / perByte] >> shift & mask];
        }
    } else if (block.depth <= 16) {
        for (int32_t h = left; h < right; h++)
            *colors++ = Unpacked(uint32_t{from[2 * h]} << 8 | from[2 * h + 1], block.depth);
    } else if (block.depth == 24) {
        for (const uint8_t* pixel = from + 3 * left; pixel < from + 3 * right; pixel += 3)
            *colors++ = uint32_t{pixel[0]} << 16 | uint32_t{pixel[1]} << 8 | pixel[2];
    } else {
        for (const uint8_t* pixel = from + 4 * left; pixel < from + 4 * right; pixel += 4)
            *colors++ = uint32_t{pixel[2]} << 16 | uint32_t{pixel[1]} << 8 | pixel[0];
    }
}

void WritePixels(const uint32_t* colors, int32_t count, int32_t depth, uint8_t* row) {
    if (depth <= 8) {
        Remembering index([=](uint32_t color) { return DColorToMIndex(color, depth); });
        const int32_t perByte = 8 / depth;
        // Pixels are added with |= below, so the row has to be cleared first; this also zeroes the
        // padding.
        std::fill_n(row, RowBytes(count, depth), uint8_t{0});
        for (int32_t h = 0; h < count; h++)
            row[h / perByte] |= static_cast<uint8_t>(index(colors[h]) << (8 - depth * (h % perByte + 1)));
    } else if (depth <= 16) {
        for (int32_t h = 0; h < count; h++) {
            const uint32_t pixel = Packed(colors[h], depth);
            *row++ = static_cast<uint8_t>(pixel >> 8);
            *row++ = static_cast<uint8_t>(pixel);
        }
    } else if (depth == 24) {
        for (int32_t h = 0; h < count; h++, row += 3) {
            row[0] = static_cast<uint8_t>(colors[h] >> 16);
            row[1] = static_cast<uint8_t>(colors[h] >> 8);
            row[2] = static_cast<uint8_t>(colors[h]);
        }
    } else {
        for (int32_t h = 0; h < count; h++, row += 4) {
            // Stored in the machine's order with a zero top byte, which on a little-endian machine
            // is the blue, green, red that ReadPixels expects.
            const uint32_t pixel = colors[h] & 0xFFFFFF;
            memcpy(row, &pixel, sizeof pixel);
        }
    }
}

int32_t HostDepth(int32_t depth) {
    return depth == 1 ? 1 : gVisualFormat.depth;
}
unsigned long NewHostPixmap(int32_t width, int32_t height, int32_t depth) {
    if (!gDisplay || width < 1 || height < 1 || width > kMostPixels || height > kMostPixels) return 0;
    return XCreatePixmap(gDisplay, DefaultRootWindow(gDisplay), unsigned(width), unsigned(height), unsigned(depth));
}

// Scales part of a block to the full size by picking the nearest source pixel at or before each
// position, but makes only the area seen of the result, or all of it if seen is null. With seen
// given, the full sizes must be positive, as they are divisors and only the area is checked.
unsigned long MakeHostPixmap(const PixelBlock& block, const Rect& part, int32_t fullWidth, int32_t fullHeight,
                             int32_t depth, const PixelArea* seen) {
    const int32_t sourceWidth = RectWidth(&part), sourceHeight = RectHeight(&part);
    const PixelArea area = seen ? *seen : PixelArea{0, 0, fullWidth, fullHeight};
    const int32_t width = area.width, height = area.height;
    if (!gDisplay || width < 1 || height < 1 || sourceWidth < 1 || sourceHeight < 1) return 0;
    if (width > kMostPixels || height > kMostPixels) return 0;
    ImagePtr image = NewImage(width, height, depth);
    // 64 bits keep the product from overflowing.
    const auto column = [&](int32_t h) { return int32_t(int64_t{area.left + h} * sourceWidth / fullWidth); };
    // Only the source columns in view are read. For 100 columns drawn 200 wide, with an area 20
    // wide from 50, they run from 25 to 69 * 100 / 200 = 34, so count is 10.
    const int32_t first = column(0), count = column(width - 1) + 1 - first;
    std::unique_ptr<uint32_t[]> colors(new (std::nothrow) uint32_t[size_t(count)]);
    if (!image || !colors) return 0;

    Remembering pixel([=](uint32_t color) {
        return static_cast<uint32_t>(depth == 1 ? DColorToMIndex(color, 1) : DColorToPixel(color, depth));
    });
    int32_t lastRow = -1;
    for (int32_t v = 0; v < height; v++) {
        char* row = image->data + size_t(v) * size_t(image->bytes_per_line);
        const int32_t sourceRow = static_cast<int32_t>(int64_t{area.top + v} * sourceHeight / fullHeight);
        // When enlarging, neighbouring rows come from the same source row and are copied. As
        // lastRow starts at -1, this cannot happen in the first row, which has none before it.
        if (sourceRow == lastRow) {
            std::copy_n(row - image->bytes_per_line, image->bytes_per_line, row);
            continue;
        }
        lastRow = sourceRow;
        ReadPixels(block, part.top + sourceRow, part.left + first, count, colors.get());
        const auto at = [&](int32_t h) { return colors[size_t(column(h) - first)]; };
        if (image->bits_per_pixel == 32) {
            // Whole numbers can be stored directly because NewImage gave the image the machine's
            // own byte order.
            uint32_t* out = reinterpret_cast<uint32_t*>(row);
            if (gVisualFormat.redLow) {
                for (int32_t h = 0; h < width; h++) out[h] = pixel(at(h));
            } else if (sourceWidth == fullWidth) {
                // Unscaled, column() is the identity, so the colours read are exactly one row.
                std::copy_n(colors.get(), width, out);  // the colour is the pixel
            } else {
                for (int32_t h = 0; h < width; h++) out[h] = at(h);
            }
        } else {
            for (int32_t h = 0; h < width; h++) XPutPixel(image.get(), h, v, pixel(at(h)));
        }
    }
    return Upload(image.get());
}

// Leaves width and height untouched when it answers false.
bool GetHostPixmapSize(unsigned long pixmap, int32_t* width, int32_t* height) {
    Window root;
    int left, top;
    unsigned realWidth, realHeight, border, depth;
    if (!gDisplay || !pixmap ||
        !XGetGeometry(gDisplay, pixmap, &root, &left, &top, &realWidth, &realHeight, &border, &depth))
        return false;
    *width = static_cast<int32_t>(realWidth);
    *height = static_cast<int32_t>(realHeight);
    return true;
}

// Fetches the whole part at once. It must lie within the pixmap, or the X server reports an error.
// An empty part or a failure leaves no image, and Read must not be called then.
HostRows::HostRows(unsigned long pixmap, int32_t depth, const Rect& part) : m_depth(depth) {
    if (!gDisplay || !pixmap || DEmptyRect(&part)) return;
    m_image = XGetImage(gDisplay, pixmap, part.left, part.top, unsigned(RectWidth(&part)), unsigned(RectHeight(&part)),
                        AllPlanes, ZPixmap);
}
HostRows::~HostRows() {
    if (m_image) XDestroyImage(m_image);
}
// Rows count from the top of the part. The short way is open only if pixels are 32 bits in this
// machine's byte order and red is not in the low bits; the unused top byte is cleared.
void HostRows::Read(int32_t row, uint32_t* colors) const {
    const int32_t count = m_image->width;
    if (m_image->bits_per_pixel == 32 && m_image->byte_order == OwnByteOrder() && !gVisualFormat.redLow) {
        const auto* const from = reinterpret_cast<const uint32_t*>(m_image->data + row * m_image->bytes_per_line);
        for (int32_t h = 0; h < count; h++) colors[h] = from[h] & 0xFFFFFF;
        return;
    }
    Remembering color([this](uint32_t pixel) {
        return m_depth == 1 ? MIndexToDColor(int32_t(pixel & 1), 1) : DPixelToColor(pixel, m_depth);
    });
    for (int32_t h = 0; h < count; h++) colors[h] = color(static_cast<uint32_t>(XGetPixel(m_image, h, row)));
}
// Fills colors row by row without padding, so it needs width times height entries.
bool ReadHostPixels(unsigned long pixmap, int32_t depth, const Rect& part, uint32_t* colors) {
    const HostRows rows(pixmap, depth, part);
    if (!rows) return false;
    for (int32_t v = 0; v < RectHeight(&part); v++) rows.Read(v, colors + size_t(v) * size_t(RectWidth(&part)));
    return true;
}

// A transparent colour stays transparent unless its replacement is asked for. On a black-and-white
// display, every other colour gives way to the substitute.
uint32_t IColorForDisplay(uint32_t color, uint32_t substitute, bool replaceTransparent) {
    if (color == kNoColor) return replaceTransparent ? substitute : color;
    return DIsBW() ? substitute : color;
}
