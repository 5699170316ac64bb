// Callbacks for events, mostly VIs. They run on the thread that raises the event, which waits for them.
#pragma once
#include <atomic>
#include <memory>

#include "events/ProgramEvents.h"
#include "execsys/VIEntryPoint.h"
#include "tdcore/QXDataPtr.h"

// Carries out what the user wanted, or refuses it, when a callback that has taken the event's action knows the answer.
void TakeLateAnswer(const EventPtr& question, bool discard);

class EventCallback {
public:
    // Makes a callback for a VI; for any thread. Each call gets a copy of the parameter, whose type may be null. When
    // the VI cannot be called, answers null and sets *err.
    static std::shared_ptr<EventCallback> Make(MgErr* err, VirtualInstrument* vi, const TDImpPtr& parameterType,
                                               const void* parameter);
    virtual ~EventCallback();
    EventCallback(const EventCallback&) = delete;
    EventCallback& operator=(const EventCallback&) = delete;

    // Calls it for an event. Errors: kErrNoMemory when it is called too often within itself, kErrUnspecified when no
    // caller is left, kErrBadArg when the connector pane doesn't fit the event. *discard: the answer to a question,
    // whose record the callback may have changed.
    virtual MgErr Call(Event& event, uint64_t ref, bool* discard);

protected:
    EventCallback() = default;

private:
    VirtualInstrument* m_vi = nullptr;
    std::unique_ptr<VIEntryPoint> m_entry;
    QXDataPtr m_parameter;
    std::atomic<int32_t> m_depth{0};
};
