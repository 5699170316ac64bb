// The terminals of a VI that is called for events: 0 whether it discards the event, 1 its changes to the event, 4 the
// parameter of the registration, 5 the event's data, 6 the reference to the event's source, 7 its source, type and
// time.
#include "events/EventCallbacks.h"

#include <cstring>
#include <optional>

#include "events/EventRecords.h"
#include "execsys/DSHeader.h"
#include "execsys/NestedRuns.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Strings.h"
#include "qxrt/Events.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFunction.h"
#include "typedesc/BuiltinTypes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/PostWork.h"

namespace {

enum Terminal : int32_t { kDiscards, kChanges, kFirstInput = 4, kParameter = 4, kData, kSource, kCommon };
constexpr uint32_t kHeaderFields = 13, kMenuSlot = 27;  // the slot of selections in shortcut menus
constexpr int32_t kMostCalls = 20;

// The fields of an event's record that programs get.
struct EventFields {
    TDImpPtr record;
    uint8_t* data;
    uint32_t first, count;
    QXDataPtr At(uint32_t i) const { return {GetEltTDR(record, first + i), data + record.EltOffset(first + i)}; }
};
std::optional<EventFields> FieldsOf(Event& event) {
    if (event.Slot() < 0) return std::nullopt;
    const TDImpPtr& record = gEventDataTDs[event.Slot()];
    const uint32_t first = kHeaderFields + (event.Slot() == kMenuSlot);
    return EventFields{record, reinterpret_cast<uint8_t*>(&event.Data()), first, record.NumElts() - first};
}

QXDataPtr ElementOf(const QXDataPtr& cluster, uint32_t i) {
    return {GetEltTDR(cluster.type, i), static_cast<uint8_t*>(cluster.data) + cluster.type.EltOffset(i)};
}

// Copies the event's data to a terminal. 1 when the type of the terminal doesn't fit.
MgErr FillData(Event& event, QXDataPtr terminal) {
    if (auto [type, value] = event.Value(); type) return terminal.CopyFrom({type, value});
    if (event.Data().source == kSourceInterface && event.Data().type == kValueChangeEvent) {
        const auto& change = static_cast<const ValueChangedD&>(event.Data());
        if (!terminal.type.IsCluster() || terminal.type.NumElts() != 2) return kErrBadArg;
        const MgErr err = ElementOf(terminal, 0).CopyFrom({change.valueType, change.oldValue});
        return err ? err : ElementOf(terminal, 1).CopyFrom({change.valueType, change.newValue});
    }
    const std::optional<EventFields> fields = FieldsOf(event);
    if (!fields) return kErrBadArg;
    if (fields->count == 1 && !terminal.type.IsCluster()) return terminal.CopyFrom(fields->At(0));
    if (!terminal.type.IsCluster() || terminal.type.NumElts() != fields->count) return kErrBadArg;
    MgErr err = kErrNone;
    for (uint32_t i = 0; i < fields->count && !err; i++) err = ElementOf(terminal, i).CopyFrom(fields->At(i));
    return err;
}

MgErr FillCommon(const EventD& event, QXDataPtr terminal) {
    uint32_t type = event.type;
    if (event.source == kSourceInterface) EventToEventTypeEnum(static_cast<int32_t>(event.type), &type);
    const uint32_t values[] = {event.source, type, event.time};
    if (!terminal.type.IsCluster() || terminal.type.NumElts() != std::size(values)) return kErrBadArg;
    for (uint32_t i = 0; i < std::size(values); i++) ElementOf(terminal, i).SetInt32(static_cast<int32_t>(values[i]));
    return kErrNone;
}

// Copies the changes that a VI gives back to those fields of the event that have the same names.
void TakeChanges(Event& event, const QXDataPtr& got, const QXDataPtr& changes) {
    const std::optional<EventFields> fields = FieldsOf(event);
    if (!fields || !got.type.IsCluster() || !changes.type.IsCluster() || got.type.NumElts() != fields->count) return;
    for (uint32_t i = 0; i < fields->count; i++) {
        const ConstPStr name = GetEltTDR(got.type, i).GetName();
        for (uint32_t j = 0; name[0] && j < changes.type.NumElts(); j++)
            if (PStrEqual(GetEltTDR(changes.type, j).GetName(), name)) fields->At(i).CopyFrom(ElementOf(changes, j));
    }
}

// Whether the VI's present call waits for this event. A VI that isn't reentrant could never be called for it.
bool WaitsForThisEvent(const VirtualInstrument& vi) {
    if (vi.IsReentrant()) return false;
    const QE* const element = GetCurrentQE();
    for (const DSHeader* one = element ? element->owner : nullptr; one;) {
        if (one->vi == &vi) return true;
        one = one->proxyCaller ? one->proxyCaller->WaitingProgram() : CallerDataSpace(one);
    }
    return IsUIThreadContext() && WaitsOnUIThread(vi);
}

}  // namespace

std::shared_ptr<EventCallback> EventCallback::Make(MgErr* err, VirtualInstrument* vi, const TDImpPtr& parameterType,
                                                   const void* parameter) {
    // Callers are disposed of on the UI thread, where they were made, whichever thread lets go of the callback last.
    const auto destroy = [](EventCallback* callback) {
        if (callback->m_entry) callback->m_entry->Close();
        if (IsUIThreadContext() || PostWork([callback] { delete callback; })) delete callback;
    };
    const std::shared_ptr<EventCallback> made(new EventCallback, destroy);
    made->m_vi = vi;
    if (parameterType && parameter) {
        made->m_parameter.type = parameterType;
        *err = made->m_parameter.Allocate();
        if (!*err) *err = parameterType.CopyData(parameter, made->m_parameter.data);
        if (*err) return nullptr;
    }
    *err = CallOnUIThread([&] {
        MgErr result;
        made->m_entry = VIEntryPoint::Make(&result, vi);
        return result;
    });
    return *err ? nullptr : made;
}

EventCallback::~EventCallback() {
    if (m_parameter.data) m_parameter.Dispose();
}

MgErr EventCallback::Call(Event& event, uint64_t ref, bool* discard) {
    struct Depth {
        std::atomic<int32_t>& count;
        const int32_t before = count++;
        ~Depth() { count--; }
    } const depth{m_depth};
    if (depth.before >= kMostCalls || WaitsForThisEvent(*m_vi)) return kErrNoMemory;
    ProxyCaller* caller;
    if (const MgErr err = m_entry->Reserve(&caller)) return err;
    struct Reserved {
        VIEntryPoint& entry;
        ProxyCaller* caller;
        ~Reserved() { entry.Release(caller); }
    } const reserved{*m_entry, caller};

    const auto valueOf = [caller](int32_t i) {
        void* const data = i < caller->Terminals() ? caller->Value(i) : nullptr;
        return data ? QXDataPtr{caller->Type(i), data} : QXDataPtr();
    };
    for (int32_t i = 0; i < caller->Terminals(); i++) {
        QXDataPtr terminal = valueOf(i);
        if (!terminal.data) continue;
        MgErr err = kErrNone;
        const bool isOutput = FunctionEltHas(m_vi->Settings().conPaneType, static_cast<uint32_t>(i), kPtabOutput);
        bool isGiven = true;
        if (isOutput != (i < kFirstInput))
            err = kErrBadArg;
        else if (i == kParameter && m_parameter.data)
            err = terminal.CopyFrom(m_parameter);
        else if (i == kData)
            err = FillData(event, terminal);
        else if (i == kSource)
            std::memcpy(terminal.data, &ref, std::min<size_t>(terminal.type.DataSize(), sizeof ref));
        else if (i == kCommon)
            err = FillCommon(event.Data(), terminal);
        else
            isGiven = isOutput;
        if (err) {
            DbgMsg(kDPrintf) << "CallEventCallbackVI: Param " << i << " - tdrCPTM wrong";
            return err;
        }
        caller->SetGiven(i, isGiven);
    }
    if (const MgErr err = caller->CallForElement()) return err;
    // Only a question may change: others may be reading any other event.
    if (const QXDataPtr changes = valueOf(kChanges); changes.data && IsQuestion(event.Data()))
        TakeChanges(event, valueOf(kData), changes);
    const QXDataPtr answer = valueOf(kDiscards);
    *discard = answer.data && *static_cast<const uint8_t*>(answer.data);
    return kErrNone;
}
