// Compares digital data. These may be compressed: then a row lasts until the sample at which the next one begins.
#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "qxrt/TypedData.h"
#include "tdcore/TDKinds.h"

namespace {

// Transitions: i32 count, u32 samples. Rows: i32 rows, i32 signals, a byte for each signal of each row.
struct DigitalData {
    explicit DigitalData(const void* value) {
        UHandle handles[2];
        std::memcpy(handles, value, sizeof handles);
        if (handles[0] && *handles[0]) {
            const auto* const words = reinterpret_cast<const int32_t*>(*handles[0]);
            transitions = std::max(words[0], 0);
            starts = reinterpret_cast<const uint32_t*>(words + 1);
        }
        if (handles[1] && *handles[1]) {
            const auto* const words = reinterpret_cast<const int32_t*>(*handles[1]);
            rows = std::max(words[0], 0);
            signals = std::max(words[1], 0);
            states = reinterpret_cast<const uint8_t*>(words + 2);
        }
        if (transitions > rows) transitions = rows;  // damaged data: every transition needs a row
    }
    int64_t StartOf(int32_t row) const { return transitions ? int64_t{starts[row]} : row; }
    int32_t Stored() const { return transitions ? transitions : rows; }
    const uint8_t* Row(int32_t row) const { return states + int64_t{row} * signals; }

    int32_t transitions = 0, rows = 0, signals = 0;
    const uint32_t* starts = nullptr;
    const uint8_t* states = nullptr;
};

bool EqualsBoolean(const DigitalData& data, bool expected) {
    const uint8_t plain = expected, compared = expected ? 4 : 3;  // the two states that count as high, or as low
    return data.rows && std::all_of(data.states, data.Row(data.rows),
                                    [=](uint8_t state) { return state == plain || state == compared; });
}

bool Equals(const DigitalData& a, const DigitalData& b) {
    if (!a.rows || !b.rows) return a.rows == b.rows;
    const int32_t lastA = a.Stored() - 1, lastB = b.Stored() - 1;
    if (a.signals != b.signals || a.StartOf(0) != b.StartOf(0) || a.StartOf(lastA) != b.StartOf(lastB)) return false;
    for (int32_t i = 0, j = 0;;) {
        if (!std::equal(a.Row(i), a.Row(i) + a.signals, b.Row(j))) return false;
        if (i == lastA && j == lastB) return true;
        const int64_t nextA = i < lastA ? a.StartOf(i + 1) : INT64_MAX,
                      nextB = j < lastB ? b.StartOf(j + 1) : INT64_MAX;
        i += nextA <= nextB;
        j += nextB <= nextA;
    }
}

}  // namespace

uint32_t CmpDigitalTableData(int32_t typeA, const void* a, int32_t typeB, const void* b) {
    if (typeA == kTCMeasureData && typeB == kTCMeasureData) return !Equals(DigitalData(a), DigitalData(b));
    if (typeA == kTCMeasureData && typeB == kTCBoolean)
        return !EqualsBoolean(DigitalData(a), *static_cast<const uint8_t*>(b) != 0);
    if (typeA == kTCBoolean && typeB == kTCMeasureData) return CmpDigitalTableData(typeB, b, typeA, a);
    DbgMsg(kDWarn) << "CmpDigitalTableData : type combination not supported!!!";
    return 1;
}
