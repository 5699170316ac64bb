// A VI that a host calls from several of its threads: a stock of callers that are ready for use.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "execsys/ProxyCaller.h"

class VIEntryPoint {
public:
    // Made and destroyed on the UI thread, the latter when all callers have been given back. The VI outlives it.
    // reference: the same as for ProxyCaller::Make.
    static std::unique_ptr<VIEntryPoint> Make(MgErr* err, VirtualInstrument* vi, uint32_t reference = 0);
    ~VIEntryPoint();
    VIEntryPoint(const VIEntryPoint&) = delete;
    VIEntryPoint& operator=(const VIEntryPoint&) = delete;

    // Takes a free caller, on any thread. When all are in use it waits while the UI thread makes more. All inputs count
    // as given. kErrUnspecified: the entry point is closing; other errors come from the making of callers.
    MgErr Reserve(ProxyCaller** caller);
    void Release(ProxyCaller* caller);
    void Close();       // gives nobody a caller any more; on any thread
    void AbortCalls();  // ends the calls under way with 1039; on the UI thread
    // Makes callers until there are at least so many, before they are needed. This and CountCallers are for the UI
    // thread.
    MgErr GrowTo(int32_t count);
    int32_t CountCallers() const { return static_cast<int32_t>(m_callers.size()); }

private:
    VIEntryPoint(VirtualInstrument* vi, uint32_t reference) : m_vi(vi), m_reference(reference) {}
    void Grow();  // doubles the number of callers, and adds one or two more
    void Add(size_t count);

    VirtualInstrument* const m_vi;
    const uint32_t m_reference;
    std::mutex m_mutex;  // guards the members below; only the UI thread adds callers
    std::condition_variable m_changed;
    std::vector<std::unique_ptr<ProxyCaller>> m_callers;
    std::vector<ProxyCaller*> m_free;
    MgErr m_error = kErrNone;
    bool m_isGrowing = false, m_isClosing = false;
};
