/*
 * Frees the memory of large values in a program's data space, choosing between a full scan and a
 * short list of what the last scan freed. FreeLargeValues makes the object on the first run and
 * keeps it in the program's header; Run then scans all candidates or goes through the cache. A
 * scan refills the cache and sets how many calls may pass until the next one. ForgetLargeValues
 * must be called before the header goes, or the object is leaked.
 */
#include "execsys/SelectiveDeallocation.h"

#include <new>
#include <utility>

#include "execsys/Above.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/Settings.h"
#include "typedesc/DSTM.h"

const DeallocationRules& DeallocationRules::OfSettings() {
    static const DeallocationRules rules = {
        GetSetting("SelectiveDeallocation.CacheRefreshStrategy.RefreshCycle"),
        GetSetting("SelectiveDeallocation.CacheRefreshStrategy.MaxNumCallsWithEmptyCache"),
        GetSetting("SelectiveDeallocation.CacheRefreshStrategy.RefreshCycleMultiplier"),
        GetSetting("SelectiveDeallocation.CacheRefreshStrategy.MaxRefreshCycle")};
    return rules;
}

std::vector<uint32_t> ListValuesOfRuns(const DSHeader* program) {
    constexpr uint32_t kNeverShrinks = 0x9002;
    const DSTM* const types = program->typeMap;
    std::vector<uint32_t> found;
    if (!types || types->SummaryFlags() & kNeverShrinks) return found;
    std::vector<bool> isOfControl(types->Count());
    // Marks the items of each control, so that the loop below passes them over. An item that is no
    // index of the type map is ignored.
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++)
        for (const uint32_t item : {control->bufItem, control->dataItem, control->secondItem})
            if (item < isOfControl.size()) isOfControl[item] = true;
    for (uint32_t i = 1; i < types->Count(); i++)
        if (!isOfControl[i] && !(types->Get(i).flags & kDSKeepsRoom) && types->Get(i).type.ShapeCode())
            found.push_back(i);
    return found;
}

SelectiveDeallocation::SelectiveDeallocation(const DSHeader* program, size_t threshold, const DeallocationRules& rules)
    : m_rules(rules), m_threshold(threshold), m_candidates(ListValuesOfRuns(program)), m_cycle(rules.refreshCycle) {}

static int64_t FreeValue(DSHeader* program, uint32_t index) {
    // A value without memory in the data space counts as nothing released.
    uint8_t* const value = program->dataSpace->Value(index);
    const TDImpPtr& type = program->typeMap->Get(index).type;
    return value ? type.ShrinkData(value, value + type.DataSize(), false) : 0;
}

int64_t SelectiveDeallocation::Run(DSHeader* program) {
    if (m_candidates.empty()) return 0;
    if (!m_isCached) return Scan(program);
    int64_t released = 0;
    for (const uint32_t index : m_cache) released += FreeValue(program, index);
    // With a cycle of 4, the scan counts as call 1 and the cache serves calls 2, 3 and 4; the last
    // of them drops it, and call 5 scans again. With a cycle of 1 each call scans.
    m_isCached = ++m_calls < m_cycle;
    return released;
}

int64_t SelectiveDeallocation::Scan(DSHeader* program) {
    int64_t released = 0;
    m_cache.clear();
    for (const uint32_t index : m_candidates) {
        const uint8_t* const value = program->dataSpace->Value(index);
        // A value of exactly the threshold is freed too. The size is checked only here: later
        // calls free what is in the cache whatever its size is by then.
        if (!value || MemoryOfValue(program->typeMap->Get(index).type, value) < m_threshold) continue;
        released += FreeValue(program, index);
        m_cache.push_back(index);
    }
    m_calls = 1;
    // Comes before the next line because it may change the cycle that is compared there.
    CountEmptyScan(m_cache.empty());
    m_isCached = m_calls < m_cycle;
    return released;
}

void SelectiveDeallocation::CountEmptyScan(bool isEmpty) {
    if (!isEmpty) {
        m_emptyScans = 0;
        m_cycle = m_rules.refreshCycle;
    } else if (++m_emptyScans >= m_rules.mostEmptyScans) {
        m_emptyScans = 0;
        // The product is made in 64 bits so that it can't overflow. With a cycle of 10, a
        // multiplier of 2 and a limit of 50 the cycle grows to 20 and 40; 80 isn't below the
        // limit, so it stays at 40 until a scan finds something.
        const int64_t longer = int64_t{m_cycle} * m_rules.multiplier;
        if (longer < m_rules.longestCycle) m_cycle = static_cast<int32_t>(longer);
    }
}

// The object of a program, in a spare word of its header. Only the holder of the program calls this.
static SelectiveDeallocation*& Its(DSHeader* program) {
    return reinterpret_cast<SelectiveDeallocation*&>(program->reserved752[0]);
}
void SetFreesLargeValues(DSHeader* program) {
    constexpr uint8_t kIsAsked = 1;
    program->recovery |= kFreesLargeValues;
    std::atomic_ref(program->panelRequests).fetch_or(kIsAsked);
}
int64_t FreeLargeValues(DSHeader* program) try {
    if (!Its(program)) {
        const int32_t threshold = GetSetting("SelectiveDeallocation.LargeBufferThreshold");
        // If there is no memory for the object, the word stays null and the next run tries again.
        Its(program) = new SelectiveDeallocation(program, threshold > 0 ? static_cast<size_t>(threshold) : 0);
    }
    return Its(program)->Run(program);
} catch (const std::bad_alloc&) {
    return 0;
}
void ForgetLargeValues(DSHeader* program) {
    delete std::exchange(Its(program), nullptr);
}
