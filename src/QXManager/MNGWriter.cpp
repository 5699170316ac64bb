/*
 * Builds an MNG file in memory, piece by piece. The constructor puts down the signature and the
 * chunks about the whole animation, each Add appends one frame, and Finish closes the file and
 * hands it out, so it is called once and last. The number of frames goes out first, so it must be
 * known beforehand.
 */
#include "QXManager/MNGWriter.h"

#include <utility>
#include <vector>

#include "QXManager/ImageFiles.h"

static std::string Number(uint32_t value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

MNGWriter::MNGWriter(const Header& header) : m_header(header), m_file("\x8AMNG\r\n\x1A\n") {
    constexpr uint32_t kTicks = 1000, kIsSaid = 0x1, kTransparency = 0x8, kForEver = 0x7FFFFFFF;
    PutPNGChunk(&m_file, "MHDR",
                Number(header.width) + Number(header.height) + Number(kTicks) + Number(0) + Number(header.frames) +
                    Number(0) + Number(kIsSaid | (header.isTransparent ? kTransparency : 0)));
    if (header.times != 1)
        PutPNGChunk(&m_file, "TERM",
                    std::string("\3\0", 2) + Number(0) + Number(header.times ? header.times : kForEver));
}

MgErr MNGWriter::Add(const uint32_t* pixels, uint32_t delayMs) {
    constexpr size_t kSignature = 8;
    PutPNGChunk(&m_file, "FRAM", std::string("\3\0\2\0\0\0", 6) + Number(delayMs));
    std::vector<uint32_t> stored(pixels, pixels + size_t{m_header.width} * m_header.height);
    // Puts alpha first in memory on a little-endian host: 0x80FF0000 becomes the bytes 80 FF 00
    // 00.
    for (uint32_t& pixel : stored) pixel = __builtin_bswap32(pixel);
    std::string png;
    const MgErr err = WritePNG(&png, -1, m_header.width, m_header.height, 32,
                               reinterpret_cast<const uint8_t*>(stored.data()), nullptr, 0);
    if (!err) m_file.append(png, kSignature);
    return err;
}

std::string MNGWriter::Finish() {
    PutPNGChunk(&m_file, "MEND", {});
    return std::move(m_file);
}
