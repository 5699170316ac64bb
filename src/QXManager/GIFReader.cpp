/*
 * Walks through a GIF file from its header to the closing ';' and passes each part to a
 * GIFStrategy as it is read. Run handles the header, the screen and the global colours, then lets
 * ReadBlock choose a reader by introducer and label. Read and SeekTo keep m_position in step with
 * the file, which ReadText needs to go over its data twice. m_frame numbers images and plain texts
 * alike and rises only after one was accepted, so a control block carries the number of the frame
 * that follows it.
 */
#include "QXManager/GIFReader.h"

#include <cstring>

#include "mgcore/MemoryManager.h"
#include "qxrt/Files.h"

// File:   "GIF87a" or "GIF89a" | screen | global colours | blocks | ';'
// Block:  ',' image, or '!' and a label: 0x01 plain text, 0xF9 control of the next image, 0xFE comment,
//         0xFF application
// Data:   any number of: u8 length, not 0 | the bytes; then a 0. Numbers are little-endian.

struct GIFReader::Text {
    AutoDSHandle<> handle;
    size_t length = 0;
};

namespace {

uint16_t U16(const uint8_t* bytes) {
    return static_cast<uint16_t>(bytes[0] | bytes[1] << 8);
}
uint8_t TableBits(uint8_t flags) {
    return static_cast<uint8_t>((flags & 7) + 1);
}

}  // namespace

MgErr GIFInfo::GraphicControl(const GIFControl& control, uint32_t) {
    m_transparent |= control.transparent;
    return kErrNone;
}

MgErr GIFInfo::ImageDescriptor(const GIFImage&, uint32_t frame) {
    // Counts an image as soon as its descriptor is read, even if its data fail later. Plain texts
    // use up numbers too: image, text, image gives 3.
    m_frameCount = frame + 1;
    return kErrNone;
}

GIFReader::GIFReader(Path path) {
    // A null m_file makes SeekTo, and with it Run, answer kErrBadArg.
    if (FIsNotRegularFile(path) || FMOpen(&m_file, path, kOpenReadOnly, kDenyNeither)) m_file = nullptr;
}

GIFReader::~GIFReader() {
    if (m_file) FMClose(m_file);
}

MgErr GIFReader::Read(void* buffer, int32_t count) {
    if (!m_file) return kErrBadArg;
    uint32_t countRead = 0;
    const MgErr err = FMRead(m_file, count, &countRead, buffer);
    m_position += countRead;
    return err;
}

MgErr GIFReader::SeekTo(uint64_t position) {
    if (!m_file) return kErrBadArg;
    if (MgErr err = FMSeek64(m_file, static_cast<int64_t>(position), kFromStart)) return err;
    m_position = position;
    return kErrNone;
}

MgErr GIFReader::Run(GIFStrategy& strategy) {
    uint8_t head[6], screen[7], colors[3 * 256];
    if (SeekTo(0) || Read(head, sizeof head)) return kErrBadArg;
    if (std::memcmp(head, "GIF87a", 6) && std::memcmp(head, "GIF89a", 6)) return kErrBadArg;
    strategy.Header(head[4] == '7' ? "87a" : "89a");

    if (Read(screen, sizeof screen)) return kErrBadArg;
    const uint8_t flags = screen[4], bits = TableBits(flags);
    strategy.ScreenDescriptor({U16(screen), U16(screen + 2), (flags & 0x80) != 0, (flags & 8) != 0,
                               TableBits(flags >> 4), bits, screen[5], screen[6]});
    if (flags & 0x80) {
        // At most 3 << 8 = 768 bytes, the size of colors; 3 bits mean 8 colours in 24 bytes.
        if (Read(colors, 3 << bits)) return kErrBadArg;
        strategy.GlobalColorTable(colors, 3u << bits);
    }

    m_frame = 0;
    MgErr err;
    uint8_t introducer = 0;
    while (!(err = Read(&introducer, 1)) && introducer != ';')
        if ((err = ReadBlock(strategy, introducer))) break;
    // Also called after a damaged block, but not when the header, the screen or the global colours
    // could not be read.
    strategy.EndOfStream();
    return m_frame ? kErrNone : err;
}

MgErr GIFReader::ReadBlock(GIFStrategy& strategy, uint8_t introducer) {
    // Whatever is not '!' goes to ReadImage, which refuses all but ','.
    if (introducer != '!') return ReadImage(strategy, introducer);
    uint8_t label = 0, application[12];  // the name follows its length, which is always 11
    Text text;
    if (MgErr err = Read(&label, 1)) return err;
    switch (label) {
        case 0x01:
            return ReadPlainText(strategy);
        case 0xF9:
            return ReadControl(strategy);
        case 0xFE:
            if (MgErr err = ReadText(&text)) return err;
            strategy.Comment(text.handle.Get(), text.length, m_frame);
            return kErrNone;
        case 0xFF:
            if (MgErr err = Read(application, sizeof application)) return err;
            if (MgErr err = ReadText(&text)) return err;
            strategy.Application(application + 1, text.handle.Get(), text.length, m_frame);
            return kErrNone;
        default:
            return kErrBadArg;
    }
}

// Reads the data of an extension. Memory is taken only for as much as the file has.
MgErr GIFReader::ReadText(Text* text) {
    // The first pass adds up the lengths and seeks over the bytes, the second reads them into the
    // handle without the lengths: blocks of 255 and 10 bytes become one piece of 265.
    const uint64_t start = m_position;
    uint8_t length = 0;
    for (;; text->length += length) {
        if (Read(&length, 1)) return kErrBadArg;
        if (!length) break;
        if (SeekTo(m_position + length)) return kErrBadArg;
    }
    text->handle.Reset(DSNewHandle(text->length));
    if (!text->handle) return kErrNoMemory;
    if (MgErr err = SeekTo(start)) return err;
    for (size_t done = 0;; done += length) {
        if (MgErr err = Read(&length, 1)) return err;
        if (length > text->length - done) return kErrBadArg;  // another program has just changed the file
        if (!length) return done == text->length ? kErrNone : kErrBadArg;
        if (MgErr err = Read(*text->handle + done, length)) return err;
    }
}

MgErr GIFReader::ReadPlainText(GIFStrategy& strategy) {
    uint8_t b[13];  // 0 length, 12 | 1 left | 3 top | 5 width | 7 height | 9 cell width, height | 11 colours
    Text text;
    if (MgErr err = Read(b, sizeof b)) return err;
    if (b[0] != 12) return kErrBadArg;
    if (MgErr err = ReadText(&text)) return err;
    const GIFPlainText place = {U16(b + 1), U16(b + 3), U16(b + 5), U16(b + 7), b[9], b[10], b[11], b[12]};
    // The one answer of a strategy that stops the reader; the frame number is not used up then.
    if (MgErr err = strategy.PlainText(place, text.handle.Get(), text.length, m_frame)) return err;
    m_frame++;
    return kErrNone;
}

MgErr GIFReader::ReadControl(GIFStrategy& strategy) {
    uint8_t b[6];  // 0 length, 4 | 1 flags | 2 delay | 4 transparent index | 5 end
    if (MgErr err = Read(b, sizeof b)) return err;
    if (b[0] != 4) return kErrBadArg;
    // Flags of 0x09 mean disposal 2 and a transparent index, without user input.
    strategy.GraphicControl({static_cast<uint8_t>(b[1] >> 2 & 7), (b[1] & 2) != 0, (b[1] & 1) != 0, U16(b + 2), b[4]},
                            m_frame);
    return kErrNone;
}

MgErr GIFReader::ReadImage(GIFStrategy& strategy, uint8_t separator) {
    uint8_t b[9], data[3 * 256];  // 0 left | 2 top | 4 width | 6 height | 8 flags
    if (separator != ',' || Read(b, sizeof b)) return kErrBadArg;
    const uint8_t flags = b[8], bits = TableBits(flags);
    strategy.ImageDescriptor({U16(b), U16(b + 2), U16(b + 4), U16(b + 6), (flags & 0x80) != 0, (flags & 0x40) != 0,
                              (flags & 0x20) != 0, bits},
                             m_frame);
    if (flags & 0x80) {
        // The same buffer serves for the colour table and then for each block, which has at most
        // 255 bytes.
        if (Read(data, 3 << bits)) return kErrBadArg;
        strategy.LocalColorTable(data, bits, m_frame);
    }
    uint8_t minimumCodeSize = 0, length = 0;
    if (MgErr err = Read(&minimumCodeSize, 1)) return err;
    strategy.ImageDataBegin(minimumCodeSize, m_frame);

    MgErr err;
    uint32_t blocks = 0;
    // Ends at the empty block or at a read that fails; a block that was read only in part is not
    // handed over.
    while (!(err = Read(&length, 1)) && length && !(err = Read(data, length)))
        strategy.ImageDataBlock(data, length, blocks++);
    if (blocks) err = kErrNone;  // a frame that is cut short is shown as far as it goes
    // The strategy is told of the end on an error too. An error is left only when no whole block
    // was read, and the frame number then stays unused.
    strategy.ImageDataEnd(m_frame, err);
    if (!err) m_frame++;
    return err;
}
