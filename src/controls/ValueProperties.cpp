// The value of a control, for programs: a property that is the value itself, or a variant with it. Of those that can be
// written, some raise an event, as if the user had entered it.
#include <vector>

#include "controls/RadioCluster.h"
#include "execsys/DataSpace.h"
#include "graphs/ChartHistories.h"
#include "graphs/Graph.h"
#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/Settings.h"
#include "panel/ControlProperties.h"
#include "panel/PanelEvents.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Errors.h"
#include "tdcore/TDUtilityCompare.h"
#include "undo/Backups.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"

namespace {

enum ValueOption : uint32_t {
    kReads = 0x1,
    // On writing, this forces the conversion to the control's type even when the types already
    // match.
    kIsVariant = 0x4,
    kRaisesEvent = 0x8,
    kIsDefault = 0x10,
    // Saves the old value before a write that raises no event. With kRaisesEvent that happens
    // anyway.
    kKeepsUndo = 0x20,
    kOfLatched = 0x40,  // also for a latched Boolean while the program runs
};

// The panel takes over what the program has written since it looked last.
void TakeWhatWaits(const BasicObject* control) {
    DataSpace* const program = GetPanelDataSpace(control->heap);
    const auto* const controller = static_cast<const FPDCO*>(GetOwningFPDCO(control));
    // Without a data space or a controlling object the index is -1, and there is nothing to take
    // over.
    const int32_t index = program && controller ? controller->GetDCOIndex() : -1;
    if (index >= 0) DCOExecValueChanged(program->Header(), index, program->Header()->panelFollowsCalls);
}
// The mode is 0 for the storage that is written, 1 for the default value and 2 for the current
// value to read.
void* DataOf(BasicObject* control, int32_t mode) {
    return control->owner ? control->owner->DataPtr(control, mode) : nullptr;
}

uint32_t ReadValue(DDO* control, uint32_t options, PropCall& call) {
    const bool isDefault = options & kIsDefault;
    const ObjWatcher lives(control);
    if (!isDefault) TakeWhatWaits(control);
    // Taking over a waiting value can dispose of the control.
    if (!lives) return 0;
    const void* const data = DataOf(control, isDefault ? 1 : 2);
    // A current value must have data and must not lie inside a refnum. A missing default value is
    // no error, and the program's buffer is then left as it is.
    if (!isDefault && (!data || FindOwningRefNum(control))) return call.Fail(kErrBadArg);
    if (!data || !call.prop->data) return 0;
    const TDImpPtr own = ObjGetTDR(control);
    // A program that names no type gets the value in the control's own type.
    const TDImpPtr& wanted = call.prop->type ? call.prop->type : own;
    return own ? call.Fail(own.CopyDataConvert(wanted, data, call.prop->data)) : call.Fail(kErrBadArg);
}

// Presses or releases one of several buttons. The value is that of their cluster: the number of the pressed button.
uint32_t WriteRadioButton(DDO* button, RadioCluster* cluster, bool presses, bool raisesEvent, PropCall& call) {
    // The cluster lists the type definition around a button, if there is one, and not the button
    // inside.
    const int32_t index = cluster->IndexOf(TypeDefOrControl(button));
    QXDataPtr value{ObjGetTDR(cluster), DataOf(cluster, 0)};
    if (index < 0 || !value.data) {
        DbgMsg(kDWarn) << "unfound radio button";
        return kReplyFailed;
    }
    const int32_t own = RadioIndexToValue(cluster, index), before = value.GetInt32();
    const bool mayHaveNone = cluster->objFlags & RadioCluster::kMayHaveNone;
    // If this button's value is 2 and the cluster holds 2, releasing it gives 0 where no pressed
    // button is allowed, and otherwise leaves 2. Releasing a button that is not pressed changes
    // nothing.
    const int32_t now = presses ? own : before == own && mayHaveNone ? 0 : before;
    if (now == before && !raisesEvent) return 0;
    call.partID = button->partID;
    call.partOrder = button->partOrder;
    const ObjWatcher lives(cluster);
    // The backup has to be made before SetInt32 overwrites the old number.
    if (raisesEvent)
        if (const MgErr err = BkUpDSObject(cluster->heap, cluster, 0)) return call.Fail(err);
    value.SetInt32(now);
    if (!call.suppressDraw) oDisplayVal(cluster, nullptr, value.data, 0);
    // Writing the same value again still has to raise an event, so the button is reported as a
    // repeated element.
    if (lives && raisesEvent && now == before) RaiseRepeatedElements(cluster, {button});
    if (lives && raisesEvent)
        cluster->RaiseButtonChanges(RadioValueToIndex(cluster, before), RadioValueToIndex(cluster, now));
    return lives ? uint32_t{kReplyValueChanged} : 0;
}

// A chart adds what programs write to it as one more point. Null for other controls.
const StdGraph* AsChart(const DDO* control) {
    const auto* const graph = ObjIsKindOf(control, kGraphClass) ? static_cast<const StdGraph*>(control) : nullptr;
    return graph && graph->IsChart() ? graph : nullptr;
}

uint32_t ShowValue(DDO* control, const void* data, const PropCall& call) {
    // An update draws later from the stored data, so the value is not displayed here as well.
    if (call.useUpdate) oUpdate(control, 1);
    return call.useUpdate || call.suppressDraw ? 0 : oDisplayVal(control, nullptr, data, 0);
}
uint32_t StoreValue(DDO* control, uint32_t options, const QXDataPtr& value, PropCall& call) {
    const ObjWatcher lives(control);
    void* const data = DataOf(control, 0);
    if (!data) return call.Fail(kErrBadArg);
    const bool raisesEvent = call.raisesEvent = options & kRaisesEvent;
    const StdGraph* const chart = AsChart(control);
    constexpr int32_t kByBytes = 1;  // -0 equals 0, but it has to be stored
    // An equal value needs no work, unless an event is wanted or a chart has to add the same point
    // once more.
    if (!raisesEvent && !chart && !CompareData(value.type, 0, value.data, data, 0, 0, kByBytes)) {
        constexpr int32_t kSceneGraphClass = 305;  // the scene may have changed behind the same reference
        return ObjClassId(control) == kSceneGraphClass ? ShowValue(control, data, call) : 0;
    }
    // A button in a radio cluster has no value of its own to store: the byte only says whether it
    // is pressed.
    if (BasicObject* const cluster = FindOwningRadioCluster(control))
        return WriteRadioButton(control, static_cast<RadioCluster*>(cluster), *static_cast<const uint8_t*>(value.data),
                                raisesEvent, call);
    if (options & (kRaisesEvent | kKeepsUndo))
        if (const MgErr err = BkUpDSObject(control->heap, control, 0)) return call.Fail(err);
    std::vector<BasicObject*> repeated;
    // The list comes from comparing old and new data, so it has to be made before the copy below.
    if (raisesEvent) repeated = ListRepeatedElements(control, value.type, data, value.data);
    if (const MgErr err = value.type.CopyDataConvert(value.type, value.data, data)) return call.Fail(err);
    // The history takes the point from the control's data, so the copy has to come first.
    if (chart)
        if (const MgErr err = AddToChartHistory(chart, data)) return call.Fail(err);
    const uint32_t reply = kReplyValueChanged | ShowValue(control, data, call);
    // Displaying may have disposed of the control, and then there is no part left to report or to
    // raise events for.
    if (!lives) return 0;
    call.partID = control->partID;
    call.partOrder = control->partOrder;
    if (!repeated.empty()) GiveValueAhead(control);
    RaiseRepeatedElements(control, repeated);
    return lives ? reply : 0;
}
uint32_t WriteValue(DDO* control, uint32_t options, PropCall& call) {
    constexpr uint16_t kRefusesValues = 0x10;
    if (!call.prop->data) return 0;
    // The refusals come before TakeWhatWaits, so a write that is turned down here does not disturb
    // the panel.
    if (FindOwningCollection(control)) return call.Fail(kErrInCollection);
    const auto* const controller = static_cast<const FPDCO*>(GetOwningFPDCO(control));
    if (controller && controller->dsw & kRefusesValues) return call.Fail(kErrIsIndicator);
    const ObjWatcher lives(control);
    TakeWhatWaits(control);
    // The type is asked for only if the control outlived taking over the waiting value. A null
    // type covers both failures.
    const TDImpPtr own = lives ? ObjGetTDR(control) : TDImpPtr();
    if (!own) return call.Fail(kErrBadArg);
    // A value of another type is converted first: what is no such value changes nothing.
    if (!call.prop->type || (!(options & kIsVariant) && !own.CmpTD(call.prop->type, kCmpIgnoreTypedefs)))
        return StoreValue(control, options, {own, call.prop->data}, call);
    MgErr err = kErrNone;
    // The conversion goes to a local value that starts from the type's default, and StoreValue
    // sees it only when it is complete.
    QXLocalValue value(own, &err);
    if (!err) err = value.InitDefault();
    if (!err) err = call.prop->type.CopyDataConvert(own, call.prop->data, value.data);
    return err ? call.Fail(err) : StoreValue(control, options, value, call);
}

// A latched Boolean goes back when the program has read it. Another reader in between would take its value away.
bool IsLatchedWhileRunning(const DDO* control) {
    // An indicator is exempt, and so is each control while the setting allows it or its VI is
    // idle.
    if (!IsLatchedBoolean(control) || control->objFlags & kObjIndicator) return false;
    const bool isAllowed = GetSetting("disableDialogVIsAndLatchButtonsForAutomation");
    const VirtualInstrument* const vi = HeapGetVI(control->heap);
    return !isAllowed && vi && vi->GetExecState() > kVIIsIdle;
}

uint32_t Value(DDO* control, uint32_t options, PropCall& call) {
    // This stands before the split into reading and writing, so it holds for both.
    if (!(options & kOfLatched) && IsLatchedWhileRunning(control)) return call.Fail(kErrLatched);
    if (!call.IsRead()) return WriteValue(control, options, call);
    // A row without kReads can only be written.
    return options & kReads ? ReadValue(control, options, call) : call.Fail(kErrNoObjectProperty);
}

// The options given to By decide what a row permits. 0x633200D and 0x633201F differ only in
// kOfLatched, so the second also works for a latched Boolean in a running VI. The two rows that
// raise events and the one that keeps undo lack kReads.
constexpr PropRow kRows[] = {
    {0x633200D, By<Value, kReads | kIsVariant>, kPropVariant, kPropRefFlags},
    {0x633200E, By<Value, kReads | kIsDefault | kIsVariant | kOfLatched>, kPropVariant, kPropRefFlags | kPropOfEditors},
    {0x6332012, By<Value, kReads>, kPropAnyType, kPropRefFlags},
    {0x6332013, By<Value, kReads | kIsDefault | kOfLatched>, kPropAnyType, kPropRefFlags | kPropOfEditors},
    {0x633201F, By<Value, kReads | kIsVariant | kOfLatched>, kPropVariant, kPropRefFlags},
    {0x6332023, By<Value, kIsVariant | kRaisesEvent>, kPropVariant, kPropRefFlags},
    {0x6332024, By<Value, kRaisesEvent>, kPropAnyType, kPropRefFlags},
    {0x6332041, By<Value, kIsVariant | kKeepsUndo>, kPropVariant, kPropRefFlags},
};
const PropRows gProperties(kControlRefClass, kRows);

}  // namespace
