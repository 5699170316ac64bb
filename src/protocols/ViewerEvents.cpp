#include "protocols/ViewerEvents.h"

#include <algorithm>
#include <atomic>
#include <set>
#include <utility>

#include "events/Above.h"
#include "events/EventRecords.h"
#include "events/FlatEvents.h"
#include "graphs/Graph.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "panel/Above.h"
#include "panel/PanelLocks.h"
#include "panel/UpdateQueue.h"
#include "panelmenus/RunTimeMenus.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "qxrt/ObjectReferences.h"
#include "tables/Listbox.h"
#include "tdcore/TDUtilityCompare.h"
#include "typedesc/ObjectClasses.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VISet.h"
#include "windows/PostWork.h"

namespace {

std::shared_ptr<FPEventRegistration> Describe(const EventRegistration& its) {
    auto message = std::make_shared<FPEventRegistration>();
    message->source = its.locksPanel;  // comes back with each event
    message->object = its.kind.uid;
    message->event = its.kind.type;
    message->value = static_cast<uint32_t>(its.ref);
    message->more = its.locksPanel;
    message->words[0] = its.kind.source;
    message->words[1] = its.kind.flags;
    return message;
}

// The edit record that a control's cell events have: trees and lists have records of their own.
int32_t CellSlotOf(const BasicObject* control) {
    if (!control) return -1;
    if (ObjIsKindOf(control, kTreeClass)) return TreeCellEditD::kSlot;
    const bool isList = ObjIsKindOf(control, kBaseListboxClass);
    const bool hasColumns = isList && static_cast<const BaseListbox*>(control)->listboxFlags & BaseListbox::kHasColumns;
    return hasColumns ? MCLCellEditD::kSlot : SCLCellEditD::kSlot;
}
// The value that a control has now. The viewer has sent the change before the event.
QXDataPtr ValueOf(const VirtualInstrument& vi, BasicObject* control) {
    BasicObject* const controller = control ? control->owner : nullptr;
    if (!controller) return {};
    if (!ObjIsKindOf(controller, kFPDCOClass))  // the control lies in another one
        return {ObjGetTDR(control), controller->DataPtr(control, kDataShown)};
    const FPDCOData* const data = vi.FPData().GetDCORecord(static_cast<const FPDCO*>(controller)->GetDCOIndex());
    return data ? data->operate : QXDataPtr();
}

// The program may have disabled the control just before. Then it keeps its value, and must not hear of another one.
bool IsRefused(const VirtualInstrument& vi, const BasicObject* control, const ValueChangedD& change,
               const QXDataPtr& now) {
    const auto* const controller = static_cast<const FPDCO*>(GetOwningFPDCO(control));
    return controller && !UserMayChangeControl(vi, controller->GetDCOIndex()) &&
           CompareDataTDR(now.type, change.newValue, now.data, 0, 0);
}

// Finds what must mean something to the viewer when his question comes back: his shortcut menu, or the control that has
// the keys. Null in other events.
uint32_t* ReturnedIn(EventD* event) {
    if (event->type == kShortcutMenuActivationQuestion) return &static_cast<PopUpActivationD*>(event)->menu;
    const bool isKey = event->type == kKeyDownQuestion || event->type == kKeyRepeatQuestion;
    return isKey ? ControlNamedIn(event) : nullptr;
}

// An action that waits on the viewer's machine until the program here has answered. Without an answer it is refused: the
// viewer would take the answer to his next question for this one's.
class ViewersQuestion final : public FilterEventData {
public:
    ViewersQuestion(uint32_t connection, uint32_t viKey, const FPEvent& asked)
        : FilterEventData(true),  // the answer doesn't wait for who holds the mouse here
          m_connection(connection),
          m_viKey(viKey),
          m_object(asked.object),
          m_type(asked.event) {}
    ~ViewersQuestion() override {
        if (!m_isAnswered) Tell(true);
        if (menu) MenuRefRelease(menu);
    }
    void CarryOut(EventD&) override { Tell(false); }
    void Refuse(EventD&) override { Tell(true); }
    std::weak_ptr<Event> event;
    uint32_t sent = 0, here = 0;  // what the viewer has sent for his menu or control, and the reference for it here
    uint32_t menu = 0;            // that reference, when it is for a menu: it is valid while the program is asked
    const VirtualInstrument* keysOf = nullptr;  // the VI whose control has the keys, when the viewer knows it by its UID

private:
    // The program may have given the key to another control.
    uint32_t ForViewer(uint32_t now) const {
        if (now == here || !keysOf) return sent;
        VirtualInstrument* vi;
        uint32_t uid;
        const bool isOnPanel = FindPanelObject(now, &vi, &uid) && vi == keysOf && uid;
        return isOnPanel ? uid : now ? UINT32_MAX : 0;
    }
    void Tell(bool isDiscarded) {
        m_isAnswered = true;
        const Held<FPConnection> connection = FindFPConnection(m_connection);
        const EventPtr its = event.lock();
        if (uint32_t* const now = its ? ReturnedIn(&its->Data()) : nullptr) *now = ForViewer(*now);
        std::string bytes;
        if (!connection || (its && FlattenEvent(*its, &bytes))) return;
        auto message = std::make_shared<FPFilteredEvent>();
        message->object = m_object;
        message->event = m_type;
        message->result = isDiscarded;
        message->word = kSourceInterface;
        message->data.assign(bytes.begin(), bytes.end());
        connection->PostMessage(kFPServerEventDoneProcessingFilter, m_viKey, std::move(message));
    }
    const uint32_t m_connection, m_viKey, m_object, m_type;
    bool m_isAnswered = false;
};

uint32_t RefOfScale(VirtualInstrument* vi, const StdGraph& graph, const GraphScaleRngChgD& change) {
    uint32_t ref = 0;
    const GraphList<ScaleAttrEntry> rows = graph.graphData ? graph.graphData->scales : nullptr;
    for (int32_t i = 0; i < ItemCount(rows) && !ref; i++) {
        const ScaleAttrEntry& row = (*rows)->items[i];
        if (ScaleKindIndex(row.partID) != change.kind || uint32_t(row.partOrder) != change.scale) continue;
        const Scale* const scale = FindScale(&graph, row.partID, row.partOrder);
        if (scale && scale->uid) QXObjUIDGetImplicitControlRef(vi, scale->uid, kGraphScaleRefClass, -1, 0, &ref);
    }
    return ref;
}
uint32_t RefOfCursor(VirtualInstrument* vi, const StdGraph& graph, const CursorEventD& event) {
    constexpr int32_t kCursorOfGraph = 2;
    uint32_t ref = 0;
    if (graph.graphData && event.cursor < uint32_t(ItemCount(graph.graphData->cursors)))
        QXObjUIDGetImplicitControlRef(vi, graph.uid, kCursorRefClass, int32_t(event.cursor), kCursorOfGraph, &ref);
    return ref;
}
// Replaces the references in a viewer's event by ones of this machine. As sent, they are numbers of the viewer's
// machine, or anything else, and might stand for somebody else's objects here.
void UseOwnReferences(VirtualInstrument* vi, const BasicObject* control, Event& its) {
    EventD* const event = &its.Data();
    if (uint32_t* const named = ControlNamedIn(event)) {
        // Older viewers send references of their machines. Then the control that the event comes from is meant.
        ObjectHeap* const panel = vi->GetFPHeap();
        const uint32_t uid = HeapUIDToObj(panel, *named) ? *named : control ? control->uid : 0;
        // 0 is the panel for a menu, and nothing for a key.
        const bool isKey = its.Slot() == KeyEventD::kSlot || its.Slot() == KeyUpD::kSlot;
        *named = uid || !isKey ? RefOfPanelObject(vi, TypeDefOfControl(panel, uid)) : 0;
    }
    const auto* const graph = ObjIsKindOf(control, kGraphClass) ? static_cast<const StdGraph*>(control) : nullptr;
    switch (event->type) {
        case kUserMenuSelectionEvent:
        case kAppMenuSelectionEvent:
        case kMenuSelectionQuestion:
            RTMGetCurVIsMenu(vi, &static_cast<MenuSelectedD*>(event)->menu);
            break;
        case kMenuActivationQuestion:
            RTMGetCurVIsMenu(vi, &static_cast<MenuActivationD*>(event)->menu);
            break;
        case kShortcutMenuActivationQuestion: {
            uint32_t& menu = static_cast<PopUpActivationD*>(event)->menu;
            NewViewersMenuRef(vi, menu, &menu);
            break;
        }
        case kUserShortcutMenuSelectionEvent:
        case kAppShortcutMenuSelectionEvent:
        case kShortcutMenuSelectionQuestion:
        case kPlotMenuSelectionQuestion:
        case kCursorMenuSelectionQuestion:
            static_cast<PopUpSelectedD*>(event)->menu = 0;
            break;
        case kScaleRangeChangeEvent:
        case kAutoscaleRangeChangeEvent: {
            auto* const change = static_cast<GraphScaleRngChgD*>(event);
            change->scaleRef = graph ? RefOfScale(vi, *graph, *change) : 0;
            break;
        }
        case kCursorGrabEvent:
        case kCursorMoveEvent:
        case kCursorReleaseEvent:
        case kCursorGrabQuestion: {
            auto* const cursor = static_cast<CursorEventD*>(event);
            cursor->cursorRef = graph ? RefOfCursor(vi, *graph, *cursor) : 0;
            break;
        }
    }
}

std::atomic<bool> gIsPosted{false};

}  // namespace

uint32_t* ControlNamedIn(EventD* event) {
    switch (event->type) {
        case kKeyDownEvent:
        case kKeyRepeatEvent:
        case kKeyDownQuestion:
        case kKeyRepeatQuestion:
            return &static_cast<KeyEventD*>(event)->focus;
        case kKeyUpEvent:
            return &static_cast<KeyUpD*>(event)->focus;
        case kShortcutMenuActivationQuestion:
            return &static_cast<PopUpActivationD*>(event)->object;
        case kUserShortcutMenuSelectionEvent:
        case kAppShortcutMenuSelectionEvent:
        case kShortcutMenuSelectionQuestion:
        case kPlotMenuSelectionQuestion:
        case kCursorMenuSelectionQuestion:
            return &static_cast<PopUpSelectedD*>(event)->object;
        default:
            return nullptr;
    }
}

void WatchViewersEvents(bool on) {
    WatchEventRegistrations(on);
}
void EventRegistrationsChanged() {
    if (gIsPosted.exchange(true)) return;
    const auto tell = [] {
        gIsPosted = false;
        for (const Held<FPServerConnection>& connection : AllFPServerConnections())
            for (const auto& one : std::vector(connection->servedVIs)) {
                const Held<VIRef> ref = ResolveVIRef(one->viRef);
                if (ref && ref->VI()) SendEventRegistrations(*connection, *ref->VI());
            }
    };
    if (PostWork(tell)) gIsPosted = false;
}

void SendEventRegistrations(FPServerConnection& connection, const VirtualInstrument& vi) {
    RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection);
    if (!viewer || !vi.GetFPHeap()) return;
    std::vector<EventRegistration> wanted;
    if (viewer->HasControl()) wanted = EventRegistrationsOfPanel(vi.GetFPHeap());
    // A release beside the control is told, too: else RaiseMissingMouseUp would take the mouse for pressed.
    const auto isRelease = [](const EventRegistration& one) { return one.kind.type == kMouseUpEvent; };
    const EventKind anywhere = InterfaceEvent({vi.GetFPHeap(), 0, kOfVI}, kMouseUpEvent);
    if (std::ranges::any_of(wanted, isRelease) && !std::ranges::count(wanted, anywhere, &EventRegistration::kind))
        wanted.push_back({0, anywhere, true});
    const auto isIn = [](const std::vector<EventRegistration>& some, const EventRegistration& one) {
        return std::any_of(some.begin(), some.end(), [&one](const auto& other) {
            return other.kind == one.kind && other.locksPanel == one.locksPanel;
        });
    };
    connection.ExpectMessages(viewer->toldEvents.size() + wanted.size());
    for (const EventRegistration& one : viewer->toldEvents)
        if (!isIn(wanted, one)) connection.PostMessage(kFPServerEventUnregister, viewer->viKey, Describe(one));
    for (const EventRegistration& one : wanted)
        if (!isIn(viewer->toldEvents, one))
            connection.PostMessage(kFPServerEventRegister, viewer->viKey, Describe(one));
    viewer->toldEvents = std::move(wanted);
}

static void Raise(FPServerConnection& connection, VirtualInstrument& vi, const FPEvent& event) {
    std::unique_ptr<ViewersQuestion> question;
    if (event.event & kIsQuestion) {
        const RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection);
        question = std::make_unique<ViewersQuestion>(connection.Cookie(), viewer ? viewer->viKey : 0, event);
    }
    ObjectHeap* const heap = vi.GetFPHeap();
    BasicObject* const control = heap && event.object ? HeapUIDToObj(heap, event.object) : nullptr;
    if (!heap || (event.object && !control)) return;
    const EventSource source = {heap, event.object, event.object ? uint32_t{kOfControl} : uint32_t{kOfVI}};
    if (!IsEventRegistered(source, event.event)) return;
    const std::string_view bytes(reinterpret_cast<const char*>(event.data.data()), event.data.size());
    const bool isCellEdit = event.event == kCellEditEvent || event.event == kCellEditQuestion;
    const QXDataPtr value = event.event == kValueChangeEvent ? ValueOf(vi, control) : QXDataPtr();
    const EventPtr its = GenerateEvent(source, event.event, bytes, value, isCellEdit ? CellSlotOf(control) : -1);
    if (!its || (value.data && IsRefused(vi, control, static_cast<ValueChangedD&>(its->Data()), value))) return;
    const uint32_t* const returned = ReturnedIn(&its->Data());
    const uint32_t sent = returned ? *returned : 0;
    UseOwnReferences(&vi, control, *its);
    if (question) {
        question->event = its;
        question->sent = sent;
        question->here = returned ? *returned : 0;
        if (event.event == kShortcutMenuActivationQuestion)
            question->menu = question->here;
        else if (!sent || HeapUIDToObj(heap, sent))
            question->keysOf = &vi;
        its->action = std::move(question);
    }
    OccurEvent(its);
}

// Raises a viewer's event here. One that locks the panel has locked the viewer's when it was sent. That is unlocked as
// soon as the panel is free here, also when nobody waits for the event any more.
void RaiseViewersEvent(FPServerConnection& connection, VirtualInstrument& vi, const FPEvent& event) {
    if (RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection)) {
        viewer->isLocked |= event.source != 0;
        if (event.event == kMouseDownEvent || event.event == kMouseDownQuestion)
            viewer->mouseDown = std::make_shared<FPEvent>(event);
        if (event.event == kMouseUpEvent) viewer->mouseDown = nullptr;
    }
    Raise(connection, vi, event);
    if (const ObjectHeap* const panel = vi.GetFPHeap()) UnlockForViewer(panel);
}

void RaiseMissingMouseUp(RemoteFPObserver& viewer, VirtualInstrument& vi) {
    const auto mouseDown = std::exchange(viewer.mouseDown, nullptr);
    if (!mouseDown) return;
    FPEvent mouseUp = *mouseDown;
    mouseUp.event = kMouseUpEvent;
    for (const uint32_t object : std::set{0u, mouseDown->object}) {  // the panel hears of it first
        mouseUp.object = object;
        Raise(static_cast<FPServerConnection&>(viewer.connection), vi, mouseUp);
    }
}

// After the answer to a question that may still be under way.
void UnlockForViewer(const ObjectHeap* panel) {
    const auto tell = [panel] {
        if (!IsValidObjHeap(panel) || IsPanelLocked(panel)) return;
        RemoteFPObserver* const viewer = GetFirstRemoteFPObserver(HeapGetVI(panel));
        if (viewer && std::exchange(viewer->isLocked, false))  // for what he has done up to the last message
            viewer->connection.PostMessage(kFPServerEventUnlock, viewer->viKey, nullptr, viewer->connection.lastNumber);
    };
    const RemoteFPObserver* const viewer = GetFirstRemoteFPObserver(HeapGetVI(panel));
    if (viewer && viewer->isLocked) PostWork(tell);
}
