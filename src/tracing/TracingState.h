// What a traced context has: see tracing/DesktopTrace.h. For the sources of this folder.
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
    void Enable(const KWT::TraceOptions& options);  // throws; then it stays disabled
    void Disable();
    bool Wants(uint32_t kind) const { return m_isEnabled.load(std::memory_order_relaxed) && m_wants[kind]; }
    bool IsEnabled() const { return m_isEnabled; }
    bool ShowsTimeouts() const { return m_showsTimeouts; }
    uint32_t MemoryThreshold() const { return m_memoryThreshold; }

    void AddToLegend(DSHeader* program);
    // Each data space has one for the first chain of callers that reached it. 0: not while it is disabled.
    uint32_t GetCallChainID(DSHeader* program);
    bool IsFilteredOut(const DSHeader* program);  // a VI of the engine's own library, when nobody wants to see those
    void SetName(uint32_t object, const std::string& name);
    void EndName(uint32_t object);  // it has gone; the name stays for the records that name it

    MgErr GetEventBuffer(UHandle* events, uint8_t* overflowed);
    MgErr GetDSLegend(UHandle* legend);  // what is new, as the next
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
        uint64_t end;  // among those that have ended; 0: it lives
    };
    void AddToLegendLocked(DSHeader* program);
    void DropNamesLocked(uint64_t lastEnd);
    uint32_t NumberLocked(DSHeader* program, uint32_t caller);
    ATime128 Absolute(PackedElapsedTime time) const;
    void DPrintTables(const char* label);
    const uint64_t m_context;
    ATime128 m_start;  // the same moment on both clocks
    PackedElapsedTime m_startElapsed;
    std::atomic<bool> m_isEnabled{false};
    std::atomic<bool> m_wants[KWT::kKinds] = {}, m_showsTimeouts{false};
    std::atomic<uint32_t> m_memoryThreshold{0};

    std::mutex m_mutex;                   // guards all that follows
    std::map<uint32_t, Legend> m_legend;  // by trace ids
    std::map<Chain, uint32_t> m_chains;
    std::map<uint32_t, Name> m_names;             // of queues and notifiers
    std::deque<uint32_t> m_endedNames;            // the last ones, in the order of their ends
    uint64_t m_nameEnds = 0, m_nameEndsRead = 0;  // at the last harvest
    uint32_t m_nextLegend = 2, m_nextChain = 1;
    uint32_t m_legendRead = 0, m_chainsRead = 0;  // what the tool has already
};

// The state of a context, which lives while this does. Null when it has none; then it has never been traced.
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
