// Writes MNG files whose frames each show a whole image.
//
//     u32 length | type | data | u32 checksum of type and data                          all numbers are big-endian
//     MHDR u32 width, height, ticks a second, layers, frames, playing time, what the file has in it
//     TERM u8 3: again from the start | u8 then the last frame stays | u32 delay | u32 how often; 7FFFFFFF: for ever
//     FRAM u8 3: on a clear ground | u8 0: no name | u8 2: the delay | u8 0, 0, 0: nothing else | u32 ticks
//     those of a PNG file, without its first 8 bytes | and so on | MEND
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class MNGWriter {
public:
    struct Header {
        uint32_t width, height, frames, times;  // times: how often it is played; 0: for ever
        bool isTransparent;
    };
    explicit MNGWriter(const Header& header);
    MgErr Add(const uint32_t* pixels, uint32_t delayMs);  // pixels: alpha in the highest bits, then red
    std::string Finish();

private:
    const Header m_header;
    std::string m_file;
};
