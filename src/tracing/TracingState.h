// The state of a traced context: see tracing/DesktopTrace.h. For the sources of this folder.
#pragma once
#include <deque>
#include <map>
#include <mutex>
#include <string>

#include "linker/LinkIdentity.h"
#include "qxrt/Time.h"
#include "tracing/DesktopTrace.h"
#include "tracing/TraceRing.h"
#include "tracing/TracingEnvoy.h"

class KWTracingState {
public:
    explicit KWTracingState(uint64_t context);
    void Enable(const KWT::TraceOptions& options);  // throws, and then stays disabled
    void Disable();
    bool Wants(uint32_t kind) const { return m_isEnabled.load(std::memory_order_relaxed) && m_wants[kind]; }
    bool IsEnabled() const { return m_isEnabled; }
    bool ShowsTimeouts() const { return m_showsTimeouts; }
    uint32_t MemoryThreshold() const { return m_memoryThreshold; }

    void AddToLegend(DSHeader* program);
    // Answers the number of the first chain of callers that reached the data space. 0: the state is disabled.
    uint32_t GetCallChainID(DSHeader* program);
    bool IsFilteredOut(const DSHeader* program);  // true for VIs of the engine's own library, if the filter is on
    void SetName(uint32_t object, const std::string& name);
    void EndName(uint32_t object);  // the object was disposed of; its name stays for older records

    MgErr GetEventBuffer(UHandle* events, uint8_t* overflowed);
    MgErr GetDSLegend(UHandle* legend);  // these two answer what is new since the last call
    MgErr GetCallChainTable(UHandle* chains);

    DoubleBufferedTraceWithoutMutex ring;
    std::atomic<bool> filtersVILib{false}, tellsHandledErrors{false};

private:
    static constexpr uint32_t kSlots = 51200;
    struct Legend {
        LinkIdentity vi;
        bool isInVILib;
    };
    struct Chain {
        uint32_t program, caller;
        bool operator<(const Chain& other) const {
            return caller != other.caller ? caller < other.caller : program < other.program;
        }
    };
    struct Name {
        std::string text;
        uint64_t end;  // its number among all ends of names; 0: the object exists
    };
    void AddToLegendLocked(DSHeader* program);
    void DropNamesLocked(uint64_t lastEnd);
    uint32_t NumberLocked(DSHeader* program, uint32_t caller);
    ATime128 Absolute(PackedElapsedTime time) const;
    void DPrintTables(const char* label);
    const uint64_t m_context;
    ATime128 m_start;  // the same moment as m_startElapsed, on the other clock
    PackedElapsedTime m_startElapsed;
    std::atomic<bool> m_isEnabled{false};
    std::atomic<bool> m_wants[KWT::kKinds] = {}, m_showsTimeouts{false};
    std::atomic<uint32_t> m_memoryThreshold{0};

    std::mutex m_mutex;                   // guards all of the following
    std::map<uint32_t, Legend> m_legend;  // the keys are trace ids
    std::map<Chain, uint32_t> m_chains;
    std::map<uint32_t, Name> m_names;             // names of queues and notifiers
    std::deque<uint32_t> m_endedNames;            // objects with ended names, in the order of their ends
    uint64_t m_nameEnds = 0, m_nameEndsRead = 0;  // the second one at the last harvest
    uint32_t m_nextLegend = 2, m_nextChain = 1;
    uint32_t m_legendRead = 0, m_chainsRead = 0;  // entries that the tool has already
};

// Gives access to a context's state, which isn't freed while this lives. Null: the context has never been traced.
class TracedContext {
public:
    explicit TracedContext(uint64_t context);
    explicit TracedContext(const DSHeader* program);
    ~TracedContext();
    TracedContext(const TracedContext&) = delete;
    TracedContext& operator=(const TracedContext&) = delete;
    explicit operator bool() const { return m_state != nullptr; }
    KWTracingState* operator->() const { return m_state; }

private:
    const TraceWork m_work;
    struct Place* m_place;
    KWTracingState* m_state;
    friend MgErr KWT::Enable(uint64_t context, const KWT::TraceOptions& options);
    friend void KWT::DestroyState(uint64_t context);
};
