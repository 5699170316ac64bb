/*
 * Decodes the LZW codes of one GIF frame into rows of packed pixels. Initialize sets the row
 * layout and the strings of a single pixel; then DecodeBlock takes the data blocks in file order
 * and cuts them into codes. TakeCode extends the string table and passes the code to PutString,
 * which splits the string at row ends, where NextRow picks the row to go on with. The bit buffer,
 * the table and the place in the frame last from block to block.
 */
#include "QXManager/GIFDecoder.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"

GIFRowLayout GIFGetRowLayout(uint16_t width, uint32_t depth) {
    if (depth < 1 || depth > 8) DbgMsg(kDPrintf) << "invalid image depth";
    const uint32_t stored = depth == 1 || depth == 2 ? depth : depth == 3 || depth == 4 ? 4 : 8;
    // For 5 pixels of depth 3, 4 bits are stored for each: 20 bits fill 3 bytes, and the row takes
    // 4.
    const uint32_t exact = (width * stored + 7) / 8;
    return {stored, exact, (exact + 1) & ~1u};
}

uint64_t GIFFrameBytes(uint16_t width, uint16_t height, uint32_t depth) {
    return uint64_t{GIFGetRowLayout(width, depth).rowBytes} * height;
}

MgErr GIFDecoder::Initialize(uint8_t minimumCodeSize, uint8_t* output, uint16_t width, uint16_t height, bool interlaced,
                             uint32_t depth, uint32_t otherDepth) {
    // Stays 0 if the code size is refused, so that DecodeBlock then takes no data.
    m_codeSize = 0;
    if (minimumCodeSize < 2 || minimumCodeSize > 8) return kErrBadArg;
    m_layout = GIFGetRowLayout(width, std::max(depth, otherDepth));
    m_output = output;
    m_width = width;
    m_height = width ? height : 0;
    m_interlaced = interlaced;
    m_column = m_row = m_pass = 0;
    m_bits = m_bitCount = 0;
    if (m_height) std::memset(output, 0, size_t{m_layout.rowBytes} * m_height);

    m_clearCode = 1u << minimumCodeSize;
    // Pixel values are cut to the depth, since PutPixels would OR higher bits into the
    // neighbouring pixels.
    const uint32_t pixelMask = (1u << m_layout.depth) - 1;
    for (uint32_t code = 0; code < m_clearCode; ++code) {
        const uint8_t pixel = static_cast<uint8_t>(code & pixelMask);
        m_table[code] = {0, 1, pixel, pixel};
    }
    ClearTable();
    return kErrNone;
}

void GIFDecoder::ClearTable() {
    // Old strings are not erased; TakeCode refuses codes above m_nextCode. With a clear code of 4
    // the next code is 6, and codes have 3 bits.
    m_nextCode = m_clearCode + 2;  // the end code lies between the two
    m_codeSize = 1;
    while (m_nextCode > 1u << m_codeSize) ++m_codeSize;
    m_previous = -1;
}

MgErr GIFDecoder::DecodeBlock(const uint8_t* data, size_t length) {
    if (!m_codeSize) return kErrBadArg;
    const uint8_t* const end = data + length;
    for (;;) {
        for (; m_bitCount < m_codeSize; m_bitCount += 8) {
            if (data == end) return kErrNone;
            m_bits |= uint32_t{*data++} << m_bitCount;
        }
        const uint32_t code = m_bits & ((1u << m_codeSize) - 1);
        m_bits >>= m_codeSize;
        m_bitCount -= m_codeSize;
        if (!TakeCode(code)) return kErrNone;
    }
}

bool GIFDecoder::TakeCode(uint32_t code) {
    if (code == m_clearCode) {
        ClearTable();
        return true;
    }
    if (code == m_clearCode + 1) return false;
    if (code > m_nextCode) {
        DbgMsg(kDPrintf) << "tableSize = " << m_nextCode << " and curCode = " << code;
        return false;
    }
    if (m_previous < 0) {
        if (code > m_clearCode) return false;
    } else if (m_nextCode < kMaxCodes) {
        // A code may stand for the string that is being made: the previous one followed by its own first pixel.
        const String& previous = m_table[m_previous];
        const uint8_t last = code == m_nextCode ? previous.first : m_table[code].first;
        m_table[m_nextCode++] = {static_cast<uint16_t>(m_previous), static_cast<uint16_t>(previous.length + 1),
                                 previous.first, last};
        // The code that is read next may be m_nextCode itself, so the size grows as soon as that
        // needs another bit: at 8, from 3 bits to 4. A full table stays at 12.
        if (m_nextCode == 1u << m_codeSize && m_codeSize < kMaxCodeSize) ++m_codeSize;
    }
    PutString(code);
    m_previous = static_cast<int32_t>(code);
    return true;
}

void GIFDecoder::PutString(uint32_t code) {
    uint32_t left = m_table[code].length;
    // Prefixes lead from the last pixel to the first, so the string is filled from its end.
    for (uint32_t i = left; i--; code = m_table[code].prefix) m_string[i] = m_table[code].last;
    for (const uint8_t* pixels = m_string; left && m_row < m_height;) {
        const uint32_t count = std::min(left, m_width - m_column);
        PutPixels(pixels, count);
        pixels += count;
        left -= count;
        m_column += count;
        if (m_column == m_width) NextRow();
    }
}

void GIFDecoder::PutPixels(const uint8_t* pixels, uint32_t count) {
    uint8_t* const row = m_output + size_t{m_row} * m_layout.rowBytes;
    if (m_layout.depth == 8) {
        std::memcpy(row + m_column, pixels, count);
        return;
    }
    uint32_t bit = m_column * m_layout.depth;  // pixels are ORed in: each is written once, into cleared bytes
    for (; count--; bit += m_layout.depth)
        row[bit / 8] |= static_cast<uint8_t>(*pixels++ << (8 - m_layout.depth - bit % 8));
}

void GIFDecoder::NextRow() {
    // Of 8 rows the order is 0, 4, 2, 6, 1, 3, 5, 7. Passes without a row in a low frame are
    // skipped: 2 rows come as 0, 1.
    static constexpr struct { uint8_t first, step; } kPasses[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
    m_column = 0;
    m_row += m_interlaced ? kPasses[m_pass].step : 1;
    while (m_interlaced && m_row >= m_height && m_pass < 3) m_row = kPasses[++m_pass].first;
}
