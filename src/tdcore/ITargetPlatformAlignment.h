// The data layout of a target platform. A null layout means that of this process.
#pragma once
#include "mgcore/MgTypes.h"

// The order of the virtual functions is fixed.
class ITargetPlatformAlignment {
public:
    virtual uint32_t GetDataSpaceAlignment() const = 0;
    // Limits the alignment of every type; below 2 everything is packed.
    virtual uint32_t GetMaxDataAlignment() const = 0;
    virtual uint32_t GetPlatformAlignmentMode() const = 0;    // not 0: clusters are aligned to that maximum
    virtual uint32_t GetPointerSize() const = 0;
    virtual uint32_t GetPlatformCode() const = 0;             // four characters
    virtual uint32_t GetNumericAlignment(uint16_t typeCode) const = 0;  // answers the size of a number of the type
    virtual ~ITargetPlatformAlignment() = default;
};
