// Frees large arrays and texts in the memory of a program after each of its calls, if the program asks for that. To
// look at all values each time would cost more than it gives: the values that were worth it are remembered, and the
// rest is looked at every few calls, ever more rarely when there is nothing to free.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

struct DSHeader;

struct DeallocationRules {
    int32_t refreshCycle, mostEmptyScans, multiplier, longestCycle;
    static const DeallocationRules& OfSettings();  // reads the settings once
};

// The type indices of values that a program makes anew in each run, and that own memory. The values of its controls
// stay.
std::vector<uint32_t> ListValuesOfRuns(const DSHeader* program);

class SelectiveDeallocation {
public:
    SelectiveDeallocation(const DSHeader* program, size_t threshold,
                          const DeallocationRules& rules = DeallocationRules::OfSettings());
    int64_t Run(DSHeader* program);  // answers the number of released bytes; call it between two calls of the program

private:
    int64_t Scan(DSHeader* program);
    void CountEmptyScan(bool isEmpty);

    const DeallocationRules m_rules;
    const size_t m_threshold;            // only larger values are freed
    std::vector<uint32_t> m_candidates;  // type indices
    std::vector<uint32_t> m_cache;       // type indices of the values that the last scan has freed
    bool m_isCached = false;
    int32_t m_calls = 0, m_cycle, m_emptyScans = 0;
};

// The value of DSHeader::recovery for programs that ask for it. The object is made for the first run, and goes with the
// data space.
constexpr uint8_t kFreesLargeValues = 4;
void SetFreesLargeValues(DSHeader* program);  // counts from the program's next call on
int64_t FreeLargeValues(DSHeader* program);
void ForgetLargeValues(DSHeader* program);
