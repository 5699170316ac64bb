#include "protocols/PanelValues.h"

#include <cstring>
#include <utility>
#include <vector>

#include "controls/Boolean.h"
#include "data/DataManager.h"
#include "data/PanelBytes.h"
#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/DebugStream.h"
#include "panel/UpdateQueue.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelCharts.h"
#include "protocols/PanelNews.h"
#include "tdcore/TDContainer.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"

static MgErr ShowValue(VirtualInstrument& vi, uint32_t control, const uint8_t* bytes, size_t size) {
    FPDCOData* const data = control > INT32_MAX ? nullptr : vi.FPData().GetDCORecord(static_cast<int32_t>(control));
    if (!data) return kErrBadArg;
    MgErr err = kErrNone;
    const QXLocalValue value(data->Type(), &err);
    if (!err) UnflattenDataFromBuffer(bytes, size, value.type, value.data, {.context = ContextOfVI(&vi)}, &err);
    if (err) return err;
    auto* const now = static_cast<uint8_t*>(data->operate.data);
    std::swap_ranges(now, now + value.type.DataSize(), static_cast<uint8_t*>(value.data));
    DisplayOperateDataNow(vi, static_cast<int32_t>(control));
    return kErrNone;
}

void FinishScheduleUpdateDCODisplay(VirtualInstrument& vi, const FPControlDisplay& display) {
    constexpr size_t kHistory = 12;  // what is said of each; the points of charts follow the value
    const uint8_t* const value = display.bytes.data() + kHistory * display.histories;
    const size_t points = display.bytes.size() - kHistory * display.histories - display.valueSize;
    ShowSentPoints(vi, static_cast<int32_t>(display.control), display.histories, display.bytes.data(),
                   value + display.valueSize, points);
    if (const MgErr err = ShowValue(vi, display.control, value, display.valueSize))
        DbgMsg(kDWarnInternal) << "the value of control " << display.control << " can't be shown: " << err;
}

MgErr FPApplyOperateData(VirtualInstrument& vi, const uint8_t* bytes, size_t size) {
    if (!size) return kErrNone;  // those that the VI was saved with
    const auto refuse = [](const char* why) {
        DbgMsg(kDWarn) << why;
        return MgErr{kErrGeneric};
    };
    const auto number = [bytes](size_t at) {
        uint32_t its;
        std::memcpy(&its, bytes + at, sizeof its);
        return __builtin_bswap32(its);
    };
    constexpr size_t kCount = 4, kRecord = 8;
    const auto controls = static_cast<uint32_t>(vi.FPData().GetCount());
    if (size < kCount || number(0) != controls) return refuse("NDCOs doesn't match");
    size_t at = kCount;
    for (uint32_t i = 0; i < controls; i++) {  // all of them, before one changes
        if (size - at < kRecord) return refuse("Bad packet");
        if (number(at) != i) return refuse("dcoIndex mismatch");
        if (number(at + 4) > size - at - kRecord) return refuse("Bad packet");
        at += kRecord + number(at + 4);
    }
    at = kCount;
    for (uint32_t i = 0; i < controls; i++) {
        const uint32_t its = number(at + 4);
        at += kRecord;
        if (its && ShowValue(vi, i, bytes + at, its))
            DbgMsg(kDWarnInternal) << "the value of control " << i << " can't be shown";
        at += its;
    }
    return kErrNone;
}

// Where the values of a control are: one, or those of all elements of the array that it is in, which may be in a
// cluster or in the elements of another array.
static std::vector<uint8_t*> PlacesOf(BasicObject* control) {
    std::vector<uint8_t*> places;
    const auto valueOf = [&](int32_t which) { return static_cast<uint8_t*>(control->owner->DataPtr(control, which)); };
    BasicObject* const array = FindOwningArray(control);
    if (!array) {
        if (uint8_t* const value = valueOf(kDataIfThere)) places.push_back(value);
        return places;
    }
    // It lies in each element where it lies in that which new ones get.
    const TDImpPtr type = ObjGetTDR(array);
    const auto* const usual = static_cast<uint8_t*>(array->DataPtr(array->ContainedControl(), kDataDefault));
    const uint8_t* const its = valueOf(kDataDefault);
    if (!type.IsArray() || !usual || !its || its < usual || its >= usual + GetEltTDRFromContainer(type).DataSize())
        return places;
    for (uint8_t* const value : PlacesOf(array)) {
        const QXDataPtr all{type, value};
        const int64_t count = all.ArrayElementCount();
        for (int32_t i = 0; i < count; i++)
            places.push_back(static_cast<uint8_t*>(all.Element(i).data) + (its - usual));
    }
    return places;
}
static BasicObject* FindButton(const VirtualInstrument& vi, uint32_t uid) {
    BasicObject* const object = uid && vi.GetFPHeap() ? HeapUIDToObj(vi.GetFPHeap(), uid) : nullptr;
    return ObjIsKindOf(object, kBooleanClass) && object->owner ? object : nullptr;
}
static std::vector<uint8_t> ValuesOf(BasicObject* button) {
    std::vector<uint8_t> values;
    for (const uint8_t* const value : PlacesOf(button)) values.push_back(*value);
    return values;
}

void FinishUserUpdateDCODisplay(VirtualInstrument& vi, uint32_t control, const FPBytes& value, FPConnection* from) {
    DataSpace* const space = vi.Execution().DataBlock();
    const auto index = static_cast<int32_t>(control);
    if (!space || !UserMayChangeControl(vi, index)) return;
    RemoteFPObserver* const viewer = from ? FindRemoteFPObserver(vi, *from) : nullptr;
    BasicObject* const button = viewer && viewer->held.element < 0 ? FindButton(vi, viewer->held.uid) : nullptr;
    const BasicObject* const controller = button && FindOwningArray(button) ? FindDCOOwner(button) : nullptr;
    const FPDCOData* const its =
        ObjIsKindOf(controller, kFPDCOClass) ? static_cast<const FPDCO*>(controller)->data : nullptr;
    const bool isIts = its && its->operate.data == vi.FPData().GetOperateDataPtr(index);
    const std::vector<uint8_t> before = isIts ? ValuesOf(button) : std::vector<uint8_t>();
    SetChangingViewer(from);
    const MgErr err = SetControlFromBytes(space->Header(), index, value.data(), value.size(), kRunningVersion);
    if (isIts && !err) {  // which of them he holds
        const std::vector<uint8_t> now = ValuesOf(button);
        for (size_t i = 0; i < now.size() && viewer->held.element < 0; i++) {
            const uint8_t old = i < before.size() ? before[i] : uint8_t{0};
            if (now[i] != old) viewer->held = {viewer->held.uid, old, int32_t(i)};
        }
    }
    if (!err) DisplayOperateDataNow(vi, index);
    SetChangingViewer(nullptr);
    if (err) DbgMsg(kDWarnInternal) << "the value of a viewer can't be taken: " << err;
}

static uint8_t* ValueOfButton(BasicObject* button, int32_t element) {
    const std::vector<uint8_t*> places = PlacesOf(button);
    const size_t at = FindOwningArray(button) ? static_cast<size_t>(element) : 0;  // none yet: beyond the last
    return at < places.size() ? places[at] : nullptr;
}
void NotePressOfViewer(RemoteFPObserver& viewer, VirtualInstrument& vi, uint32_t uid) {
    BasicObject* const object = uid && vi.GetFPHeap() ? HeapUIDToObj(vi.GetFPHeap(), uid) : nullptr;
    viewer.held = {};
    SetObjTrackedElsewhere(&viewer, object);
    constexpr uint32_t kHow = StdBool::kBackOnRelease | StdBool::kLatches;
    BasicObject* const button = FindButton(vi, uid);
    if (!button || (button->objFlags & kHow) != StdBool::kBackOnRelease) return;
    const uint8_t* const value = ValueOfButton(button, -1);
    if (value || FindOwningArray(button)) viewer.held = {uid, value ? *value : uint8_t{0}, -1};
}
void LetGoForViewer(RemoteFPObserver& viewer, VirtualInstrument& vi) {
    SetObjTrackedElsewhere(&viewer, nullptr);
    const auto held = std::exchange(viewer.held, {});
    BasicObject* const button = FindButton(vi, held.uid);
    uint8_t* const value = button ? ValueOfButton(button, held.element) : nullptr;
    if (!value || *value == held.before) return;
    *value = held.before;
    BasicObject* shown = button;
    while (BasicObject* const array = FindOwningArray(shown)) shown = array;
    oUpdate(shown, 0);
    if (BasicObject* const controller = FindDCOOwner(button)) DCOCheckReply(controller, kReplyValueChanged);
}
