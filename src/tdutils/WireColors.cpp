/*
 * Chooses a wire's color from the type code alone: numeric codes by their range, the others one by
 * one, and 0 for codes that have no color.
 */
#include "tdutils/WireColors.h"

#include "tdcore/TDKinds.h"

uint32_t GetTypeCodeWireColor(uint16_t typeCode) {
    constexpr uint32_t kIntegers = 0x0000FF, kReals = 0xFF7F00, kTexts = 0xFF00FF, kReferences = 0x007F7F,
                       kNames = 0x7F007F;
    if (typeCode >= kTCInt8 && typeCode <= kTCUnitComplexExt) {
        // The second test needs no upper limit, since the outer condition ends at
        // kTCUnitComplexExt. Codes between kTCComplexExt and kTCUnitFloat32 count as integers.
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
