/*
 * Turns a number of at most five 7-bit bytes, lowest bits first, into an identity from the image's
 * table, which must have been given.
 */
#include "BIMG/ConsolidationReader.h"

#include "BIMG/ObjectConsolidatorReader.h"

LinkIdentity QXConsolidationReader::ReadIdentity() {
    uint64_t number = 0;
    // Five bytes carry 35 bits, so the sum is kept in 64 and refused above 32.
    for (uint32_t shift = 0; shift < 35; shift += 7) {
        const uint8_t byte = ReadUInt8();
        number |= uint64_t{byte & 0x7Fu} << shift;
        if (byte & 0x80) continue;
        return Status() || number > UINT32_MAX ? LinkIdentity() : m_consolidated->GetIdentity(uint32_t(number));
    }
    SetStatus(kErrPastEnd);
    return {};
}
