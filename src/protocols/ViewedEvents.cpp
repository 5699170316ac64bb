/*
 * Sends the events of viewed panels to the program on the other machine and holds back what the
 * user did until it answers. WantViewedEvent registers a ToProgram callback for an event. Its Call
 * flattens and posts the event; one that asks a question is discarded here and kept in
 * Questions(). TakeEventAnswer later finds that entry and hands its action on with the program's
 * result. A panel's lock lives either in such an entry or in Locks(), and goes when the entry is
 * erased.
 */
#include "protocols/ViewedEvents.h"

#include <deque>
#include <map>
#include <typeinfo>

#include "events/Above.h"
#include "events/EventCallbacks.h"
#include "events/EventRecords.h"
#include "events/FlatEvents.h"
#include "events/ProgramEvents.h"
#include "heapobjs/OHExtension.h"
#include "protocols/ViewerEvents.h"
#include "vi/VI.h"

namespace {

constexpr uint32_t kNoQueue = UINT32_MAX;  // the registrations here don't belong to a program's queue

struct Question {
    uint32_t connection;
    const ObjectHeap* panel;
    EventPtr event;
    std::unique_ptr<FilterEventData> action;
    PanelLock lock;  // until the answer comes
};
std::deque<Question>& Questions() {  // in the order in which they were sent
    static auto& all = *new std::deque<Question>;
    return all;
}

std::map<const ObjectHeap*, std::vector<PanelLock>>& Locks() {  // each panel's, until its other events are handled
    static auto& all = *new std::map<const ObjectHeap*, std::vector<PanelLock>>;
    return all;
}

// The control in the event's data is a reference that has a meaning on this machine alone, so for
// the flattening it is replaced by the object's number, or by 0 when the object isn't found. The
// reference is put back even after an error, since the same event is still used here.
MgErr FlattenForProgram(Event& event, std::string* bytes) {
    uint32_t* const control = ControlNamedIn(&event.Data());
    const uint32_t ref = control ? *control : 0;
    VirtualInstrument* vi;
    if (control && !FindPanelObject(ref, &vi, control)) *control = 0;
    const MgErr err = FlattenEvent(event, bytes);
    if (control) *control = ref;
    return err;
}

class ToProgram final : public EventCallback {
public:
    ToProgram(uint32_t connection, uint32_t viKey, const FPEventRegistration& wanted)
        : m_connection(connection), m_viKey(viKey), m_source(wanted.source), m_locksPanel(wanted.more != 0) {}

    MgErr Call(Event& event, uint64_t, bool* discard) override {
        const Held<FPConnection> connection = FindFPConnection(m_connection);
        std::string bytes;
        if (!connection) return kErrNone;
        if (const MgErr err = FlattenForProgram(event, &bytes)) return err;
        const EventD& data = event.Data();
        auto message = std::make_shared<FPEvent>();
        message->source = m_source;
        message->object = data.uid;
        message->event = data.type;
        message->words[0] = data.source;
        message->words[1] = data.flags;
        message->data.assign(bytes.begin(), bytes.end());
        // A failure returns before the lock and before discard is set, so the event isn't held
        // back for an answer that can't come.
        if (const MgErr err = connection->PostMessage(kFPClientEventOccur, m_viKey, std::move(message))) return err;
        auto* const panel = static_cast<ObjectHeap*>(data.heap);
        PanelLock lock(m_locksPanel ? LockPanelForEvent(panel) : 0);
        // An event that asks nothing goes on here, and its lock waits in Locks() until
        // UnlockViewedPanel.
        if (!IsQuestion(data)) {
            if (m_locksPanel) Locks()[panel].push_back(std::move(lock));
            return kErrNone;
        }
        // The event is discarded here. The program's answer may bring it back.
        *discard = true;
        Questions().push_back({m_connection, panel, event.Copy(), std::move(event.action), std::move(lock)});
        return kErrNone;
    }

private:
    const uint32_t m_connection, m_viKey;
    const uint16_t m_source;  // tells the program's machine which registration the event is for
    const bool m_locksPanel;
};

}  // namespace

void WantViewedEvent(const FPClientConnection& connection, FPClientVIRec& record, const FPEventRegistration& event,
                     bool on) {
    ObjectHeap* const panel = record.vi->GetFPHeap();
    if (!panel || (event.object && !HeapUIDToObj(panel, event.object))) return;
    const EventSource source{panel, event.object, event.object ? uint32_t{kOfControl} : uint32_t{kOfVI}};
    EventRegistration change{kNoQueue, InterfaceEvent(source, event.event), on};
    if (on) change.callback = std::make_shared<ToProgram>(connection.Cookie(), record.viKey, event);
    // Taken out first in either case, so a kind that is registered twice stands in the list once.
    std::erase(record.wantedEvents, change.kind);
    if (on) record.wantedEvents.push_back(change.kind);
    ChangeEventRegistrations({&change, 1});
}
void ForgetViewedEvents(FPClientVIRec& record) {
    for (const EventKind& kind : std::exchange(record.wantedEvents, {})) {
        const EventRegistration change{kNoQueue, kind, false};
        ChangeEventRegistrations({&change, 1});
    }
}

void UnlockViewedPanel(const VirtualInstrument& vi) {
    Locks().erase(vi.GetFPHeap());
}
void ForgetViewedInput(const VirtualInstrument& vi) {
    std::erase_if(Questions(), [&vi](const Question& one) { return one.panel == vi.GetFPHeap(); });
    UnlockViewedPanel(vi);
}

void TakeEventAnswer(const FPClientConnection& connection, const VirtualInstrument& vi, const FPFilteredEvent& answer) {
    std::deque<Question>& all = Questions();
    // Matched by connection, panel, object and type. When two events of one type wait for object
    // 12, the first answer takes the one that was sent first.
    const auto found = std::find_if(all.begin(), all.end(), [&](const Question& one) {
        return one.connection == connection.Cookie() && one.panel == vi.GetFPHeap() && one.event &&
               one.event->Data().uid == answer.object && one.event->Data().type == answer.event;
    });
    if (found == all.end()) return;
    // Moved out before the erase, which would destroy it. The panel's lock goes with it and is
    // released when this function returns.
    Question question = std::move(*found);
    all.erase(found);
    if (!question.action) return;
    const EventD& asked = question.event->Data();
    // The program may have changed the event: another key, another value.
    const std::string_view bytes(reinterpret_cast<const char*>(answer.data.data()), answer.data.size());
    EventPtr changed =
        GenerateEvent({vi.GetFPHeap(), asked.uid, asked.flags}, asked.type, bytes, {}, question.event->Slot());
    // Bytes that yield no event, or one of another class, leave the user's own event in force.
    if (!changed || typeid(*changed) != typeid(*question.event)) changed = question.event;
    // The rebuilt event names the control by its number in the panel and needs a reference for
    // this machine; the kept event still has its own.
    uint32_t* const control = changed == question.event ? nullptr : ControlNamedIn(&changed->Data());
    if (control && HeapUIDToObj(vi.GetFPHeap(), *control))
        *control = RefOfPanelObject(HeapGetVI(vi.GetFPHeap()), *control);
    changed->action = std::move(question.action);
    TakeLateAnswer(changed, answer.result);
}
