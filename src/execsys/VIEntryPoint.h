// A VI that a host calls from several of its threads: callers of it that are ready for use.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "execsys/ProxyCaller.h"

class VIEntryPoint {
public:
    // Made and destroyed on the UI thread, the latter when all callers have been given back. The VI outlives it.
    // reference: as a ProxyCaller has it.
    static std::unique_ptr<VIEntryPoint> Make(MgErr* err, VirtualInstrument* vi, uint32_t reference = 0);
    ~VIEntryPoint();
    VIEntryPoint(const VIEntryPoint&) = delete;
    VIEntryPoint& operator=(const VIEntryPoint&) = delete;

    // On any thread. When all callers are in use the UI thread makes more, and this waits for it. All inputs count as
    // given. 1018: it is closing; or the error with which making one has failed.
    MgErr Reserve(ProxyCaller** caller);
    void Release(ProxyCaller* caller);
    void Close();  // nobody gets a caller any more; on any thread
    void AbortCalls();  // those under way answer 1039; on the UI thread
    // On the UI thread, both: that there are at least so many, before they are needed.
    MgErr GrowTo(int32_t count);
    int32_t CountCallers() const { return static_cast<int32_t>(m_callers.size()); }

private:
    VIEntryPoint(VirtualInstrument* vi, uint32_t reference) : m_vi(vi), m_reference(reference) {}
    void Grow();  // as many again, and one or two more
    void Add(size_t count);

    VirtualInstrument* const m_vi;
    const uint32_t m_reference;
    std::mutex m_mutex;  // guards what follows; the UI thread alone adds callers
    std::condition_variable m_changed;
    std::vector<std::unique_ptr<ProxyCaller>> m_callers;
    std::vector<ProxyCaller*> m_free;
    MgErr m_error = kErrNone;
    bool m_isGrowing = false, m_isClosing = false;
};
