// How a target platform lays out data. No layout means that of this process.
#pragma once
#include "mgcore/MgTypes.h"

// The order of the virtual functions is fixed.
class ITargetPlatformAlignment {
public:
    virtual uint32_t GetDataSpaceAlignment() const = 0;
    virtual uint32_t GetMaxDataAlignment() const = 0;         // caps the alignment of every type; below 2 all is packed
    virtual uint32_t GetPlatformAlignmentMode() const = 0;    // non-zero: clusters take the maximum outright
    virtual uint32_t GetPointerSize() const = 0;
    virtual uint32_t GetPlatformCode() const = 0;             // four characters
    virtual uint32_t GetNumericAlignment(uint16_t typeCode) const = 0;  // the size of a number
    virtual ~ITargetPlatformAlignment() = default;
};
