/*
 * Copies 32-bit pixels between a caller's buffer and the current port. IDrawRenderBuffer either
 * passes a request on whole or cuts it into strips along the frame, and both ways lead to
 * IMesaBuffer. That one sorts out the operation and sends it to Print for a page image, or maps
 * the rectangle by the port's origin and hands it to Read or Write. What happens depends on gPort,
 * which has to be set up before. The caller's record carries pixmaps from one Write to later ones,
 * until they no longer fit or the caller asks to free them.
 */
#include "QXManager/RenderBuffers.h"

#include <cstring>
#include <memory>
#include <new>

#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "windows/Display.h"

namespace {

constexpr uint32_t kFrameOnly = 1, kFrameAndInside = 2, kKeepNothing = 4;

// Answers 0xRRGGBB and leaves out the fourth byte. The bytes 10 20 30 (hex) give 0x102030, or
// 0x302010 if they are native.
uint32_t ColorOf(const uint8_t* pixel, bool native) {
    const uint32_t first = pixel[0], third = pixel[2];
    return native ? third << 16 | uint32_t{pixel[1]} << 8 | first : first << 16 | uint32_t{pixel[1]} << 8 | third;
}

MgErr Read(const Rect& to, uint8_t* buffer, int32_t rowBytes, bool native) {
    const int32_t width = RectWidth(&to), height = RectHeight(&to);
    const std::unique_ptr<uint32_t[]> colors = ReadPortPixels(to);
    if (!colors) return kErrNoMemory;
    for (int32_t v = 0; v < height; v++) {
        // The port's pixels come from the top down, so the first row goes to the end of the
        // buffer: with height 3, v 0 lands in row 2.
        uint8_t* row = buffer + int64_t{height - 1 - v} * rowBytes;
        for (int32_t h = 0; h < width; h++, row += 4) {
            const uint32_t color = colors[size_t(v) * size_t(width) + size_t(h)];
            row[native ? 2 : 0] = static_cast<uint8_t>(color >> 16);
            row[1] = static_cast<uint8_t>(color >> 8);
            row[native ? 0 : 2] = static_cast<uint8_t>(color);
            if (native) row[3] = 0;
        }
    }
    return kErrNone;
}

// The zeros make KeptFits refuse the record, so the next write builds its pixmap anew and no
// pixmap is freed twice.
void FreeKept(RenderBuffer* record) {
    IFreeHostPixmap(record->keptPixmap);
    IFreeHostPixmap(record->keptMask);
    record->keptPixmap = record->keptMask = 0;
}
// Compares only the size, not the pixels. A caller that changes its buffer must free the kept
// pixmaps first, or the old picture is drawn again.
bool KeptFits(const RenderBuffer& record, const Rect& to) {
    return record.keptPixmap && record.keptWidth == RectWidth(&to) && record.keptHeight == RectHeight(&to) &&
           !WIsPixmapLost(record.keptPixmap);
}

MgErr Write(const Rect& to, const uint8_t* buffer, int32_t operation, int32_t rowBytes, RenderBuffer* record) {
    const int32_t width = RectWidth(&to), height = RectHeight(&to);
    if (record && KeptFits(*record, to)) {
        DrawHostPixmap(record->keptPixmap, operation == kWriteMasked ? record->keptMask : 0, to);
        return kErrNone;
    }
    if (record) FreeKept(record);
    const size_t count = size_t(width) * size_t(height), maskRow = RowBytes(width, 1);
    const bool blended = operation == kWriteBlended, masked = operation == kWriteMasked;
    // Blending starts from what the port shows. The other operations set every pixel, so their
    // memory needs no first value; the mask does, as the loop only sets bits in it.
    const std::unique_ptr<uint32_t[]> colors =
        blended ? ReadPortPixels(to) : std::unique_ptr<uint32_t[]>(new (std::nothrow) uint32_t[count]);
    const std::unique_ptr<uint8_t[]> mask(masked ? new (std::nothrow) uint8_t[maskRow * size_t(height)]() : nullptr);
    if (!colors || (masked && !mask)) return kErrNoMemory;
    for (int32_t v = 0; v < height; v++) {
        const uint8_t* row = buffer + int64_t{height - 1 - v} * rowBytes;
        for (int32_t h = 0; h < width; h++, row += 4) {
            uint32_t& pixel = colors[size_t(v) * size_t(width) + size_t(h)];
            const uint32_t color = ColorOf(row, operation == kWriteNative);
            pixel = blended ? BlendedColor(pixel, color, row[3]) : color;
            // The leftmost pixel is the highest bit of its byte: h 10 sets 0x20 in byte 1. An
            // alpha of 1 counts as much as 255.
            if (masked && row[3]) mask[size_t(v) * maskRow + size_t(h / 8)] |= static_cast<uint8_t>(0x80 >> h % 8);
        }
    }
    const Rect all = {0, 0, static_cast<int16_t>(height), static_cast<int16_t>(width)};
    const unsigned long pixmap = MakeHostPixmap({reinterpret_cast<const uint8_t*>(colors.get()), width, height, 32},
                                                all, width, height, HostDepth(gPort.depth));
    const unsigned long stencil = masked ? MakeHostPixmap({mask.get(), width, height, 1}, all, width, height, 1) : 0;
    DrawHostPixmap(pixmap, stencil, to);
    // A blended result contains the ground of this moment and would be wrong over another, so it
    // isn't kept. Pixmaps that are kept belong to the record from here on; others are freed at
    // once.
    if (record && !(record->flags & kKeepNothing) && !blended) {
        record->keptPixmap = pixmap;
        record->keptMask = stencil;
        record->keptWidth = width;
        record->keptHeight = height;
    } else {
        IFreeHostPixmap(pixmap);
        IFreeHostPixmap(stencil);
    }
    return kErrNone;
}

// Doesn't mix with the page itself but passes the alpha on in the top byte: red with alpha 128
// becomes 0x80FF0000 if blended, and 0xFFFF0000 if masked or plainly written.
MgErr Print(const Rect& r, const uint8_t* buffer, int32_t operation, int32_t rowBytes) {
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    const std::unique_ptr<uint32_t[]> pixels(new (std::nothrow) uint32_t[size_t(width) * size_t(height)]);
    if (!pixels) return kErrNoMemory;
    uint32_t* pixel = pixels.get();
    for (int32_t v = 0; v < height; v++) {
        const uint8_t* from = buffer + int64_t{height - 1 - v} * rowBytes;
        for (int32_t h = 0; h < width; h++, from += 4) {
            const uint32_t alpha = operation == kWriteBlended  ? from[3]
                                   : operation == kWriteMasked ? (from[3] ? 255u : 0u)
                                                               : 255u;
            *pixel++ = (ColorOf(from, operation == kWriteNative) & 0xFFFFFF) | alpha << 24;
        }
    }
    IDrawPixels({reinterpret_cast<const uint8_t*>(pixels.get()), width, height, 32}, nullptr, true, &r, 0, 0xFFFFFF);
    return kErrNone;
}

}  // namespace

MgErr IMesaBuffer(const Rect* r, uint8_t* buffer, int32_t operation, int32_t rowBytes, RenderBuffer* record) {
    if (gPort.depth == 1) return kErrCannotDraw;
    // Stands before the test of the rectangle, so r may be null when pixmaps are freed.
    if (operation == kFreeKeptPixmaps) {
        if (record) FreeKept(record);
        return kErrNone;
    }
    if (operation == 7 || operation == 8) return kErrBadArg;
    // Unlike 7 and 8, other unknown values are only logged, and the caller sees success.
    if (operation < kWriteBuffer || operation > kReadNative) {
        DbgMsg(kDWarnInternal) << "Tried an unknown IMesaBuffer operation, what are you doing here?!?!";
        return kErrNone;
    }
    if (!r || DEmptyRect(r)) return kErrNone;
    const bool reads = operation == kReadBuffer || operation == kReadNative;
    if (gPort.kind == kPrintPageImage && !reads) return Print(*r, buffer, operation, rowBytes);
    // Without a drawable, a read still fills the buffer, with zeros in all four bytes, and a write
    // does nothing. Both count as success.
    if (!gPort.drawable) {
        DbgMsg(kDPrintf) << "IMesaBuffer called with no gPort.drawable";
        for (int32_t v = 0; reads && v < RectHeight(r); v++)
            memset(buffer + int64_t{v} * rowBytes, 0, size_t(RectWidth(r)) * 4);
        return kErrNone;
    }
    if (reads) return Read(DMapRectToOS(r), buffer, rowBytes, operation == kReadNative);
    // With a record the whole rectangle is written, not just the part within the clip, since the
    // kept pixmap must serve later draws of this size.
    if (record) return Write(DMapRectToOS(r), buffer, operation, rowBytes, record);
    Rect seen;  // the part that can be seen is enough
    if (!DSectRect(r, &gPort.clip, &seen)) return kErrNone;
    // The buffer begins at the lower left corner, so the hidden rows below and pixels at the left
    // are skipped: if seen ends 10 rows higher and starts 5 pixels further right, that is 10 rows
    // and 20 bytes.
    buffer += int64_t{r->bottom - seen.bottom} * rowBytes + (seen.left - r->left) * 4;
    return Write(DMapRectToOS(&seen), buffer, operation, rowBytes, nullptr);
}

MgErr IDrawRenderBuffer(const Rect* r, uint8_t* buffer, int32_t operation, RenderBuffer* record) {
    const int32_t width = r ? RectWidth(r) : 0, height = r ? RectHeight(r) : 0, rowBytes = width * 4;
    const bool exported = DGetOutputMode() == 2 || DGetOutputMode() == 6;
    // The frame must be thinner than half of each side: at width 10, 4 will do and 5 won't. A null
    // r makes both sides 0, which fails this test, so r and record can be used without checks
    // below.
    const bool frame = !exported && operation != kFreeKeptPixmaps && record &&
                       record->flags & (kFrameOnly | kFrameAndInside) && record->frameWidth < width / 2 &&
                       record->frameHeight < height / 2;
    if (!frame) return IMesaBuffer(r, buffer, operation, rowBytes, record);

    const int16_t w = static_cast<int16_t>(record->frameWidth), h = static_cast<int16_t>(record->frameHeight);
    // The pixel just within the frame's lower left corner stands for the whole inside. With a
    // frame of 3 by 3 it is pixel 4 of row 4, counted from 0.
    const uint8_t* inside = buffer + int64_t{h + 1} * rowBytes + (w + 1) * 4;
    const bool writes = operation == kWriteBuffer || operation == kWriteMasked;
    if (writes && record->flags & kFrameAndInside && w + 1 < width && h + 1 < height && inside[3]) {
        Rect middle = *r;
        DInsetRect(&middle, w, h);
        DSelectNormPen(ColorOf(inside, false), 0);
        if (!DEmptyRect(&middle)) DPaintRect(&middle);
    }
    const Rect strips[] = {
        {r->top, r->left, r->bottom, static_cast<int16_t>(r->left + w)},
        {r->top, static_cast<int16_t>(r->right - w), r->bottom, r->right},
        {r->top, r->left, static_cast<int16_t>(r->top + h), r->right},
        {static_cast<int16_t>(r->bottom - h), r->left, r->bottom, r->right},
    };
    for (const Rect& strip : strips) {
        // Each strip starts at its own lower left corner but keeps the row length of the whole
        // buffer. In a rectangle 100 high, a top strip of 5 starts 95 rows up.
        uint8_t* start = buffer + int64_t{r->bottom - strip.bottom} * rowBytes + (strip.left - r->left) * 4;
        // The strips get no record, as it has room for one picture only. The first error ends the
        // drawing, with earlier strips already done.
        if (MgErr err = IMesaBuffer(&strip, start, operation, rowBytes, nullptr)) return err;
    }
    return kErrNone;
}
