/*
 * Decides by a type's shape whether a FIFO can hold it, and splits its size into parts that
 * callers can multiply by their own lengths.
 */
#include "sync/RTFIFOTypes.h"

#include "data/MeasurementData.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"

bool IsFlatOrWaveform(const TDImpPtr& type) {
    return type && (!type.ShapeCode() || type.IsAnalogWaveform());
}

bool IsRTFIFOType(const TDImpPtr& type) {
    return IsFlatOrWaveform(type) ||
           (type.IsArrayBase() && type.NumDims() == 1 && IsFlatOrWaveform(GetEltTDRFromContainer(type)));
}

bool GetRTFIFOElementSizes(const TDImpPtr& type, RTFIFOElementSizes* sizes) {
    *sizes = {};
    // Strings come first because IsRTFIFOType turns them away: one-byte elements that follow the
    // int32 length.
    if (type.IsStringOrSubString()) {
        *sizes = {1, 0, sizeof(int32_t)};
        return true;
    }
    if (!IsRTFIFOType(type)) return false;
    const TDImpPtr& element = type.IsArrayBase() ? GetEltTDRFromContainer(type) : type;
    // The elements follow the int32 length at their own alignment, so those aligned to 8 bytes
    // begin at 8.
    if (type.IsArrayBase()) sizes->arrayOffset = element.AlignOffset(sizeof(int32_t));
    const bool isWaveform = element.IsAnalogWaveform();
    sizes->elementBytes = isWaveform ? uint32_t{offsetof(WaveformRec, y)} : element.DataSize();
    if (isWaveform) sizes->sampleBytes = WaveformSampleTD(element).DataSize();
    return true;
}
