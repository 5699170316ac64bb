#include "vicontrols/DIdereda.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "UDClass/Above.h"
#include "abilities/AbilityTypes.h"
#include "abilities/Above.h"
#include "actions/Requests.h"
#include "controls/ComponentContainer.h"
#include "events/Above.h"
#include "events/WaitingEvents.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "linker/CloseOperation.h"
#include "linker/FileLocator.h"
#include "linker/LinkRef.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "panel/Above.h"
#include "panel/PanelEvents.h"
#include "panes/PaneSizing.h"
#include "protocols/FPObserver.h"
#include "qxrt/Controls.h"
#include "qxrt/References.h"
#include "saveload/VIFileInfo.h"
#include "server/CallVI.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"
#include "vicontrols/XCtlInstance.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/PostWork.h"

static HeapClassRegistration<DIdereda> gClass(kDIderedaClass, "DIdereda", kSubPanelClass, "DDO ");

static bool IsInMemory(const LinkObj& library) {  // when a context closes, its libraries go, too
    const std::vector<LinkObj*> libraries = ListLinkObjs(kXCtlLink);
    return std::find(libraries.begin(), libraries.end(), &library) != libraries.end();
}

// The control's end. The library may have to release something by running a VI, which can't be done where the control
// is deleted. The library is held until then.
static void Uninitialise(XCtlInstance* ended) {
    const std::unique_ptr<XCtlInstance> instance(ended);
    XCtlInterfaceLinkObj& library = instance->library;
    if (!IsInMemory(library)) return;
    GAbility ability(kXCtlUnInit);
    ability.SetStateType(instance->state.type);
    const QXLocalValue container(GetAbilityTDR("entry 457"));
    VICallParams params;
    if (ability.ConstructCallParams({instance->state.data, container.data}, &params))
        instance->interface->CallAbility(kXCtlUnInit, params);
    if (!IsInMemory(library)) return;
    library.SetPurgeability(true);
    RequestDeferredClose(library);
}
static void EndInstance(XCtlInstance* instance) {
    const bool hasMore = instance && instance->state.data && !(instance->library.GetFlags() & kLinkObjIsRemoved) &&
                         instance->interface->HasComponent(kXCtlUnInit);
    if (!hasMore || PostWork([instance] { Uninitialise(instance); })) {
        delete instance;
        return;
    }
    instance->library.SetPurgeability(false);
}

// Loading and copying.

static const SaveField kFields[] = {SavedByClass("version"), SavedByClass("libVersion"), SavedByClass("xCtlState"),
                                    SavedByClass("stateTD")};
const HeapObjSaveTable& DIdereda::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &StdSubPanel::SaveTable());
    return table;
}
SaveLoadErr DIdereda::LoadVersion(LoadFormat& from) {
    AutoDSHandle<LStrHandle> bytes;
    const SaveLoadErr err = from.ReadLStr(bytes.Var());
    if (err || !bytes) return err;
    MemInputBuf in((*bytes)->str, size_t((*bytes)->cnt));
    BinDataReader reader(&in, GetSwappingEndianizer());
    uint16_t numbers[4];
    for (uint16_t& number : numbers) number = reader.ReadUInt16();
    if (!reader.Status()) std::copy(std::begin(numbers), std::end(numbers), savedVersion);
    return kSLDone;
}
SaveLoadErr DIdereda::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    int32_t size = 0, type, major;
    // Reads the type although it isn't needed: the next type may refer to it.
    if (tag.id == SaveTag("stateTD")) return load.reader.ReadTypeID(&type);
    if (tag.id == SaveTag("libVersion")) return LoadVersion(load.reader);
    if (tag.id == SaveTag("version")) {  // in older files
        const SaveLoadErr err = load.reader.ReadInt32(&major);
        if (!err) savedVersion[0] = uint16_t(major);
        return err;
    }
    if (tag.id != SaveTag("xCtlState")) return StdSubPanel::LoadObjectData(load, tag, field);
    if (const SaveLoadErr err = load.reader.ReadDataSize(&size)) return err;
    AutoDSHandle<LStrHandle> bytes(reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t) + size_t(size))));
    if (!bytes) return kSLNoMemory;
    (*bytes)->cnt = size;
    if (const SaveLoadErr err = load.reader.ReadBytes(size, (*bytes)->str)) return err;
    std::swap(xCtlState, *bytes.Var());
    return kSLDone;
}
MgErr DIdereda::CompleteCopy(BasicObject* source, int32_t mode) {
    instance = nullptr;  // a copy gets its instance with the references of its own panel
    if (xCtlState) {
        auto copy = reinterpret_cast<UHandle>(xCtlState);
        xCtlState = nullptr;
        if (const MgErr err = DSHandToHand(&copy)) return err;
        xCtlState = reinterpret_cast<LStrHandle>(copy);
    }
    return StdSubPanel::CompleteCopy(source, mode);
}
static bool IsSeenElsewhere(const DIdereda& control) {  // by viewers on other machines
    return HasViewers(HeapGetVI(HeapGetTop(control.heap)));
}
uint32_t DIdereda::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher self(this);
    const uint32_t reply = StdSubPanel::Message(code, message);
    // What a facade has opened closes when it is aborted, so the panel gets another one when it opens again.
    if (self && code == kPanelClosesMessage && FacadeRuns() && !IsSeenElsewhere(*this)) LetGo();
    return reply;
}
MgErr DIdereda::Dispose(int32_t mode) {
    EndInstance(std::exchange(instance, nullptr));
    DSDisposeHandle(reinterpret_cast<UHandle>(std::exchange(xCtlState, nullptr)));
    return StdSubPanel::Dispose(mode);
}

// The library.

MgErr GetInitialDropSize(const XCtlInterfaceLinkObj& library, Point* size) {
    const auto said = library.root.GetProperties().find("ZD.XItem.InitialDropSize");
    const auto sides = said == library.root.GetProperties().end() ? UINT32_MAX : uint32_t(said->second.GetInteger());
    *size = {int16_t(sides >> 16), int16_t(sides)};
    if (size->v >= 0) return kErrNone;
    const LibraryItem* const item = library.FindAbilityItem(kXCtlFacade);
    if (!item || !item->member) return kErrBadArg;
    const VirtualInstrument* const facade = library.GetAbilityVI(kXCtlFacade);
    Rect bounds = {};
    if (ObjectHeap* const panel = facade ? facade->GetFPHeap() : nullptr)
        bounds = HeapExtension(panel)->pBounds;
    else
        ReadSavedPanelValue(AutoPath(RealPath(item->member->GetIdentity())), &bounds);
    *size = {int16_t(RectHeight(&bounds)), int16_t(RectWidth(&bounds))};
    return DEmptyRect(&bounds) ? MgErr{kErrBadArg} : MgErr{kErrNone};
}
void VisitStatesOfControls(VirtualInstrument& vi, ControlValueVisit visit, void* argument) {
    if (ObjectHeap* const heap = vi.GetFPHeap())
        BroadcastCall(heap, [&](BasicObject* object) {
            const XCtlInstance* const its =
                ObjClassId(object) == kDIderedaClass ? static_cast<const DIdereda*>(object)->instance : nullptr;
            if (its && its->state.data) visit(its->state.type, its->state.data, argument);
        });
}
void SetInterfaceOfObject(BasicObject& object, XCtlInterfaceLinkObj* library) {
    if (ObjClassId(&object) == kDIderedaClass) static_cast<DIdereda&>(object).SetLibrary(library);
}
static void ShowFacadesSoon(ObjectHeap* heap) {  // posted, as this may be called within a load
    if (!HeapGetWindow(heap)) return;
    PostWork([heap] {
        if (IsValidObjHeap(heap) && HeapGetWindow(heap)) ShowFacades(heap);
    });
}
void DIdereda::SetLibrary(XCtlInterfaceLinkObj* library) {
    if (instance && library == &instance->library) return;
    const ObjWatcher self(this);
    LetGo();  // the panel may be going, so typed text isn't taken over
    if (!self) return;
    oUpdate(this, 0);
    EndInstance(std::exchange(instance, nullptr));
    if (library) TryMgErr([&] { instance = new XCtlInstance(*library); });
    if (instance) ShowFacadesSoon(heap);
}
// Loads the facade again. The state may have another type in the changed library: then the control begins anew.
void DIdereda::ReloadFacade() {
    if (!instance) return;
    XCtlInterfaceLinkObj& library = instance->library;
    TDImpPtr type;
    if (library.GetAbilityVIType(kXCtlState, &type) || type.Compare(instance->state.type)) {
        SetLibrary(nullptr);
        return SetLibrary(&library);
    }
    const ObjWatcher self(this);
    LetGo();
    if (!self) return;
    oUpdate(this, 0);
    ShowFacadesSoon(heap);
}

// Whether the control is within a VI of its own library. Such a facade would contain panels without end.
bool DIdereda::IsWithinItsOwn() const {
    const auto isOf = [this](const VirtualInstrument* vi) { return vi && GetOwningLibrary(*vi) == &instance->library; };
    for (const BasicObject* at = this; at; at = HeapGetHost(at->heap))
        if (isOf(HeapGetVI(at->heap))) return true;
    return false;
}
bool DIdereda::HasNoFacade() const {
    return !instance || instance->library.IsBroken() || IsWithinItsOwn();
}
void DIdereda::Draw(void* data, int32_t mode) {
    constexpr int32_t kTexts = 15002, kNotLoaded = 16;
    StdSubPanel::Draw(data, mode);
    const bool isSeen = !ObjIsHidden(this, true) || gPanelState.drawEverything;
    const bool isSent = !instance && SubPanelGetVIHeap(this);  // from the machine of the program that the user views
    if (isSeen && !isSent && HasNoFacade())
        DrawPlaceholder(ContentRect(), GetAppIndString(kTexts, kNotLoaded), kCanvasColor);
}
void DIdereda::ShowFacade() {
    if (HasNoFacade()) return;
    if (SubPanelGetVI(this)) {
        Schedule();  // it may have been told something while the panel was closed
        return;
    }
    if (FindOwningRefNum(this)) return;  // within a refnum's control it only shows the type
    VirtualInstrument* const facade = instance->library.GetAbilityVI(kXCtlFacade);
    if (!facade) return;
    const ObjWatcher self(this);
    if (const MgErr err = Insert(*facade, true)) {
        DbgMsg(kDWarn) << "the facade of " << instance->library.GetIdentity() << " doesn't show: " << err;
        return;
    }
    if (!self) return;
    UpdatePanelWindowLimits(heap);
    TellSize(ContentRect());
    TellFacade(kAllIsNew);
}
void ShowFacades(ObjectHeap* panel) {
    std::vector<KeptObject> all;
    BroadcastCall(panel, [&](BasicObject* object) {
        if (ObjIsKindOf(object, kSubPanelClass)) all.emplace_back(object);
    });
    for (const KeptObject& kept : all) {
        if (DIdereda* const control = WithLibrary(kept)) control->ShowFacade();
        const BasicObject* const subPanel = kept.Get();
        ObjectHeap* const inside = subPanel ? SubPanelGetVIHeap(static_cast<const StdSubPanel*>(subPanel)) : nullptr;
        if (inside) ShowFacades(inside);
    }
}

// Calls of the library's VIs. For each control one of them runs at a time, beside all else:
//
//     Init, once  -->  requests of programs  -->  the facade, which shows what has changed
//
// Whatever comes meanwhile waits in the instance. A facade may wait for its user as long as it likes. It is aborted
// when it leaves the control, or when the panel closes: nobody could operate it any more.

DIdereda* WithLibrary(const KeptObject& kept) {
    BasicObject* const object = kept.Get();
    auto* const control = object && ObjClassId(object) == kDIderedaClass ? static_cast<DIdereda*>(object) : nullptr;
    return control && control->instance ? control : nullptr;
}

// Tells VIs of the library whether the control is an indicator, whether its program runs, and gives them a reference to
// it.
void FillContainerState(DIdereda& control, const QXLocalValue& out) {
    const VirtualInstrument* const vi = HeapGetVI(control.heap);
    uint32_t refnum = 0;
    GetObjRefnum(&control, 0, -1, 0, nullptr, &refnum);
    const auto set = [&](int32_t index, const void* value, size_t size) {
        if (void* const place = out.Element(index).data) std::memcpy(place, value, size);
    };
    const uint8_t isIndicator = control.objFlags & kObjIndicator ? 1 : 0,
                  runs = vi && vi->GetExecState() & (kVIRuns | kVIIsReserved | kVIDataSpaceRuns) ? 1 : 0;
    set(0, &isIndicator, 1);
    set(1, &runs, 1);
    set(2, &refnum, sizeof refnum);
}

namespace {

// Reads the look that the control was saved with. Data that can't be read are ignored.
void ReadSavedState(const DIdereda& control, QxVariant** out) {
    const VirtualInstrument* const vi = HeapGetVI(control.heap);
    if (!control.xCtlState || !vi) return;
    MemInputBuf in((*control.xCtlState)->str, size_t((*control.xCtlState)->cnt));
    QXDataReader reader(&in, HeapVIVersion(control.heap), ContextOfVI(vi), GetSwappingEndianizer());
    if (!QxVariantReadFlattened(reader, out)) return;
    QxVariantDestroy(*out);
    *out = nullptr;
}

struct InitCall {
    explicit InitCall(const TDImpPtr& stateType) : state(stateType) {}
    ~InitCall() { QxVariantDestroy(saved); }
    const QXLocalValue version{GetAbilityTDR("entry 916")}, container{GetAbilityTDR("entry 457")}, state;
    QxVariant* saved = nullptr;
    VICallParams params;
};

// The library makes the control's state, from a saved one if there is one.
MgErr Initialise(DIdereda& control) {
    XCtlInstance& its = *control.instance;
    VirtualInstrument* const init = its.library.GetAbilityVI(kXCtlInit);
    TDImpPtr type;
    if (const MgErr err = its.library.GetAbilityVIType(kXCtlState, &type)) return err;
    its.state.type = type;
    if (const MgErr err = its.state.Allocate()) {
        its.state = {};
        return err;
    }
    if (!init) return kErrNotFound;
    GAbility ability(kXCtlInit);
    ability.SetStateType(type);
    const auto call = std::make_shared<InitCall>(type);
    for (int32_t i = 0; i < 4; i++)
        if (QXDataPtr part = call->version.Element(i); part.data) part.SetInt32(control.savedVersion[i]);
    FillContainerState(control, call->container);
    ReadSavedState(control, &call->saved);
    if (!ability.ConstructCallParams({call->version.data, &call->saved, call->container.data, call->state.data},
                                     &call->params))
        return kErrBadArg;
    return StartXCtlCall(control, *init, call->params, [call](DIdereda* it, MgErr err) {
        if (it && !err) err = it->instance->state.CopyFrom(call->state);
        if (err) DbgMsg(kDWarn) << "a control made of VIs has no state of its own: " << err;
    });
}

void RaiseFacadeEvents(ObjectHeap* facade, uint32_t changes) {
    static constexpr std::pair<uint32_t, uint32_t> kEvents[] = {
        {DIdereda::kNewValue, kFacadeDataChangeEvent},
        {DIdereda::kNewDirection, kFacadeDirectionChangeEvent},
        {DIdereda::kNewLook, kFacadeDisplayStateChangeEvent},
        {DIdereda::kNewRun, kFacadeExecStateChangeEvent},
    };
    for (const auto& [change, event] : kEvents)
        if (changes & change) RaiseEvent<FacadeVIEvtD>(EventsOfPanel(facade), event);
}

// The control takes a new value from its facade, as if the user had entered it.
void TakeNewValue(DIdereda& control, const QXDataPtr& value) {
    const ObjWatcher self(&control);
    NewDoEventContext context;
    if (!ObjBuildDoitPath(&control)) return;
    ActionRecord record;
    record.heap = control.heap;
    control.instance->answer = &value;
    HeapDoitEx(control.heap, context.First(), kRemoteChangeAction, record);
    if (self && control.instance) control.instance->answer = nullptr;
}

struct FacadeCall {
    FacadeCall(const TDImpPtr& state, const TDImpPtr& data)
        : stateIn(state), stateOut(state), dataIn(data), dataOut(data) {}
    bool Changes(int32_t index) const {  // 0: the look; 1: the value
        const void* const flag = action.Element(index).data;
        return flag && *static_cast<const uint8_t*>(flag);
    }
    QXLocalValue stateIn, stateOut, dataIn, dataOut;
    const QXLocalValue container{GetAbilityTDR("entry 457")}, action{GetAbilityTDR("entry 474")};
    VICallParams params;
    const ObjectHeap* panel = nullptr;
    size_t events = 0;     // those that waited there
    bool isUsers = false;  // for what the user has done there
};

void TakeResults(const FacadeCall& call, DIdereda* control, MgErr err) {
    if (!control) return;
    const std::vector<Held<XCtlRequest>> shown = std::exchange(control->instance->shown, {});
    // Events are left when they came too late for the call, or when it took only some of them. They may keep the panel
    // locked, so the facade is called again.
    const ObjectHeap* const panel = std::exchange(control->instance->panelWithEvents, nullptr);
    const size_t left = panel || call.events ? CountWaitingEvents(panel ? panel : call.panel) : 0;
    if (left && (panel || left < call.events)) control->TellFacade(0);
    if (err) DbgMsg(kDPrintf) << "a call of a facade has failed: " << err;
    if (!err && call.Changes(0)) control->instance->state.CopyFrom(call.stateOut);
    // The program may have written another value meanwhile, which would be lost: the facade is called again for it.
    // What the user of a control has done counts even so.
    const bool isUsers = !(control->objFlags & kObjIndicator) && (call.isUsers || control->instance->isOperated);
    const bool isOutdated = !isUsers && control->instance->changes & DIdereda::kNewValue;
    if (!err && call.Changes(1) && !isOutdated) TakeNewValue(*control, call.dataOut);  // the control may go
    for (const Held<XCtlRequest>& request : shown) request->End(kErrNone);
}

MgErr CallFacade(DIdereda& control) {
    XCtlInstance& its = *control.instance;
    const uint32_t changes = std::exchange(its.changes, 0);
    const TDImpPtr type = ObjGetTDR(&control);
    void* const value = control.owner ? control.owner->DataPtr(&control, kDataWritten) : nullptr;
    ObjectHeap* const facade = SubPanelGetVIHeap(&control);
    if (!type || !value || !facade) return kErrNoObject;
    GAbility ability(kXCtlFacade);
    ability.SetStateType(its.state.type);
    ability.SetDataType(type);
    const auto call = std::make_shared<FacadeCall>(its.state.type, type);
    if (const MgErr err = call->stateIn.CopyFrom(its.state)) return err;
    if (const MgErr err = type.CopyData(value, call->dataIn.data)) return err;
    FillContainerState(control, call->container);
    call->isUsers = its.isOperated;
    RaiseFacadeEvents(facade, changes);
    its.isTold = its.isOperated = false;  // by these events, which are for this call
    call->panel = facade;
    call->events = CountWaitingEvents(facade);
    if (!ability.ConstructCallParams({call->stateIn.data, call->dataIn.data, call->container.data, call->stateOut.data,
                                      call->dataOut.data, call->action.data},
                                     &call->params))
        return kErrBadArg;
    return StartXCtlCall(control, control.viRefnum, call->params,
                         [call](DIdereda* it, MgErr err) { TakeResults(*call, it, err); });
}

}  // namespace

bool DIdereda::FacadeRuns() const {
    return instance && instance->running && instance->running->refnum == viRefnum;
}
void DIdereda::CallNext() {
    XCtlInstance& its = *instance;
    if (its.running) return;
    Held<XCtlRequest> request;
    MgErr err = kErrNone;
    if (!std::exchange(its.isInitialised, true)) {
        err = TryMgErr([&] { return Initialise(*this); });
    } else if (!its.requests.empty()) {
        request = std::move(its.requests.front());
        its.requests.pop_front();
        err = TryMgErr([&] { return request->Start(*this); });
    } else if (its.isTold && viRefnum && (HeapGetWindow(heap) || IsSeenElsewhere(*this))) {
        its.isTold = false;  // also when the facade can't be called, so that this isn't tried for ever
        err = TryMgErr([&] { return CallFacade(*this); });
    } else {
        for (const Held<XCtlRequest>& unseen : std::exchange(its.shown, {})) unseen->End(kErrNone);
        return;
    }
    if (!err) return;
    Schedule();
    if (request)
        request->End(err);
    else
        DbgMsg(kDWarn) << "a control made of VIs can't call its library: " << err;
}
bool DIdereda::Schedule() {
    const UserProc call = [](uint64_t panel, uint64_t object, uint64_t, uint64_t) {
        auto* const its = reinterpret_cast<ObjectHeap*>(panel);
        if (!IsValidObjHeap(its)) return;
        if (DIdereda* const control = WithLibrary(KeptObject(HeapUIDToObj(its, uint32_t(object))))) control->CallNext();
    };
    return !PostUserProcEvent(call, reinterpret_cast<uintptr_t>(heap), uid, 0, 0, true);
}

void DIdereda::TellFacade(uint32_t changes) {
    if (!instance || !viRefnum) return;
    instance->changes |= changes;
    instance->isTold = true;
    Schedule();
}
void EventComesToPanel(const ObjectHeap* panel) {
    const BasicObject* host = HeapGetHost(panel);
    while (host && ObjClassId(host) != kDIderedaClass) host = HeapGetHost(host->heap);
    auto* const control = static_cast<DIdereda*>(const_cast<BasicObject*>(host));
    if (!control || !control->instance) return;
    control->instance->isOperated = true;
    if (control->FacadeRuns())
        control->instance->panelWithEvents = panel;
    else
        control->TellFacade(0);
}

// What the facade is told.

uint32_t DIdereda::DisplayVal(const void*, const void*, int32_t) {
    if (!instance || !instance->answer) TellFacade(kNewValue);
    return 0;
}
uint32_t DIdereda::SetIndicator(bool indicator) {
    const uint32_t reply = StdSubPanel::SetIndicator(indicator);
    TellFacade(kNewDirection);
    return reply;
}
// The facade gets the event that a panel gets when its window is resized, in its own coordinates.
void DIdereda::TellSize(Rect before) {
    ObjectHeap* const facade = SubPanelGetVIHeap(this);
    if (!facade) return;
    Rect now = ContentRect();
    for (Rect* const r : {&before, &now}) ObjOffsetRectByPaneOrigin(this, r);
    RaiseEvent<PanelSizedD>(EventsOfPanel(facade), kPanelResizeEvent, before, now, PanelChange::kSized, kNormalWindow);
}
uint32_t DIdereda::Size(const Rect* r, int32_t changedPart) {
    const Rect before = ContentRect();
    const ObjWatcher self(this);
    const uint32_t reply = StdSubPanel::Size(r, changedPart);
    const Rect now = self ? ContentRect() : before;
    if (RectWidth(&before) == RectWidth(&now) && RectHeight(&before) == RectHeight(&now)) return reply;
    TellSize(before);
    TellFacade(0);
    return reply;
}
// The facade's panel keeps the least size that it was saved with.
uint32_t DIdereda::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    ObjectHeap* const facade = SubPanelGetVIHeap(this);
    if (facade && grow.growPart == FindPart(this, kMainPart)) {
        const Rect &frame = grow.handlesArea, content = ContentRect();
        const Point least = LeastPanelSize(facade, {});
        grow.minHeight = std::max(grow.minHeight, PinnedAdd16(least.v, RectHeight(&frame) - RectHeight(&content)));
        grow.minWidth = std::max(grow.minWidth, PinnedAdd16(least.h, RectWidth(&frame) - RectWidth(&content)));
    }
    return StdSubPanel::GrowLimits(options, grow, passUp);
}
uint32_t DIdereda::SetRunMode(int32_t) {
    TellFacade(kNewRun);
    return 0;
}
uint32_t DIdereda::TakeAnswer() {
    return instance && instance->answer ? TakeValue(instance->answer->type, instance->answer->data) : 0;
}
uint32_t DIdereda::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const DoitStep into = at ? at.Peek() : at;
    const bool isInside = into && into->kind == FourCC("SUBP");
    if (action == kRemoteChangeAction && !isInside) return TakeAnswer();
    const ObjWatcher self(this);
    // The library's items come before those of the object that was clicked in the facade.
    if (action == kPopUpAction && isInside) {
        const uint32_t reply = DDO::Doit(at, action, record);
        if (!self || !record.popUp.section) return reply;
    }
    const uint32_t reply = StdSubPanel::Doit(at, action, record);
    const bool isBlink = action == kEventAction && record.event.input.virtualKey == vkFlashCaret;
    if (!self || !instance || !isInside || isBlink) return reply;
    instance->isOperated = true;
    TellFacade(0);
    return reply;
}
uint32_t DIdereda::Property(PropCall& call) {
    constexpr uint32_t kClassName = 0x6327803;
    if (!instance || call.Id() != kClassName || !call.IsRead() || !call.prop->data) return StdSubPanel::Property(call);
    const std::string& shown = instance->library.displayName;
    std::string name = shown.empty() ? instance->library.GetIdentity().GetName() : shown;
    PathStringStripExtension(&name);
    return call.Fail(call.Value().SetString(name));
}
int32_t DIderedaDDOGenCodeCallBack() {
    return 0;
}
MgErr GATIInvokeCGenerator() {
    return kErrNotSupported;
}
