// Images on pages: their pixels become hexadecimal digits. The unit square is scaled to the place of the image.
#include <algorithm>
#include <memory>
#include <new>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/PostScriptPriv.h"
#include "QXManager/PrintSettings.h"

namespace {

// Turns a block of pixels into PostScript text that paints it on the page. PSCopyImage first moves
// and scales the unit square onto the target rectangle, then clips within it to a mask or to the
// visible pixels, and at last sends the pixels through gPSText. Blocks of one bit become a stencil
// over an optional background, deeper ones an image in colour or gray. Clip and pixels both rely
// on the scaling, which gsave and grestore keep from later drawing.
constexpr uint32_t kWhite = 0xFFFFFF;

struct HexDigits {  // the two digits of each byte
    char digits[256][2];
    constexpr HexDigits() : digits() {
        for (int i = 0; i < 256; i++) {
            digits[i][0] = "0123456789ABCDEF"[i >> 4];
            digits[i][1] = "0123456789ABCDEF"[i & 15];
        }
    }
};
constexpr HexDigits kHex;

char* AddByte(char* to, uint32_t byte) {
    to[0] = kHex.digits[byte][0];
    to[1] = kHex.digits[byte][1];
    return to + 2;
}

void WriteBytes(const uint8_t* bytes, size_t count) {  // writes a line
    constexpr size_t kPiece = 4000;
    for (size_t at = 0; at < count; at += kPiece) {
        char* to = gPSText.Room(2 * kPiece);
        for (const uint8_t* byte = bytes + at; byte < bytes + std::min(at + kPiece, count); byte++)
            to = AddByte(to, *byte);
        gPSText.Took(to);
    }
    gPSText << '\n';
}

bool IsSet(const PixelBlock& bits, int32_t h, int32_t v) {
    // The leftmost pixel is the highest bit: h = 10 lies in byte 1 under 0x80 >> 2, which is 0x20.
    return bits.pixels[size_t(v) * RowBytes(bits.width, 1) + size_t(h / 8)] & 0x80 >> (h & 7);
}

// Paints the set pixels of a block of one bit in a colour.
void WriteStencil(const PixelBlock& bits, const PixelArea& part, uint32_t color) {
    gPSText << PSColorOperator(color) << part.width << ' ' << part.height << " true [" << part.width << " 0 0 "
            << part.height << " 0 0]\n{currentfile pictstr readhexstring pop} imagemask\n";
    const size_t rowBytes = RowBytes(bits.width, 1), count = size_t(part.width + 7) / 8;
    std::vector<uint8_t> row(count);
    for (int32_t v = part.top; v < part.top + part.height; v++) {
        const uint8_t* from = bits.pixels + size_t(v) * rowBytes;
        for (size_t i = 0; i < count; i++) {
            const size_t first = size_t(part.left) + i * 8, byte = first / 8, shift = first % 8;
            // The part needn't begin at a whole byte, so each byte is put together from two
            // neighbours. With left = 3 they make 16 bits, and a shift by 5 leaves bits 3 to 10
            // lowest. Behind the end of a row zeros are taken, not the next row's bits.
            const uint32_t next = shift && byte + 1 < rowBytes ? from[byte + 1] : 0u;
            row[i] = uint8_t((uint32_t{from[byte]} << 8 | next) >> (8 - shift));
        }
        WriteBytes(row.data(), count);
    }
}

// Clips to the set pixels of the mask, within the unit square. Equal rows make one band.
void ClipToMask(const PixelBlock& mask, const PixelArea& part) {
    std::vector<int32_t> runs, next;  // pairs of columns: the first one and the one behind the last
    const auto read = [&](int32_t v, std::vector<int32_t>* out) {
        out->clear();
        for (int32_t h = 0; h < part.width; h++) {
            if (!IsSet(mask, part.left + h, part.top + v)) continue;
            // A pixel right behind the last run extends it, otherwise a new run begins: set pixels
            // 2, 3, 4 and 7 give 2, 5, 7, 8.
            if (out->empty() || out->back() != h) out->insert(out->end(), {h, h});
            out->back() = h + 1;
        }
    };
    read(0, &runs);
    const int32_t all[] = {0, part.width};
    bool isWhole = true;
    for (int32_t v = 0; isWhole && v < part.height; v++) {
        read(v, &next);
        isWhole = std::equal(next.begin(), next.end(), std::begin(all), std::end(all));
    }
    if (isWhole) return;
    // Without any set pixel the path stays at this point and encloses nothing, so the image is
    // hidden.
    gPSText << "newpath 0 0 moveto\n";
    for (int32_t top = 0, v = 1; v <= part.height; v++) {
        if (v < part.height) read(v, &next);
        // A band ends where the next row differs or the rows end. If the first two of four rows
        // are equal and so are the last two, the bands span 0 to 0.5 and 0.5 to 1.
        if (v < part.height && next == runs) continue;
        for (size_t i = 0; i < runs.size(); i += 2) {
            const double left = double(runs[i]) / part.width, right = double(runs[i + 1]) / part.width;
            const double upper = double(top) / part.height, lower = double(v) / part.height;
            const auto point = [](double h, double y, const char* operation) {
                gPSText.Fixed(h, 4) << ' ';
                gPSText.Fixed(y, 4) << operation;
            };
            point(left, upper, " moveto ");
            point(right, upper, " lineto ");
            point(right, lower, " lineto ");
            point(left, lower, " lineto closepath\n");
        }
        runs.swap(next);
        top = v;
    }
    // clip leaves the path in place, so newpath must drop it before anything else is drawn.
    gPSText << "clip newpath\n";
}

// Clips away pixels without any alpha, so that they show what lies below.
void ClipToVisible(const PixelBlock& block, const PixelArea& part) {
    const size_t rowBytes = RowBytes(part.width, 1);
    std::vector<uint8_t> bits(rowBytes * size_t(part.height));
    for (int32_t v = 0; v < part.height; v++) {
        const uint8_t* pixel = block.pixels + (size_t(part.top + v) * size_t(block.width) + size_t(part.left)) * 4;
        // Alpha above 0 counts as visible here; WriteColors blends the translucent pixels with
        // white afterwards.
        for (int32_t h = 0; h < part.width; h++, pixel += 4)
            if (pixel[3]) bits[size_t(v) * rowBytes + size_t(h / 8)] |= static_cast<uint8_t>(0x80 >> (h & 7));
    }
    ClipToMask({bits.data(), part.width, part.height, 1}, {0, 0, part.width, part.height});
}

// Weighs red by 3/8, green by 1/2 and blue by 1/8 with shifts. Pure red gives 31 + 63 = 94, and
// the sum can't pass 252, so it fits a byte.
uint32_t Gray(uint32_t color) {
    const uint32_t red = color >> 16 & 0xFF, green = color >> 8 & 0xFF, blue = color & 0xFF;
    return (red >> 3) + (red >> 2) + (green >> 1) + (blue >> 3);
}

void WriteColors(const PixelBlock& block, const PixelArea& part, bool alpha) {
    const bool inColor = PrintConfig().postScriptLevel2.Value();
    gPSText << part.width << ' ' << part.height << " 8 [" << part.width << " 0 0 " << part.height
            << " 0 0] {currentfile pictstr readhexstring pop} " << (inColor ? "false 3 colorimage\n" : "image\n");
    constexpr int32_t kPiece = 1000;
    uint32_t colors[kPiece];
    for (int32_t v = part.top; v < part.top + part.height; v++) {
        for (int32_t at = 0; at < part.width; at += kPiece) {
            const int32_t count = std::min(kPiece, part.width - at);
            ReadPixels(block, v, part.left + at, count, colors);
            // The page gets opaque colours, so they are blended as if on white paper. The pointer
            // steps by four bytes, so alpha calls for blocks of 32 bits.
            if (alpha) {
                const uint8_t* pixel =
                    block.pixels + (size_t(v) * size_t(block.width) + size_t(part.left) + size_t(at)) * 4;
                for (int32_t i = 0; i < count; i++) colors[i] = BlendedColor(kWhite, colors[i], pixel[i * 4 + 3]);
            }
            char* to = gPSText.Room(size_t(count) * 6);
            if (inColor) {
                for (int32_t i = 0; i < count; i++) {
                    const uint32_t color = colors[i];
                    to = AddByte(AddByte(AddByte(to, color >> 16 & 0xFF), color >> 8 & 0xFF), color & 0xFF);
                }
            } else {
                for (int32_t i = 0; i < count; i++) to = AddByte(to, Gray(colors[i]));
            }
            gPSText.Took(to);
        }
        gPSText << '\n';
    }
}

}  // namespace

void PSCopyImage(const PixelBlock& block, const PixelArea& part, const PixelBlock& mask, const PixelArea& maskPart,
                 bool alpha, const Rect& to, uint32_t fore, uint32_t back) {
    if (!block.pixels || part.width < 1 || part.height < 1 || DEmptyRect(&to)) return;
    // This must come before gsave, or grestore would take the new clip away again.
    PSUpdateClip();
    // Longest string that printers take; a row may need several of the same length.
    constexpr int32_t kLongestString = 65535;
    const bool hasThreeBytes = PrintConfig().postScriptLevel2.Value() && part.width <= kLongestString / 3;
    // The strings must use up the data exactly, or the last readhexstring would run on into the
    // program text behind it. So the length divides a row: in colour, 100 pixels take one string
    // of 300 bytes, and 30000 pixels take three of 30000.
    const int32_t length = block.depth == 1 ? (part.width + 7) / 8 : hasThreeBytes ? part.width * 3 : part.width;
    gPSText << "gsave\n/pictstr " << length << " string def\n"
            << to.left << ' ' << to.top << " translate " << RectWidth(&to) << ' ' << RectHeight(&to) << " scale\n";
    if (mask.pixels) {
        ClipToMask(mask, maskPart);
    } else if (alpha) {
        ClipToVisible(block, part);
    }
    if (block.depth == 1) {
        // kNoColor leaves the clear or the set pixels unpainted. The background goes first because
        // it covers the whole unit square.
        if (back != kNoColor) gPSText << PSColorOperator(back) << "0 0 1 1 rect fill\n";
        if (fore != kNoColor) WriteStencil(block, part, fore);
    } else {
        WriteColors(block, part, alpha);
    }
    gPSText << "grestore\n";
}
