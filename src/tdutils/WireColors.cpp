#include "tdutils/WireColors.h"

#include <algorithm>

#include "tdcore/TDContainer.h"
#include "tdcore/TDKinds.h"
#include "tdutils/TDColor.h"

uint32_t GetTypeCodeWireColor(uint16_t typeCode) {
    switch (typeCode) {
        case kTCBoolean:
            return 0x007F00;
        case kTCMeasureData:
            return 0x7F3F00;
        default:
            return 0;
    }
}

// Arrays are wider by their dimensions.
static int32_t WidthOf(const TDImpPtr& type, int32_t depth) {
    constexpr uint32_t kMostDims = 4;
    constexpr int32_t kDeepest = 16;
    switch (type.TypeCode()) {
        case kTCString:
        case kTCPath:
        case kTCPict:
        case kTCTag:
        case kTCSubString:
        case kTCRefnum:
            return 2;
        case kTCCluster:
        case kTCVariant:
        case kTCSet:
        case kTCMap:
            return 3;
        case kTCArray:
        case kTCSubArray:
        case kTCArrayInterface:
            return int32_t(std::min(type.NumDims(), kMostDims)) +
                   (depth < kDeepest ? WidthOf(GetEltTDRFromContainer(type), depth + 1) : 1);
        default:
            return 1;
    }
}
WireLook WireLookOf(const TDImpPtr& type) {
    const uint32_t color = type ? GetTDColor(type) : kNoTypeColor;
    return {color == kNoTypeColor ? 0 : color, WidthOf(type, 0)};
}
