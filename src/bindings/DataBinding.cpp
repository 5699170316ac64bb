/*
 * Keeps bindings connected while their VI runs and moves values between panels and the network.
 * FollowRuns starts and stops bindings as runs begin and end. Local changes reach Publish through
 * PublishControl; values from the network enter at ValueHasArrived and end in ShowPublished. News
 * from other threads names its binding by a cookie, which posted work turns back into an object,
 * and which finds nothing once Stop has run. Showing a value may close a VI or destroy a binding,
 * so code that follows it has to check or fetch its pointers again.
 */
#include "bindings/DataBinding.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "bindings/Above.h"
#include "bindings/FPKelvast.h"
#include "bindings/VBXClient.h"
#include "context/ExecBehaviors.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ThMutex.h"
#include "panel/ObjectTips.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Errors.h"
#include "qxrt/PanelData.h"
#include "vi/FPDCODataInterface.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"
#include "windows/PostWork.h"

namespace {

// Leads from the cookies of started bindings to their objects. Start adds an entry and Stop
// removes it, so late news of a stopped binding finds no object instead of a dangling pointer.
CookieJar<DataBinding*>& Connected() {
    static CookieJar<DataBinding*> jar;
    if (!jar.IsValid()) jar.Create();
    return jar;
}

std::mutex gArrivalMutex;  // guards gArrived; locked last
// Holds at most one value for each binding, the latest. The map is made with new and not destroyed
// at exit, so a thread that still delivers then doesn't touch a dead object.
std::map<MagicCookie, std::unique_ptr<QxVariant>>& gArrived = *new std::map<MagicCookie, std::unique_ptr<QxVariant>>;

// Removing the entry also makes ValueHasArrived announce the next value with a new event.
std::unique_ptr<QxVariant> TakeArrived(MagicCookie binding) {
    const std::lock_guard lock(gArrivalMutex);
    const auto found = gArrived.find(binding);
    if (found == gArrived.end()) return nullptr;
    std::unique_ptr<QxVariant> value = std::move(found->second);
    gArrived.erase(found);
    return value;
}

// The VI and its clones. Showing a value may close any of them, so ask IsValidVI.
std::vector<VirtualInstrument*> InstancesOf(VirtualInstrument& master) {
    // The walk only goes forward through NextClone, so it has to begin at the master to reach all
    // clones.
    std::vector<VirtualInstrument*> all = {&master};
    for (VirtualInstrument* one = master.NextClone(); one; one = one->NextClone()) all.push_back(one);
    return all;
}

// A reserved VI counts as running, so its bindings start before it executes.
bool RunsNow(const VirtualInstrument& vi) {
    return vi.Execution().IsRunning() || vi.Execution().ReservedCount() > 0;
}

// What the user is typing stays, and becomes the newer value when he enters it.
bool IsTypedInto(const BasicObject* controller) {
    // Only text that has been changed holds values back; an edited label without changes doesn't.
    const Label* const text = EditedLabel(controller->heap);
    return text && text->objFlags & kTextHasChanged && GetOwningFPDCO(text) == controller;
}

// True: the program has written a value that is to be published. The update queue takes it next.
bool HasNewerFromProgram(VirtualInstrument& vi, int32_t control) {
    DSHeader* const program = ProgramOf(&vi);
    const FPDCOInfo* const info = program ? GetFPDCOInfo(program, control) : nullptr;
    if (!info || !IsPublished(*info)) return false;
    TransferBuffer* const buffer = GetTransferBuffer(program, *info);
    // The program may write to the buffer at the same time, so the flag is read under the buffer's
    // mutex.
    const ThMutexScope lock(buffer->mutex);
    return buffer->pendingForPanel;
}

// Brings a value from the network to one instance: to the program, the stored value of the panel,
// a chart and the display, and then to listeners. If the program has a newer value to publish,
// this one is dropped.
void ShowPublished(VirtualInstrument& vi, int32_t control, const QxVariant& value) {
    FPDCOData* const shown = vi.FPData().GetDCORecord(control);
    if (!shown || HasNewerFromProgram(vi, control)) return;
    MgErr err = kErrNone;
    // The value is converted into a local one of the control's type first, so one that doesn't fit
    // leaves program and panel as they were.
    QXLocalValue now(shown->Type(), &err);
    if (!err) err = now.InitDefault();
    if (!err) err = value.GetContents(now.data, now.type);
    DSHeader* const program = ProgramOf(&vi);
    if (!err && program)
        err = WriteDCOTransferData(program, control, now.data, kWriteFromPanel, nullptr, nullptr, false);
    if (err) {
        DbgMsg(kDWarn) << "A value from the network can't be shown in " << vi.Identity() << ": " << err;
        return;
    }
    auto* const bytes = static_cast<uint8_t*>(now.data);
    // Swapping gives the new contents to the panel and the old ones to the local value. Copying
    // the bytes would leave two owners of the same handles.
    std::swap_ranges(bytes, bytes + now.type.DataSize(), static_cast<uint8_t*>(shown->operate.data));
    const VINotificationEvent news(kDCOExecValueChanged, &vi, static_cast<uint32_t>(control), true);
    BasicObject* const controller = vi.GetFPHeap() ? ControllerAt(vi, control) : nullptr;
    if (ObjIsKindOf(controller, kFPDCOClass))
        AddValueToChart(static_cast<FPDCO*>(controller)->ddo, shown->operate.data);
    // While the user is typing, the stored value has already changed but the display is left
    // alone.
    if (controller && !IsTypedInto(controller)) oDisplayVal(controller, nullptr, shown->operate.data, 0);
    if (IsValidVI(&vi)) BroadcastNotification(news);
}

// Has the form of a UserProc, so it can be posted as well as called. The VI may be gone when it
// runs, hence the test before the pointer is used. If the program has written meanwhile, the
// update queue brings that newer value.
void PublishChange(uint64_t its, uint64_t control, uint64_t, uint64_t) {
    auto* const vi = reinterpret_cast<VirtualInstrument*>(its);
    const auto index = static_cast<int32_t>(control);
    if (IsValidVI(vi) && !HasNewerFromProgram(*vi, index)) PublishControl(*vi, index);
}

class RunsAndValues final : public INotificationEventHandler {
    void HandleEvent(const NotificationEvent& event) override {
        const uint64_t vi = reinterpret_cast<uint64_t>(event.vi);
        // Apart from the change of a value, the kinds this handler is registered for concern runs.
        // That work is posted, so bindings don't start or stop in the middle of a notification.
        if (event.kind != kDCOOperateValueChanged) {
            const UserProc follow = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
                auto* const one = reinterpret_cast<VirtualInstrument*>(its);
                if (IsValidVI(one)) FollowRuns(*one);
            };
            PostUserProcEvent(follow, vi, 0, 0, 0, true);
            return;
        }
        const uint32_t control = static_cast<const VINotificationEvent&>(event).numbers[0];
        DSHeader* const program = ProgramOf(event.vi);
        const FPDCOInfo* const info = program ? GetFPDCOInfo(program, static_cast<int32_t>(control)) : nullptr;
        // MarkInTable keeps these marks, so changes of controls that nobody publishes end here,
        // before anything is posted.
        if (!info || !IsPublished(*info)) return;
        if (IsUIThreadContext())
            PublishChange(vi, control, 0, 0);
        else
            PostUserProcEvent(PublishChange, vi, control, 0, 0, true);
    }
};

// Returns the slot itself, so callers can fill or empty it; null means that the VI has no bindings
// of the kind. The const is cast away so that lookups and changes share one function.
std::unique_ptr<DataBindings>& ListOf(const VirtualInstrument& vi, BindingKind kind) {
    VISettingsRecord& settings = const_cast<VirtualInstrument&>(vi).Settings();
    return (kind == BindingKind::kKelvast ? settings.bindings1 : settings.bindings2).loaded;
}
constexpr BindingKind kKinds[] = {BindingKind::kKelvast, BindingKind::kVBX};

}  // namespace

// ---- A binding

DataBinding::DataBinding(BindingKind kind, VirtualInstrument& vi, const SavedBinding& saved)
    : m_vi(vi), m_bits(BitsOf(kind)), m_saved(saved) {}
DataBinding::~DataBinding() = default;
DataBinding* DataBinding::Find(MagicCookie cookie) {
    DataBinding* found;
    return Connected().GetCookieInfo(cookie, &found) ? nullptr : found;
}

// A binding belongs to the master even if a clone is passed, because InstancesOf has to start
// there.
BindingPtr NewDataBinding(BindingKind kind, VirtualInstrument& vi, const SavedBinding& saved) {
    VirtualInstrument& master = *vi.GetMasterVI();
    if (kind == BindingKind::kKelvast) return BindingPtr(new FPKelvast(master, saved));
    return BindingPtr(new VBXClient(master, saved));
}

// One connection serves the master and its clones, so it has to last until none of them runs.
bool DataBinding::VIRuns() const {
    const std::vector<VirtualInstrument*> all = InstancesOf(m_vi);
    return std::any_of(all.begin(), all.end(), [](const VirtualInstrument* one) { return RunsNow(*one); });
}

// Tells the program whether the engine wants to hear of each value of the control. Clones share the table.
void DataBinding::MarkInTable(uint32_t mode) const {
    DSHeader* const program = ProgramOf(&m_vi);
    FPDCOInfo* const info = program ? GetFPDCOInfo(program, m_saved.control) : nullptr;
    // Keeps the bits in m_bits.others and sets the low eight of mode: 0x103 contributes 3. Stop
    // passes 0 and so contributes none.
    if (info) SetBindKind(*info, static_cast<uint8_t>((info->bindKind & m_bits.others) | (mode & 0xFF)));
}

// May be called at each sign of a run, as a binding with a cookie returns at once. The cookie has
// to exist before Publish, which does nothing without it, and before Open, so that news of the
// connection finds the binding.
void DataBinding::Start() {
    if (m_cookie || !IsEnabled() || !m_vi.FPData().GetDCORecord(m_saved.control)) return;
    m_cookie = Connected().NewCookie(this);
    if (!m_cookie) return TakeStatus(kKelvastFailed, kErrNoMemory, "");
    MarkInTable(m_saved.mode);
    // A control that also subscribes takes the item's value first.
    if (Publishes() && !Subscribes()) Publish(m_vi.FPData().GetDCORecord(m_saved.control)->operate);
    // The value of a control that only publishes is waiting by now; TakeStatus writes it when the
    // connection stands.
    Open();
}
void DataBinding::Stop() {
    // With the cookie taken away first, a second call returns at once and StatusHasChanged can
    // drop the news that closing causes.
    const MagicCookie cookie = m_cookie.exchange(0);
    if (!cookie) return;
    Close();
    Connected().DisposeCookie(cookie);
    // Comes after Close, so a value that arrived during closing is thrown away too.
    TakeArrived(cookie);
    MarkInTable(0);
    m_value.reset();
    m_valueWaits = false;
    TakeStatus(kKelvastNotConnected, 0, "");
}

// Keeps only the latest value: if 1, 2 and 3 are set while there is no connection, 3 alone is
// written once there is one.
void DataBinding::Publish(const QXDataPtr& value) {
    if (!m_cookie || !Publishes()) return;
    if (!m_value) m_value = std::make_unique<QxVariant>();
    if (const MgErr err = m_value->SetContents(value.data, value.type)) {
        DbgMsg(kDWarn) << "A value of " << m_vi.Identity() << " can't be published: " << err;
        return;
    }
    m_valueWaits = true;
    if (m_status == kKelvastConnected) WriteWaiting();
}
// Needs a value in m_value. One from the network that hasn't been shown yet is dropped, since it
// would put the control back behind the value being written.
void DataBinding::WriteWaiting() {
    TakeArrived(m_cookie);  // an older one
    m_valueWaits = false;   // also when it is refused: nobody expects it to be written hours later
    m_error = Write(*m_value);
}

// The fields are set before WriteWaiting, which stores the result of its write in m_error; in the
// other order that error would be lost.
void DataBinding::TakeStatus(uint32_t status, int32_t error, const std::string& text) {
    m_status = status;
    m_error = error;
    m_text = text;
    // An item that only gets values from here may have lost the last one meanwhile.
    if (status == kKelvastConnected && m_value && (m_valueWaits || !Subscribes())) WriteWaiting();
    ShowState();
    for (const VirtualInstrument* const vi : InstancesOf(m_vi)) TellViewersOfBinding(*vi, m_saved.control);
}

void DataBinding::TakeValue(const QxVariant& value) {
    // Without a connection, a waiting value is newer than the one that arrives and will be sent
    // later, so the arriving one is ignored.
    const bool hasNewer = m_valueWaits && m_status != kKelvastConnected;
    if (!Subscribes() || hasNewer) return;
    // Copied to the stack because ShowPublished can bring about the end of this binding; the loop
    // must not touch members.
    const int32_t control = m_saved.control;
    for (VirtualInstrument* const vi : InstancesOf(m_vi))
        if (IsValidVI(vi)) ShowPublished(*vi, control, value);  // the binding may be gone after the first one
}

// One entry for each instance whose panel is in memory; empty if the VI has no such control.
std::vector<BasicObject*> DataBinding::Controls() const {
    std::vector<BasicObject*> all;
    if (!m_vi.FPData().GetDCORecord(m_saved.control)) return all;
    for (const VirtualInstrument* const vi : InstancesOf(m_vi)) {
        const BasicObject* const controller = vi->GetFPHeap() ? ControllerAt(*vi, m_saved.control) : nullptr;
        if (ObjIsKindOf(controller, kFPDCOClass) && static_cast<const FPDCO*>(controller)->ddo)
            all.push_back(static_cast<const FPDCO*>(controller)->ddo);
    }
    return all;
}
void DataBinding::ShowState() const {
    const uint16_t image = Sign();
    for (BasicObject* const one : Controls()) {
        // Both signs are looked for whatever the kind of this binding, and a control without one
        // is passed over.
        const BasicObject* const control = WithoutTypeDef(one);  // which has the sign
        for (const int32_t id : {kKelvastSignPart, kVBXSignPart})
            if (Part* const sign = control ? FindPart(control, id) : nullptr) {
                sign->DisplayVal(nullptr, &image, 0);
                RefreshObjectTip(sign);
            }
    }
}

// ---- The bindings of a VI

BindingList::BindingList() {
    // These have to agree with HandleEvent, which takes all but the last as news of runs.
    static constexpr NotificationKind kNews[] = {kVIExecStateIsChanged, kVIExecStateReserved, kVIExecStateClearReserved,
                                                 kVIExecStateSetVIIdle, kDCOOperateValueChanged};
    // Registered once, when the first list is made, so the listener exists only after some VI has
    // had bindings.
    [[maybe_unused]] static const MagicCookie notifier = CreateNotifier(std::make_shared<RunsAndValues>(), kNews);
}
const std::vector<BindingPtr>& BindingsOf(const VirtualInstrument& vi, BindingKind kind) {
    // Gives callers something to walk through when there is no list. A returned reference is good
    // only until SetBindings or ReplaceBinding changes the list.
    static const std::vector<BindingPtr> none;
    const DataBindings* const list = ListOf(vi, kind).get();
    return list ? static_cast<const BindingList*>(list)->all : none;
}
template <class Is>
static DataBinding* FindIf(const VirtualInstrument& vi, BindingKind kind, Is is) {
    for (const BindingPtr& one : BindingsOf(vi, kind))
        if (is(one->Saved())) return one.get();
    return nullptr;
}
// Edits look by uid, as BindingProperties does; values are matched by the index of the control
// with FindBindingAt.
DataBinding* FindBinding(const VirtualInstrument& vi, BindingKind kind, uint32_t uid) {
    return FindIf(vi, kind, [uid](const SavedBinding& one) { return one.uid == uid; });
}
DataBinding* FindBindingAt(const VirtualInstrument& vi, BindingKind kind, int32_t control) {
    return FindIf(vi, kind, [control](const SavedBinding& one) { return one.control == control; });
}

// Takes over a list as it was loaded. Nothing connects here; that waits for FollowRuns.
void SetBindings(VirtualInstrument& vi, BindingKind kind, std::unique_ptr<BindingList> list) {
    ListOf(vi, kind) = std::move(list);
}
// A null saved removes the binding. A new one goes to the end of the list, whatever the place of
// the old one.
void ReplaceBinding(VirtualInstrument& vi, BindingKind kind, uint32_t uid, const SavedBinding* saved) {
    // Made before the old one is touched, so an exception here leaves the list as it was.
    BindingPtr made = saved ? NewDataBinding(kind, vi, *saved) : nullptr;
    std::unique_ptr<DataBindings>& list = ListOf(vi, kind);
    if (!list) list = std::make_unique<BindingList>();
    std::vector<BindingPtr>& all = static_cast<BindingList*>(list.get())->all;
    const auto old =
        std::find_if(all.begin(), all.end(), [uid](const BindingPtr& one) { return one->Saved().uid == uid; });
    if (old != all.end()) {
        (*old)->Stop();  // tells viewers, and for that looks through the list, which must be whole
        all.erase(old);
    }
    if (made) all.push_back(std::move(made));
    // An emptied list becomes null again, the form in which a VI has no bindings.
    if (all.empty()) list.reset();
    // A VI that runs already may give no further news of it, so the new binding is started from
    // here.
    for (VirtualInstrument* const one : InstancesOf(*vi.GetMasterVI())) FollowRuns(*one);
}

void FollowRuns(VirtualInstrument& vi) {
    const bool runsHere = !(vi.flags7 & vi7ShowsRemoteVI) && ExecBehaviorOf(vi).RunsLocally();
    if (!runsHere || !ProgramOf(&vi)) return;  // it is connected where it runs
    for (const BindingKind kind : kKinds) {
        // The list is fetched anew in each round and counted by index, because showing a value can
        // replace or remove it and an iterator would dangle.
        for (size_t i = 0; i < BindingsOf(vi, kind).size(); i++) {
            DataBinding& one = *BindingsOf(vi, kind)[i];
            if (RunsNow(vi)) one.Start();
            // Stands after Start, as it needs a started binding, and before Stop, so a value
            // written just before the run ended still goes out.
            if (one.Publishes() && one.HasStarted()) FollowControl(vi, one.Saved().control);  // also for the last value
            if (!IsValidVI(&vi)) return;  // showing it has closed the VI
            // Asks about all instances: the end of one clone must not cut off the others.
            if (!one.VIRuns()) one.Stop();
        }
    }
}

void PublishControl(VirtualInstrument& vi, int32_t control) {
    const FPDCOData* const value = vi.FPData().GetDCORecord(control);
    if (!value) return;
    for (const BindingKind kind : kKinds)
        if (DataBinding* const binding = FindBindingAt(vi, kind, control)) binding->Publish(value->operate);
}

void ShowBindings(VirtualInstrument& vi) {
    for (const BindingKind kind : kKinds)
        for (const BindingPtr& one : BindingsOf(vi, kind)) one->ShowState();
}

// ---- News from other threads

void ValueHasArrived(MagicCookie binding, std::unique_ptr<QxVariant> value) {
    {
        const std::lock_guard lock(gArrivalMutex);
        // The first value makes the entry and posts an event; later ones only replace it. If 1, 2
        // and 3 come before the event runs, one event delivers 3.
        std::unique_ptr<QxVariant>& place = gArrived[binding];
        if (std::exchange(place, std::move(value))) return;  // the older one has been announced already
    }
    const UserProc deliver = [](uint64_t cookie, uint64_t, uint64_t, uint64_t) {
        // Taken out even if the binding has stopped, so no value is left behind in the map.
        const std::unique_ptr<QxVariant> arrived = TakeArrived(static_cast<MagicCookie>(cookie));
        DataBinding* const its = DataBinding::Find(static_cast<MagicCookie>(cookie));
        if (its && arrived) its->TakeValue(*arrived);
    };
    // If posting fails, the value has to go: left in the map, it would make later ones count as
    // announced, and none would be delivered.
    if (PostUserProcEvent(deliver, binding, 0, 0, 0)) TakeArrived(binding);
}
void StatusHasChanged(MagicCookie binding, uint32_t status, int32_t error, const std::string& text) {
    if (!binding) return;  // its connection is being closed
    // The text is copied into the work, which may run after the caller's string is gone. Each
    // status is posted by itself, not merged as values are.
    PostWork([binding, status, error, text] {
        if (DataBinding* const found = DataBinding::Find(binding)) found->TakeStatus(status, error, text);
    });
}
void QualityHasChanged(MagicCookie binding, uint32_t flags) {
    PostWork([binding, flags] {
        if (DataBinding* const found = DataBinding::Find(binding)) found->TakeQuality(flags);
    });
}
