// Decompresses the image data of a GIF frame into packed pixels, the first one in the most significant bits.
#pragma once
#include "mgcore/MgTypes.h"

struct GIFRowLayout {
    uint32_t depth;          // bits per pixel of the frame: 1, 2, 4 or 8
    uint32_t exactRowBytes;  // only the bytes that hold pixels
    uint32_t rowBytes;       // also the fill byte that makes them even
};
GIFRowLayout GIFGetRowLayout(uint16_t width, uint32_t depth);
uint64_t GIFFrameBytes(uint16_t width, uint16_t height, uint32_t depth);  // up to 4 GB, whatever the file's size

class GIFDecoder {  // Each frame needs a decoder of its own.
public:
    // Clears the output, which is borrowed and has GIFFrameBytes of the larger depth. Answers kErrBadArg for a minimum
    // code size that GIF doesn't have; such a decoder takes no data.
    MgErr Initialize(uint8_t minimumCodeSize, uint8_t* output, uint16_t width, uint16_t height, bool interlaced,
                     uint32_t depth, uint32_t otherDepth);
    // Codes may continue in the next block. Codes that cannot be right end the block, and pixels behind the frame's end
    // are dropped, both without an error.
    MgErr DecodeBlock(const uint8_t* data, size_t length);

private:
    static constexpr uint32_t kMaxCodes = 4096;
    static constexpr uint32_t kMaxCodeSize = 12;
    struct String {  // the pixels of the string `prefix`, then the pixel `last`
        uint16_t prefix;
        uint16_t length;
        uint8_t first;
        uint8_t last;
    };
    void ClearTable();
    bool TakeCode(uint32_t code);  // false ends the block
    void PutString(uint32_t code);
    void PutPixels(const uint8_t* pixels, uint32_t count);  // the pixels must fit in the row
    void NextRow();

    uint32_t m_codeSize = 0;  // in bits; 0 before Initialize
    uint32_t m_clearCode = 0;
    uint32_t m_nextCode = 0;     // the code that the next string gets
    int32_t m_previous = -1;     // the last code that gave pixels; -1 behind a clear code
    uint32_t m_bits = 0;         // bits that were read and not yet used, the next code lowest
    uint32_t m_bitCount = 0;
    uint8_t* m_output = nullptr;
    GIFRowLayout m_layout = {};
    uint32_t m_width = 0, m_height = 0;
    uint32_t m_column = 0, m_row = 0;  // place of the next pixel; behind the last row when the frame is full
    uint32_t m_pass = 0;
    bool m_interlaced = false;
    String m_table[kMaxCodes];
    uint8_t m_string[kMaxCodes];  // the string that is being written; none is longer
};
