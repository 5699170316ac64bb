// Who is called for events, mostly VIs, on the thread that raises them, which waits.
#pragma once
#include <atomic>
#include <memory>

#include "events/ProgramEvents.h"
#include "execsys/VIEntryPoint.h"
#include "tdcore/QXDataPtr.h"

class EventCallback {
public:
    // Each call gets a copy of the parameter; its type may be none. On any thread. Null, and the error of a VI that
    // cannot be called.
    static std::shared_ptr<EventCallback> Make(MgErr* err, VirtualInstrument* vi, const TDImpPtr& parameterType,
                                               const void* parameter);
    virtual ~EventCallback();
    EventCallback(const EventCallback&) = delete;
    EventCallback& operator=(const EventCallback&) = delete;

    // 2 when it is being called too often within itself, 1018 when it has no caller left, 1 when its connector pane is
    // none for this event. *discard: its answer to a question. It may have changed the question's record.
    virtual MgErr Call(Event& event, uint64_t ref, bool* discard);

protected:
    EventCallback() = default;

private:
    VirtualInstrument* m_vi = nullptr;
    std::unique_ptr<VIEntryPoint> m_entry;
    QXDataPtr m_parameter;
    std::atomic<int32_t> m_depth{0};
};
