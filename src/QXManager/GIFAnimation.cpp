// The frames are unpacked when the file is read, and drawn one over the other as their time comes.
#include "QXManager/GIFAnimation.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "QXManager/AnimationPriv.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Fonts.h"
#include "QXManager/GIFDecoder.h"
#include "QXManager/GIFReader.h"
#include "QXManager/MNGWriter.h"
#include "QXManager/Pixels.h"
#include "QXManager/TextRecord.h"
#include "windows/Windows.h"

namespace {

constexpr uint64_t kMostPixels = uint64_t{1} << 27;    // of all frames together; files can claim any size
// That is 1.5 bytes for 4095 pixels, so 4095 / 1.5 = 2730 for each byte.
constexpr uint64_t kPixelsInByte = 2730;               // a code of 12 bits stands for up to 4095 pixels
constexpr uint64_t kModestPixels = 1 << 22;            // a canvas of this size is accepted even if the file is small
enum Disposal : uint8_t { kClear = 2, kRestore = 3 };  // what happens to a frame before the next one is drawn

// Pixels are indexes into colors, which holds 0xRRGGBB without alpha; Compose adds the alpha when
// it draws.
struct Frame {
    GIFControl control = {};
    GIFImage place = {};
    uint32_t colors[256] = {};
    std::vector<uint8_t> pixels;  // one byte each, in rows of rowBytes
    uint32_t rowBytes = 0;
};

// Collects the frames while GIFReader runs. The parts of a frame arrive one by one and gather in
// next: first its control, then place and colours, then pixels. A finished frame moves to frames,
// and next is emptied so that a control block counts for one frame only. Afterwards the animations
// share the contents as const.
struct Contents final : GIFStrategy {
    MgErr ScreenDescriptor(const GIFScreen& s) override {
        screen = s;
        return kErrNone;
    }
    MgErr GlobalColorTable(const uint8_t* rgb, uint32_t length) override {
        return SetColors(globalColors, rgb, std::min(length / 3, 256u));
    }
    MgErr GraphicControl(const GIFControl& control, uint32_t) override {
        next.control = control;
        hasTransparency |= control.transparent;
        return kErrNone;
    }
    MgErr ImageDescriptor(const GIFImage& image, uint32_t) override {
        next.place = image;
        // Each frame begins with a copy of the global colours. A local table overwrites them from
        // entry 0 on, and entries behind its end keep the global ones.
        std::copy_n(globalColors, 256, next.colors);
        return kErrNone;
    }
    MgErr LocalColorTable(const uint8_t* rgb, uint8_t bits, uint32_t) override {
        // SetColors checks no bounds, so bits may be 8 at most: 1 << 8 fills all 256 entries.
        return SetColors(next.colors, rgb, 1u << bits);
    }
    MgErr ImageDataBegin(uint8_t minimumCodeSize, uint32_t) override {
        const GIFImage& p = next.place;
        // Counts the pixels over all frames, before anything is allocated. A file of 100 bytes may
        // unpack to 273,000 pixels; a frame of 600 x 600 needs 360,000 and is refused. The refusal
        // is also kept in error, which NewGIFAnimation looks at after the run.
        pixelCount += uint64_t{p.width} * p.height;
        decoder.reset();
        if (pixelCount > std::min(kMostPixels, fileSize * kPixelsInByte)) return error = kErrNoMemory;
        next.rowBytes = GIFGetRowLayout(p.width, 8).rowBytes;
        next.pixels.assign(GIFFrameBytes(p.width, p.height, 8), 0);
        decoder = std::make_unique<GIFDecoder>();
        // The decoder writes straight into next.pixels, which therefore must not be resized until
        // the data ends. Pixels that it doesn't reach keep index 0.
        return decoder->Initialize(minimumCodeSize, next.pixels.data(), p.width, p.height, p.interlaced, 8, 8);
    }
    MgErr ImageDataBlock(const uint8_t* data, uint8_t length, uint32_t) override {
        return decoder ? decoder->DecodeBlock(data, length) : kErrNoMemory;
    }
    MgErr ImageDataEnd(uint32_t, MgErr) override {
        // Without a decoder the frame was refused, and it is dropped. Otherwise it is kept
        // whatever error is passed in, with the pixels unpacked so far. Moving the vector leaves
        // its buffer in place.
        if (decoder) frames.push_back(std::move(next));
        next = {};
        return kErrNone;
    }
    // Draws a frame of text. Its colour table has the two colours of the text; pixels beside the letters have the
    // second one.
    MgErr PlainText(const GIFPlainText& p, UHandle text, size_t length, uint32_t) override {
        const Rect r = {0, 0, static_cast<int16_t>(p.height), static_cast<int16_t>(p.width)};
        pixelCount += uint64_t{p.width} * p.height;
        // Text that can't be drawn is left out without an error, so the other frames still play.
        // Its pixels have been added to the count all the same.
        if (pixelCount > kModestPixels || DEmptyRect(&r) || !text || !gPort.image) return kErrNone;
        next.place = {p.left, p.top, p.width, p.height, false, false, false, 0};
        next.colors[0] = globalColors[p.textIndex];
        next.colors[1] = globalColors[p.backgroundIndex];
        next.rowBytes = GIFGetRowLayout(p.width, 8).rowBytes;
        // Starts with index 1, the background, everywhere; DrawText then sets the pixels of
        // letters to 0.
        next.pixels.assign(GIFFrameBytes(p.width, p.height, 8), 1);
        if (DrawText(r, *text, static_cast<int32_t>(length), p.cellHeight)) frames.push_back(std::move(next));
        next = {};
        return kErrNone;
    }
    // Draws the text black on white in a pixmap of its own, reads that back and makes two colours
    // of it. False means that there are no pixels to use, and the caller drops the frame.
    bool DrawText(const Rect& r, const uint8_t* text, int32_t length, uint8_t cellHeight) {
        int32_t image = 0;
        if (ICreatePixmap(gCurWind, &r, 0, &image, 0)) return false;
        // Only the size is taken from the arguments; the zeros for style and weight don't count.
        // The new font has its own reference, given back below.
        const int32_t font = TModifyFont(gStandardFonts.application, nullptr, cellHeight, 0, 0, kChangeSize);
        IPortSave save;
        IOpen(image, &save);
        DSelectNormPen(0xFFFFFF, 0xFFFFFF);
        DPaintRect(&r);
        DDrawTextInRect(&r, 0, text, length, font, kBlackOnWhite, kBlackOnWhite);
        // The pixels must be read while the pixmap is still the open port, so before IClose.
        const std::unique_ptr<uint32_t[]> drawn = ReadPortPixels(r);
        IClose(image, &save);
        TDisposeFont(font);
        IRelease(image);
        const size_t width = static_cast<size_t>(r.right);
        // The lowest byte decides: 0x7F still belongs to a letter, 0x80 to the background. Rows in
        // next.pixels may be longer than the width: with a width of 10 and rowBytes of 12, i = 23
        // is row 2, column 3, at byte 27.
        for (size_t i = 0; drawn && i < width * static_cast<size_t>(r.bottom); i++)
            if ((drawn[i] & 0xFF) < 0x80) next.pixels[i / width * next.rowBytes + i % width] = 0;
        return drawn != nullptr;
    }
    MgErr Application(const uint8_t* name, UHandle data, size_t length, uint32_t) override {
        // The count follows one other byte, low byte first: 1, 5, 0 gives 5 repetitions.
        if (length >= 3 && !memcmp(name, "NETSCAPE2.0", 11)) loops = (*data)[1] | (*data)[2] << 8;
        return kErrNone;
    }
    static MgErr SetColors(uint32_t* colors, const uint8_t* rgb, uint32_t count) {
        for (uint32_t i = 0; i < count; i++, rgb += 3)
            colors[i] = uint32_t{rgb[0]} << 16 | uint32_t{rgb[1]} << 8 | rgb[2];
        return kErrNone;
    }

    // The colour of the empty canvas: the one that the file names, or none when a frame is transparent.
    uint32_t Ground() const {
        // 0 is fully transparent, unlike opaque black, which is 0xFF000000. One transparent
        // control block anywhere in the file is enough for that.
        return hasTransparency || !screen.hasColorTable ? 0 : 0xFF000000 | globalColors[screen.backgroundIndex];
    }

    GIFScreen screen = {};
    bool hasTransparency = false;
    uint32_t globalColors[256] = {};
    std::vector<Frame> frames;
    int32_t loops = 0;  // repetitions after the first time; 0, and a file that doesn't say: for ever
    Frame next;
    std::unique_ptr<GIFDecoder> decoder;
    uint64_t pixelCount = 0, fileSize = 0;
    MgErr error = kErrNone;
};

// Plays the contents on a canvas of 32-bit pixels. Between calls the canvas shows frame m_frame,
// drawn over what the earlier ones left. Advance clears up after that frame, steps on and calls
// Compose; Delay tells how long the present frame stays. The contents must have at least one
// frame, because the constructor already composes the first.
class GIFAnimation final : public CanvasAnimation {
public:
    explicit GIFAnimation(std::shared_ptr<const Contents> contents)
        : m_contents(std::move(contents)), m_ground(m_contents->Ground()), m_loopsLeft(m_contents->loops) {
        m_width = std::max<int32_t>(m_contents->screen.width, 1);
        m_height = std::max<int32_t>(m_contents->screen.height, 1);
        m_canvas.assign(size_t(m_width) * size_t(m_height), m_ground);
        Compose();
    }

private:
    const Frame& Current() const { return m_contents->frames[m_frame]; }
    // Delays in the file are hundredths of a second, so 7 becomes 70 ms, unless LeastFrameDelay
    // asks for more.
    int32_t Delay() const override {
        const bool last = m_frame + 1 == m_contents->frames.size();
        if (m_contents->frames.size() == 1 || (last && m_loopsLeft < 0)) return kForever;
        return static_cast<int32_t>(std::max(Current().control.delay * 10, LeastFrameDelay()));
    }
    // Calls the function with each pixel of the canvas that the frame covers, and the frame's pixel there.
    template <class F>
    void ForPixels(const Frame& frame, F function) {
        const GIFImage& p = frame.place;
        // Cuts off what reaches over the canvas: on a width of 100, a frame at 90 that is 20 wide
        // fills columns 90 to 99 from its own columns 0 to 9. A frame wholly outside calls
        // nothing.
        const int32_t right = std::min<int32_t>(p.left + p.width, m_width),
                      bottom = std::min<int32_t>(p.top + p.height, m_height);
        for (int32_t v = p.top; v < bottom; v++)
            for (int32_t h = p.left; h < right; h++)
                function(m_canvas[size_t(v) * size_t(m_width) + size_t(h)],
                         frame.pixels[size_t(v - p.top) * frame.rowBytes + size_t(h - p.left)]);
    }
    void Compose() {
        const Frame& frame = Current();
        // The copy must be taken before the frame is drawn, since Advance puts it back.
        if (frame.control.disposal == kRestore) m_before = m_canvas;
        ForPixels(frame, [&](uint32_t& pixel, uint8_t index) {
            if (!frame.control.transparent || index != frame.control.transparentIndex)
                pixel = 0xFF000000 | frame.colors[index];
        });
    }
    void Advance() override {
        const Frame& frame = Current();
        // Clears the frame's whole rectangle, also where its pixels were transparent. This must
        // happen before m_frame moves on.
        if (frame.control.disposal == kClear) ForPixels(frame, [this](uint32_t& pixel, uint8_t) { pixel = m_ground; });
        if (frame.control.disposal == kRestore) m_canvas = m_before;
        if (++m_frame == m_contents->frames.size()) {
            m_frame = 0;
            std::fill(m_canvas.begin(), m_canvas.end(), m_ground);
            // With loops = 2 the count goes 2, 1, then 0, which becomes -1 as the third and last
            // pass begins; Delay then holds its last frame. With loops = 0 it stays 0, and the
            // animation goes on for ever.
            if (m_contents->loops > 0 && --m_loopsLeft == 0) m_loopsLeft = -1;
        }
        Compose();
    }

    size_t CountFrames() const override { return m_contents->frames.size(); }
    std::unique_ptr<CanvasAnimation> CopyFromStart() const override {
        // The copy shares the unpacked frames and has only a canvas and a position of its own.
        return std::make_unique<GIFAnimation>(m_contents);
    }
    // Writes each frame as it looks on the canvas, so the file needn't say how frames make place for each other.
    MgErr MakeMNG(std::string* file) const override {
        const bool moves = CountFrames() > 1;
        MNGWriter writer({uint32_t(m_width), uint32_t(m_height), uint32_t(CountFrames()),
                          !moves              ? 1
                          : m_contents->loops ? uint32_t(m_contents->loops) + 1
                                              : 0,
                          m_contents->hasTransparency});
        // A second animation walks through the frames, so the one on the screen keeps its place.
        GIFAnimation walk(m_contents);
        for (const Frame& frame : m_contents->frames) {
            const uint32_t delayMs = moves ? std::max(frame.control.delay * 10u, 1u) : uint32_t{kForever};
            if (const MgErr err = writer.Add(walk.m_canvas.data(), delayMs)) return err;
            // After the last frame, Advance would only start again with the first.
            if (&frame != &m_contents->frames.back()) walk.Advance();
        }
        *file = writer.Finish();
        return kErrNone;
    }

    // Must stay declared before m_ground and m_loopsLeft, whose initial values are read through
    // it.
    const std::shared_ptr<const Contents> m_contents;
    const uint32_t m_ground;         // the colour where no frame is
    std::vector<uint32_t> m_before;  // the canvas without the current frame, for frames that are taken away again
    size_t m_frame = 0;
    int32_t m_loopsLeft;  // -1: the last frame stays
};

}  // namespace

MgErr NewGIFAnimation(Path path, AnimatedImage** animation) try {
    *animation = nullptr;
    auto contents = std::make_unique<Contents>();
    FExtInfoRec info;
    if (FGetExtendedInfo(path, &info, UINT32_MAX)) return kErrBadArg;
    // Must be set before the reader runs, because ImageDataBegin measures the frames against it.
    contents->fileSize = static_cast<uint64_t>(info.size);
    if (MgErr err = GIFReader(path).Run(*contents)) return err;
    if (contents->error) return contents->error;
    if (contents->frames.empty()) return kErrBadArg;
    // The canvas has its own limit, as small frames may lie on a huge screen. A file of 1,000
    // bytes may have 4,194,304 pixels, one of 10,000 bytes 27,300,000, and none more than
    // kMostPixels.
    const uint64_t most = std::min(kMostPixels, std::max(kModestPixels, contents->fileSize * kPixelsInByte));
    if (uint64_t{contents->screen.width} * contents->screen.height > most || contents->screen.width > INT16_MAX ||
        contents->screen.height > INT16_MAX)
        return kErrBadArg;
    *animation = new GIFAnimation(std::move(contents));
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
