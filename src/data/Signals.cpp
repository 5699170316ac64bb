// The signals of dynamic data: an array of waveforms.
#include <algorithm>
#include <cmath>

#include "data/ArrayRoutines.h"
#include "data/MeasurementData.h"
#include "qxrt/Errors.h"
#include "qxrt/TypedData.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

namespace {

const TDImpPtr& SignalTDR() { return LazyInitTDRTableEntry(913); }
const TDImpPtr& SignalArrayTDR() { return LazyInitTDRTableEntry(914); }

int32_t Count(UHandle signals) { return signals ? *ArraySizes(signals) : 0; }
// The first signal lies behind the four bytes of the count, at the next offset that suits its
// alignment. The pointer is valid only until the array is resized. The product is formed in size_t
// so that it can't overflow 32 bits.
uint8_t* SignalAt(UHandle signals, int32_t index) {
    return *signals + SignalTDR().AlignOffset(4) + size_t{SignalTDR().DataSize()} * index;
}
// Stops at the first error; the signals copied before it stay in the destination.
MgErr CopySignals(UHandle source, int32_t from, UHandle destination, int32_t to, int32_t count) {
    for (int32_t i = 0; i < count; i++)
        if (const MgErr err =
                SignalTDR().CopyDataConvert(SignalTDR(), SignalAt(source, from + i), SignalAt(destination, to + i)))
            return err;
    return kErrNone;
}

}  // namespace

// Appends the source's signals to the destination, or replaces the destination when it is null or
// replace is set. With 2 signals there and 3 to add, the sum is 5 and the source's 0 to 2 go to 2
// to 4.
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

// Keeps the one signal at index. An index outside the array isn't an error but leaves the
// destination without signals. Source and destination may be the same array.
MgErr SplitSignalsRT(const UHandle* source, UHandle* destination, int32_t index) {
    if (!source || !destination) return kErrBadArg;
    const int32_t count = index >= 0 && index < Count(*source);
    const bool inPlace = count && *source == *destination;
    if (inPlace) {  // moves the kept signal to the front
        uint8_t* const wanted = SignalAt(*source, index);
        // Swapped rather than copied: a plain copy of the bytes would leave two elements that own
        // the same handles when the array is cut to one.
        if (index) std::swap_ranges(wanted, wanted + SignalTDR().DataSize(), SignalAt(*source, 0));
    }
    if (const MgErr err = SetArraySizeFromTDR(SignalTDR(), 1, destination, count, false)) return err;
    if (!*destination) return kErrNone;
    *ArraySizes(*destination) = count;
    return inPlace ? MgErr{kErrNone} : CopySignals(*source, index, *destination, 0, count);
}

// Arithmetic of dynamic data with other such data, or with one signal.

namespace {

// Makes one signal and an array of signals look alike. value points to the signal itself, or to
// the handle of the array; a null handle gives count 0 and no first signal.
struct Operand {
    Operand(void* value, bool isArray) {
        const UHandle signals = isArray ? *static_cast<UHandle*>(value) : nullptr;
        if (signals || !isArray) first = isArray ? SignalAt(signals, 0) : static_cast<uint8_t*>(value);
        count = isArray ? Count(signals) : 1;
    }
    // A single signal is repeated for every index, so it can be paired with each signal of the
    // other operand.
    uint8_t* At(int32_t i) const { return first + size_t{SignalTDR().DataSize()} * (count == 1 ? 0 : i); }
    uint8_t* first = nullptr;
    int32_t count;
};

bool SameRate(double a, double b) {
    constexpr double kTolerance = 1e-6;
    // Equal infinities pass here; the next test refuses any other pair with an infinity or NaN.
    if (a == b) return true;
    if (!std::isfinite(a) || !std::isfinite(b)) return false;
    // The tolerance is relative, but absolute when one of the values is 0. So 0.001 and
    // 0.0010000005 agree, as they differ by 5e-10 and about 1e-9 is allowed.
    return std::fabs(a - b) <= kTolerance * (a && b ? std::max(std::fabs(a), std::fabs(b)) : 1);
}

}  // namespace

MgErr PrimitiveDDTFixup(void* a, void* b, void* out, uint32_t flags) {
    const Operand first(a, flags & kDDTFirstIsArray), second(b, flags & kDDTSecondIsArray);
    if (flags & kDDTCheckRates) {
        const int32_t fewer = std::min(first.count, second.count), more = std::max(first.count, second.count);
        // Counts 1 and 4 give 4 comparisons, 3 and 4 give 3, and 0 and 4 none.
        for (int32_t i = 0; i < (fewer == 1 ? more : fewer); i++)
            if (!SameRate(reinterpret_cast<const WaveformRec*>(first.At(i))->dt,
                          reinterpret_cast<const WaveformRec*>(second.At(i))->dt))
                return kErrDifferentRates;
        return kErrNone;
    }
    // Only a single first operand with several second ones needs the copy. A count of 2 or more
    // also proves that b is an array, so it can be read as a handle below.
    if (first.count != 1 || second.count < 2) return kErrNone;
    const UHandle source = *static_cast<UHandle*>(b), result = *static_cast<UHandle*>(out);
    // The result is not resized here, so its own count limits the copy.
    return CopySignals(source, 0, result, 0, std::min(Count(result), second.count));
}
