// After each call of a program that asks for it, large arrays and texts in its memory are freed. To look at all values
// each time would cost more than it gives: what was worth it is remembered, and the rest looked at every few calls,
// ever more rarely when there is nothing.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

struct DSHeader;

struct DeallocationRules {
    int32_t refreshCycle, mostEmptyScans, multiplier, longestCycle;
    static const DeallocationRules& OfSettings();  // read once
};

// What a program makes anew in each run, and what owns memory: type indices. The values of its controls stay.
std::vector<uint32_t> ListValuesOfRuns(const DSHeader* program);

class SelectiveDeallocation {
public:
    SelectiveDeallocation(const DSHeader* program, size_t threshold,
                          const DeallocationRules& rules = DeallocationRules::OfSettings());
    int64_t Run(DSHeader* program);  // the bytes released; between two of its calls

private:
    int64_t Scan(DSHeader* program);
    void CountEmptyScan(bool isEmpty);

    const DeallocationRules m_rules;
    const size_t m_threshold;            // of a value that is freed
    std::vector<uint32_t> m_candidates;  // type indices
    std::vector<uint32_t> m_cache;       // that the last scan has freed
    bool m_isCached = false;
    int32_t m_calls = 0, m_cycle, m_emptyScans = 0;
};

// What DSHeader::recovery has for it. The object is made for the first run, and goes with the data space.
constexpr uint8_t kFreesLargeValues = 4;
void SetFreesLargeValues(DSHeader* program);  // from its next call on
int64_t FreeLargeValues(DSHeader* program);
void ForgetLargeValues(DSHeader* program);
