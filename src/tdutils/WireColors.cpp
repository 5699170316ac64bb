#include "tdutils/WireColors.h"

#include <algorithm>

#include "mgcore/Settings.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDKinds.h"
#include "tdutils/TDColor.h"

uint32_t GetTypeCodeWireColor(uint16_t typeCode) {
    constexpr uint32_t kIntegers = 0x0000FF, kReals = 0xFF7F00, kTexts = 0xFF00FF, kReferences = 0x007F7F,
                       kNames = 0x7F007F;
    if (typeCode >= kTCInt8 && typeCode <= kTCUnitComplexExt) {
        const bool isReal = (typeCode >= kTCFloat32 && typeCode <= kTCComplexExt) || typeCode >= kTCUnitFloat32;
        return isReal ? kReals : kIntegers;
    }
    switch (typeCode) {
        case kTCBoolean:
            return 0x007F00;
        case kTCString:
        case kTCCluster:
            return kTexts;
        case kTCPath:
        case kTCRefnum:
            return kReferences;
        case kTCPict:
            return kIntegers;
        case kTCTag:
        case kTCVariant:
        case kTCSet:
        case kTCMap:
        case kTCExtData:
            return kNames;
        case kTCMeasureData:
            return 0x7F3F00;
        default:
            return 0;
    }
}

constexpr int32_t kDeepest = 16;
static int32_t WidthOf(const TDImpPtr& type, int32_t depth);

// As wide as what it leads to, and a border.
static int32_t WidthOfRefnum(const TDImpPtr& type, int32_t depth) {
    constexpr int32_t kDeepestRefnum = 3;
    if (type.IsTagRefnum()) return 2;
    TDImpPtr held = type;
    for (int32_t i = 0; i < kDeepestRefnum && held.TypeCode() == kTCRefnum; i++) {
        const TDImpPtr next = RefnumEltTD(held);
        if (!next) return i ? 3 : 1;
        held = next;
    }
    if (held.TypeCode() == kTCRefnum) return 3;
    const int32_t width = WidthOf(held, depth + 1);
    return width == 1 ? 5 : width + 2;
}

// Arrays are wider by their dimensions.
static int32_t WidthOf(const TDImpPtr& type, int32_t depth) {
    constexpr uint32_t kMostDims = 4;
    if (depth >= kDeepest) return 1;
    switch (type.TypeCode()) {
        case kTCString:
        case kTCPath:
        case kTCPict:
        case kTCTag:
        case kTCSubString:
            return 2;
        case kTCCluster:
        case kTCVariant:
        case kTCSet:
        case kTCMap:
            return 3;
        case kTCRefnum:
            return WidthOfRefnum(type, depth);
        case kTCArray:
        case kTCSubArray:
        case kTCArrayInterface:
            return int32_t(std::min(type.NumDims(), kMostDims)) + WidthOf(GetEltTDRFromContainer(type), depth + 1);
        default:
            return 1;
    }
}
static uint32_t HalfwayToWhite(uint32_t color) {
    return ((color >> 1) & 0x7F7F7F) + 0x808080;
}
WireLook WireLookOf(const TDImpPtr& type) {
    const uint32_t found = type ? GetTDColor(type) : kNoTypeColor, color = found == kNoTypeColor ? 0 : found;
    return {GetSetting("fadeEphemeralWires") && type.IsEphemeral() ? HalfwayToWhite(color) : color, WidthOf(type, 0)};
}
