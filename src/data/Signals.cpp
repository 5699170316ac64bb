// The signals of dynamic data: an array of waveforms.
#include "data/ArrayRoutines.h"
#include "qxrt/TypedData.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

namespace {

const TDImpPtr& SignalTDR() { return LazyInitTDRTableEntry(913); }
const TDImpPtr& SignalArrayTDR() { return LazyInitTDRTableEntry(914); }

int32_t Count(UHandle signals) { return signals ? *ArraySizes(signals) : 0; }
uint8_t* SignalAt(UHandle signals, int32_t index) {
    return *signals + SignalTDR().AlignOffset(4) + size_t{SignalTDR().DataSize()} * index;
}
MgErr CopySignals(UHandle source, int32_t from, UHandle destination, int32_t to, int32_t count) {
    for (int32_t i = 0; i < count; i++)
        if (const MgErr err =
                SignalTDR().CopyDataConvert(SignalTDR(), SignalAt(source, from + i), SignalAt(destination, to + i)))
            return err;
    return kErrNone;
}

}  // namespace

MgErr MergeSignalsRT(const UHandle* source, UHandle* destination, int32_t replace) {
    if (!source || !destination) return kErrBadArg;
    if (!*destination || replace) return SignalArrayTDR().CopyDataConvert(SignalArrayTDR(), source, destination);
    const int32_t added = Count(*source), before = Count(*destination);
    int32_t sum;
    if (__builtin_add_overflow(before, added, &sum)) return kErrNoMemory;
    if (!added) return kErrNone;
    if (const MgErr err = SetArraySizeFromTDR(SignalTDR(), 1, destination, sum, false)) return err;
    *ArraySizes(*destination) = sum;
    return CopySignals(*source, 0, *destination, before, added);
}

MgErr SplitSignalsRT(const UHandle* source, UHandle* destination, int32_t index) {
    if (!source || !destination) return kErrBadArg;
    const int32_t count = index >= 0 && index < Count(*source);
    if (const MgErr err = SetArraySizeFromTDR(SignalTDR(), 1, destination, count, false)) return err;
    if (!*destination) return kErrNone;
    *ArraySizes(*destination) = count;
    return CopySignals(*source, index, *destination, 0, count);
}
