// Reads a GIF file block by block and hands each block to a strategy.
#pragma once
#include "qxrt/Files.h"

struct GIFControl {
    uint8_t disposal;
    bool userInput;
    bool transparent;
    uint16_t delay;  // hundredths of a second
    uint8_t transparentIndex;
};
struct GIFImage {
    uint16_t left, top, width, height;
    bool hasColorTable, interlaced, sorted;
    uint8_t colorTableBits;  // 1 to 8
};
struct GIFScreen {
    uint16_t width, height;
    bool hasColorTable, sorted;
    uint8_t colorResolution;  // 1 to 8, like colorTableBits
    uint8_t colorTableBits;
    uint8_t backgroundIndex, pixelAspect;
};
struct GIFPlainText {
    uint16_t left, top, width, height;
    uint8_t cellWidth, cellHeight, textIndex, backgroundIndex;
};

// Takes what a file has. All arguments are valid during the call only. The reader heeds no result but PlainText's, so a
// strategy that has failed must bear the calls that follow. Frames count from 0.
class GIFStrategy {
public:
    virtual ~GIFStrategy() = default;
    virtual MgErr GraphicControl(const GIFControl&, uint32_t /*frame*/) { return kErrNone; }
    virtual MgErr ImageDescriptor(const GIFImage&, uint32_t /*frame*/) { return kErrNone; }
    virtual MgErr ImageDataBegin(uint8_t /*minimumCodeSize*/, uint32_t /*frame*/) { return kErrNone; }
    virtual MgErr LocalColorTable(const uint8_t* /*rgb*/, uint8_t /*bits*/, uint32_t /*frame*/) { return kErrNone; }
    virtual MgErr ImageDataBlock(const uint8_t* /*data*/, uint8_t /*length*/, uint32_t /*block*/) { return kErrNone; }
    virtual MgErr ImageDataEnd(uint32_t /*frame*/, MgErr /*status*/) { return kErrNone; }
    virtual MgErr ScreenDescriptor(const GIFScreen&) { return kErrNone; }
    virtual MgErr GlobalColorTable(const uint8_t* /*rgb*/, uint32_t /*length*/) { return kErrNone; }
    virtual MgErr Comment(UHandle /*text*/, size_t /*length*/, uint32_t /*frame*/) { return kErrNone; }
    virtual MgErr Application(const uint8_t* /*11 bytes*/, UHandle /*data*/, size_t /*length*/, uint32_t /*frame*/) {
        return kErrNone;
    }
    virtual MgErr Header(const char* /*version*/) { return kErrNone; }  // "87a" or "89a"
    virtual MgErr EndOfStream() { return kErrNone; }
    virtual MgErr PlainText(const GIFPlainText&, UHandle /*text*/, size_t /*length*/, uint32_t /*frame*/) {
        return kErrNone;
    }
};

class GIFInfo final : public GIFStrategy {  // only counts the frames
public:
    uint32_t FrameCount() const { return m_frameCount; }
    bool HasTransparency() const { return m_transparent; }
    MgErr GraphicControl(const GIFControl& control, uint32_t frame) override;
    MgErr ImageDescriptor(const GIFImage& image, uint32_t frame) override;

private:
    uint32_t m_frameCount = 0;
    bool m_transparent = false;
};

class GIFReader {
public:
    explicit GIFReader(Path path);  // if the file cannot be opened, Run says so
    ~GIFReader();
    GIFReader(const GIFReader&) = delete;
    GIFReader& operator=(const GIFReader&) = delete;
    // Reads the file from its start. A damaged block is an error only when no frame came before it.
    MgErr Run(GIFStrategy& strategy);

private:
    struct Text;  // the data of an extension
    MgErr Read(void* buffer, int32_t count);
    MgErr SeekTo(uint64_t position);
    MgErr ReadText(Text* text);
    MgErr ReadBlock(GIFStrategy& strategy, uint8_t introducer);
    MgErr ReadControl(GIFStrategy& strategy);
    MgErr ReadPlainText(GIFStrategy& strategy);
    MgErr ReadImage(GIFStrategy& strategy, uint8_t separator);

    File m_file = nullptr;
    uint64_t m_position = 0;
    uint32_t m_frame = 0;
};
