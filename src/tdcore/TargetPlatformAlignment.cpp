/*
 * Answers layout questions for 64-bit desktop processes from constants, through one shared object
 * without state.
 */
#include "tdcore/TargetPlatformAlignment.h"

#include "mgcore/Numerics.h"

namespace {

class DesktopTargetPlatformAlignment final : public ITargetPlatformAlignment {
public:
    uint32_t GetDataSpaceAlignment() const override { return 64; }
    uint32_t GetMaxDataAlignment() const override { return 8; }
    uint32_t GetPlatformAlignmentMode() const override { return 0; }
    uint32_t GetPointerSize() const override { return 8; }
    // Packs four characters with the first in the lowest byte, which gives 0x34367875.
    uint32_t GetPlatformCode() const override { return 'u' | 'x' << 8 | '6' << 16 | '4' << 24; }
    // A number is aligned to its own size; only the low four bits of the type code choose it.
    uint32_t GetNumericAlignment(uint16_t typeCode) const override { return NumTypeSize(typeCode & 0xF); }
};

}  // namespace

const ITargetPlatformAlignment& GetDesktopTargetPlatformAlignment() {
    static const DesktopTargetPlatformAlignment desktop;
    return desktop;
}
